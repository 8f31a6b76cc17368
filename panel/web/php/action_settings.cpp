// The short form of PHP's settings.
#include <libaxo/axofile.h>
#include <libaxo/axoregex.h>
#include <libaxo/axostr.h>
#include <regex.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/action_phpconf.h>
#include <web/php/error_reporting.h>
#include <web/php/interface.h>
#include <web/php/log.h>
#include <web/php/php.h>

#include <algorithm>
#include <fstream>
#include <functional>

namespace tvopriv_action_php {
namespace {

using axo_regex::RegEx;
using php::logger;
using php::Params;

const std::string Zones = "/usr/share/zoneinfo/";
const std::string Time = "max_execution_time";
const StringVector Sizes = {"post_max_size", "upload_max_filesize", "memory_limit"};
const StringVector Switches = {"register_globals", "display_errors", "log_errors"};
const StringVector ErrorFields = {"all_php_errors", "error_include_flags", "error_exclude_flags"};

bool IsInteger(const std::string& text) {
  static const RegEx integer("^-?[0-9]+$", REG_EXTENDED);
  return RegExMatch(text, integer);
}

// Any other word, and an empty value, counts as off. Showing and saving both use it, so a "1" in a
// file and a ticked box agree.
bool IsOn(const std::string& value) {
  return StringSet{"on", "1", "yes", "true"}.contains(str::Lower(value));
}

// The pattern has no dot, so ".." can't lead out of Zones, and a name needs a file that begins
// with "TZif", the mark of compiled zones. UTC passes without its file.
bool IsZone(const std::string& zone) {
  static const RegEx name("^[A-Z][A-Za-z0-9_+/-]*$", REG_EXTENDED);
  return zone == "UTC" || (RegExMatch(zone, name) && axo_file::ReadE(Zones + zone).starts_with("TZif"));
}

/// The one value that stands for all modes: that of most sites. Nothing when this PHP doesn't have the directive.
std::optional<std::string> MainValue(const Params& params, const std::string& name) {
  const auto found = params.find(name);
  if (found == params.end() || found->second.values.empty()) return {};
  const php::ParamValues& values = found->second.values;
  const auto main = values.find(tvo_api::HasFeature("php_mod")  ? "apache"
                                : tvo_api::HasFeature("apache") ? "cgi"
                                                                : "fpm");
  // A configuration with a single mode may have it under another key, such as "cgi" on a server
  // without Apache. The first entry counts then, and there is one, as empty values went out above.
  return Shown((main != values.end() ? main : values.begin())->second);
}

ErrorFlags FlagsOf(const Session& ses) {
  return GetErrorFlags(php::GetVersionNumber(NormalizeVersionId(ses.Param("plid"))));
}

// ---- Showing

axo_xml::XmlNode Control(const Session& ses, const std::string& field) {
  return ses.xml.GetNode("/doc/metadata/form/field/*[@name='" + field + "']");
}

/// MainValue; and removes the directive's fields, or locks them. Pages know the directive as `alias`.
std::optional<std::string> GetParamCheckField(Session& ses, const Params& params, const std::string& name,
                                              const std::string& alias, const StringVector& fields) {
  const auto value = MainValue(params, name);
  const auto fixed = [](const auto& entry) { return IsFixed(entry.second); };
  // One mode that can still be changed leaves the field open; SaveToConf then passes over the
  // fixed ones.
  const bool locked = value && (std::ranges::all_of(params.at(name).values, fixed) || IsWithheld(ses, name));
  if (locked) ses.NewNode(alias + "_locked", "on");
  for (const auto& field : fields) {
    if (!value) ses.xml.RemoveNodes("/doc/metadata/form/field[@name='" + field + "']");
    if (const auto control = Control(ses, field); control && locked) control.SetProp("readonly", "yes");
  }
  return value;
}

std::optional<std::string> GetParamCheckField(Session& ses, const Params& params, const std::string& name) {
  return GetParamCheckField(ses, params, name, name, {name});
}

void FillTimeZones(Session& ses, const std::string& chosen) {
  std::ifstream table(Zones + "zone.tab");
  if (!table) AXO_LOG(logger, WARNING, "Failed to open /usr/share/zoneinfo/zone.tab");
  StringSet zones{chosen};  // it may be an old name, and must not turn into another zone
  for (std::string line; std::getline(table, line);) {
    if (line.starts_with('#')) continue;
    // GetWord takes each word off the line, so of "DE +5230+01322 Europe/Berlin" the third call
    // returns the zone.
    str::GetWord(line);  // the country
    str::GetWord(line);  // the coordinates
    zones.insert(str::GetWord(line));
  }
  ses.NewSelect("time_zone");
  ses.AddChildNode("val", "UTC");
  for (const auto& zone : zones)
    if (!zone.empty() && zone != "UTC") ses.AddChildNode("val", zone);
}

/// Empty for UTC.
std::string ServerZone() {
  const auto server = tvo_api::InternalCall("srvparam");
  // A zone is pieced together only if region and location are both there; otherwise the result is
  // empty, as for UTC.
  const auto zone = server.GetNode("/doc[timezone!='UTC'][region][location]");
  return zone ? zone.FindNode("region") + "/" + zone.FindNode("location") : "";
}

void ConvertTimeZoneToSes(Session& ses, const Params& params) {
  const auto value = GetParamCheckField(ses, params, "date.timezone", "time_zone", {"time_zone"});
  // A directive that this PHP lacks gives no zone, an empty one the server's. If that is empty
  // too, nothing is chosen below, and the list begins with UTC.
  const std::string zone = !value ? "" : value->empty() ? ServerZone() : *value;
  FillTimeZones(ses, zone);
  if (!zone.empty()) ses.NewNode("time_zone", zone);
}

void ConvertErrorRepToSes(Session& ses, const Params& params) {
  const auto text = GetParamCheckField(ses, params, "error_reporting", "error_reporting", ErrorFields);
  if (!text) return;
  const ErrorFlags flags = FlagsOf(ses);
  StringSet included, excluded;
  // A text that can't be read as flags is shown as the version's default.
  SplitErrorRep(ErrorRepToInt(*text, flags).value_or(flags.default_value), flags, included, excluded);
  for (const char* field : {"error_include_flags", "error_exclude_flags"}) {
    ses.NewSelect(field);
    for (const auto& [name, bits] : flags.constants)
      if (name != "E_ALL") ses.AddChildNode("val", name);
  }
  ses.NewNode("not_in_e_all", str::Join(flags.not_in_e_all, ","));
  // The shorter list decides: 3 names included and 12 excluded turn the box off, 12 and 3 turn it
  // on. A tie counts as on.
  ses.NewNode("all_php_errors", included.size() < excluded.size() ? "off" : "on");
  for (const auto& name : included) ses.NewNode("error_include_flags", name);
  for (const auto& name : excluded) ses.NewNode("error_exclude_flags", name);
}

// ---- Saving

/// Takes the sent form into a configuration. A field that is not sent, or is empty, changes nothing.
class Saver {
 public:
  Saver(const Session& ses, php::PHPConfig& config) : ses_(ses), config_(config) { config.ListParams(params_); }

  void SaveTimeZone() const {
    const std::string zone = ses_.Param("time_zone");
    if (zone.empty()) return;
    // The zone that holds already isn't checked, so an old name doesn't keep the form from being
    // saved.
    if (zone != MainValue(params_, "date.timezone") && !IsZone(zone)) throw axo_err::Value("time_zone", zone);
    SaveToConf("date.timezone", zone);
  }

  void SaveTime() const {
    std::string seconds = ses_.Param(Time);
    if (seconds.empty()) return;
    // Here too a stored value passes as it is. A lone "s" is empty after the cut, and IsInteger
    // refuses it.
    if (seconds != MainValue(params_, Time)) {
      if (seconds.ends_with('s')) seconds.pop_back();  // as in older backups
      if (!IsInteger(seconds)) throw axo_err::Value(Time, seconds, "int", "");
    }
    SaveToConf(Time, seconds);
  }

  void SaveSize(const std::string& name) const {
    static const RegEx size("^(-1|[0-9]+[KMG]?)$", REG_EXTENDED | REG_ICASE);
    const std::string text = ses_.Param(name);
    if (text.empty()) return;
    const bool stored = text == MainValue(params_, name);  // if that is a plain number, it counts bytes
    const bool no_memory = name == "memory_limit" && str::Int64(text) == 0;  // PHP doesn't take that for no limit
    if (!stored && (no_memory || !RegExMatch(text, size))) throw axo_err::Value(name, text, "phpsize", "");
    // A plain number means megabytes: "64" becomes "64M". "512K" stays, and so does "-1", which
    // IsInteger would take for a number as well.
    SaveToConf(name, stored || text == "-1" || !IsInteger(text) ? text : text + "M");
  }

  void SaveSwitch(const std::string& name) const {
    // A box that is sent unticked means off, one that isn't sent means no change.
    if (!ses_.Has(name)) return;
    const bool on = ses_.Checked(name);
    SaveToConf(name, on ? "On" : "Off", [on](const std::string& old) { return IsOn(old) == on; });
  }

  void SaveErrorRep() const {
    const bool box = ses_.Has("all_php_errors");
    if (!box && !ses_.Has("error_include_flags") && !ses_.Has("error_exclude_flags")) return;
    const ErrorFlags flags = FlagsOf(ses_);
    const bool all = box ? ses_.Checked("all_php_errors") : ses_.Has("error_exclude_flags");
    std::string text = all ? AllBut(flags) : str::Join(Constants<StringVector>("error_include_flags", flags), " | ");
    if (text.empty()) text = "0";  // the form would show an empty one as the default
    // Texts are compared by their bits, so another spelling of the same flags isn't replaced.
    const auto bits = ErrorRepToInt(text, flags);
    SaveToConf("error_reporting", text, [&](const std::string& old) { return ErrorRepToInt(old, flags) == bits; });
  }

 private:
  // The names go into PHP's configuration, so one that isn't a constant of this version is
  // refused. A set also drops duplicates and allows the lookup in AllBut.
  template <class Names>
  Names Constants(const std::string& field, const ErrorFlags& flags) const {
    auto names = str::Split<Names>(ses_.Param(field), ",");
    for (const auto& name : names)
      if (!flags.constants.contains(name)) throw axo_err::Value(field, name);
    return names;
  }

  std::string AllBut(const ErrorFlags& flags) const {
    const auto excluded = Constants<StringSet>("error_exclude_flags", flags);
    std::string text = "E_ALL";
    for (const auto& name : excluded) text += " & ~" + name;
    // Constants outside E_ALL have to be added by name. With E_NOTICE excluded and E_STRICT
    // outside, the text is "E_ALL & ~E_NOTICE | E_STRICT".
    for (const auto& name : Constants<StringSet>("not_in_e_all", flags))
      if (!excluded.contains(name)) text += " | " + name;
    return text;
  }

  /// A value that means the same stays: written anew it would be a user's own, and no longer follow the server's.
  void SaveToConf(const std::string& name, const std::string& text,
                  const std::function<bool(const std::string&)>& means_the_same = {}) const {
    const auto same = [&](const std::string& old) { return old == text || (means_the_same && means_the_same(old)); };
    // With "64M" for Apache as the main mode, "32M" for CGI and "64M" sent, a page with "made_for"
    // changes nothing, while a call without it sets CGI to "64M". A directive that this PHP lacks
    // is skipped.
    const auto shown = MainValue(params_, name);
    // A page sends all its fields as they were shown, and where PHP runs in several ways, they show only one's.
    if (!shown || (same(*shown) && (ses_.Has("made_for") || IsWithheld(ses_, name)))) return;
    php::ParamValues changed;
    for (const auto& [mode, old] : params_.at(name).values) {
      if (IsFixed(old) || same(Shown(old))) continue;
      AXO_DEBUG(logger, "Setting '%s' '%s' to '%s'", mode.c_str(), name.c_str(), text.c_str());
      changed[mode].SetValue(text);
    }
    if (changed.empty()) return;
    // Comes after the comparison: a form with withheld fields can be saved as long as they keep
    // their values.
    RefuseWithheld(ses_, name);
    config_.SetParam(name, changed);
  }

  const Session& ses_;
  php::PHPConfig& config_;
  Params params_;
};

}  // namespace

void ActionPHPConf::SettingsAction::Get(Session& ses, const std::string&) const {
  const auto sites = tvo_db::GetCache()->Query(
      "SELECT 1 FROM webdomain w JOIN users u ON u.id=w.users WHERE w.php_mode='php_mode_mod' AND u.name=?",
      ses.auth.name());
  if (sites->Eof()) ses.xml.RemoveNodes("//field[@name='module_sites']");
  const auto config = GetConfig(ses, ses.Param("plid"));
  if (config->IsProxied(ses)) return;
  Params params;
  config->ListParams(params);

  ConvertTimeZoneToSes(ses, params);
  if (const auto seconds = GetParamCheckField(ses, params, Time)) ses.NewNode(Time, *seconds);
  // A size is shown without its "M", and SaveSize puts it back: "64M" is shown as "64" and returns
  // as "64M", which counts as unchanged. "512K" is shown whole.
  for (const auto& name : Sizes)
    if (const auto size = GetParamCheckField(ses, params, name)) ses.NewNode(name, str::CGetWord(*size, 'M'));
  for (const auto& name : Switches)
    if (const auto value = GetParamCheckField(ses, params, name)) ses.NewNode(name, str::OnOff(IsOn(*value)));
  ConvertErrorRepToSes(ses, params);
}

void ActionPHPConf::SettingsAction::Set(Session& ses, const std::string&) const {
  const auto config = GetConfig(ses, ses.Param("plid"));
  if (config->IsProxied(ses)) return;
  const Saver saver(ses, *config);
  saver.SaveTimeZone();
  saver.SaveTime();
  for (const auto& name : Sizes) saver.SaveSize(name);
  for (const auto& name : Switches) saver.SaveSwitch(name);
  saver.SaveErrorRep();
  // Any refused field throws before this, so a form with one bad value is never posted.
  config->Post();
}

void ActionPHPConf::SettingsAction::SetValues(Session& ses, const std::string& field, const std::string& value) const {
  // A change of one size is carried over to the other, unless that is closed to the user. Whatever
  // isn't post_max_size is taken for upload_max_filesize.
  const std::string other = field == "post_max_size" ? "upload_max_filesize" : "post_max_size";
  if (IsWithheld(ses, other)) return;
  ses.NewNode(other, value);
  if (ses.Param(other) != value) ses.NewNode("desc", "on");
}

void EventChangeTimeZone::AfterExecute(Session& ses) const {
  const std::string region = ses.Param("region");
  if (!ses.IsSubmitted() || !ses.Has("region") || (region != "UTC" && !ses.Has("location"))) return;
  const std::string zone = region == "UTC" ? region : region + "/" + ses.Param("location");
  for (const auto& version : php::GetPHPVersionKeys()) {
    try {
      // Just the zone is sent, and Saver leaves alone what isn't. Without "made_for" every mode
      // that differs and isn't fixed gets the zone. Each version has its own try, so one that
      // refuses doesn't stop the rest.
      tvo_api::Submit(ses, "phpconf.settings", {{"time_zone", zone}, {"plid", version}});
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "PHP '%s' keeps its time zone: %s", version.c_str(), error.what());
    }
  }
}

bool CheckBadSymbol::Check(std::string& value, const std::string& args) const {
  str::inpl::Trim(value);
  // A line break would start a setting of its own in the file.
  if (value.find_first_of("\r\n") != std::string::npos) return false;
  // The signs "|", "&" and "~" and the space are missing from this list, as error_reporting needs
  // them: "E_ALL & ~E_NOTICE" passes.
  if (!args.empty()) return value.find_first_of("#;'!()=\"@?,.<>%$+/*:[]{}") == std::string::npos;
  if (value.find_first_of("|#;'~!&()=") != std::string::npos) return false;
  // A quoted value must end at its second quote: "a b" passes with its quotes, "a"b and a lone
  // quote don't. An empty value passes.
  return value.starts_with('"') ? value.find('"', 1) == value.size() - 1 : value.find('"') == std::string::npos;
}

}  // namespace tvopriv_action_php
