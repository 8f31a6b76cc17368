#include "importer.h"

#include <backup_common/convert/objects.h>
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_word.h>
#include <userimport/transport/bin_params.h>
#include <userimport/transport/letters.h>
#include <userimport/transport/sync_user_files.h>

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

constexpr int MostWakes = 1440;  // one a minute

}  // namespace

ImportAbstract::ImportAbstract(const StringMap& params, const std::string& path)
    : params_(params), path_(path), username_(Param("username")), user_disabled_(Checked("user_disabled")) {}

ImportAbstract::~ImportAbstract() {
  try {
    if (Wake()) axo_file::RemoveFile(path_);
  } catch (const axo_err::Error&) {  // it is in the log
  }
}

bool ImportAbstract::Wake() const {
  // Who has moved already may rest there so that nobody orders from the old shop any more.
  if ((user_disabled_ && !Checked("lives_here")) || Checked("stays_suspended")) return true;
  try {
    Here("func=user.resume&elid=" + Encode(username_));
    return true;
  } catch (const axo_err::Error& e) {
    if (!Checked(OnlyWakes)) Tell("user_resume", {{"value", username_}}, GetError(e));
    // He was deleted meanwhile, or somebody has to look at his account.
    if (e.type() == "missed" || str::Int(Param("tries")) > MostWakes) return true;
  }
  StringMap noted = params_;
  noted[OnlyWakes] = "on";
  for (const char* secret : {"password", "root_auth"}) noted.erase(secret);
  userimport::BinParams(path_, "").Set(noted);
  return false;
}

std::string ImportAbstract::GetError(const axo_err::Error& error) const {
  AXO_DEBUG(logger, "error xml: %s", axo_client::MaskedText(error.xml()).c_str());
  if (const auto text = error.xml().GetNode("/doc/error/msg")) return text.Str();
  AXO_LOG(logger, WARNING, "there is no message in xml node on error '%s'", error.what());
  return error.what();
}

void ImportAbstract::RegisterProblem(const std::string& id, const std::string& msg_object, const StringMap& params,
                                     const std::string& info) const {
  std::string query = "func=problems.register&sok=ok&level=error&name=import&id=" + Encode(id) +
                      "&msg_object=" + Encode(msg_object) + "&info=" + Encode(info);
  for (const auto& [name, value] : params) query += "&param_" + name + "=" + Encode(value);
  try {
    Here(query);
  } catch (const axo_err::Error&) {
    AXO_LOG(logger, WARNING, "failed to register problem '%s'", id.c_str());
  }
}

void ImportAbstract::Tell(const std::string& msg_object, const StringMap& params, const std::string& info) const {
  // Another one with the same id would take its place.
  const std::string id = username_ + " " + std::string(axo_date::DateTime()) + " " + str::Str(++problems_);
  StringMap named;
  for (const auto& [name, value] : params) named[name] = str::FirstWord(value);
  RegisterProblem(id, msg_object, named, info);
}

void ImportAbstract::TellBroken(const axo_err::Error& error) const {
  Tell("userimport_critical", {{"username", username_}}, GetError(error));
}

void ImportAbstract::TellKilled() const {
  Tell("userimport_killed", {{"username", username_}}, "");
}

void ImportAbstract::EndFormerProblems() const {
  try {
    Here("func=userimport.arrived&elid=" + Encode(username_));
  } catch (const axo_err::Error&) {  // it is in the log, and the administrator can tick them off himself
  }
}

Import4::Import4(const StringMap& params, const std::string& path) : ImportAbstract(params, path), source_(params) {}

Import4::~Import4() {
  if (!user_disabled_) return;
  const std::string func = Param("remote_type") == "panvera4" ? "user.disable" : "user.suspend";
  try {
    source_.Query(SourcePanel::Admin, "func=" + func + "&elid=" + Encode(username_));
  } catch (const axo_err::Error& e) {
    Tell("ruser_suspend", {{"value", username_}, {"url", Param("url")}}, GetError(e));
  }
}

int Import4::Run() {
  int status = 0;
  const auto attempt = [&](const auto& step) {
    try {
      step();
    } catch (const axo_err::Error& e) {
      TellBroken(e);
      status = 1;
    }
  };
  const bool databases = Checked("import_databases"), files = Checked("import_files");
  if (files && databases) EndFormerProblems();  // those that are left are told again
  attempt([&] { RemoveLeft(); });
  if (databases) attempt([&] { LoadRemoteDatabases(); });
  if (files)
    attempt([&] {
      std::string fpm_sites = SitesOnFpm();
      if (!CopyRemoteFiles()) fpm_sites.clear();  // a .htaccess of theirs may still come
      FixDirAccess(fpm_sites);
      ConvertMail();
    });
  attempt([&] { LetsencryptImport(); });
  return status;
}

void Import4::RemoveLeft() const {
  const auto home = axo_file::safe::OpenHome(username_, Param("userhomedir"));
  StringVector left;
  for (auto dir = home.GetDir(); dir.Read();)
    if (dir.HasPrefix("userimport_") && dir.name().ends_with(".tmp")) left.push_back(dir.name());
  for (const std::string& name : left) home.Remove(name, true);
}

int Import4::CopyPatiently(userimport::SyncUserFiles& files, std::string& words) const {
  constexpr int most = 5;
  for (int tries = 0;; ++tries) {
    int result = userimport::SyncUserFiles::Cut;
    bool is_cut = true;
    try {
      result = files.Result();
      words = files.Output();
      is_cut = words.starts_with("tar: ") && words.find("tar: Unexpected EOF") != words.npos;  // else the disk is full
    } catch (const axo_err::Error& error) {
      if (tries == 0 && !userimport::SyncUserFiles::HasBegun(username_)) throw;
      words = GetError(error);
    }
    if (!is_cut || tries == most) return result;
    axo_proc::Sleep(60'000);
  }
}

bool Import4::CopyRemoteFiles() {
  using Side = userimport::SyncUserFiles::ServerParams;
  const userimport::Login login = LoginOf(params_);
  FixRemoteEmailFileAccess(std::make_shared<axo_rpc::SSH>(userimport::Shell(login)));
  // SSH can have a name of its own there.
  const bool ip6 = login.host.find(':') != std::string::npos;
  const std::string place = "ssh://" + (ip6 ? "[" + login.host + "]" : login.host);
  const Side from = login.key.empty() ? Side::RemotePasswd("", place, login.user, login.password, login.ssh_port)
                                      : Side::RemoteKey("", place, login.user, login.key, login.ssh_port);
  // PHP's settings name this server's programs: the panel has just written them.
  StringVector ours;
  for (axo_file::Dir dir(Param("userhomedir"), axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasPrefix("php-bin")) ours.push_back(dir.name());
  userimport::SyncUserFiles files(username_, from, Side::Local(Param("userhomedir")), Checked("overwrite"), ours);
  std::string words;
  const int result = CopyPatiently(files, words);
  if (result != 0) Tell("files", {{"value", username_}}, words);
  const bool is_whole = result != userimport::SyncUserFiles::Cut;

  const std::string old = Param("oldhomedir"), home = Param("userhomedir");
  if (old.empty() || old == home) return is_whole;
  try {
    convert::MovePaths(axo_file::safe::OpenHome(username_, home), {{old, home}}, username_);
  } catch (const std::exception& error) {  // the disk is full
    Tell("files", {{"value", username_}}, error.what());
  }
  return is_whole;
}

std::string Import5Mintu::SitesOnFpm() {
  std::string names;
  for (const auto& site : source_.List("webdomain").GetNodes("/doc/elem[php_mode='php_mode_fcgi_nginxfpm']"))
    str::inpl::Append(names, userimport::KeyOf(site, "name"), " ");
  return names;
}

void Import4::FixDirAccess(const std::string& fpm_sites) try {
  Here("func=webdomain.diraccess.repair",
       {{"user", username_},
        {"remotehomedir", Param("remotehomedir")},
        {"overwrite", Param("overwrite")},
        {"fpm_sites", fpm_sites},
        {"unread", str::OnOff(Param("remote_type") != "panvera4")}});  // there the passwords lay elsewhere
} catch (const axo_err::Error& error) {
  if (error.type() != "missed" || error.object() != "function") throw;  // a server without sites
}

void Import4::ConvertMail() {
  axo_xml::Xml boxes;
  try {
    boxes = Here("func=email&filter=off&su=" + Encode(username_));
  } catch (const axo_err::Error& error) {
    if (error.type() == "missed") return;  // a server without mail
    throw;
  }
  const std::string home = Param("userhomedir");
  const auto folder = axo_file::safe::OpenHome(username_, home);
  for (const auto& row : boxes.GetNodes("/doc/elem")) {
    const std::string address = userimport::KeyOf(row, "name");
    try {
      std::string path = Here("func=email.edit&needhash=on&elid=" + Encode(address)).GetRoot().Text("path");
      if (path.starts_with(home + "/")) path.erase(0, home.size() + 1);
      const auto box = folder.GetFolder(path);
      if (!box || !userimport::HasLetterFiles(box)) continue;
      userimport::AddLetters(username_, home, path, userimport::ConvertLetters(username_, address, box, folder));
    } catch (const axo_err::Error&) {  // it is in the log
      Tell("files", {{"value", username_}},
           "The letters of " + address +
               " are still in files of the format mbox. Please install the Debian package mb2md, see that there is "
               "room for them, and import the user again.");
    }
  }
}

std::string Import4::GetDBDownloadUrl(const std::string& url) const {
  std::string rest = url;
  const std::string scheme = str::GetWord(rest, "://");
  const std::string program = scheme + "://" + str::CGetWord(rest, '/') + "/mancgi/dbdownload?";
  AXO_DEBUG(logger, "dbdownload url is '%s'", program.c_str());
  return program;
}

}  // namespace userimport_bin
