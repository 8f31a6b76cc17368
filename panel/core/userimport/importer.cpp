#include "importer.h"

#include <backup_common/convert/objects.h>
#include <core/backup/metadata/query.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/auth.h>
#include <tvoapi/error.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/sshmasterkey.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

#include "archive4.h"
#include "remote4.h"
#include "remote5.h"

namespace tvopriv_action_userimport {

axo_log::Module logger("userimport", "panvera");

namespace {

constexpr int Reader = 29;  // an administrator

bool IsOpenHere(const std::string& auth_id) try {
  tvo_api::AuthenById(auth_id);
  return true;
} catch (const axo_err::Error&) {
  return false;
}

}  // namespace

axo_client::Local Panel() {
  return {"panvera", "userimport"};
}

std::string GetError(const axo_err::Error& error, const std::string& lang, const std::string&) {
  const auto told = error.xml().GetNode("/doc/error/msg");
  return told && !told.Str().empty() ? told.Str() : tvo_api::GetErrorMessage(Reader, axo_err::Error(error), lang);
}

std::string GetUserHomeDir(const std::string& user) {
  return Panel().Query("func=user.edit&elid=?", user).value("home");
}

StringSet Choices(const axo_xml::Xml& form, const std::string& field) {
  const StringVector keys = tvopriv_action_metadata::Choices(form, field);
  return {keys.begin(), keys.end()};
}

// ---- What every importer has

std::shared_ptr<ImportStat>& AbstractImporter::GetStatPtr(const std::string& kind) {
  auto& stat = stats_[kind];
  if (!stat) stat = std::make_shared<ImportStat>();
  return stat;
}

void AbstractImporter::PushError(const axo_err::Error& error) {
  const std::string words = GetError(error, lang_);
  if (!errors_.empty() && errors_.back() == words) return;
  // The page with the result is shown once, which can be hours after it was sent for.
  AXO_LOG(logger, WARNING, "%s", words.c_str());
  errors_.push_back(words);
}

void AbstractImporter::SaveStat() {
  const std::string page = "userimport." + import_type_;
  const tvo_api::Messages messages(lang_, page, true);
  for (const auto& [kind, stat] : stats_) {
    if (!messages.Has(kind)) {
      AXO_LOG(logger, WARNING, "there is no message '%s' in action '%s'", kind.c_str(), page.c_str());
      continue;
    }
    const auto text = [&messages](const char* name, int value) {
      return str::Replace(messages.Msg(name), "__value__", str::Str(long{value}));
    };
    const std::string title = str::Replace(messages.Msg(kind), {{"__success__", str::Str(long{stat->success})},
                                                                {"__errors__", str::Str(long{stat->errors})},
                                                                {"__skipped__", str::Str(long{stat->skipped})}});
    report_.push_back({title, text("stat_created", stat->success), text("stat_errors", stat->errors),
                       text("stat_skipped", stat->skipped)});
  }
  stats_.clear();
}

const StringMap& AbstractImporter::GetLocalList(const std::string& func, const std::string& key_field,
                                                const std::string& value_field) const {
  const auto known = lists_.find(func);
  if (known != lists_.end()) return known->second;
  StringMap list;
  for (const auto& row : Panel().Query("func=" + func + "&filter=off").elems())
    list.emplace(userimport::KeyOf(row, key_field), row.Text(value_field));
  return lists_[func] = list;
}

void AbstractImporter::Done(const std::string& func, const StringMap& params) {
  // The lists that all owners share name each object with its owner.
  const auto name = params.find("name"), owner = params.find("owner");
  const auto list = lists_.find(func.substr(0, func.rfind('.')));
  if (list == lists_.end() || name == params.end() || owner == params.end()) return;
  list->second[InAscii(name->second)] = owner->second;
}

void AbstractImporter::RunSteps() {
  for (const auto& step : std::exchange(steps_, {})) step->Execute();
}

// ---- Steps

bool AbstractImporterAction::Execute() {
  try {
    DoExecute();
  } catch (const axo_err::Error& e) {
    if (trouble_.type == "warning") {
      AXO_LOG(logger, WARNING, "%s", str::Replace(trouble_.object, "%s", trouble_.value).c_str());
      return true;
    }
    if (stat_) ++stat_->errors;
    owner_->PushError(axo_err::Error(trouble_.type, trouble_.object, trouble_.value));
    const bool is_denied = e.type() == "access" && e.object() == "function";
    owner_->PushError(is_denied ? axo_err::Error("userimport", "not_granted") : e);
    return false;
  }
  if (stat_) ++stat_->success;
  return true;
}

IAInternal::IAInternal(AbstractImporter* owner, const std::shared_ptr<ImportStat>& stat, Session& session,
                       const std::string& func, const StringMap& params, const std::string& err_type,
                       const std::string& err_object, const std::string& err_value)
    : AbstractImporterAction(owner, stat, {err_type, err_object, err_value}),
      params_(params),
      func_(func),
      query_("func=" + func) {
  const int level = session.auth.level();
  // Administrators have no jobs and requests of their own.
  const bool own =
      level >= Reader && (func == "scheduler.prop" || func == "scheduler.edit" || func == "sslcert.csr.restore");
  if (level < axo_access::Super && !own && !params.contains("su"))
    query_ += "&su=" + str::url::Encode(session.auth.name());
  // He answers for what he brings: the world still sends the customer's mail to the old server.
  if (params.contains("su")) params_["for_admin"] = level >= axo_access::Super ? "super" : str::OnOff(level >= Reader);
  // A name of the source with ", " in it would stand for several, also others'.
  const auto elid = params_.find("elid");
  for (const char* group : {".delete", ".suspend", ".resume"})
    if (elid != params_.end() && func.ends_with(group)) elid->second = axo_session::AppendElid("", elid->second);
}

void IAInternal::DoExecute() {
  Panel().Query(query_, params_);
  owner_->Done(func_, params_);
}

void IAInternal::TakeBack(const std::string& func, StringMap former) {
  former["sok"] = "ok";
  try {
    Panel().Query("func=" + func, former);
  } catch (const axo_err::Error&) {  // it is in the log
  }
}

// ---- What importers share

void ImportCommonTools::ReadMode(const Session& ses) {
  skip_ = ses.Param("overwrite_mode") == "skip";
  replace_ = ses.Param("overwrite_mode") == "replace";
}

void ImportCommonTools::Call(Session& ses, const char* stat, const std::string& func, const StringMap& params,
                             const std::string& object, const std::string& value) {
  // Whatever the source names, it gets no further than its user would. An administrator's calls tell the user by name.
  StringMap call = params;
  if (!func.starts_with("user.") && !func.starts_with("sslcert.")) call["su"] = user_;
  Plan(std::make_shared<IAInternal>(this, stat ? GetStatPtr(stat) : nullptr, ses, func, call, "userimport", object,
                                    value));
}

void ImportCommonTools::MovePath(const axo_xml::XmlNode& text, const std::string& from, const std::string& to) {
  if (!text) return;
  std::string moved = text.Str();
  convert::UpdateDocrootPath({{from, to}}, moved);
  text.SetContent(moved);
}

void ImportCommonTools::Rest(Session& ses, const axo_xml::XmlNode& source, const std::string& list,
                             const StringMap& key) {
  const bool rests = source.Text("active") == "off";
  if (!rests) {
    // An earlier import may have suspended it. Whoever is suspended himself sleeps on.
    if (!replace_ || key.contains("plid") || !tvo_db::UserByName(user_)->Active) return;
    const StringMap& here = GetLocalList(list + "&su=" + str::url::Encode(user_), "name", "active");
    if (const auto known = here.find(key.at("elid")); known == here.end() || known->second != "off") return;
  }
  Call(ses, nullptr, list + (rests ? ".suspend" : ".resume"), key, "object_suspend", key.at("elid"));
}

bool ImportCommonTools::Knows(const std::string& func) {
  if (tvo_api::HasAction(func) && tvo_api::GetAction(func).Authorize(tvo_api::Authenticate())) return true;
  PushError(axo_err::Error("userimport", "no_function", func));
  return false;
}

bool ImportCommonTools::MayMake(Session& ses, const Known& known) {
  if (known.owner.empty()) return true;
  if (known.owner != user_) {
    PushError(axo_err::Error("userimport", known.alien_object, known.name));
    if (known.stat) ++GetStatPtr(known.stat)->errors;
    return false;
  }
  if (replace_) {
    if (!known.deletes) return true;
    Call(ses, nullptr, known.deletes, known.key, known.delete_object, known.name);
    // A certificate can go when nothing uses it any more.
    if (known.deletes != std::string("sslcert.delete")) std::ranges::rotate(steps_, steps_.end() - 1);
    return true;
  }
  AXO_LOG(logger, WARNING, "%s '%s' already exists, skipping", known.what, known.name.c_str());
  ++GetStatPtr(known.stat)->skipped;
  return false;
}

void GetUNameLenMap(Session& ses, std::map<std::string, unsigned long>& table, const std::string& import_type) {
  const auto longest = [&ses](const std::string& type) -> unsigned long {
    const auto answer = tvo_api::InternalCall(ses, "db.server.get_max_username", "out=xml&server_type=" + type);
    const auto length = answer.GetNode("/doc/username_max_len");
    return length ? str::Int(length.Str()) : 16;
  };
  table["mysql"] = longest("mysql");
  table[import_type == "panvera5_remote" ? "postgresql" : "pgsql"] = longest("postgresql");
}

// ---- The other server

ImportRemoteTools::ImportRemoteTools(AbstractImporter* importer, const Session& ses)
    : importer_(importer), url_(userimport::PanelAt(ses.Param("url"))) {}

userimport::Login ImportRemoteTools::LoginOf(const Session& ses) const {
  userimport::Login login{.type = importer_->import_type(),
                          .url = url_,
                          .host = ses.Param("servername"),
                          .ssh_port = static_cast<int>(str::Int(ses.Param("ssh_port"))),
                          .user = ses.Param("remote_user")};
  if (ses.Param("auth_type") == "bykey") {
    // With it this server is root on another.
    if (ses.auth.level() < axo_access::Super) throw axo_err::Error("userimport", "by_key");
    login.key = tvo_sshmk::PathPrivate(url_);
  } else {
    login.password = ses.Param("passwd");
  }
  return login;
}

std::string ImportRemoteTools::GetAuthID(Session& ses) const {
  std::string id = userimport::OpenSession(LoginOf(ses));
  // The old server's name may lead here by now. Whoever was to lose what is here for what comes would lose his files.
  if (IsOpenHere(id)) throw axo_err::Error("userimport", "itself", url_);
  return id;
}

axo_xml::Xml ImportRemoteTools::TryRemoteQuery(const std::string& auth_id, const std::string& query,
                                               const std::string& missed_key) {
  try {
    return userimport::RemoteQuery(url_, auth_id, query + "&filter=off");
  } catch (const axo_err::Error&) {  // it is in the log
    importer_->PushError(axo_err::Error("userimport", missed_key));
    return {};
  }
}

std::unique_ptr<AbstractImporter> MakeImporter(const std::string& type, const Session& ses) {
  if (type == "panvera5_remote") return std::make_unique<ImportAxo5Remote>(ses);
  if (type == "panvera4_remote") return std::make_unique<ImportAxo4Remote>(ses);
  if (type == "panvera4_arc") return std::make_unique<ImportAxo4Arc>();
  throw axo_err::Value("itype", type);
}

}  // namespace tvopriv_action_userimport
