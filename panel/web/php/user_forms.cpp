/*
 * Keeps the PHP mode fields of the forms in step with the modes that are allowed and those the
 * server has, and marks users with PHP in the user list. A submitted user form is corrected before
 * it runs. When a form is fetched or one of its fields changes, the answer's document is rewritten
 * afterwards: the select is built from the limits first, a preset may then add to it, and the
 * outcome decides whether PHP shows as enabled or a mode is chosen for a new entry.
 */
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/php/user_forms.h>

#include <algorithm>

namespace {

using tvo_api::Session;

// A mode's limit is this prefix and the mode: php_mode_cgi gives limit_php_mode_cgi. That also
// begins with ModeField and "_", by which OnChange knows it.
const std::string Limit = "limit_", ModeField = "limit_php_mode", NoPhp = "php_mode_none";
const std::string Choices = "/doc/slist[@name='limit_php_mode']";

// The feature is the mode without "mode_": php_mode_cgi asks for php_cgi.
bool IsHere(const std::string& mode) {
  return tvo_api::HasFeature(str::Replace(mode, "mode_", ""));
}

bool IsShownOn(const Session& ses, const std::string& limit) {
  return static_cast<bool>(ses.xml.GetNode("/doc[" + limit + "='on']"));
}

/// In place of what the form itself has said.
void Show(Session& ses, const std::string& field, const std::string& value) {
  ses.xml.RemoveNodes("/doc/" + field);
  ses.NewNode(field, value);
}

// Expects the select to list every mode, as FillSelect leaves it when none is allowed. The first
// usable mode stays and the rest are taken out, even usable ones after it. If none is usable, only
// php_mode_none is left.
void ChooseForNew(Session& ses) {
  bool chosen = false;
  for (const auto& mode : php::GetPhpLimits()) {
    if (chosen || !IsHere(mode) || ses.Checked(Limit + mode)) {
      ses.xml.RemoveNodes(Choices + "/msg[text()=" + axo_xml::EscapePropValue(mode) + "]");
      continue;
    }
    chosen = true;
    Show(ses, Limit + mode, "on");
    Show(ses, ModeField, mode);
    Show(ses, "php_enable", "on");
    if (mode == "php_mode_cgi" || mode == "php_mode_fcgi_apache") Show(ses, "limit_php_cgi_enable", "on");
  }
}

}  // namespace

void tvo_api::ProcessPreset(Session& ses, const StringSet& limits, const std::map<std::string, bool>& modes,
                            const axo_xml::XmlNode& select, bool& any) {
  if (ses.Param("preset").empty() || ses.Param("preset") == "#custom") return;
  const auto preset = tvo_db::GetCache()->Get<tvo_db::Preset>();
  preset->AssertByName(ses.Param("preset"));
  const auto value = [&preset](const std::string& name) {
    const auto row =
        tvo_db::GetCache()->Query("SELECT value FROM preset_props WHERE preset = ? AND name = ?", preset->Id, name);
    return row->Eof() ? std::string() : row->AsString(0);
  };

  const std::string mode = value(ModeField), limit = Limit + mode;
  const auto offered = modes.find(mode);
  // Also ends here for a preset without a mode, whose value is empty, and for php_mode_none, which
  // is no key of the map.
  if (offered == modes.end()) return;
  if (!offered->second) {
    // The preset may bring in a mode that is not ticked only if it turns on the limit itself and
    // the form has said nothing about it.
    if (IsShownOn(ses, limit) || ses.Has(limit) || !limits.contains(limit) || value(limit) != "on") return;
    // With nothing ticked FillSelect has already listed all modes; a second entry would be a
    // duplicate.
    if (!ses.xml.GetNode(Choices + "/msg[text()=" + axo_xml::EscapePropValue(mode) + "]"))
      select.AppendChild("msg", mode);
    any = true;
  }
  Show(ses, ModeField, mode);
}

namespace tvopriv_action_php {

PhpFormEvent::PhpFormEvent(const std::string& func)
    : Event(func, func + ".php", After, ""), user_form_(func == "user.edit") {
  for (const auto& mode : php::GetPhpLimits()) limits_.insert(Limit + mode);
}

bool PhpFormEvent::FillSelect(Session& ses) const {
  std::map<std::string, bool> modes;
  bool any = false;
  for (const auto& limit : limits_)
    any |= modes[limit.substr(Limit.size())] = IsShownOn(ses, limit) || ses.Checked(limit);

  ses.xml.RemoveNodes(Choices);
  const auto select = ses.NewSelect(ModeField);
  select.AppendChild("msg", NoPhp);
  // With no limit ticked all modes are offered, not none.
  for (const auto& [mode, allowed] : modes)
    if (allowed || !any) select.AppendChild("msg", mode);

  if (user_form_) tvo_api::ProcessPreset(ses, limits_, modes, select, any);
  Show(ses, "limit_php_cgi_enable", modes["php_mode_cgi"] || modes["php_mode_fcgi_apache"] ? "on" : "");
  return any;
}

void PhpFormEvent::OnChange(Session& ses) const {
  const std::string field = ses.Param("sv_field");
  if (field == ModeField) {
    const std::string with = "index.php index.html", without = "index.html";
    const bool off = ses.Param(field) == NoPhp;
    // Only the untouched default of the opposite choice is swapped: "index.php index.html" becomes
    // "index.html" without PHP, while a list of his own stays.
    if (ses.Param("limit_dirindex") == (off ? with : without)) Show(ses, "limit_dirindex", off ? without : with);
  } else if (field.find(ModeField + "_") != std::string::npos) {
    const bool any = FillSelect(ses);
    Show(ses, "php_enable", any ? "on" : "");
    if (!any) Show(ses, ModeField, NoPhp);
  }
}

void PhpFormEvent::BeforeExecute(Session& ses) const {
  if (!user_form_ || !ses.IsSubmitted()) return;
  const auto& modes = php::GetPhpLimits();
  const auto allowed = [&ses](const std::string& mode) { return ses.Checked(Limit + mode); };
  const auto first = std::ranges::find_if(modes, IsHere);
  // Steps in only when modes are ticked but the server has none of them, and has another. That one
  // is then ticked too and becomes the mode.
  if (first == modes.end() || std::ranges::none_of(modes, allowed) ||
      std::ranges::any_of(modes, [&](const auto& mode) { return allowed(mode) && IsHere(mode); }))
    return;
  ses.SetParam(Limit + *first, "on");
  ses.SetParam(ModeField, *first);
}

void PhpFormEvent::AfterExecute(Session& ses) const {
  if (ses.IsSetValues()) return OnChange(ses);
  if (!ses.IsGet()) return;
  const bool any = FillSelect(ses), is_new = ses.Param("elid").empty();
  // An existing user without a mode meets neither branch, so php_enable stays as the form gave it.
  if (any || (!user_form_ && !is_new)) {
    Show(ses, "php_enable", any ? "on" : "");
  } else if (is_new) {
    ChooseForNew(ses);  // also in a preset: nobody would see why the sites of those who are made from it run no scripts
  }
}

UserListEvent::UserListEvent() : Event("user", "user.php_versions", After, "") {
  for (const auto& mode : php::GetPhpLimits()) limits_.push_back(Limit + mode);
}

void UserListEvent::AfterExecute(Session& ses) const {
  // One query for all users, so that the rows below need only a lookup.
  const auto names = tvo_db::GetCache()->Column<StringSet>(
      "SELECT DISTINCT u.name FROM users u JOIN userprops p ON p.users = u.id"
      " WHERE u.level = 16 AND p.name IN (?) AND p.value = 'on'",
      limits_);
  if (names.empty()) return;
  for (const auto& name : ses.xml.GetNodes("/doc/elem/name"))
    if (names.contains(name.Str())) name.Parent().AppendChild("limit_php");
}

}  // namespace tvopriv_action_php
