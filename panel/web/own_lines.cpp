#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <template/syntax.h>
#include <template/template.h>
#include <tvoapi/stdconfig.h>
#include <web/own_lines.h>
#include <web/web_misc.h>

#include <algorithm>
#include <map>

namespace web {
namespace {

/// The templates' lines, by the one that opens their section. A line of that section in a site's file is the panel's
/// only if it is one of these.
using Lines = std::multimap<std::string, std::string>;

bool Opens(const std::string& line) {
  return line.ends_with('{') || (line.starts_with('<') && !line.starts_with("</"));
}

bool Closes(const std::string& line) {
  return line == "}" || line.starts_with("</");
}

/// With what is the same in all sites in place of its names: another value there is somebody's own.
std::string WithCommonValues(std::string text) {
  const std::string sites = axo_cf::GetPath("nginx-vhosts-resources") + "/{% $NAME %}/*.conf";
  text = str::Replace(text, "{% $INCLUDE_RESOURCE_PATH %}", sites);
  text = str::Replace(text, "{% $NGINX_VHOST_INCLUDES %}", axo_cf::GetPath("nginx-vhosts-includes") + "/*.conf");
  for (const std::string place : {"fallback", "php", "static"})
    text = str::Replace(text, "{% $NGINX_" + str::Upper(place) + " %}", axo_cf::GetPath("nginx-" + place));
  return text;
}

Lines Read(const std::string& templates) {
  Lines lines;
  for (axo_file::Dir dir("etc/templates/default", axo_file::IgnoreMissed); dir.Read();) {
    if (!dir.HasPrefix(templates)) continue;
    StringVector sections = {""};
    const std::string text = WithCommonValues(axo_file::ReadE(GetTemplate(dir.FullName())));
    for (std::string& line : str::Split<StringVector>(text, "\n")) {
      line = str::Trim(line.substr(0, line.find("{#}")));
      if (line.empty() || line.starts_with("{%")) continue;  // a statement
      if (Closes(line)) {
        if (sections.size() > 1) sections.pop_back();
        continue;
      }
      lines.emplace(sections.back(), line);
      if (Opens(line)) sections.push_back(line);
    }
  }
  return lines;
}

/// Whether a line has all that stands in the template's between the values, "{% %}" or "[% %]".
bool Fits(const std::string& line, std::string known) {
  for (size_t at = 0; !known.empty();) {
    const size_t mark = std::min(known.find("{%"), known.find("[%"));
    const std::string piece = str::Trim(known.substr(0, mark));
    const size_t found = line.find(piece, at);
    if (found == std::string::npos || (at == 0 && found > 0)) return false;
    at = found + piece.size();
    if (mark == std::string::npos) break;
    const size_t end = known.find(known[mark] == '{' ? "%}" : "%]", mark);
    known = end == std::string::npos ? "" : known.substr(end + 2);
  }
  return true;
}

}  // namespace

bool HasOwnLines(const std::string& text, const std::string& templates) {
  // The words of several lines come together on one, or one line's are spread.
  static const StringSet grouped = {"ServerAlias", "DirectoryIndex", "listen"};
  const Lines known = Read(templates);
  std::vector<StringSet> sections = {{""}};  // each open one as the templates have it: several can fit
  const auto find = [&](const std::string& line) {
    StringSet found;
    for (const std::string& section : sections.back())
      for (auto [one, end] = known.equal_range(section); one != end; ++one)
        if (Fits(line, one->second)) found.insert(one->second);
    return found;
  };
  for (const std::string& untrimmed : str::Split<StringVector>(text, "\n")) {
    const std::string line = str::Trim(untrimmed);
    std::string rest = str::Replace(line, "\t", " ");
    const std::string word = str::GetWord(rest);
    if (line.empty() || grouped.contains(word)) continue;
    if (Closes(line)) {
      if (sections.size() > 1) sections.pop_back();
    } else if (word == "Options") {
      for (const std::string& option : str::Split<StringVector>(rest, " "))
        if (find(word + " " + option).empty()) return true;
    } else {
      sections.push_back(find(line));
      if (sections.back().empty()) return true;
      if (!Opens(line)) sections.pop_back();
    }
  }
  return false;
}

std::string WithTlsHost(const std::string& text, const WebServer& server, const std::string& site,
                        const std::string& start) {
  if (!HasOwnLines(text, server.templates)) return text;
  // He may have a host for TLS already, such as certbot's. And Apache refuses a second daemon of a name.
  const StringVector others = {"ssl_certificate", "SSLCertificate",  "WSGIDaemonProcess",  "https://$",
                               "https://%",       "https://" + site, "https://www." + site};
  for (const std::string& part : others)
    if (text.find(part) != text.npos) return text;
  const std::string host = str::CGetWord(start, ' ') + " ";
  const auto config = axo_template::GetConfigType(server.syntax, text);
  std::string copy;
  int depth = 0;
  bool is_host = false;
  for (const std::string& line : config->GetList()) {
    if (depth == 0 && line.starts_with(host)) {
      if (!copy.empty()) return text;
      copy = start + "\n";
      is_host = true;
    } else if (is_host && !str::Trim(line).starts_with("listen")) {
      copy += line + "\n";
    }
    depth += config->StartsSection(line) - config->EndedSection(line);
    is_host = is_host && depth > 0;
  }
  return text + "\n" + copy;
}

}  // namespace web
