#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/reshandle.h>

#include <cstddef>
#include <cstdint>
#include <list>
#include <string>

/// Asks one name server, and decodes what it answers. This is no resolver: it follows no alias and tries nobody else.
namespace axo_net {

enum class DomainRecordType : std::uint16_t {
  A = 1,
  Ns = 2,
  Cname = 5,
  Soa = 6,
  Ptr = 12,
  Mx = 15,
  Txt = 16,
  Aaaa = 28,
  Srv = 33,
  Dname = 39,
  Ds = 43,
  Rrsig = 46,
  Nsec = 47,
  Dnskey = 48,
  Nsec3 = 50,
  Nsec3param = 51,
  Axfr = 252,  // the whole zone
  Caa = 257,
  Alias = 65401,
};

/// A record as text. Names end in a dot. The priority of MX and SRV records stands apart from their value.
struct DomainRecord {
  std::string name;
  std::string value;
  std::uint32_t ttl = 0;
  std::uint16_t priority = 0;
  std::uint16_t type = 0;

  /// "A", "MX" and so on; empty for a type that this library doesn't know.
  std::string stype() const;
};

/// Sends one query over TCP and appends the records of the answers. True when an SOA record ended them: the first one
/// if that was asked for, the one that closes a zone transfer. Any other query gathers records until the server is
/// silent for 5 seconds or closes the connection, and returns false, as every failure to reach the server or its
/// refusal does.
///
/// The name is in ASCII form. `source` is the address of this machine to ask from, empty for any. Throws axo_err::Value
/// for bad addresses, and an error "dns", "packet" for an answer that can't be right; records before it stay in the
/// list.
bool GetDomainRecords(const std::string& ip, const std::string& domain, DomainRecordType type,
                      std::list<DomainRecord>& records, const std::string& source = "");

/// Reads exactly so many bytes; false when the peer closes the connection, or is silent for too long.
bool Receive(const ResHandle& socket, void* buffer, std::size_t size);

}  // namespace axo_net
