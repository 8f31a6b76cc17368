// The road of an archive: objects first, then the files, mail and databases that need them.
#include "archive4.h"

#include <backup_common/convert/objects.h>
#include <core/backup/metadata/query.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream_misc.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/auth.h>
#include <tvoapi/output.h>
#include <tvodb/tvodb.h>
#include <unistd.h>
#include <userimport/transport/letters.h>
#include <userimport/transport/source.h>

#include <ctime>
#include <istream>
#include <limits>
#include <mutex>
#include <optional>
#include <string_view>

#include "wizard.h"

namespace tvopriv_action_userimport {

using axo_file::safe::Folder;
using axo_xml::XmlNode;
using str::url::Encode;

namespace {

constexpr size_t LargestOfCustomer = 1 << 20;  // of his list: as a document it takes forty times as much
constexpr size_t LongestComplaint = 2000;

/// A name from the archive that leads nowhere else.
bool IsPlain(const std::string& name) {
  return !name.empty() && name.front() != '/' && axo_file::GoodPath(name) == name &&
         ("/" + name + "/").find("/../") == std::string::npos;
}

/// By what the file begins with; nothing for one that isn't packed.
StringVector Unpacking(const ResHandle& file) {
  char start[3] = {};
  if (pread(file, start, sizeof start, 0) != sizeof start) return {};
  if (start[0] == '\x1f' && start[1] == '\x8b') return {"--gzip"};
  if (std::string(start, 3) == "BZh") return {"--bzip2"};
  return {};
}

/// Has tar give a sign of life with each ten megabytes.
const std::string Signs = "--checkpoint=1000";

/// The files that a tar leaves in part, by what it says with "--verbose". The next import would take them for whole.
struct Partial {
  /// Whether the line is a complaint.
  bool Read(std::string_view line) {
    const bool is_name = !line.starts_with("tar: "), is_skipped = line.ends_with(": skipping existing file");
    if (is_name || is_skipped) last = is_name ? line : "";
    for (const char* words : {": Cannot write: ", ": Wrote only "})
      if (!is_name && line.find(words) != line.npos) backup2::NoteCut(cut, last);
    return !is_name && !is_skipped;
  }

  std::string last;  // that it has begun to write
  StringSet cut;
};

/// What a program complains of, or the beginning of it. Ends one that would fill the disk of that folder: a page of
/// zeros packs well.
std::string Complaint(axo_proc::Execute& program, const std::string& folder, Partial* files = nullptr) {
  std::string said;
  bool is_full = false;
  auto& out = program.Out();
  char line[4097];
  while (out.getline(line, sizeof line) || !(out.eof() || out.bad())) {
    if (!out) out.clear();  // the rest of a longer one follows
    if (!is_full && axo_file::IsFull(folder)) {
      is_full = true;
      program.Terminate();
    }
    if (!std::string_view(line).starts_with("tar: Read checkpoint ") && (!files || files->Read(line)))
      said.append(std::string(line) + "\n", 0, LongestComplaint - said.size());
  }
  if (is_full) throw axo_err::Error("userimport", "no_room");
  return said;
}

/// A customer has one import at a time: each takes memory and a processor.
class OnlyOne {
 public:
  explicit OnlyOne(const std::string& user) : user_(user) {
    const std::lock_guard lock(lock_);
    if (!busy_.insert(user).second) throw axo_err::Error("userimport", "user_busy", user);
  }
  ~OnlyOne() {
    const std::lock_guard lock(lock_);
    busy_.erase(user_);
  }
  OnlyOne(const OnlyOne&) = delete;
  OnlyOne& operator=(const OnlyOne&) = delete;

 private:
  static inline std::mutex lock_;
  static inline StringSet busy_;
  const std::string user_;
};

}  // namespace

void ImportAxo4Arc::CheckAccess(Session& ses) {
  const int level = ses.auth.level();
  by_himself_ = level <= axo_access::User;
  user_ = by_himself_ ? ses.auth.name() : ses.Param("user");
  account_ = tvo_db::UserByName(user_);
  if (account_->Level != axo_access::User || (user_ != ses.auth.name() && !tvo_api::IsOwner(ses.auth, user_)))
    throw axo_err::Value("user", user_);

  std::string path = ses.Param("path");
  const std::string home = account_->Home;
  // Root opens it, and what is in it becomes the customer's.
  if (!path.starts_with('/') || level < axo_access::Super) {
    if (path.starts_with(home + "/")) path.erase(0, home.size() + 1);
    if (!IsPlain(path)) throw axo_err::Error("file", "access_denied", ses.Param("path"));
    const auto file = axo_file::safe::GetFile(account_->GetHome(), path);
    archive_ = file ? file.fd() : ResHandle();
  } else {
    if (!test::Path(path)) throw axo_err::Value("path", path);
    const axo_file::Info info(path, axo_file::IgnoreMissed);
    archive_ = !info.IsMissed() && info.IsFile() ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : ResHandle::BadHandle;
  }
  if (!archive_) throw axo_err::Error("userimport", "fileopen", path);
  path_ = path;
  source_file_ = axo_file::RealPath("/proc/self/fd/" + str::Str(archive_.fd()));
}

void ImportAxo4Arc::PrepareForm(Session& ses) {
  OfferAddresses(ses);
  if (ses.auth.level() <= axo_access::User) return;
  ses.NewSelect("user");
  if (ses.conn.format().IsHtml()) ses.AddChildNode("val", "");  // or the first one would get it from who forgets to choose
  for (const auto& row : tvo_api::InternalCall(ses, "user", "filter=off").GetNodes("/doc/elem/name"))
    ses.AddChildNode("val", row.Str());
}

void ImportAxo4Arc::ValidateForm(Session&) {}

std::string ImportAxo4Arc::GetIpList(std::string, const std::string& separator) {
  return str::Join(addresses_, separator);
}

// ---- The archive

void ImportAxo4Arc::RequireUser() const {
  if (!tvopriv_action_metadata::MayGoOn(account_->Id.AsString(), by_himself_)) throw axo_err::Access("user", user_);
}

axo_proc::Execute ImportAxo4Arc::Tar(const StringVector& arguments, int flags) const {
  RequireUser();
  // Every run reads the file that was checked, whatever its name leads to by now.
  lseek(archive_, 0, SEEK_SET);
  StringVector line = {"stdbuf", "-oL", "tar", path_.ends_with(".tbz2") || path_.ends_with(".tar.bz2") ? "-jf" : "-zf",
                       "-"};
  line.insert(line.end(), arguments.begin(), arguments.end());
  axo_proc::Execute tar(line, flags);
  tar.SetUser(user_).SetDir(account_->Home).SetEnv({{"LANG", "C.UTF-8"}}).RedirectInTo(archive_);
  return tar;
}

std::string ImportAxo4Arc::GetFileContent(const std::string& member, size_t largest) const {
  try {
    auto tar = Tar({"--extract", "--to-stdout", "--", member}, axo_proc::Execute::OutPipe);
    const auto content = axo_stream::ReadAtMost(tar.Out(), largest);
    if (!content) {
      tar.Terminate();
      throw axo_err::Value("size", member);
    }
    if (tar.Result() == 0) return *content;
  } catch (const axo_err::Error&) {  // it is in the log
  }
  throw axo_err::Error("userimport", "extract_file", member);
}

axo_xml::Xml ImportAxo4Arc::GetXmlFromArchive(const std::string& member, size_t largest) const {
  const std::string text = GetFileContent(member, largest);
  try {
    if (!text.empty()) return axo_xml::XmlString(text);
  } catch (const axo_err::Error&) {  // it is in the log
  }
  throw axo_err::Error("userimport", "extract_file", member);
}

StringSet ImportAxo4Arc::Lacking(StringSet names) const {
  auto tar = Tar({"--list", "--quoting-style=literal"}, axo_proc::Execute::OutPipe);
  auto& out = tar.Out();
  char line[4097];
  while (out.getline(line, sizeof line) || !(out.eof() || out.bad())) {
    if (out) {
      names.erase(line);
      continue;
    }
    out.clear();  // nobody has files with such long names
    out.ignore(std::numeric_limits<std::streamsize>::max(), '\n');
  }
  if (tar.Result() != 0) throw axo_err::Error("userimport", "fileopen", path_);
  return names;
}

axo_xml::XPath ImportAxo4Arc::Items(const char* kind, const char* func) {
  const auto items = content_.GetNodes("/doc/" + std::string(kind) + "/item");
  return items.empty() || Knows(func) ? items : content_.GetNodes("/none");
}

// ---- The import

void ImportAxo4Arc::AddProgress(Session& ses, const char* name) {
  ses.ProgressAddDone(1);
  ses.ProgressSetComment(name);
}

void ImportAxo4Arc::RunBatch(Session& ses) {
  AddProgress(ses, "action");
  ses.ProgressAddSteps(static_cast<int>(steps_.size()));
  for (const auto& step : std::exchange(steps_, {})) {
    RequireUser();
    step->Execute();
    ses.ProgressAddDone(1);
  }
}

void ImportAxo4Arc::DoImport(Session& ses) {
  CheckAccess(ses);
  replace_ = ses.Checked("overwrite");
  addresses_ = str::Split<StringList>(ses.Param("ipaddrs"), ",");
  AXO_LOG(logger, INFO, "Importing data for user '%s' from Panvera 4 archive '%s'", user_.c_str(), path_.c_str());
  std::optional<OnlyOne> only;
  const bool is_customer = ses.auth.level() <= axo_access::User;
  if (is_customer) only.emplace(user_);
  content_ = GetXmlFromArchive("PBKP_CONTENT", is_customer ? LargestOfCustomer : LargestMember);
  StringSet named;
  for (const auto& name : content_.GetNodes("/doc/*/item/filename")) named.insert(name.Str());
  named.erase("");
  // What is replaced here must be able to come.
  if (const StringSet lacking = Lacking(named); replace_ && !lacking.empty())
    throw axo_err::Error("userimport", "extract_file", *lacking.begin());

  ses.ProgressAddSteps(15);
  ses.ProgressSetComment("dns");
  auto zones = Items("zones", "domain");
  PrepareDNS(ses, zones, {});

  AddProgress(ses, "www_delete");
  StringSet skip, certificates;
  StringVector parts;
  auto sites = Items("wwwdomain", "webdomain");
  std::string old_home = account_->Home;  // there his account can have had another name, or its home another place
  for (const auto& site : sites) {
    const std::string root = site.Text("docroot");
    if (const size_t end = root.rfind("/data/www/"); end != root.npos) old_home = root.substr(0, end + 5);
    MovePath(site.FindNode("docroot"), old_home, "");
  }
  DeleteWWW(ses, sites, "domain", skip);
  AddProgress(ses, "ssl");
  PlanCertificates(ses, certificates);
  AddProgress(ses, "www");
  PrepareWWW(ses, sites, skip, certificates);
  AddProgress(ses, "www_redirect");
  auto redirects = content_.GetNodes("/doc/wwwredirect/item");
  PrepareWWWRedirect(ses, redirects, sites, skip);
  AddProgress(ses, "www_errpage");
  auto pages = content_.GetNodes("/doc/wwwerrpage/item");
  PrepareWWWErrPage(ses, pages, sites, skip);

  AddProgress(ses, "emaildomain");
  StringMap homes;
  PlanMail(ses, homes, parts);
  AddProgress(ses, "ftp");
  auto accounts = Items("ftp", "ftp.user");
  PrepareFtp(ses, accounts);
  AddProgress(ses, "cron");
  auto jobs = Items("cron", "scheduler");
  for (const auto& job : jobs) MovePath(job.FindNode("name"), old_home, account_->Home);
  PrepareCron(ses, jobs);
  parts_ = account_->GetHome().MkTmpFolder(".userimport", axo_file::Attrs(0700, account_->Uid, account_->Gid));
  // The first batch deletes what is replaced, letters too.
  const auto mail = UnpackMail(homes, std::exchange(parts, {}));
  RunBatch(ses);
  PlanRecordsOfZones(ses);
  RunBatch(ses);

  AddProgress(ses, "files");
  auto mysql = Items("mysql", "db"), postgresql = Items("postgresql", "db");
  LoadDatabases(ses, "MySQL", mysql, parts);
  LoadDatabases(ses, "PostgreSQL", postgresql, parts);
  named.insert({".backup.conf", "PBKP_CONTENT", "PBKP_XML_LISTING"});
  ExtractFiles(named);
  if (const std::string trouble = ExtractParts(parts); !trouble.empty()) {
    PushError(axo_err::Error("userimport", "extract_all", trouble));
    if (replace_) steps_.clear();  // half a dump may load, and would take a whole database's place
  }
  if (old_home != account_->Home.AsString()) MovePaths(old_home);
  AddProgress(ses, "files_email");
  ExtractEmailBoxLocal(mail);
  AddProgress(ses, "db");
  RunBatch(ses);
  RepairDirAccess();
  SaveStat();
}

void ImportAxo4Arc::PlanCertificates(Session& ses, StringSet& known) {
  auto certs = Items("cert", "sslcert");
  size_t room = LargestMember / 4;  // for all together: they stay in memory, some times over
  const auto read = [&](const std::string& member) {
    std::string text = GetFileContent(member, room);
    room -= text.size();
    return text;
  };
  for (const auto& cert : certs) {
    StringMap members;  // by their type
    for (auto child = cert.FirstChild(); child; child = child.Next()) {
      if (!child.IsNode() || child.Name() != "filename") continue;
      members[child.GetProp("type")] = child.Str();
    }
    if (members["cert"].empty() || members["key"].empty()) {
      AXO_DEBUG(logger, "cert file '%s' key file '%s'", members["cert"].c_str(), members["key"].c_str());
      PushError(axo_err::Error("userimport", "missed_cert_file", cert.Text("elid")));
      continue;
    }
    const std::string text = read(members["cert"]);
    AXO_DEBUG(logger, "cert content '%s'", text.c_str());
    cert.AppendChild("certtext", text);
    cert.AppendChild("keytext", read(members["key"]));
  }
  PrepareSSL(ses, certs, known);
}

void ImportAxo4Arc::PlanMail(Session& ses, StringMap& homes, StringVector& files) {
  if (const auto boxes = content_.GetNode("/doc/email"))
    for (const auto& group : content_.GetNodes("/doc/emailgroup/item"))
      AddGroup(boxes, "item", {group.Text("elid"), group.Text("name"), group.Text("domain"), group.Text("members")});
  StringMap known;
  auto domains = Items("emaildomain", "emaildomain");
  PrepareEmailDom(ses, domains, known);
  AddProgress(ses, "email");
  auto boxes = Items("email", "email");
  PrepareEmailBox(ses, boxes, homes, files, known);
}

void ImportAxo4Arc::PlanRecordsOfZones(Session& ses) {
  auto records = content_.GetNodes("/doc/zones/item/record");
  if (records.empty() || !tvo_api::HasAction("domain")) return;
  std::string addresses;
  for (const auto& address : content_.GetNodes("/doc/wwwdomain/item/*[self::ip or self::ip6]"))
    str::inpl::Append(addresses, address.Str(), " ");
  ImportDNSRecords(ses, records, addresses);
}

// ---- Files and mail

void ImportAxo4Arc::ExtractFiles(const StringSet& excluded) {
  // Root goes on writing his logs, so these are never replaced.
  for (const bool overwrite : {true, false}) {
    if (overwrite && !replace_) continue;
    if (overwrite) backup2::OpenFolders(user_, account_->Home);
    StringVector line = {"--extract",  "--no-same-owner", "--warning=no-timestamp",
                         Signs,        "--verbose",       "--quoting-style=literal",
                         "--anchored", "--no-wildcards",  overwrite ? "--overwrite-dir" : "--skip-old-files"};
    for (const std::string& name : excluded) line.push_back("--exclude=" + name);
    if (overwrite) line.push_back("--exclude=logs");
    line.insert(line.end(), {"--wildcards", "--exclude=php-bin/*"});
    auto tar = Tar(line, axo_proc::Execute::OutAndErr);
    Partial files;
    const std::time_t began = std::time(nullptr);
    const auto clean_up = [&](const std::string& last) {
      backup2::RemoveLeft(user_, account_->Home, files.cut, last, began, std::time(nullptr));
    };
    try {
      const std::string said = Complaint(tar, account_->Home, &files);
      if (tar.Result() != 0) PushError(axo_err::Error("userimport", "extract_all", said));
    } catch (const axo_err::Error&) {
      clean_up(files.last);
      throw;
    }
    clean_up("");
  }
}

std::string ImportAxo4Arc::ExtractParts(const StringVector& members) {
  StringVector line = {"--extract", "--no-same-owner", "--warning=no-timestamp", Signs, "-C", parts_.name(), "--"};
  const size_t options = line.size();
  for (const std::string& member : members)
    if (IsPlain(member)) line.push_back(member);
  if (line.size() == options) return {};
  auto tar = Tar(line, axo_proc::Execute::OutAndErr);
  const std::string said = Complaint(tar, account_->Home);
  return tar.Result() == 0 ? "" : "tar: " + said;
}

StringMap ImportAxo4Arc::UnpackMail(const StringMap& homes, const StringVector& members) {
  const std::string trouble = ExtractParts(members);
  if (replace_ && !trouble.empty()) throw axo_err::Error("userimport", "extract_mailbox", trouble);
  StringMap mail;
  for (const auto& [address, member] : homes) {
    try {
      mail.emplace(address, UnpackMailbox(address, member));
    } catch (const axo_err::Error& e) {
      if (replace_) throw;
      PushError(e);
    }
  }
  return mail;
}

void ImportAxo4Arc::ExtractEmailBoxLocal(const StringMap& mail) {
  for (const auto& [address, maildir] : mail) {
    try {
      ExtractMailbox(address, maildir);
    } catch (const axo_err::Error& e) {
      PushError(e);
    }
  }
}

void ImportAxo4Arc::ExtractMailbox(const std::string& address, const std::string& mail) {
  const std::string path = Panel().Query("func=email.edit&needhash=on&elid=?", address).value("path");
  if (path.empty()) throw axo_err::Error("userimport", "extract_mailbox_path", address);
  userimport::AddLetters(user_, account_->Home, account_->GetHomeRelPath(path), parts_.GetFolder(mail));
}

std::string ImportAxo4Arc::UnpackMailbox(const std::string& address, const std::string& member) {
  const auto packed = IsPlain(member) ? axo_file::safe::GetFile(parts_, member) : axo_file::safe::File();
  if (!packed) throw axo_err::Error("userimport", "extract_mailbox_missed", address);

  const axo_file::Attrs own(0700, account_->Uid, account_->Gid);
  const Folder unpacked = parts_.MkTmpFolder("mailbox", own);
  StringVector line = {"tar", "--extract", "--no-same-owner", "--warning=no-timestamp", Signs, "-C", unpacked.name()};
  for (const std::string& option : Unpacking(packed.fd())) line.push_back(option);
  line.insert(line.end(), {"-f", "-"});
  lseek(packed.fd(), 0, SEEK_SET);
  axo_proc::Execute tar(line, axo_proc::Execute::OutAndErr);
  tar.SetUser(user_).SetEnv({{"LANG", "C.UTF-8"}}).RedirectInTo(packed.fd());
  const std::string said = Complaint(tar, account_->Home);
  if (tar.Result() != 0) throw axo_err::Error("userimport", "extract_mailbox", address + ": " + said);

  Folder mail = unpacked;
  for (const char* name : {".maildir", "Maildir"})
    if (const Folder inner = unpacked.GetFolder(name)) mail = inner;
  if (mail.GetFolder("cur") || mail.GetFolder("new")) {
    unpacked.Keep(true);
    return mail.name();
  }
  const Folder maildir = userimport::ConvertLetters(user_, address, mail, parts_);
  maildir.Keep(true);
  return maildir.name();
}

void ImportAxo4Arc::MovePaths(const std::string& old_home) {
  try {
    convert::MovePaths(account_->GetHome(), {{old_home, account_->Home}}, user_);
  } catch (const std::exception&) {
    PushError(axo_err::Error("userimport", "no_room"));
  }
}

void ImportAxo4Arc::RepairDirAccess() {
  if (!tvo_api::HasAction("webdomain.diraccess.repair")) return;
  try {
    Panel().Query("func=webdomain.diraccess.repair&user=?&remotehomedir=&overwrite=" + str::OnOff(replace_), user_);
  } catch (const axo_err::Error& e) {
    PushError(e);
  }
}

// ---- Databases

void ImportAxo4Arc::LoadDatabases(Session& ses, const std::string& server, axo_xml::XPath& items, StringVector& files) {
  if (items.empty()) return;
  const auto stat = GetStatPtr("stat_90db");
  const StringMap& here = GetLocalList("db", "pair", "owner");
  const auto users_of = [this](const std::string& key) {
    StringSet names;
    try {
      for (const auto& user : Panel().Query("func=db.users&filter=off&su=?&elid=?", user_, key).elems())
        names.insert(user.Text("name"));
    } catch (const axo_err::Error& e) {
      if (e.type() != "missed") throw;  // he has deleted it past the panel
    }
    return names;
  };
  StringSet archived, known;
  for (const auto& item : items) archived.insert(item.Text("name"));
  for (const auto& row : Panel().Query("func=db&filter=off&su=?", user_).elems()) {
    if (row.Text("server") != server || archived.contains(row.Text("name"))) continue;
    for (const std::string& name : users_of(row.Text("pair"))) {
      AXO_DEBUG(logger, "got existing db user '%s':'%s'", row.Text("name").c_str(), name.c_str());
      known.insert(name);
    }
  }

  for (const auto& item : items) {
    const std::string name = item.Text("name"), key = name + "->" + server, dump = item.Text("filename");
    files.push_back(dump);
    const auto present = here.find(key);
    const bool is_here = present != here.end();
    if (is_here && present->second != user_) {
      PushError(axo_err::Error("userimport", "db_alien", name));
      ++stat->skipped;
      continue;
    }
    const auto plan_users = [&, own = is_here ? users_of(key) : StringSet()] {
      for (auto user = item.FirstChild(); user; user = user.Next())
        if (user.IsNode() && user.Name() == "dbuser") PlanDatabaseUser(ses, user, name, server, own, known);
    };
    // Without a dump an empty database would take its place.
    if (is_here && (!replace_ || dump.empty())) {
      AXO_LOG(logger, WARNING, "skipped existing db '%s'", name.c_str());
      ++stat->skipped;
      if (!replace_) plan_users();  // an import that was broken off has made none
      continue;
    }
    StringMap params = {{"sok", "ok"},
                        {"userimport_import", "on"},
                        {"server", server},
                        {"name", name},
                        {"charset", item.Text("dbencoding")}};
    if (dump.empty()) {
      if (const auto user = item.FindNode("dbuser")) {
        const std::string login = user.Text("dbusername"), hash = user.Text("dbuserhash");
        if (known.insert(login).second)
          params.insert({{"user", "*"}, {"username", login}, {"hash", "on"}, {"password", hash}, {"confirm", hash}});
        else
          params["user"] = login;
        if (user.FindNode("dbuserhost"))
          params.insert({{"remote_access", "on"}, {"addr_list", user.Text("dbuserhostfrom")}});
      }
      Call(ses, "stat_90db", "db.edit", params, "db_restore", name);
      continue;
    }
    if (!IsPlain(dump)) {
      PushError(axo_err::Error("userimport", "extract_file", dump));
      ++stat->errors;
      continue;
    }
    // It takes the place of the one that is here only when it has been loaded.
    params["type"] = "db";
    params["path"] = axo_file::ConcatPath(parts_.name(), dump);
    Call(ses, "stat_90db", "db.restore", params, "db_restore", name);
    plan_users();
  }
}

void ImportAxo4Arc::PlanDatabaseUser(Session& ses, const XmlNode& user, const std::string& database,
                                     const std::string& server, const StringSet& here, StringSet& known) {
  const std::string login = user.Text("dbusername"), hash = user.Text("dbuserhash");
  StringMap params = userimport::OldLoginRights(user);
  params.insert({{"sok", "ok"}, {"userimport_import", "on"}, {"plid", database + "->" + server}});
  const bool is_new = known.insert(login).second;
  if (here.contains(login) && !replace_) return;
  if (here.contains(login))
    params["elid"] = login;
  else
    params["name"] = is_new ? "*" : login;
  if (is_new) {
    params.insert({{"hash", "on"}, {"password", hash}, {"confirm", hash}});
    if (!here.contains(login)) params["username"] = login;
    if (userimport::IsOldSqlHash(hash)) PushError(axo_err::Error("userimport", "db_old_password", login));
  }
  Call(ses, nullptr, "db.users.edit", params, "dbuser_create", database + "->" + login);
}

}  // namespace tvopriv_action_userimport
