#pragma once
#include <string>

/// Which panel this process serves, and what was built.
namespace tvo_api {

/// The manager's short name, such as "panvera". It is set once, before anything else, and names files, sockets and
/// cookies. Asking for it before is an assertion.
std::string GetAxoName();
void SetAxoName(const std::string& name);

std::string GetSessionCookieName();
std::string GetLangCookieName();

/// Facts about the build, by letter: "n" short name, "v" version, "V" version with build date, "P" the version before,
/// "F" full name, "D" date, "t" kind of build, "i" all in one line. CoreInfo tells of the framework, ManagerInfo of the
/// panel, which exports `extern "C" const char* PANEL_INFO(char)`.
std::string CoreInfo(char item);
std::string ManagerInfo(char item);

/// A compiler's date and time as 2020.11.02_13:18; empty for another text.
std::string CompileTime(const char* built);

/// The name that people know a manager by. An empty name stands for this process's one.
std::string GetFullAxoName(std::string name);

// For modules outside: nothing in this repository calls these.

std::string GetCopyright();
void SetCopyright(const std::string& text);

}  // namespace tvo_api

extern "C" const char* _CoreInfo(char item);
