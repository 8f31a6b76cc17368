#pragma once
#include <string>

namespace tvo_api {
class Session;
}

/// Notes what is in use, for the makers, one line a call. Nothing is written unless the administrator has agreed to it.
/// Names only: a value never leaves the server.
namespace apistat {

void ModuleUse(const std::string& module);
void ModuleProperty(const std::string& module, const std::string& property);
void ModuleInterface(const std::string& module, const std::string& interface);
void ConfOptionUse(const std::string& option);
void ConfParamUse(const std::string& param);
void ConfPathUse(const std::string& path);
void ApiFeatureUse(const std::string& feature);
void Info(const std::string& text);
void FormFieldUse(const std::string& form, const std::string& field);
void FormCheckboxUse(const std::string& form, const std::string& checkbox);

// The same for what is set: an option that is on, a parameter, path or field with a value, a feature that is there.

void ConfOptionCheck(const std::string& option);
void ConfParamCheck(const std::string& param);

// For modules outside: nothing in this repository calls these.

void ModulePartUse(const std::string& module, const std::string& part);
void ConfPathCheck(const std::string& path);
void ApiFeatureCheck(const std::string& feature);
void FormFieldCheck(const tvo_api::Session& ses, const std::string& form, const std::string& field);
void FormCheckboxCheck(const tvo_api::Session& ses, const std::string& form, const std::string& checkbox);

}  // namespace apistat
