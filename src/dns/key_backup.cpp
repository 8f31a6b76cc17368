// Keys on their way into a backup and out of it, or from one name server to the next. What comes out of a backup is a
// customer's text, and root's tools will read it.
#include <dns/change.h>
#include <dns/dns.h>
#include <dns/names.h>
#include <dns/signing.h>
#include <dns/statements.h>
#include <libaxo/axofile_as.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <unistd.h>

#include <sstream>

namespace tvo_dns {
namespace {

// RestoreKey compares this with the rows already stored: with 15 of them the sixteenth key still
// goes in, with 16 the next one is refused.
constexpr size_t MaxKeys = 16;
constexpr char Base64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";

const StringVector KeyFlags = {"active", "next_key", "published"};
const StringVector KeyNumbers = {"size",        "period",        "publish_time", "activate_time",
                                 "revoke_time", "inactive_time", "delete_time"};

StringMap Columns(const axo_db::CustomTable& row, const StringVector& names) {
  StringMap fields;
  for (const auto& name : names) fields[name] = row.FieldByName(name)->AsString();
  return fields;
}

// A missing field reads as empty and is refused. The length is looked at before the conversion, so
// at most 12 digits reach it, and those fit into 64 bits. With 120 as `most`, "120" comes back as
// the same text and "121" throws.
std::string Number(StringMap& piece, const std::string& name, long long most) {
  std::string value = piece[name];
  if (value.empty() || !test::Numeric(value) || value.size() > 12 || str::Int64(value) > most)
    throw axo_err::Value(name, piece[name]);
  return value;
}

/// The lines of a private key that are its numbers. Others may name a library that is to be loaded.
std::string PrivateKey(const std::string& text) {
  // Lines by other names are dropped without an error, so a key's times travel in KeyNumbers and
  // not in this text.
  static const str::Enum known("Private-key-format", "Algorithm", "Modulus", "PublicExponent", "PrivateExponent",
                               "Prime1", "Prime2", "Exponent1", "Exponent2", "Coefficient", "PrivateKey");
  const auto lines = str::Split<StringVector>(text, "\n");
  std::string key;
  for (const std::string& line : lines)
    if (known.Has(str::CGetWord(line, ": ")) && line.find_first_not_of(Base64 + std::string(" :-.()")) == line.npos)
      key += line + '\n';
  // This looks at what was kept, so dropped lines before the header don't matter, and the limit of
  // 8192 counts the kept text alone.
  if (!key.starts_with("Private-key-format: ") || key.size() > 8192) throw axo_err::Value("private_key", "");
  return key;
}

struct PublicKey {
  int flags = 0, protocol = 0, algorithm = 0;
  std::string data;

  /// One DNSKEY record of the zone, and comments.
  PublicKey(const ZoneId& id, const std::string& text) {
    auto lines = str::Split<StringVector>(text, "\n");
    std::erase_if(lines, [](const std::string& line) { return line.empty() || line.starts_with(';'); });
    const auto record = lines.size() == 1 ? ParseRecord(lines.front()) : std::nullopt;
    // ParseRecord has no field list for DNSKEY, so it hands over the data unsplit in `addr`. It
    // also lowers the name, so `id.name` must be in lower case and without the final dot to match.
    std::istringstream words(record && record->type == "DNSKEY" && record->name == id.name + '.' ? record->addr : "");
    words >> flags >> protocol >> algorithm;
    for (std::string word; words >> word;) data += word;
    // 257 is the zone key's 256 plus the bit for a key that the parent points at. Other bits
    // aren't taken: a revoked key has 128 more, thus 385, and is refused.
    if ((flags != 256 && flags != 257) || protocol != 3 || data.empty() || data.size() > 1024 ||
        data.find_first_not_of(Base64) != data.npos)
      throw axo_err::Value("public_key", "");
    GetAlgorithmName(id.server->kind, str::Str(algorithm));
  }

  std::string Type() const { return flags == 257 ? "ksk" : "zsk"; }

  /// RFC 4034, appendix B.
  int Tag() const {
    const std::string bytes = str::base64::Decode(data);
    // The first four bytes of the record's data, added as two 16-bit words: flags 257, protocol 3
    // and algorithm 8 give 257 + 768 + 8 = 1033.
    unsigned sum = flags + (protocol << 8) + algorithm;
    // Four bytes came before, so a byte at an even place is the high half of its word: 0x01 0x02
    // adds 256 + 2. Without the cast, bytes above 127 could count as negative. The constructor's
    // limit of 1024 characters means at most 768 bytes, so the sum can't overflow.
    for (size_t i = 0; i < bytes.size(); ++i) sum += static_cast<unsigned char>(bytes[i]) << (i % 2 ? 0 : 8);
    // The carry above 16 bits is added back once: 70000 becomes 70001, whose low 16 bits are 4465.
    return (sum + (sum >> 16)) & 0xFFFF;
  }
};

/// Signing tools part long texts by blanks; here they are in one piece, as a restore stores them.
std::string Data(const DnssecRecordTable& record) {
  return str::Replace(record.Data, " ", "");
}

std::string DnskeyLine(const ZoneId& id, const DnssecRecordTable& record) {
  return id.name + ". IN DNSKEY " + record.Flags + " " + record.Protocol + " " + record.Algorithm + " " + Data(record);
}

/// A key that PowerDNS has got already.
class ImportedKey : public axo_job::SafeJob {
 public:
  ImportedKey(const std::string& zone, const std::string& number) : zone_(zone), number_(number) {}

 protected:
  // pdnsutil changes a store outside the panel's database, so undoing the rows alone would leave
  // the key there.
  void onRollback() override { Order({"pdnsutil", "remove-zone-key", zone_, number_}); }

 private:
  const std::string zone_, number_;
};

// These give the name server a key, and return what its tools call it.

std::string ImportKey(const ZoneId& id, const DnssecKeyTable& key, const std::string& secret) {
  const axo_file::Tmp file("tmp/zonekey");
  axo_file::Write(file.path, secret);
  axo_file::Attrs(0600, axo_user::Uid("pdns"), axo_user::Gid("pdns")).SafeSet(file.path);
  std::string number = str::CRGetWord(
      Order({"pdnsutil", "import-zone-key", id.name, file.path, key.Type, key.Active ? "active" : "inactive"}));
  // Checked before the job below is made, because that job would hand the number to
  // remove-zone-key.
  if (number.empty() || !test::Numeric(number)) throw Fail("server", number);
  new ImportedKey(id.name, number);
  return number;
}

// BIND's own pattern for key files: algorithm 8 and tag 77 in example.com give
// "Kexample.com.+008+00077". The name comes back without an ending, as Secret adds ".private"
// itself.
std::string WriteKeyFiles(const ZoneId& id, const DnssecRecordTable& record, const std::string& secret) {
  const std::string name =
      "K" + FileName(id.name) + str::Format(".+%03d+%05d", int(record.Algorithm), int(record.KeyTag));
  const axo_file::Attrs folder(0700);
  if (!axo_file::Exists(id.KeyFolder())) new axo_job::CreateDir(id.KeyFolder(), &folder);
  new axo_job::CreateFile(id.KeyFolder() + '/' + name + ".key", DnskeyLine(id, record) + '\n');
  new axo_job::CreateFile(id.KeyFolder() + '/' + name + ".private", secret);
  return name;
}

// Begins a restore by emptying the zone: its old keys and banners go, and its status becomes
// "queue". The later pieces fill it again, so this one has to come first.
void RestoreParams(const ZoneId& id, StringMap& piece, const std::string& owner) {
  if (piece["server"] != id.server->kind) throw Fail("dnssec_server", piece["server"]);
  Change& change = Change::Get();
  change.Accept(id);  // the signer needs a file of ours
  const SignedZone zone = StoreSigned(id, owner, "queue");
  DropKeys(id, zone);
  for (const auto& banner : Rows<DnssecBannerTable>(zone->Own())) banner->Delete();
  zone->Published = piece["published"] == "on";
  // SetDnssecData refuses keys for a zone that isn't marked as being restored, so the mark is
  // stored here, ahead of the first key.
  zone->BeginRestore();
  zone->Post();
  // The order is given at the commit, when the caller's `id` may be gone, so the lambda holds a
  // copy of its own.
  if (id.server->SignsItself())
    change.AtCommit("begin NSEC3 of '" + id.name + "'", [id] {
      Order({"pdnsutil", "set-nsec3", id.name, Nsec3Params()});
    });
}

// Type, tag and algorithm are worked out from the public key; the piece's own fields of those
// names aren't used. The checks of the piece all come before the first Post, so a bad piece stores
// no row.
void RestoreKey(const ZoneId& id, const SignedZone& zone, StringMap& piece) {
  const PublicKey known(id, piece["public_key"]);
  const std::string secret = PrivateKey(piece["private_key"]);
  if (Rows<DnssecKeyTable>(zone->Own()).size() >= MaxKeys) throw axo_err::Value("elid", "key");
  Number(piece, "size", 4096);
  // Number has no lower limit, so a period of 0 is refused here.
  if (str::Int(Number(piece, "period", 120)) < 1) throw axo_err::Value("period", piece["period"]);

  const auto key = Database().Get<DnssecKeyTable>();
  key->New();
  key->Domain = zone->Id;
  key->Type = known.Type();
  key->KeyTag = known.Tag();
  key->Algorithm = known.algorithm;
  for (const auto& name : KeyFlags) key->FieldByName(name)->Set(str::OnOff(piece[name] == "on"));
  for (const auto& name : KeyNumbers) key->FieldByName(name)->Set(Number(piece, name, 99999999999));
  key->Post();

  const auto record = Database().Get<DnssecRecordTable>();
  record->New();
  record->Domain = zone->Id;
  record->Key = key->Id;
  record->RecordName = "DNSKEY";
  record->KeyTag = known.Tag();
  record->Flags = str::Str(known.flags);
  record->Protocol = str::Str(known.protocol);
  record->Algorithm = known.algorithm;
  record->Data = known.data;
  record->Post();

  // The name server gets the key last, when both rows are stored: the file name needs the record's
  // algorithm and tag, the import the key's type and state. What it is called there is known only
  // now, hence the second Post.
  key->Identifier = id.server->SignsItself() ? ImportKey(id, *key, secret) : WriteKeyFiles(id, *record, secret);
  key->Post();
}

void RestoreRecord(const ZoneId& id, const SignedZone& zone, StringMap& piece) {
  const Record ds = Normalize({.type = "DS",
                               .addr = piece["data"],
                               .values = {{"ds_key_tag", piece["key_tag"]},
                                          {"ds_algorithm", piece["algorithm"]},
                                          {"ds_digest_type", piece["digest_type"]}}},
                              id.name, nullptr);
  const auto key = Database().Get<DnssecKeyTable>();
  // The tag goes into the condition as plain text, so it must be the one from `ds`, which
  // Normalize has reduced to digits without leading zeros, and not the one from the piece. The key
  // itself has to be restored before its DS.
  if (!key->DbFind(zone->Own() + " AND type='ksk' AND key_tag=" + ds.values.at("ds_key_tag")))
    throw axo_err::Value("key_tag", piece["key_tag"]);

  const auto record = Database().Get<DnssecRecordTable>();
  const std::string digest_type = ds.values.at("ds_digest_type");
  // One row for a key and digest type: a second DS of type 2 for the same key overwrites the
  // first.
  if (!record->DbFind("core_dnssec_key=? AND digest_type=?", key->Id, digest_type)) record->New();
  record->Domain = zone->Id;
  record->Key = key->Id;
  record->RecordName = "DS";
  record->KeyTag = key->KeyTag;
  record->Algorithm = key->Algorithm;
  record->DigestType = digest_type;
  record->Data = ds.addr;
  record->Post();
}

/// PowerDNS's own store, which stays when the server goes. While it is open, this thread reaches files only as the
/// owner of its folder, who could lead root anywhere in there.
class PdnsKeys {
 public:
  axo_db::Connection* operator->() const { return keys_.get(); }

 private:
  static std::shared_ptr<axo_db::Connection> Open() {
    const std::string path = Folder + "/keys.sqlite3";
    // SQLite would create a missing file and open it empty, so absence is reported before
    // connecting.
    if (!axo_file::Exists(path)) throw axo_err::Missed("file", path);
    return axo_db::Connect({.type = "sqlite", .db = path});
  }

  inline static const std::string Folder = "/var/lib/powerdns/dnssec";
  const axo_file::Info folder_{Folder, 0};
  // The order of these members matters. The folder's owner is read first, then the thread takes on
  // that owner's rights, and only then is the store opened. Destruction runs the other way, so the
  // connection closes while those rights still hold.
  const axo_file::FilesAs owner_{folder_.Owner(), folder_.Group()};
  const std::shared_ptr<axo_db::Connection> keys_ = Open();
};

void ForgetPdnsKeys(const std::string& zone) {
  if (zone.empty()) return;
  const PdnsKeys keys;
  for (const char* table : {"cryptokeys", "domainmetadata"})
    keys->Query("DELETE FROM " + std::string(table) + " WHERE domain=?", zone);
}

std::string Secret(const ZoneId& id, const DnssecKeyTable& key) {
  if (!id.server->SignsItself()) return axo_file::Read(id.KeyFolder() + '/' + key.Identifier + ".private");
  if (id.server == &CurrentServer()) return Order({"pdnsutil", "export-zone-key", id.name, key.Identifier});
  // The temporary PdnsKeys lives to the end of this whole expression, so the answer is read while
  // the store is still open. Asking for the domain too keeps a number that now belongs to another
  // zone from matching.
  return PdnsKeys()
      ->Query("SELECT content FROM cryptokeys WHERE id=? AND domain=?", int(str::Int(key.Identifier)), id.name)
      ->Str();
}

void Collect(const ZoneId& id, DnssecData& data) {
  const DnssecParam param = Connect("").GetDnssecParam();
  data = {.params = {{"server", id.server->kind}}};
  data.settings["ksk"] = {
      {"type", "ksk"}, {"algorithm", param.algorithm}, {"size", param.ksk_size}, {"period", param.ksk_period}};
  data.settings["zsk"] = {
      {"type", "zsk"}, {"algorithm", param.algorithm}, {"size", param.zsk_size}, {"period", param.zsk_period}};
  const SignedZone zone = FindSigned(id);
  if (zone->Eof()) return;
  data.params["published"] = zone->Published.AsString();

  for (const auto& record : Rows<DnssecRecordTable>(zone->Own())) {
    // Padded with zeros so that order as text is order by number: "0000000009" sorts before
    // "0000000010", while "9" would sort after "10".
    const std::string place = str::Format("%010d", int(record->Id));
    if (record->RecordName == "DS") {
      data.records[place] = Columns(*record, {"key_tag", "algorithm", "digest_type"});
      data.records[place]["data"] = Data(*record);
      continue;
    }
    const auto key = Database().Get<DnssecKeyTable>(record->Key.AsString());
    // The key for which the parent vouches comes last: PowerDNS shows each at once, and with that one resolvers trust
    // what they see, and remember it.
    const std::string turn = key->Type == "ksk" && key->Active ? "1-" : "0-";
    // An active ksk with record 42 becomes "1-0000000042" and so sorts after a zsk's
    // "0-0000000050".
    StringMap& fields = data.keys[turn + place] = Columns(*key, {"type", "key_tag", "algorithm"});
    fields.merge(Columns(*key, KeyFlags));
    fields.merge(Columns(*key, KeyNumbers));
    fields["public_key"] = DnskeyLine(id, *record);
    // The same filter as on restoring, so a key that a restore would refuse for its private part
    // already fails here, while the original still exists.
    fields["private_key"] = PrivateKey(Secret(id, *key));
  }
  for (const auto& banner : Rows<DnssecBannerTable>(zone->Own()))
    data.banners[banner->Banner] = Columns(*banner, {"banner", "datetime"});
}

/// The zone on the name server that has signed it, if that is another one than now.
std::optional<ZoneId> Elsewhere(const DnssecDomainTable& zone) {
  // A zone belongs to the server whose master file its OriginalFile names. Servers are told apart
  // by address, so FindServer and CurrentServer must yield the same objects.
  for (const char* kind : {"named", "pdns"}) {
    const ZoneId id{&FindServer(kind), zone.ViewName, zone.Domain};
    if (id.server != &CurrentServer() && zone.OriginalFile == id.MasterFile()) return id;
  }
  return {};
}

/// The zones of which BIND serves the plain files, as when it got them back from a server that didn't start.
StringSet ServedPlain() {
  StringSet names;
  ZoneId id{&CurrentServer(), DefaultViewName, ""};
  if (id.server->SignsItself()) return names;
  const auto statement = FindStatement(id);
  for (statement->First(); !statement->Eof(); statement->Next()) {
    // Brought to the form of the Domain column, with which SignedElsewhere compares it.
    // MasterFile() below depends on the name set here.
    id.name = DropLastDot(str::Lower(statement->name.Str()));
    if (statement->file.Str() == id.MasterFile()) names.insert(id.name);
  }
  return names;
}

}  // namespace

void ForgetSlaveSignatures(const ZoneId& id) {
  if (!id.server->SignsItself()) return;
  // PRESIGNED tells PowerDNS that a zone brings its signatures along, so it wouldn't sign such a
  // zone itself. The lambda runs at the commit and opens the store just for this query.
  Change::Get().AtCommit("let '" + id.name + "' be signed", [name = id.name] {
    PdnsKeys()->Query("DELETE FROM domainmetadata WHERE kind='PRESIGNED' AND domain=?", name);
  });
}

std::vector<SignedZone> SignedElsewhere() {
  auto zones = Rows<DnssecDomainTable>("status<>'off' AND type='master'");
  const StringSet plain = ServedPlain();
  std::erase_if(zones, [&](const SignedZone& zone) {
    // A zone in "queue" still waits for its signing, so being served from its plain file is no
    // sign of a loss.
    const bool is_plain = zone->Status != "queue" && zone->ViewName == DefaultViewName && plain.contains(zone->Domain);
    return !is_plain && !Elsewhere(*zone);
  });
  return zones;
}

// Moves a zone's keys to the current server by way of the backup's own path: Collect reads them
// from the old server, and SetDnssecData restores them piece by piece with the same checks. If no
// other server has the zone, its keys are here already and a new signing is enough.
void TakeSigningOver(const SignedZone& zone) {
  if (zone->Status == "off") return;
  const auto before = Elsewhere(*zone);
  if (!before) {
    if (zone->Status == "queue") return;
    zone->UpdateTime = 0;  // it has the keys, and the upkeep signs it
    return zone->Post();
  }
  DnssecData data;
  // Has to come before the deletions below, since it reads those rows and, by their Identifier,
  // the secrets.
  Collect(*before, data);
  for (const auto& key : Rows<DnssecKeyTable>(zone->Own())) key->Delete();
  const Server& server = CurrentServer();
  if (server.SignsItself()) ForgetPdnsKeys(before->name);  // of an earlier time

  View view = Connect("").DefaultView();
  view.Assert(before->name);
  const std::string owner = zone->User;
  const auto bring = [&](const std::string& kind, StringMap piece) {
    piece["elid"] = kind;
    view.SetDnssecData(piece, owner);
  };
  // RestoreParams refuses pieces from another kind of server, and these still bear the old one's.
  data.params["server"] = server.kind;
  bring("params", data.params);
  // Keys go before records, because RestoreRecord looks up the ksk to which a DS belongs.
  for (const auto& [place, key] : data.keys) bring("key", key);
  for (const auto& [place, record] : data.records) bring("record", record);
  for (const auto& [name, banner] : data.banners) bring("banner", banner);
  if (!server.SignsItself()) Change::Get().Renew({&server, view.Name(), before->name});
  view.Resign(view.Name(), {});

  // Whoever has a zone of that name later must not get these keys with it.
  Change::Get().AtCommit("forget the old keys of '" + before->name + "'", [before] {
    // Waits for the commit, so that a change which is undone leaves the old server's keys where
    // they were.
    if (before->server->SignsItself()) return ForgetPdnsKeys(before->name);
    axo_file::Remove(before->KeyFolder());
    axo_file::RemoveFile(before->SignedFile());
  });
}

void View::GetDnssecData(DnssecData& data) const {
  Collect(Selected(), data);
}

void View::SetDnssecData(const StringMap& given, const std::string& owner) {
  LockZones();
  const ZoneId& id = Selected();
  StringMap piece = given;
  const std::string kind = piece["elid"];
  if (kind == "params") return RestoreParams(id, piece, owner);

  // Without its "params" a backup's keys would mingle with those that the zone has.
  const SignedZone zone = FindSigned(id);
  // Records and banners need just a zone that is signed or queued, while a key also needs a
  // restore begun by "params". An unknown kind passes here and is refused below.
  if (zone->Eof() || zone->Status == "off" || (kind == "key" && !zone->IsRestored()))
    throw Fail("dnssec_keys", id.name);
  if (kind == "key") return RestoreKey(id, zone, piece);
  if (kind == "record") return RestoreRecord(id, zone, piece);
  if (kind != "banner") throw axo_err::Value("elid", kind);
  // The others tell of failures that the new signing ends.
  if (piece["banner"] == "dnssec_banner_unpublished" || piece["banner"] == "dnssec_banner_resign_rollover")
    zone->AddBanner(piece["banner"], str::Int64(piece["datetime"]));
}

}  // namespace tvo_dns
