/*
 * Turns events of use into lines of text and hands them to the panel's usage statistics. The
 * functions ending in Use, together with ModuleProperty, ModuleInterface and Info, put the line
 * together and pass it to Note, the one place that asks for consent and writes. Those ending in
 * Check first test whether the thing is set or present and then call their partner, so both ways
 * produce the same wording.
 */
#include <tvoapi/session.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/usagestat.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>

namespace apistat {
namespace {

// Consent is asked for with each line, not once at the start. A new kind of line has to go through
// here too, or it would be written without that question.
void Note(const std::string& line) {
  if (tvo_api::stat::IsAgree()) tvo_api::stat::AddInfo(line);
}

}  // namespace

void ModuleUse(const std::string& module) {
  Note("Module usage (DIST=1): " + module);
}

void ModulePartUse(const std::string& module, const std::string& part) {
  Note("Module part usage (DIST=1): module " + module + " part " + part);
}

void ModuleProperty(const std::string& module, const std::string& property) {
  Note("Module property (DIST=1): module " + module + " property " + property);
}

void ModuleInterface(const std::string& module, const std::string& interface) {
  Note("Module interface (DIST=1): module " + module + " interface " + interface);
}

void ConfOptionUse(const std::string& option) {
  Note("Config option usage (DIST=1): " + option);
}

void ConfParamUse(const std::string& param) {
  Note("Config param usage (DIST=1): " + param);
}

void ConfPathUse(const std::string& path) {
  Note("Config path usage (DIST=1): " + path);
}

void ApiFeatureUse(const std::string& feature) {
  Note("API feature usage (DIST=1): " + feature);
}

void Info(const std::string& text) {
  Note("Info (DIST=1): " + text);
}

void FormFieldUse(const std::string& form, const std::string& field) {
  Note("Form field usage (DIST=1): form " + form + ", field " + field);
}

void FormCheckboxUse(const std::string& form, const std::string& checkbox) {
  Note("Form checkbox usage (DIST=1): form " + form + ", checkbox " + checkbox);
}

void ConfOptionCheck(const std::string& option) {
  if (axo_cf::FindOption(option)) ConfOptionUse(option);
}

void ConfParamCheck(const std::string& param) {
  if (!axo_cf::GetParam(param).empty()) ConfParamUse(param);
}

void ConfPathCheck(const std::string& path) {
  if (!axo_cf::GetPath(path).empty()) ConfPathUse(path);
}

void ApiFeatureCheck(const std::string& feature) {
  if (tvo_api::HasFeature(feature)) ApiFeatureUse(feature);
}

// The value is only tested for being empty; the line gets the names of the form and the field.
void FormFieldCheck(const tvo_api::Session& ses, const std::string& form, const std::string& field) {
  if (!ses.Param(field).empty()) FormFieldUse(form, field);
}

void FormCheckboxCheck(const tvo_api::Session& ses, const std::string& form, const std::string& checkbox) {
  if (ses.Checked(checkbox)) FormCheckboxUse(form, checkbox);
}

}  // namespace apistat
