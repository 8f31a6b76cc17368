/*
 * Reads and writes the blocks of a logrotate file as records. Settings::Parse takes the path and
 * the opening brace, then offers each word to the fields; what none of them takes becomes a record
 * of params. Prefix and Suffix hold the layout that fields and Directive share: a plain value
 * follows its name, a script gets lines of its own up to "endscript".
 */
#include <libaxo/axolog.h>
#include <web/logs/logrotate_conf.h>

namespace log_rotate {
namespace {

axo_log::Module logger("web", "panvera");

bool IsScript(const std::string& name) {
  return name == "prerotate" || name == "postrotate";
}

std::string Prefix(const std::string& name) {
  return "\t" + name + (IsScript(name) ? "\n\t\t" : " ");
}

std::string Suffix(const std::string& name) {
  return IsScript(name) ? "\n\tendscript\n" : "\n";
}

}  // namespace

const str::Enum BoolParams("compress", "monthly", "weekly", "daily", "missingok");

bool Settings::dsParams::Parse(Cf& cf) const {
  cf.CacheField(name);
  cf.EndHere();
  return true;
}

bool Settings::Parse(Cf& cf) const {
  if (!cf.AtLineStart()) return false;
  cf.CacheField(path);
  if (!cf.Next() || cf.token() != "{") return false;
  while (cf.Next() && cf.token() != "}") {
    AXO_DEBUG(logger, "params '%s'", cf.token().c_str());
    // A word "path" inside the block must not replace the log's path, so it goes to params like an
    // unknown one.
    if (cf.token() == path.name() || !cf.CacheLine(IsScript(cf.token()) ? "endscript" : "")) cf.ParseSlaves();
  }
  cf.SetInsertPos();
  return true;
}

std::string Settings::FieldPrefix(const std::string& name) const {
  return Prefix(name);
}

std::string Settings::FieldSuffix(const std::string& name) const {
  return Suffix(name);
}

std::string Settings::Directive(const std::string& name, const std::string& value) {
  return Prefix(name) + value + Suffix(name);
}

void Settings::AddParam(const std::string& name) {
  if (params.Create(name)) params.Post();
}

void Settings::DelParam(const std::string& name) {
  while (params.Find(name)) params.Delete();
}

Conf::Conf() : AxoCachedConfig({.marks = "{}"}) {
  Add<Settings>();
}

}  // namespace log_rotate
