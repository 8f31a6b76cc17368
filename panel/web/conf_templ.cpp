/*
 * Fills a text template line by line and queues the result as a new file. ProcessConfTempl gathers
 * the request's parameters into one map and passes it with each line to ProcessConfString. That
 * one looks for two pairs of underscores and has ReplaceParameter swap what they enclose, together
 * with the underscores, for its value.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/session.h>
#include <web/conf_templ.h>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

}  // namespace

size_t ReplaceParameter(const StringMap& params, std::string& line, size_t from, size_t to) {
  const std::string place = line.substr(from, to - from);
  if (place.find_first_of(" \t") != std::string::npos) return 0;
  const bool host = place == "__HOSTNAME__";
  if (!host && !params.contains(place)) {
    AXO_LOG(logger, WARNING, "Unknown parameter '%s' found in config template", place.c_str());
    return 0;
  }
  const std::string value = host ? axo_net::GetHostName() : params.at(place);
  line.replace(from, to - from, value);
  return value.size();
}

void ProcessConfString(std::string& line, const StringMap& params) {
  for (size_t open = line.find("__"); open != std::string::npos;) {
    const size_t close = line.find("__", open + 2);
    if (close == std::string::npos) return;
    const size_t before = line.size();
    const size_t inserted = close == open + 2 ? 0 : ReplaceParameter(params, line, open, close + 2);
    // An empty value returns 0 just as a place that stays does, so the line's length tells them
    // apart. After a place that stays, the search goes on at its closing underscores, for they may
    // open the next one: in "a__b c__NAME__", "__b c__" is skipped for its blank, and "__NAME__"
    // is still found.
    const bool replaced = inserted || line.size() != before;
    open = line.find("__", replaced ? open + inserted : close);
  }
}

bool ProcessConfTempl(const std::string& source, const std::string& target, const tvo_api::Session& ses) {
  if (axo_file::Exists(target)) return false;
  std::string rest = axo_file::Read(source);
  if (str::Trim(rest).empty()) return false;

  StringVector names;
  ses.GetParams(names);
  StringMap params;
  for (const auto& name : names) params["__" + str::Upper(name) + "__"] = ses.Param(name);
  // A request parameter of the same name is already in the map and wins over the internal value.
  params.try_emplace("__LISTEN_ON__", ses.IParam("listen_on"));

  std::string text;
  while (!rest.empty()) {
    std::string line = str::GetWord(rest, '\n');
    ProcessConfString(line, params);
    text += line + "\n";
  }
  AXO_DEBUG(logger, "Config template content:\n%s", text.c_str());
  new axo_job::CreateFile(target, text);
  return true;
}

}  // namespace web
