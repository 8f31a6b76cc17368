#pragma once
#include <libaxo/axotypes.h>

#include <string>

/// The test runner plays files of recorded calls against a running panel. It has one thread, and what it knows is
/// global. This is what the command line says, and where the run stands.
namespace apiprobe {

inline int from = 0;  // the first request's id
inline int to = 0;    // the id before which a file stops; 0 for none
inline bool error_stop_flag = false;
inline std::string macros_values;
inline std::string out_filename;
inline bool junit_out = false;
inline bool as_depend = false;  // deletions are put aside for a later run
inline std::string branch;
inline bool merge = false;
inline bool show_trace = false;

inline bool env_played = false;
inline StringList ExecutedEnvTests;  // the environments that stand, oldest first
inline std::string current_test, current_step;

/// The only manager whose functions are drawn up in a tree, and whose objects are never cleaned up.
constexpr char Billing[] = "zendrill";

/// Plays one test file, or with `deleting` only its deletions. Whatever goes wrong fails the file; nothing is thrown.
void ProcessTest(const std::string& path, bool deleting);
/// Where the files lie that others depend on.
std::string DependTestPath(const std::string& manager, const std::string& name);

}  // namespace apiprobe
