#pragma once
#include <conf/kinds.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axolog.h>
#include <tvoapi/action.h>
#include <tvodb/user.h>

#include <optional>
#include <string>

/// The module "web_log": the rotation of the sites' logs, and the analyzers that make statistics of them.
///
/// The live logs lie outside of the homes, where a web server can open them as root. Their owner has hard links to them
/// in his folder "logs", and logrotate puts the archives there, under his name.
namespace tvopriv_web_logrotate {

extern axo_log::Module logger;

using tvo_api::Session;

// ---- Rotation

/// The site's file for logrotate. Makes its folder.
std::string ConfigName(const std::string& site);

/// Removes a log, and its link and its archives from the owner's folder if that is open. All of it as jobs.
void RemoveLog(const std::string& path, const axo_file::safe::Folder& logs);

// ---- Analyzers

/// A description in the panel's settings.
class Analyzer : public BlockDataSet {
 public:
  struct dsLangs : LineDataSet {
    explicit dsLangs(ConfDataSet* parent) : LineDataSet("Lang", parent) {}
    dd::Field name{this, "name"};
  };

  Analyzer() : BlockDataSet("Analyzer") {}

  dd::Field name{this, "name"};
  dd::Field ConfPath{this, "ConfPath"};  // "__NAME__" stands for a site
  dd::Field BinPath{this, "BinPath"};
  dsLangs langs{this};

 protected:
  std::string NewRecordTemplate() const override {
    return "Analyzer __name__ {\n\tConfPath __ConfPath__\n\tBinPath __BinPath__\n}\n";
  }
};

struct Description {
  std::string conf_path, bin_path;
  StringVector langs;
};

/// Of several descriptions with one name the first counts; those of the main file come first.
StringVector AnalyzerNames();
std::optional<Description> FindAnalyzer(const std::string& name);

/// Makes the functions and hooks that deal with analyzers and with the password of the statistics.
void MakeAnalyzerFunctions();

// ---- A site's script

/// What follows the key, up to the end of its line; empty without the key or that end.
std::string GetInfo(const std::string& text, const std::string& key);

/// Gives a folder the attributes; a missing one is made, as a job.
void CreateFolder(const std::string& path, const axo_file::Attrs& attrs);
/// As a job. Hidden entries don't count.
void RemoveEmptyFolder(const std::string& path);

/// Fills a template's places __NAME__ with these values, else with the request's parameters, and writes the target as a
/// job. False when the target has the same line "# HASH" already, and stays. Throws axo_err::Value for a value that a
/// shell could take for more than a text between quotes.
bool MakeScript(const Session& ses, const StringMap& values, const std::string& source, const std::string& target,
                const axo_file::Attrs& attrs);

std::string ScriptPath(const std::string& owner, const std::string& site);

/// Removes a script, the files of its line "# DEPEND" and its scheduled jobs.
void DeleteAnalyzerScript(const std::string& script, const std::string& owner);

/// Gives the site that is being saved what its analyzer needs, or takes that away. Returns the script, if it has one.
std::string SetUpAnalyzer(Session& ses, const std::string& site, const tvo_db::User& owner, const std::string& log);

/// An internal parameter: the site's analyzer has no description.
inline constexpr char AnalyzerMissed[] = "analyzer_missed";

}  // namespace tvopriv_web_logrotate
