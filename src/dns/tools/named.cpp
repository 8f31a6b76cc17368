/*
 * Signs zones for BIND with its command line tools: dnssec-keygen puts key files into a directory
 * of the zone, and dnssec-signzone makes a signed copy of the zone's file from them. KeyCommit
 * then reads the key file and, for a KSK, the DS file left by the signer, and records both in the
 * panel. Files made on the way are registered with OnRollback, so that a failure later on removes
 * them or puts back the former text.
 */
#include <dns/change.h>
#include <dns/tools/tvodns_dnssec.h>
#include <libaxo/axouser.h>

#include <ctime>

namespace {

/// BIND serves what is signed, and needs no keys.
const axo_file::Attrs RootsAlone(0700);

/// BIND may be told to read its zones at any moment, so the file is never missing or half written.
void Install(const std::string& path, const std::string& text, const axo_file::Attrs& attrs) {
  // Read before the replacement, as the rollback needs the former text. Empty text counts as no
  // file, and then the rollback removes the new one.
  const std::string before = axo_file::ReadAny(path);
  axo_file::Replace(path, text, &attrs);
  OnRollback([=] {
    if (before.empty()) return axo_file::RemoveFile(path);
    // A file that has been removed in the meantime is not brought back.
    if (axo_file::Exists(path)) axo_file::Replace(path, before, &attrs);
  });
}

/// Slaves fetch new signatures only under a new serial number.
std::string TakeOriginal(const DnssecDomainInfo& zone) {
  // Held until the return, so that the serial is raised under the lock for zone files.
  axo_file::Lock lock;
  lock.DoLock(tvo_dns::ZonesLock, true);
  return tvo_dns::RaiseSerial(zone.domain, zone.original_file);
}

// Key files from dnssec-keygen begin with comment lines, so the first line left is the record
// itself.
StringVector Records(const std::string& text) {
  auto lines = str::Split<StringVector>(text, "\n");
  std::erase_if(lines, [](const std::string& line) { return line.empty() || line.starts_with(';'); });
  return lines;
}

}  // namespace

NamedDnssecDomain::NamedDnssecDomain(axo_client::Local& client, const std::string& domain, const std::string& view)
    : DnssecDomain(client, domain, view), named_user(NamedUser()) {
  if (named_user.empty()) throw axo_err::Error("empty_named_uid");
  const std::string keys_dir = axo_file::ConcatPath(axo_file::SplitPath(info_.original_file).first, "keys");
  zone_key_dir = axo_file::ConcatPath(keys_dir, tvo_dns::FileName(domain));
  AXO_DEBUG(dns_logger, "DTest: keys_dir = '%s'", keys_dir.c_str());
  AXO_DEBUG(dns_logger, "DTest: zone_key_dir = '%s'", zone_key_dir.c_str());
  // Only the common directory is made here; the zone's own one waits for its first key in
  // CreateKey.
  axo_file::MkDir(keys_dir, &RootsAlone);
}

// The tools read such a time as UTC, hence gmtime_r. Noon on 31 January 2025 becomes
// "20250131120000": 14 digits and the closing zero fit into the 16 bytes.
std::string NamedDnssecDomain::TimeToString(const axo_date::DateTime& time) {
  const std::time_t seconds = long(time);
  std::tm utc;
  char text[16];
  return {text, std::strftime(text, sizeof text, "%Y%m%d%H%M%S", gmtime_r(&seconds, &utc))};
}

void NamedDnssecDomain::Sign(const tvo_dns::DnssecParam& param) {
  DNS_TRACE();
  SignWithNewKeys(param, [this] { UpdateSignature(); });
}

tvo_dns::DnssecParam NamedDnssecDomain::unsign() {
  const auto param = DnssecDomain::unsign();
  // All of the zone's keys go with the directory, so signing again takes new keys, and DS records
  // of the old ones won't match them.
  axo_file::Remove(zone_key_dir);
  axo_job::Commit();
  AddDnssecBanner("dnssec_banner_resign_rollover");
  return param;
}

void NamedDnssecDomain::CreateKey(DnssecKey& key) {
  DNS_TRACE();
  StringVector argv{FindTool("dnssec-keygen", "fail_to_find_dnssec_keygen")};
  if (key.type == "ksk") argv.insert(argv.end(), {"-f", "KSK"});
  argv.insert(argv.end(), {"-K", zone_key_dir, "-a", tvo_dns::GetAlgorithmName("named", key.algorithm)});
  if (tvo_dns::HaveAlgorithmSize(key.algorithm)) argv.insert(argv.end(), {"-b", key.size});
  argv.insert(argv.end(),
              {"-P", TimeToString(key.publish_time), "-A", TimeToString(key.activate_time), "-I",
               TimeToString(key.inactive_time), "-D", TimeToString(key.delete_time), "-q", "-n", "ZONE", info_.domain});
  if (!axo_file::Exists(zone_key_dir)) new axo_job::CreateDir(zone_key_dir, &RootsAlone);

  const auto [ok, output] = RunTool(argv);
  for (const std::string& line : str::Split<StringVector>(output, "\n")) {
    // On success the tool prints the base name of the key's files, such as
    // "Kexample.com.+013+04711". Other lines are messages for the log.
    if (ok && line.starts_with('K') && line.find(' ') == line.npos) {
      key.identifier = line;
    } else {
      AXO_LOG(dns_logger, WARNING, "%s", line.c_str());
    }
  }
  if (!ok) throw axo_err::Error("fail_to_add_key_to_zone", info_.domain);
  if (key.identifier.empty()) throw axo_err::Error("fail_to_get_filename_with_key", info_.domain);
  AXO_DEBUG(dns_logger, "DTest: output = '%s'", output.c_str());
  // The tag follows the last plus sign. Going through a number turns "04711" into "4711", the form
  // that DS lines have and KeyCommit compares with.
  key.key_tag = str::Str(std::stol(str::CRGetWord(key.identifier, '+')));
  OnRollback([path = Beside(key.identifier)] {
    for (const char* end : {".key", ".private"}) axo_file::RemoveFile(path + end);
  });
}

void NamedDnssecDomain::UpdateSignature() {
  DNS_TRACE();
  // Signatures outlive the next planned update by OverlapDays, so a late run doesn't leave the
  // zone with expired ones.
  const axo_date::DateTime next_update = axo_date::DateTime().AddMonth(1);
  const axo_date::DateTime end = axo_date::DateTime(next_update).AddDays(tvo_dns::OverlapDays);
  if (!axo_file::Exists(zone_key_dir)) throw axo_err::Error("fail_to_find_the_keys");
  StringVector argv{FindTool("dnssec-signzone", "fail_to_find_dnssec_signzone"), "-e", TimeToString(end)};

  // The signer signs with each key that it finds in the zone, whatever the key's dates.
  std::string text = TakeOriginal(info_);
  for (axo_file::Dir dir(zone_key_dir); dir.Read();)
    if (dir.HasPrefix("K") && dir.HasExt(".key")) text += "$INCLUDE " + dir.FullName() + '\n';
  const std::string copy = Beside(tvo_dns::FileName(info_.domain)), output = copy + ".signed";
  const auto tidy = [=] {
    for (const auto& path : {copy, output}) axo_file::RemoveFile(path);
  };
  // Registered before the first write, so a failure at any later step leaves neither file behind.
  OnRollback(tidy);
  axo_file::Replace(copy, text);

  if (info_.has_nsec3) argv.insert(argv.end(), {"-A", "-3", tvo_dns::Nsec3Salt()});
  // "-N keep" leaves the serial alone, since TakeOriginal has already raised it. "-d" puts the DS
  // file among the keys, and the output gets the default name, the copy's with ".signed".
  argv.insert(argv.end(), {"-N", "keep", "-K", zone_key_dir, "-d", zone_key_dir, "-o", info_.domain, "-t", copy});
  if (const auto signer = RunTool(argv); !signer.ok) {
    AXO_LOG(dns_logger, WARNING, "%s", signer.output.c_str());
    throw axo_err::Error("fail_to_sign_zone_file", info_.domain);
  }

  // Root owns both, and BIND gets in through its group: it can read the signed zone but not change
  // it.
  const axo_file::Attrs folder(0750, 0, axo_user::Gid(named_user)), file(0640, 0, folder.group());
  axo_file::MkDir(axo_file::SplitPath(info_.signed_file).first, &folder);
  Install(info_.signed_file, axo_file::Read(output), file);
  tidy();
  SetUpdateTime(next_update);
}

// For a KSK the zone must have been signed with the key by now, as it is dnssec-signzone that
// writes the DS file. The key file is checked before Send, so an unreadable one leaves no key in
// the panel.
void NamedDnssecDomain::KeyCommit(DnssecKey& key) {
  DNS_TRACE();
  const std::string key_file = Beside(key.identifier + ".key");
  const StringVector dnskey = Records(axo_file::ReadE(key_file));
  if (dnskey.empty()) throw axo_err::Error("fail_to_read_records", key_file);
  key.Send(client_);
  AXO_DEBUG(dns_logger, "DTest: file records = '%s'", dnskey.front().c_str());
  DnssecRecord::Parse(key, "DNSKEY", dnskey.front()).Send(client_);
  if (key.type != "ksk") return;

  const std::string ds_file = Beside("dsset-" + tvo_dns::FileName(info_.domain) + '.');
  const std::string text = axo_file::ReadE(ds_file);
  if (text.empty()) AXO_LOG(dns_logger, ERROR, "Fail to read DS-records '%s'", ds_file.c_str());
  AXO_DEBUG(dns_logger, "DTest: data ds_file = '%s'", text.c_str());
  // The file has DS records of the zone's other KSKs too, so only those with this key's tag are
  // sent.
  for (const std::string& line : Records(text))
    if (const auto record = DnssecRecord::Parse(key, "DS", line); record.key_tag == key.key_tag) record.Send(client_);
}

void NamedDnssecDomain::ChangeActiveKeys(const std::string& type) {
  DNS_TRACE();
  // There is nothing to switch in the files: UpdateSignature includes each key it finds, active or
  // not.
  FlipKeys(type, [](const std::string&, bool) {});
}

void NamedDnssecDomain::DeleteKey(const std::string& identifier, const std::string& key_tag) {
  DNS_TRACE();
  AXO_DEBUG(dns_logger, "DTest: identifier = '%s'", identifier.c_str());
  for (const char* end : {".key", ".private"}) axo_file::RemoveFile(Beside(identifier + end));
  ForgetKey(key_tag);
}
