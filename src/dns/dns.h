#pragma once
#include <dns/dnssec.h>
#include <dns/names.h>
#include <dns/slave_status.h>
#include <libaxo/axoerr.h>
#include <libaxo/axotask.h>
#include <libaxo/axotypes.h>

#include <functional>
#include <memory>
#include <string>

namespace axo_db {
class JobCache;
}

/// The zones of this machine's name server. The parameter DNS says which one that is: "named" or "pdns".
///
///   auto zone = tvo_dns::Connect("").DefaultView().GetZone("example.com");
///   zone.Append("www", "A", "192.0.2.7");
///   zone.Commit();
///
/// Changes belong to the thread's transaction. All of its handles see them at once; the name server gets what Commit
/// has accepted when the thread's jobs are committed, and never hears of what is rolled back. Copies of a handle are
/// one handle, for one thread.
namespace tvo_dns {

struct Record;
struct Server;
struct ZoneId;

/// An error of type "dns".
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value) : Error("dns", object, value) {}
};

/// One record. What is set here reaches the zone, checked and in its normal form, with Zone::Post.
class RecordSmartPtr {
 public:
  /// What tells it from all others of its zone: "www.example.com. A  192.0.2.7", "example.com. MX 10 mx.example.com.",
  /// "SOA".
  std::string Key() const;
  /// In ASCII and lower case, with the final dot; so is Addr where it names a host.
  std::string Name() const;
  /// In upper case.
  std::string Type() const;
  /// Empty when GetDefaultTTL holds.
  std::string TTL() const;
  /// The main value: an address, a host, the plain text of a TXT, the digest of a DS, the mailbox of the SOA.
  std::string Addr() const;
  /// Of a kind that only somebody's hand can have put into the zone. Addr is as the file has it, and can't be changed.
  bool IsCustom() const;
  /// "addr"; "prio", "wght", "port"; "caa_flags", "caa_tag"; "ds_key_tag", "ds_algorithm", "ds_digest_type"; "mname",
  /// "serial". Empty for a field that its type doesn't have.
  std::string GetValue(const std::string& field) const;

  /// Names may be in Unicode; "@" and those without a final dot are completed with the zone's.
  RecordSmartPtr& SetName(const std::string& name);
  RecordSmartPtr& SetTTL(const std::string& ttl);
  RecordSmartPtr& SetAddr(const std::string& addr);
  RecordSmartPtr& SetValue(const std::string& field, const std::string& value);

 private:
  friend class Zone;
  explicit RecordSmartPtr(std::shared_ptr<Record> record) : record_(std::move(record)) {}
  std::shared_ptr<Record> record_;
};

/// The records of a zone. It stands at one of them, at first the SOA. They keep their order, and new ones come last.
/// Changing a slave zone throws Fail("edit_slave").
class Zone {
 public:
  /// With the final dot.
  std::string Name() const;

  /// How many records it has.
  size_t Size() const;

  void First();
  void Next();
  bool Eof() const;
  /// False when no record has that key; it then stands at the end.
  bool Find(const std::string& key);
  /// Throws axo_err::Missed("dns_record").
  void Assert(const std::string& key);

  /// The record at which it stands.
  RecordSmartPtr Current() const;
  /// The same as "key", "name", "type", "ttl", "addr" and the other fields of its type.
  StringMap GetCurentRecord() const;

  /// Stands at a record that isn't in the zone until it is posted.
  RecordSmartPtr New(const std::string& type);
  /// Stores the current record. Its TTL becomes that of all records of its name and type: the DNS knows only one for
  /// them. Throws Fail("record_...") for a bad field, and axo_err::Exists with the other record's key for a double
  /// ("dns_record") and for a CNAME beside anything else ("dns_cname_record"). The zone is then as it was.
  void Post();
  /// Removes the current record and stands at the next one.
  void Delete();
  /// Adds a record, unless Post would say that it exists. It goes on standing where it stood.
  void Append(const std::string& name, const std::string& type, const std::string& addr);

  /// Ends a change: the zone gets a new serial number, if anything is different. Throws Fail with the reason when the
  /// name server would refuse the zone, which then is as the last Commit left it.
  /// A zone whose file was made by hand gets one of ours; the other one stays where it is.
  void Commit();

 private:
  friend class View;
  struct Data;
  explicit Zone(const ZoneId& id);
  std::shared_ptr<Data> data_;
};

/// A set of zones. It stands at the one that was last selected, taken or made.
class View {
 public:
  /// The view's own.
  std::string Name() const;

  /// False when it holds no such zone.
  bool SelectZone(const std::string& name);
  /// Throws axo_err::Missed("dns_zone"), as GetZone does.
  void Assert(const std::string& name);
  /// Throws Fail("read_zone") when the records can't be read, as those of a slave zone before they have come.
  Zone GetZone(const std::string& name);

  // These throw axo_err::Exists("name") when the name server has such a zone, wherever in its configuration.

  /// A zone with nothing but its SOA; it needs name servers before it can be committed. The contact is a mailbox
  /// written as a name: "root.example.com.".
  Zone CreateMaster(const std::string& name, const std::string& contact);
  /// A zone that is fetched from elsewhere: one address, or several with blanks between them.
  void CreateSlave(const std::string& name, const std::string& master);

  // The zone at which it stands.

  /// "master" or "slave".
  std::string ZoneType() const;
  /// The addresses from which a slave zone is fetched.
  StringVector GetMasterIP() const;
  void SetMasterIP(const std::string& master);
  /// Has a slave zone fetched anew. Throws Fail("server") when the name server can't be asked.
  void RefreshSlave();
  /// Its files and its rows go with it; a file that was made by hand stays.
  void Delete();

  /// "off", "queue" while it waits to be signed, "signed", or "protected" once its parent vouches for it.
  std::string GetDnssecStatus() const;
  bool isUsingDnssec() const { return GetDnssecStatus() != "off"; }
  /// Forgets all that the database says about its signing, and its keys.
  void DeleteDnssecDomain();
  /// All that a backup needs to sign it with the same keys again, the private ones too.
  void GetDnssecData(DnssecData& data) const;
  /// Takes one piece of that back; "elid" says which: "params" first, which drops the keys that it has, then each
  /// "key", "record" and "banner". It waits to be signed until Resign. Throws axo_err::Value for what no backup holds.
  void SetDnssecData(const StringMap& piece, const std::string& owner);
  /// Has it signed again after the commit, as happens by itself after each change. `record` is the "action" and the
  /// fields of a change that is to be undone if that fails.
  void Resign(const std::string& view, const StringMap& record);

  // DNSSEC of a zone by its name.

  /// Has a master zone signed with new keys after the commit, unless it is signed. The owner is a user's name.
  void Sign(const std::string& name, const std::string& owner);
  /// It is served without signatures again.
  void RemoveKeys(const std::string& name);
  /// Whether the parent zone was seen to vouch for one of its keys.
  bool HasPublishedKeys(const std::string& name) const;
  /// The parent zone has got all its DS records.
  void PublishDnssecDomain(const std::string& name);
  void GetDnssecInfo(const std::string& name, DnssecInfo& info) const;
  /// Looks after the commit, in the background, whether the parent of a zone that isn't signed, or is gone, still has
  /// DS records of it: nobody could reach the domain then. The owner finds a notice.
  void CheckDsRecords(const std::string& name, const std::string& owner);

  /// Zone::Commit for each of its zones that has changed.
  void Commit();

 private:
  friend class Connection;
  View(const Server& server, const std::string& name);
  const ZoneId& Selected() const;
  ZoneId Named(const std::string& name) const;
  std::shared_ptr<ZoneId> zone_;
};

class Connection {
 public:
  /// The zones in a "view" block of BIND's configuration. Throws axo_err::Missed("dns_view").
  View GetView(const std::string& name) const;
  /// Those outside all such blocks. Its name is "_default".
  View DefaultView() const;

  /// The addresses on which the name server answers the world, with blanks between them; "0.0.0.0" for all.
  std::string ListenAddress() const;
  /// Only these addresses and networks may fetch zones, and the addresses are told of every change. Does nothing when
  /// that is so already.
  void AllowTransfer(const StringVector& peers) const;

  /// What a DS record may name, and what zones can be signed with.
  StringVector AllDnssecAlgorithms() const;
  StringVector AllDsDigestAlgorithms() const;
  StringVector SigningAlgorithms() const;

  /// What keys a zone gets when it is signed.
  DnssecParam GetDnssecParam() const;
  /// Throws Fail: "algorithm", "key_size", "key_period".
  void StoreDnssecParam(const DnssecParam& param) const;
  /// Sets the option DNSSEC, and has keys and signatures looked after each day.
  void EnableDnssec(const DnssecParam& param) const;
  /// No zone is signed any more.
  void DisableDnssec() const;

 private:
  friend Connection Connect(const std::string&);
  explicit Connection(const Server& server) : server_(&server) {}
  const Server* server_;
};

/// Costs nothing. The argument is empty: only this machine's server is reached. Throws Fail("no_server").
Connection Connect(const std::string& where);

/// Keeps all others from changing zones until the thread's jobs have ended. The first change does so by itself: this is
/// for who decides what to change by what he reads.
void LockZones();

/// `hosts` tells where the panel itself logs in with a password that whoever answers there can read, `mail_of` whether
/// the letters to a zone's names are for administrators alone.
void KeepWaysTo(std::function<StringSet()> hosts, std::function<bool(const std::string&)> mail_of);

/// What the thread's changes do that only super administrators may, or nothing:
/// "own_name": the server's own name, under which people log in to the panel, leads to where it didn't lead before, or
/// nowhere. The server's main address is no other place, and a name that led nowhere is free to lead anywhere.
/// "login_host": somebody who looks for the hosts of KeepWaysTo is led elsewhere than before.
/// "own_domain": a new record can bring whoever has made it a certificate for a name of the panel, also by leading the
/// letters elsewhere in which an authority asks.
std::string WrongWay(const std::string& main_address);

/// For a zone that isn't served here: whether such a record can lead somebody who looks for this server, or for one of
/// the hosts of KeepWaysTo. `type` is in upper case.
bool IsOnWay(const std::string& name, const std::string& type);

/// A run of one of the tools in sbin/, behind those before it in the queue. It gets "--manager" and the arguments.
axo_task::LongTask ToolTask(const std::string& tool, const std::string& queue, const StringVector& arguments);

// For constructors of modules.

/// Registers the library's parameters, the functions that its tools call, and its tables in the database with whose
/// transactions zones change.
void Init(axo_db::JobCache& database);

struct ZoneEvent {
  enum What { Created, Changed, Deleted };
  What what;
  std::string view;
  std::string name;  // without a final dot
  bool slave;
};
/// The listener hears once of each zone that a committed transaction has touched, when the name server knows and zones
/// are no longer locked. Its errors are logged.
void OnZoneEvent(std::function<void(const ZoneEvent&)> listener);

/// Has each start put right the zones that a killed panel left half changed. `is_kept` says whether the database has a
/// zone of that name.
void RepairZonesAtStart(std::function<bool(const std::string& name)> is_kept);

}  // namespace tvo_dns
