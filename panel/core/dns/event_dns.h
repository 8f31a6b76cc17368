#pragma once
#include <libaxo/axoxml.h>

#include <vector>

#include "dns_common.h"

/// Zones and records that come and go with sites and mail domains. All of it is done through the DNS pages' functions
/// and in the owner's name, so his rights and limits hold. Names are ASCII without a final dot; several addresses have
/// blanks between them.
namespace tvopriv_event_dns {

using tvo_api::Session;

/// What was made by itself. A row without a base is a zone. The others say in which zone these lie:
///
///   www.example.com                  the addresses of a site's name
///   example.com.-emailauto           the records of a mail domain
///   example.com.-192.0.2.1           an address in its SPF record
///   mail.example.com.-192.0.2.1      an address of one of its hosts
class AutoDomain : public axo_db::CustomTable {
 public:
  AutoDomain();
  std::string Zone() const { return Base.IsNull() ? Name : Base; }

  axo_db::StringField Name;
  axo_db::StringField Base;
};

std::string EmailAutoRecordsName(const std::string& domain);
/// The hosts that each mail domain has, or can have by an earlier setting. All these names have their final dot.
StringSet UsualHosts(const std::string& domain, bool ever);

/// Runs a function as that user, or as the caller if there is none. Who may not use it gets an empty document.
axo_xml::Xml CallAsOwner(const Session& ses, const std::string& owner, const std::string& func, StringMap params);
/// The same whatever he may open: for an administrator, and for what goes with a site.
axo_xml::Xml CallForOwner(const Session& ses, const std::string& owner, const std::string& func, StringMap params);

/// Tells whoever may not change zones that a new site has no record.
void WarnOfDenied(Session& ses, const std::string& name);

// Zones: auto_zones.cpp. A name gets its records in the nearest zone that is its owner's or the administrators', and a
// zone of its own where there is none. Changing and deleting leave alone what wasn't made here, or lies in a zone that
// isn't his any more, and addresses that he has led elsewhere.

/// Empty when the name lies in none of those.
std::string NearestZone(const std::string& owner, std::string name);

void CreateAutoDomain(const std::string& owner, const std::string& name, std::string ips, Session& ses);
void ChangeAutoDomain(const std::string& owner, const std::string& name, const std::string& old_ips,
                      const std::string& ips, Session& ses);
void DeleteAutoDomain(const std::string& owner, const std::string& name, const std::string& ips, Session& ses);

void CreateAutoMailDomain(const std::string& owner, const std::string& name, std::string ips, Session& ses);
/// With the same address only the texts follow.
void ChangeAutoMailDomain(const std::string& owner, const std::string& name, const std::string& old_ip,
                          const std::string& ip, Session& ses);
void DeleteMailAutoDomain(const std::string& owner, const std::string& name, std::string ip, Session& ses);

/// Whether a site or a mail domain has records at that name, which ends with its dot, or this server itself. A restore
/// takes none away for which the backup has nothing: they came since.
bool HasAutoRecords(const std::string& name);

/// Whether something other than a zone has just this name; the message then says what.
bool ExactDomainOccupied(const std::string& zone, Session& ses, std::string& message);

// Replies say in elements "id" what was made or removed.

void AddAutoCreateDomain(Session& ses, const std::string& user, const std::string& zone, const std::string& ips);
void AddAutoDeleteDomain(Session& ses, const std::string& user, const std::string& zone);
void SesAddAutoDomain(Session& ses, const std::string& zone, const std::string& record);
void SesAddAutoDomainDel(Session& ses, const std::string& zone, const std::string& record);
/// Brings what a reply of "domain.autorecords" says into the table.
void SesCatchAutoDomain(const axo_xml::Xml& reply);

// Records. Each of these calls "domain.autorecords", in which those with "_s" do the work. An owner who may not
// change his zone gets none by himself, and the log says so: that must not keep his site or his mail.

/// Leaves the name just these addresses.
void CreateAutoRecords(const std::string& owner, const std::string& zone, const std::string& name, std::string ips,
                       Session& ses);
/// Puts the new addresses in place of the old ones, where the name has any of those.
void MoveAutoRecords(const std::string& owner, const std::string& zone, const std::string& name,
                     const std::string& old_ips, const std::string& ips, Session& ses);
/// Takes these addresses and this server's, unless a mail domain needs the name. A zone's own name keeps them.
void DeleteAutoRecords(const std::string& owner, const std::string& zone, const std::string& name,
                       const std::string& ips, Session& ses);
/// Whether a domain of that zone, which ends with its dot, gets its mail by these, and this server is none of them.
bool LeadElsewhere(const StringVector& exchangers, const std::string& zone);
/// The mail hosts and SPF; DKIM and DMARC as the request's parameters "dkim.autotxt" and "dmarc.autotxt" say. After an
/// old address only those hosts follow that have it.
void CreateAutoMailRecords(const std::string& owner, const std::string& zone, const std::string& domain, std::string ip,
                           Session& ses, const std::string& old_ip = {});
void DeleteAutoMailRecords(const std::string& owner, const std::string& zone, const std::string& domain,
                           const std::string& ip, Session& ses);

/// What they have in common.
axo_xml::Xml CallAutoRecords(Session& ses, const std::string& owner, StringMap params);

void CreateAutoRecords_s(Session& ses);
void MoveAutoRecords_s(Session& ses);
void DeleteAutoRecords_s(Session& ses);
void CreateAutoAMailRecords_s(Session& ses);
void MoveAutoAMailRecords_s(Session& ses);
void CreateAutoTXTRecords_s(Session& ses);
void DeleteAutoMailRecords_s(Session& ses);

/// The zone of a request to "domain.autorecords", as its owner reads and changes it. Names have their final dot.
class ZoneRecords {
 public:
  struct Row {
    std::string name, type, value, key;
  };
  using Rows = std::vector<Row>;

  explicit ZoneRecords(const Session& ses);
  /// Only to be read, also for who may not open the page of records.
  ZoneRecords(const Session& ses, const std::string& zone);

  const std::string& zone() const { return zone_; }
  const std::string& owner() const { return owner_; }

  // As they are now.
  const Rows& All();
  Rows Find(const std::string& name, const StringSet& types);
  /// The name's addresses that are among these.
  Rows LeadingTo(const std::string& name, const std::string& addresses);
  /// The names in the zone that lead to one of these, of which this server has none any more: nothing else brings them
  /// along.
  StringSet NamesAtLost(const std::string& addresses);
  /// Those that are this server's, or were.
  Rows LeadingHere(const std::string& name, const std::string& former = {});
  /// The value is an address, a text or a mail server; only the last has a priority.
  void Add(const std::string& name, const std::string& type, const std::string& value, int priority = 10);
  void Change(const Row& row, const std::string& value);
  void Delete(const Rows& rows);
  /// Those of the site that has the name, unless a zone further down leads there.
  StringSet SiteAddresses(std::string name) const;
  /// Leads the name where the panel's tables want it now, in place of where these rows lead it: to its site, else to
  /// the mail domain that has this host, else to what was asked for. A name by which all find this server stays.
  void Settle(const std::string& name, Rows leaving, const std::string& asked = {});
  /// For what went, and had those addresses. What leads elsewhere stays.
  void Leave(const std::string& name, const std::string& former, const std::string& successors = {});

 private:
  void Call(const std::string& func, StringMap params);

  const Session& ses_;
  std::string zone_, owner_;
  Rows rows_;  // empty until they are read, and after a change
};

/// Whether everybody finds this server by that name, or those that take all mail.
bool IsCommonHost(const std::string& name);

/// Where the mail domain that has this host wants it; empty when none has. The host has its final dot.
std::string MailAddress(ZoneRecords& records, const std::string& host);

/// In the form that names have, and the public one if there is one. Throws axo_err::Value("ip").
std::string NormalAddress(std::string address);
StringSet NormalAddresses(const std::string& list);
/// Those of this server, its main one first.
StringVector ServerAddresses();

}  // namespace tvopriv_event_dns
