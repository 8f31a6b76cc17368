#pragma once
#include <string>

/// The panel's settings: parameters, paths of programs, and options that are on or off. They stand in etc/NAME.conf,
/// with more files in etc/NAME.conf.d; a change there holds from the next question on.
namespace axo_cf {

/// Empty when there is none.
std::string GetParam(const std::string& name);
std::string GetPath(const std::string& name);
bool FindOption(const std::string& name);

/// Says whether a value is good, and may rewrite it.
using CheckParam = bool (*)(std::string& value);
/// Makes a parameter known, with its default value. To be called by a module's constructor.
void AddParam(const std::string& name, const std::string& value);
void AddParam(const std::string& name, CheckParam check, const std::string& value);
void SetPathDefault(const std::string& name, const std::string& value);

/// These write the file too. An empty value removes the line.
void SetParam(const std::string& name, const std::string& value);
void SetPath(const std::string& name, const std::string& value);
void SetOption(const std::string& name, bool on);
/// Leaves the parameter empty, where SetParam would bring its default value back.
void ClearParam(const std::string& name);

}  // namespace axo_cf
