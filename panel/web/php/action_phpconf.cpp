#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/action_phpconf.h>
#include <web/php/ini.h>
#include <web/php/interface.h>
#include <web/php/php.h>

#include <algorithm>

namespace tvopriv_action_php {
namespace {

using php::ParamDesc;
using php::ParamVal;
using php::ValueState;

bool IsUser(const Session& ses) {
  return ses.auth.level() == axo_access::User;
}

/// The modes that have columns and fields, each with how their names begin. Modes that share a php.ini share a field.
StringMap FieldPrefixes(php::PHPConfig& config) {
  if (!config.IsMultiMode()) return {{"cgi", ""}};
  StringSet modes;
  config.GetModes(modes);
  StringMap prefixes;
  for (const auto& mode : modes) prefixes[mode] = mode + "_";
  return prefixes;
}

void RemoveOddFields(Session& ses, const StringMap& prefixes, const std::string& path) {
  StringSet odd = {"value", "apache_value", "cgi_value", "fpm_value"};
  for (const auto& [mode, prefix] : prefixes) odd.erase(prefix + "value");
  for (const auto& name : odd) ses.xml.RemoveNodes(path + "[@name='" + name + "']");
}

bool AnyValue(const ParamDesc& param, const auto& test) {
  return std::ranges::any_of(param.values, [&](const auto& entry) { return test(entry.second); });
}

bool IsChanged(const ParamDesc& param) {
  return AnyValue(param, [](const ParamVal& value) {
    return value.state == ValueState::Set || value.state == ValueState::DomainValue;
  });
}

bool IsNotFilterSuitable(const Session& ses, const std::string& name, const ParamDesc& param) {
  using tvo_api::FilterAction;
  const auto has_text = [&](const ParamVal& value) { return FilterAction::FindValue(ses, "value", value.value); };
  return !FilterAction::FindValue(ses, "name", name) || !FilterAction::CheckValue(ses, "module", param.module) ||
         (ses.Param("hide_default") == "yes" && !IsChanged(param)) || (ses.Has("value") && !AnyValue(param, has_text));
}

void AddRow(Session& ses, const std::string& name, const ParamDesc& param, bool available, const StringMap& prefixes) {
  ses.NewElem();
  ses.AddChildNode("name", name);
  ses.AddChildNode("module", param.module);
  ses.AddChildNode("available", available ? "yes" : "no");
  bool set = false;
  for (const auto& [mode, prefix] : prefixes) {
    const auto found = param.values.find(mode);
    if (found == param.values.end()) continue;
    const ParamVal& value = found->second;
    const std::string word = php::ToSesValue(value.state);
    ses.AddChildNode(prefix + "value", value.state == ValueState::NoValue || value.state == ValueState::DomainValue
                                           ? word
                                           : Shown(value));
    ses.AddChildNode(prefix + "default", word);
    set |= value.state == ValueState::Set;
  }
  ses.AddChildNode("show_default_button", str::OnOff(set));
}

void AddValToForm(Session& ses, const std::string& field, const ParamVal& value, bool withheld) {
  const bool per_site = value.state == ValueState::DomainValue;
  const auto input = ses.xml.GetNode("/doc/metadata/form/field/input[@name='" + field + "']");
  if (input && (withheld || per_site || (value.state == ValueState::AdminValue && IsUser(ses))))
    input.SetProp("readonly", "yes");
  ses.NewNode(field,
              per_site ? tvo_api::Messages(ses.conn.lang(), "phpconf", false).Msg("domain_value") : Shown(value));
}

bool IsNumberOrSwitch(const std::string& value) {
  static const StringSet words = {"", "on", "off", "yes", "no", "true", "false", "none", "stdout", "stderr"};
  return words.contains(str::Lower(value)) || (value.find_first_of("0123456789") != value.npos &&
                                               value.find_first_not_of("0123456789.-+KMGkmg") == value.npos);
}

/// Whether it can have PHP read or start something when it runs as root: each web server begins so, and so does
/// Debian's job that removes old sessions. Any text may name a file, a program or a function, but for those that PHP
/// only compares or sends. A customer's own settings are obeyed by his PHP alone.
bool StartsAsRoot(const Session& ses, const std::string& name, const std::string& value) {
  static const StringSet code = {"extension",       "extension_dir",        "ffi.preload",
                                 "opcache.preload", "opcache.preload_user", "zend_extension"};
  if (code.contains(name) || IsUser(ses)) return code.contains(name);
  static const StringSet words = {
      "arg_separator.input",   "arg_separator.output", "date.timezone",           "default_charset",
      "default_mimetype",      "disable_classes",      "disable_functions",       "error_reporting",
      "input_encoding",        "internal_encoding",    "intl.default_locale",     "open_basedir",
      "output_encoding",       "request_order",        "sendmail_from",           "session.cache_limiter",
      "session.cookie_domain", "session.cookie_path",  "session.cookie_samesite", "session.name",
      "session.referer_check", "user_agent",           "variables_order"};
  return !words.contains(name) && !name.starts_with("mbstring.") && !IsNumberOrSwitch(value);
}

/// Whether PHP takes a size for a few bytes, as it does with "64MB": it knows one letter. With so little memory no
/// script would run, and what visitors send would be lost.
bool IsTinySize(const std::string& name, const std::string& given) {
  static const StringSet sizes = {"memory_limit", "post_max_size", "upload_max_filesize"};
  const std::string value = str::Trim(given);
  if (!sizes.contains(name) || value.empty()) return false;
  const bool has_unit = std::string("KMGkmg").find(value.back()) != std::string::npos;
  const long long number = str::Int64(value);
  const bool is_unlimited = value == "0" && name != "memory_limit";
  return number >= 0 && number < (has_unit ? 1 : 1 << 16) && !is_unlimited;
}

/// Whether PHP reads none or few of a form's fields, as it does with an empty text or "10.000": nobody would log in to
/// a site, and of long forms the rest would be lost.
bool LosesFields(const std::string& name, const std::string& given) {
  if (name != "max_input_vars") return false;
  const std::string value = str::Trim(given);
  const size_t unit = value.find_first_not_of("0123456789");
  if (unit == value.npos) return str::Int64(value) < 100;
  return unit == 0 || unit + 1 < value.size() || std::string("KMGkmg").find(value[unit]) == std::string::npos;
}

/// Its first choice is "any".
void BeginChoices(Session& ses, const std::string& field, const StringVector& words) {
  ses.NewSelect(field);
  ses.AddChildNode("val", "*").SetProp("key", "*");
  for (const auto& word : words) ses.AddChildNode("msg", word);
}

}  // namespace

std::shared_ptr<php::PHPConfig> GetConfig(const Session& ses, const std::string& version) {
  const std::string key = NormalizeVersionId(version);
  if (ses.auth.level() >= axo_access::Admin) return php::GetRootPHPConfig(key);
  if (!IsUser(ses)) throw axo_err::Access("function", ses.action.name());
  return php::GetUserPHPConfig(key, tvo_db::GetCache()->Get<tvo_db::User>(ses.auth.ext("id")));
}

std::string Shown(const ParamVal& value) {
  return value.value == "\"\"" ? "" : php::Dequote(value.value);
}

bool IsFixed(const ParamVal& value) {
  return value.state == ValueState::AdminValue || value.state == ValueState::DomainValue;
}

bool IsWithheld(const Session& ses, const std::string& name) {
  return IsUser(ses) && !tvo_db::GetCache()->Get<PHPUserVar>()->Find(name);
}

void RefuseWithheld(const Session& ses, const std::string& name) {
  if (!ses.conn.isInternal() && IsWithheld(ses, name)) throw axo_err::Error("php", "withheld", name);
}

ActionPHPConf::ActionPHPConf() : StdListAction("phpconf", axo_access::AccessUser) {
  set_one_per_proc(tvo_api::GroupModeOnePerProc);
}

bool ActionPHPConf::CheckAccess(const Authen& who) const {
  return DefaultCheckAccess(who);
}

void ActionPHPConf::List(Session& ses) const {
  const std::string version = NormalizeVersionId(ses.Param("elid"));
  ses.NewNode("plid", version);
  ses.NewNode("plname", php::GetVersionRepr(version));
  const auto config = GetConfig(ses, version);
  if (config->IsProxied(ses)) return;
  const StringMap prefixes = FieldPrefixes(*config);
  RemoveOddFields(ses, prefixes, "/doc/metadata[@name='phpconf']/coldata/col");

  StringSet open;
  php::GetRecommend(open);
  php::Params params;
  config->ListParams(params);
  const bool filtered = Filter::IsSet(ses);
  const bool all = !IsUser(ses) || ses.Param("show") == "all" || (filtered && ses.Param("all") == "yes");
  const std::string closed = filtered && !IsUser(ses) ? ses.Param("state") : "";
  for (const auto& [name, param] : params) {
    const bool available = open.contains(name);
    if (!all && !available && !IsChanged(param)) continue;
    if (closed == (available ? "yes" : "no") || (filtered && IsNotFilterSuitable(ses, name, param))) continue;
    AddRow(ses, name, param, available, prefixes);
  }
}

void ActionPHPConf::Get(Session& ses, const std::string& name) const {
  const auto config = GetConfig(ses, ses.Param("plid"));
  if (config->IsProxied(ses)) return;
  const StringMap prefixes = FieldPrefixes(*config);
  RemoveOddFields(ses, prefixes, "/doc/metadata[@name='phpconf.edit']/form/field");
  if (name == "error_reporting")
    for (const auto& input : ses.xml.GetNodes("/doc/metadata/form/field/input"))
      input.SetProp("checkargs", "err_reporting");

  const ParamDesc param = config->GetParam(name);
  const bool withheld = IsWithheld(ses, name);
  ses.NewNode("elid", name);
  if (!withheld) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='withheld']");
  for (const auto& [mode, prefix] : prefixes)
    if (param.values.contains(mode)) AddValToForm(ses, prefix + "value", param.values.at(mode), withheld);
}

void ActionPHPConf::Set(Session& ses, const std::string& name) const {
  const auto config = GetConfig(ses, ses.Param("plid"));
  if (config->IsProxied(ses)) return;
  const ParamDesc param = config->GetParam(name);
  const StringMap prefixes = FieldPrefixes(*config);
  // An account that comes from a server where PHP runs in another way keeps its settings: a shop would run out of
  // memory, and of scripts with short tags visitors would read the text. Without Apache, those for CGI are nobody's.
  std::string other;
  if (std::ranges::none_of(prefixes, [&](const auto& entry) {
        return ses.Has(entry.second + "value") && (entry.second != "cgi_" || tvo_api::HasFeature("apache"));
      }))
    for (const std::string field : {"value", "apache_value", "cgi_value", "fpm_value"})
      if (ses.Has(field)) other = field;
  php::ParamValues changed;
  for (const auto& [mode, prefix] : prefixes) {
    const std::string field = other.empty() ? prefix + "value" : other;
    std::string text = ses.Param(field);
    if (name == "max_execution_time" && text.ends_with('s')) text.pop_back();  // as who moves in may have it
    const auto old = param.values.find(mode);
    if (old == param.values.end() || IsFixed(old->second) || !ses.Has(field)) continue;
    // Without a form there is no old value: a script may pin the one that holds, and may empty it. What the panel sets
    // for everybody comes along, too, and isn't the user's to change.
    if (text == Shown(old->second) && (text == ses.OldValue(field) || !other.empty())) continue;
    if (!ses.conn.isInternal() && IsTinySize(name, text)) throw axo_err::Value(field, text, "phpunit", "");
    if (!ses.conn.isInternal() && LosesFields(name, text)) throw axo_err::Value(field, text, "phpfields", "");
    // The form of all settings takes no other, and neither would a backup then: all of them would be lost.
    if (!ses.conn.isInternal() && name == "max_execution_time" && !text.empty() && str::Str(str::Int(text)) != text)
      throw axo_err::Value(field, text, "int", "");
    if (ses.auth.level() < axo_access::Super && StartsAsRoot(ses, name, text))
      throw axo_err::Value(field, text, "phpstartsasroot", "");
    changed[mode].SetValue(text);
  }
  if (changed.empty()) return;
  RefuseWithheld(ses, name);
  config->SetParam(name, changed);
  config->Post();  // which has PHP test what it has written
}

void ActionPHPConf::Drop(Session& ses, const std::string& name) const {
  const auto config = GetConfig(ses, ses.Param("plid"));
  if (config->IsProxied(ses)) return;
  config->GetParam(name);  // throws for an unknown one
  config->DropParam(name);
  config->Post();
}

void ActionPHPConf::Resume(Session&, const std::string& name) const {
  php::AddToRecommend(name);
}

void ActionPHPConf::Suspend(Session&, const std::string& name) const {
  if (const auto row = tvo_db::GetCache()->Get<PHPUserVar>(); row->Find(name)) row->Delete();
}

void ActionPHPConf::Filter::FormTune(Session& ses) const {
  const auto config = GetConfig(ses, ses.Param(ses.Has("plid") ? "plid" : "elid"));
  if (config->IsProxied(ses)) return;
  php::Params params;
  config->ListParams(params);
  StringSet modules;
  for (const auto& [name, param] : params) modules.insert(param.module);

  BeginChoices(ses, "state", {"yes", "no"});
  BeginChoices(ses, "all", {"yes"});
  BeginChoices(ses, "hide_default", {"yes"});
  BeginChoices(ses, "module", {});
  for (const auto& module : modules) ses.AddChildNode("val", module);
}

void ActionPHPConf::SetErrorRep::Execute(Session& ses) const {
  list->Set(ses, ses.Param("elid"));
  ses.Ok();
}

void ActionPHPConf::SetAvail::Execute(Session& ses) const {
  if (!ses.Has("params")) throw axo_err::Missed("params", "");
  StringVector names;
  axo_session::SplitElid(ses.Param("params"), names);
  tvo_db::GetCache()->Get<PHPUserVar>()->DbDelete("1=1");
  for (const auto& name : names) php::AddToRecommend(name);
  ses.Ok();
}

}  // namespace tvopriv_action_php
