#pragma once
#include <libaxo/axoclient.h>

#include "pool.h"

namespace ippool {

/// An account at Numarel, the product that keeps the addresses of many servers.
struct Numarel {
  std::string url, login, password;

  /// As the settings are now. Without a URL the pool is local.
  static Numarel Configured();

  /// "authinfo=LOGIN:PASSWORD".
  std::string AuthInfo() const;
  /// Sends a finished query. A refusal is thrown, as is a failure to get an answer.
  axo_xml::Xml Send(const std::string& query) const;
  /// The same as this account. The values take the places of the "?" marks, encoded.
  axo_xml::Xml Ask(const std::string& pattern, const StringVector& values = {}) const;
  void Release(const std::string& address) const { Ask("func=ip.delete&elid=?", {address}); }
};

/// The text of the first match; empty when there is none.
std::string TextAt(const axo_xml::Xml& xml, const std::string& xpath);
/// "ip4" or "ip6".
std::string FamilyWord(int family);

std::unique_ptr<IpDb> MakeRemote(const Numarel& account);

}  // namespace ippool
