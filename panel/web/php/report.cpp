#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <sys/mman.h>
#include <unistd.h>
#include <web/php/cache.h>
#include <web/php/log.h>
#include <web/php/report.h>

#include <algorithm>
#include <cerrno>
#include <sstream>

namespace php {
namespace {

constexpr int Patience = 20;
constexpr off_t LongestAnswer = 4 << 20;

std::string Decode(const std::string& html) {
  static const StringMap entities = {{"&amp;", "&"},   {"&lt;", "<"},   {"&gt;", ">"},
                                     {"&quot;", "\""}, {"&#039;", "'"}, {"&nbsp;", " "}};
  return html.find('&') == std::string::npos ? html : str::Replace(html, entities);
}

/// What stands between the tags of a piece of HTML. A library of the user's can print megabytes of tags.
std::string Text(const std::string& html) {
  std::string text;
  bool in_tag = false;
  for (const char letter : html) {
    if (!in_tag && letter != '<') text += letter;
    in_tag = in_tag ? letter != '>' : letter == '<';
  }
  return Decode(text);
}

/// Cuts the next cell off a row, and returns what is in it.
std::string NextCell(std::string& row) {
  str::GetWord(row, "<td ");
  str::GetWord(row, '>');
  return str::GetWord(row, "</td");
}

void ParseRow(std::string row, const std::string& section, Params& params) {
  const std::string name = NextCell(row);
  if (name.find('<') != std::string::npos || row.find("<td ") == std::string::npos) return;
  const std::string cell = NextCell(row);
  const bool none = cell.starts_with("<i>");
  const std::string value = none ? "" : Text(cell);  // a colour comes in a tag that shows it
  params[Decode(name)] = {section, value, {{"cgi", {value, none ? ValueState::NoValue : ValueState::Default}}}};
}

ResHandle MakeMemoryFile() {
  ResHandle file = memfd_create("php", MFD_CLOEXEC | MFD_ALLOW_SEALING);
  if (!file) throw axo_err::System("memfd", errno);
  return file;
}

std::string Checked(Answer answer) {
  const std::string& text = answer.text;
  if (!answer.ok) {
    const std::string fatal = "PHP Fatal error:";
    const size_t at = text.rfind(fatal);
    throw axo_err::Error("php", "conf_check",
                         at == std::string::npos ? "unknown" : str::Trim(text.substr(at + fatal.size())));
  }
  // PHP says this before its report, drops the rest of the file, and succeeds.
  if (const size_t at = text.find("syntax error"); at < text.find("<html"))
    throw axo_err::Error("php", "conf_check", Text(text.substr(at, text.find('\n', at) - at)));
  return std::move(answer.text);
}

}  // namespace

Answer RunPhp(const std::string& user, const StringVector& command, const std::string& input) {
  const ResHandle in = MakeMemoryFile(), out = MakeMemoryFile();
  // No pipe: a library of the user's that keeps its end open and is silent would make us wait for ever.
  if (!axo_file::raw::WriteAll(in, input) || ftruncate(out, LongestAnswer) || fcntl(out, F_ADD_SEALS, F_SEAL_GROW))
    throw axo_err::System("memfd", errno);
  axo_proc::Execute php(command, 0);
  php.RedirectInTo(in).RedirectOutTo(out).RedirectErrTo(out).SetEnv(StringMap()).SetDir("/").SetTimeout(Patience);
  if (!user.empty() && user != RootOwner) php.SetUser(user);
  const bool ok = php.Result() == 0;
  std::string text(static_cast<size_t>(std::clamp<off_t>(lseek(out, 0, SEEK_CUR), 0, LongestAnswer)), '\0');
  text.resize(static_cast<size_t>(std::max<ssize_t>(pread(out, text.data(), text.size(), 0), 0)));
  return {ok, std::move(text)};
}

std::string AskVersion(const std::string& program, const char* asker) {
  auto [ok, output] = RunPhp(RootOwner, {program, "-nv"});
  AXO_LOG(logger, INFO, "%s %s", asker, output.c_str());
  if (!ok) {
    AXO_LOG(logger, ERROR, "Failed to call to php_bin: %s", output.c_str());
    throw axo_err::Error("execute", program + " -nv");
  }
  str::GetWord(output);  // "PHP 7.4.3-4ubuntu2.19 (cli)"
  return str::CGetWord(str::GetWord(output), '-');
}

StringVector GetConfigReadCommand(const std::string& binary, const std::string& ini) {
  if (ini.empty() || !axo_file::Exists(ini)) return {binary, "-i"};
  return {binary, "-c", ini, "-i"};
}

void ParseReport(const std::string& html, Params& params) {
  bool begun = false, in_table = false;
  std::string section;
  std::istringstream lines(html);
  for (std::string line; std::getline(lines, line);) {
    if (!begun) {
      begun = line.starts_with("<h") && line.find(">Configuration") == 3;
    } else if (line.starts_with("<h2>")) {
      section = Text(line);
      in_table = false;
    } else if (!in_table) {
      in_table = line.starts_with("<tr") && line.find("<th>Directive</th>") != std::string::npos;
    } else if (line.starts_with("<tr><td ")) {
      ParseRow(line, section, params);
    }
  }
}

void CGIParamParse(const std::string& user, const std::string& binary, const std::string& ini, Params& params) {
  const Answer answer = RunPhp(user, GetConfigReadCommand(binary, ini));
  if (answer.ok) return ParseReport(answer.text, params);
  AXO_LOG(logger, ERROR, "CGIParamParse failed on cgi-bin read with: %s", answer.text.c_str());
}

std::string CheckPhpConfig(const std::string& user, const std::string& binary, const std::string& ini) {
  AXO_LOG(logger, TRACE, "%s", __func__);
  return Checked(RunPhp(user, GetConfigReadCommand(binary, ini)));
}

void CheckNewPhpConfig(const std::string& user, const std::string& binary, const std::string& text) {
  Checked(RunPhp(user, {binary, "-c", "/dev/stdin", "-i"}, text));
}

}  // namespace php
