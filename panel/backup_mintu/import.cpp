/*
 * Takes in a backup that a caller brings by a form, has the importer work on it, and lets the
 * form's function in the panel go on. Answer drives it: Background first, then CheckSender, Run,
 * and one of the two hand-overs. Run fills reply_ with the form's fields or with error_type and
 * error_value, and the hand-over sends that map, so the form learns of a failed import too. Order
 * matters in Run: rights are checked before the folder is made, and the folder exists before the
 * body is read. The derived class decides who may import, how much, and from where.
 */
#include "import.h"

#include <backup_common/kit/import.h>
#include <backup_common/kit/report.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axoaccess_site.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>

#include "background.h"

namespace backup_import {
namespace {

axo_log::Module logger("main", "panvera");

const std::string Manager = "panvera", Program = "backup2_load";

constexpr long long LargestLogin = 1 << 16;  // the front server has all of it before this program starts
constexpr size_t LongestReason = 1000;
constexpr char NoRoom[] = "There is no room for this backup on the server";

/// Before anything of it is read: an import changes what the caller has.
void CheckSender(const tvo_cgi::Cgi& cgi) {
  // Without the cookie only the length is limited, to 65536 bytes. With it a browser may have sent
  // the session unasked, so the request must be a POST from the panel's own site.
  if (cgi.Cookie(Manager + "ses5").empty()) return cgi.CheckContentLength(LargestLogin);  // his session stands in it
  const auto header = [](const char* name) { return axo_env::GetEnv(name); };
  if (header("REQUEST_METHOD") != "POST" || axo_access::IsForeignSite(header, false)) throw axo_err::Access("site", "");
}

/// As the panel takes it in a request.
std::string Printable(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char c) { return c < ' ' || c > '~'; }, ' ');
  return text.substr(0, LongestReason);
}

/// Administrators have none.
uid_t AccountOf(const std::string& name) {
  // The -1 also makes IsStillHere true for an administrator, who has no account at the beginning
  // nor at the end.
  return axo_user::Exists(name) ? axo_user::Uid(name) : static_cast<uid_t>(-1);
}

/// 0 when the server doesn't tell. Some allow nothing but the download.
std::uintmax_t SizeOf(const std::string& url) {
  try {
    // A negative answer must become 0 before the cast: -1 would turn into the largest number there
    // is, and CheckRoom would refuse the download.
    return static_cast<std::uintmax_t>(std::max(0LL, axo_rpc::FetchFileSize(url)));
  } catch (const axo_err::Error&) {
    return 0;
  }
}

}  // namespace

void CheckRoom(const std::string& folder, std::uintmax_t size) {
  if (size > backup2::RoomIn(folder)) throw std::runtime_error(NoRoom);
}

void Report(const std::string& name, const std::string& caller, const std::exception& error) {
  const auto* known = dynamic_cast<const axo_err::Error*>(&error);
  backup2::SaveDataReport(name, caller, caller, "get_data",
                          (known ? *known : axo_err::Error("upload_critical", "", error.what())).xml());
}

Place::Place(const std::string& prefix) {
  const auto [above, name] = axo_file::SplitPath(prefix);
  const axo_file::Attrs closed(0700, 0, 0);
  axo_file::MkDir(above, &closed);
  // Nobody looks at the new folder before it is locked.
  axo_file::Lock one_at_a_time;
  one_at_a_time.DoLock(prefix, true);
  const std::string sign = "/.alive";
  for (axo_file::Dir dir(above); dir.Read();) {
    axo_file::Lock owner;
    // A running import holds the lock on its sign, so TryLock fails and its folder stays. With the
    // prefix /var/www/.allfiles, a folder .allfiles_killed that nobody holds is removed.
    if (!dir.HasPrefix(name + "_") || !owner.TryLock(dir.FullName() + sign, true)) continue;
    AXO_LOG(logger, WARNING, "An import has left '%s'", dir.FullName().c_str());
    axo_file::Remove(dir.FullName());
  }
  folder_ = std::make_unique<axo_file::TmpDir>(prefix);
  alive_.DoLock(folder_->path + sign, true);
}

int Import::Answer(const char* program, const Make& make) {
  Background background("/" + Manager);
  axo_log::Init(Program, axo_log::INFO);  // a more talkative log would hold storages' secrets
  try {
    const tvo_cgi::Cgi cgi(program, Manager);
    CheckSender(cgi);
    const auto load = make(cgi);
    // Run turns its own failures into fields of the reply. What reaches the handler below comes
    // from CheckSender, from making the import or from the hand-over.
    load->Run([&] { background.ReadRequest(); });
    if (background.IsAlone()) {
      load->HandOverAlone();
      return 0;
    }
    const std::string answer = load->HandOver();
    // Needed for an import that failed before the fields were read, for then Run never made this
    // call.
    background.ReadRequest();
    std::cout << answer << std::flush;
  } catch (const std::exception& error) {
    AXO_LOG(logger, ERROR, "%s", error.what());
    const axo_xml::Xml document;
    document.GetRoot().AppendChild("error", error.what());
    background.ReadRequest();
    std::cout << "Content-Type: text/xml\n\n" << document.Str() << std::flush;
  }
  return 0;
}

void Import::Run(const std::function<void()>& all_read) {
  reply_ = {{"out", "html"}, {"func", form_}, {"sok", "ok"}};
  try {
    cgi_.Authorize(tvo_cgi::Cgi::AuthInfo::Any);
    Admit();
    account_ = AccountOf(cgi_.auth().name);
    CheckRight();
    // Asked now because the session may have ended by the time HandOverAlone needs the name.
    answerable_ =
        axo_client::Local(Manager, Program).Query("func=session.edit&elid=?", cgi_.auth().session).value("answerable");
    place_ = std::make_unique<Place>(Prefix());
    // Has to come before GetParams, which reads the body, so that an uploaded file lands in the
    // folder whose room is checked below.
    cgi_.SetTmpDir(place_->path());
    const auto sent = static_cast<std::uintmax_t>(str::Int64(axo_env::GetEnv("CONTENT_LENGTH")));
    CheckSize(sent);
    CheckRoom(place_->path(), sent);
    StringList names;
    cgi_.GetParams(names);
    all_read();
    for (const std::string& name : names) reply_[name] = cgi_.Param(name);
    // The program sets these itself. A caller's own error_type would otherwise outlive the insert
    // below, which keeps what is there.
    for (const char* ours : {"restore_user", "error_type", "error_value"}) reply_.erase(ours);
    return Begin();
  } catch (const axo_err::Error& error) {
    Explain(error);
  } catch (const std::exception& error) {
    reply_["error_value"] = error.what();
  } catch (...) {
    reply_["error_value"] = "fatal error";
  }
  // Fills the type only for the two handlers that set none; the one from Explain stays.
  reply_.insert({"error_type", "upload_critical"});
  reply_["error_value"] = Printable(reply_["error_value"]);
}

void Import::CheckRight() const {
  // Opens the form with the caller's own session, without the "sok" that reply_ carries. Only an
  // error of the type "access" counts here.
  const axo_xml::XmlString form(cgi_.Query(StringMap{{"func", form_}, {"out", "xml"}}));
  if (const auto error = form.GetNode("/doc/error[@type='access']")) throw axo_err::Error(error);
}

void Import::Explain(const axo_err::Error& error) {
  reply_["error_type"] = "upload_critical";
  if (const auto message = error.xml().GetNode("/doc/error/msg")) {
    reply_["error_value"] = message.Str();
  } else if (error.type() == "level") {
    reply_["error_type"] = low_level_;
  } else {
    reply_["error_type"] = error.type();
    reply_["error_value"] = error.value();
  }
}

void Import::Begin() {
  const std::string type = cgi_.Param("type");
  if (IsForPanel(type)) {
    AXO_DEBUG(logger, "The panel itself imports '%s'", type.c_str());
    return;
  }
  // Must exist before FileName is called, since a derived class may take the archive's date from
  // it.
  importer_ = std::make_unique<Importer>(
      place_->path(), type == "type_manager" ? "remote_extract_username_failed" : "local_extract_username_failed");
  if (type == "type_file") {
    const std::string file = cgi_.File("file");
    if (file.empty()) throw axo_err::Value("file", "");
    axo_file::Move(file, InPlace(FileName()));
    Take(InPlace(FileName()));
  } else if (type == "type_url") {
    FromAddress();
  } else if (type == "type_local") {
    FromServer();
  } else if (type == "type_manager") {
    FromPanel();
  } else {
    throw axo_err::Value("type", type);
  }
}

void Import::FromAddress() {
  const auto option = axo_client::Local(Manager, Program).Query("func=optionlist&elid=DisableUploadUrl");
  const auto value = option.xml.GetNode("/doc/elem/*");
  if (value && value.Str() == "on") throw axo_err::Error("fileaxo", "upload_link");

  const std::string url = cgi_.Param("url"), path = InPlace(FileName());
  CheckRoom(place_->path(), SizeOf(url));
  try {
    backup2::Incoming out(path, Largest());
    axo_rpc::HttpQuery().Get(url, out);
    if (!out.flush()) throw axo_file::Fail("write", path);
  } catch (const axo_err::Error&) {
    // `out` is gone by now, and the file's length tells whether the size limit was passed. Next
    // comes a disk with less than 1 MiB (1 << 20) left. Only when neither explains it is the
    // address blamed.
    CheckSize(axo_file::Exists(path) ? static_cast<std::uintmax_t>(axo_file::Info(path).Size()) : 0);
    CheckRoom(place_->path(), 1 << 20);
    throw axo_err::Error("fileaxo", "fetch_failed", url);
  }
  Take(path);
}

void Import::CheckSize(std::uintmax_t size) const {
  // Exactly the limit still passes. A customer with limit_quota 1 may bring 2 * 1048576 = 2097152
  // bytes, so a file of 3 MiB is refused.
  if (size > Largest()) throw std::runtime_error("This backup is larger than your disk space");
}

bool Import::IsStillHere() const {
  return AccountOf(cgi_.auth().name) == account_;
}

std::string Import::LogIn(const std::function<bool(long long)>& suits) const {
  axo_client::Remote panel(cgi_.Param("manager"));
  panel.SetMaxSize(backup2::LargestLogin).SetTimeout(backup2::LoginPatience).UnavailableTimeout(backup2::LoginPatience);
  const StringMap login = {{"username", cgi_.Param("user")}, {"password", cgi_.Param("password")}};
  try {
    const auto auth = panel.Query("func=auth", login).xml.GetNode("/doc/auth[@id and @level]");
    if (!auth) throw axo_err::Error("manager");
    // Explain turns this type into low_level_, so each form has its own words for it.
    if (!suits(str::Int64(auth.GetProp("level")))) throw axo_err::Error("level");
    return auth.GetProp("id");
  } catch (const axo_err::UnavailableTimeout&) {
    throw axo_client::Fail("unavailable", panel.url());
  }
}

std::string Import::HandOver() const {
  try {
    cgi_.Authorize(tvo_cgi::Cgi::AuthInfo::Any);
  } catch (const std::exception&) {
    HandOverAlone();  // the session has ended during a long import
  }
  StringMap reply = reply_;
  reply["auth"] = cgi_.auth().session;  // else the panel only asks whether he meant it
  return cgi_.Query(reply);
}

// It is root's own request then, in which the caller's words must not lift his limits.
void Import::HandOverAlone() const {
  // Run makes the place only after Admit and CheckRight, so without one the caller was refused.
  if (!place_ || !IsStillHere()) return;  // he was never let in, or has gone
  const std::string caller = cgi_.auth().name;
  StringMap reply = reply_;
  // Fields of the form may have replaced the values that Run set. The function is named anew in
  // the query below, and `su` is overwritten with the caller.
  for (const char* name : {"all_rights", "auth", "func", "out"}) reply.erase(name);
  reply["su"] = caller;
  try {
    axo_client::Local panel(Manager, Program);
    // Root could act for an administrator, also as the customer as whom he has begun, after he was suspended.
    const bool by_customer = cgi_.auth().level == axo_access::User && answerable_ == caller;
    // A customer who began it himself skips this question. If finn began it as ann, answerable_ is
    // finn, and once he is suspended the import ends in ann's report.
    if (!by_customer && panel.Query("func=admin.edit&elid=?", answerable_).value("active") != "on")
      throw axo_err::Access("user", answerable_);
    panel.Query("func=" + form_, reply);
  } catch (const std::exception& error) {
    Report(caller, caller, error);
    backup2::FinalizeReport(caller, "import");
  }
}

}  // namespace backup_import
