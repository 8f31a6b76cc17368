#include <libaxo/axotest.h>
#include <template/nginx.h>
#include <template/private.h>

#include <algorithm>

namespace axo_template {
namespace {

/// An IP address with or without a port, as it is written to the file; empty when the word is something else.
std::string ListenAddress(std::string_view word) {
  const auto colon = word.rfind(':');
  const std::string port(colon == word.npos ? "" : word.substr(colon + 1));
  std::string host(word.substr(0, colon));
  std::erase_if(host, [](char c) { return c == '[' || c == ']'; });
  if (port.find_first_not_of("0123456789") != port.npos || !test::Ip(host)) return {};
  if (host.find(':') != host.npos) host = "[" + host + "]";
  return str::Append(host, port, ":");
}

StringList ListenLines(const std::string& line) {
  std::vector<Nginx::Listen> listens;
  Nginx::ParseListen(line, listens);
  StringList lines;
  for (const auto& listen : listens) lines.push_back(listen.Str());
  return lines;
}

}  // namespace

std::string Nginx::Listen::Str() const {
  return str::Append(str::Append("listen", address, " "), flags, " ") + ";";
}

void Nginx::ParseListen(const std::string& line, std::vector<Listen>& listens) {
  const auto end = line.rfind(';');
  if (end == line.npos) return;
  auto rest = Arguments(std::string_view(line).substr(0, end));
  StringList addresses;
  for (std::string address; !(address = ListenAddress(Directive(rest))).empty(); rest = Arguments(rest))
    addresses.push_back(address);
  if (addresses.empty() && !rest.empty()) addresses.emplace_back();
  for (const auto& address : addresses) listens.push_back({address, std::string(rest)});
}

std::string Nginx::SetIndent(const std::string& path, const std::string& line) const {
  return Indent(path) + line;
}

bool Nginx::StartsSection(const std::string& line) const {
  return Trimmed(line).ends_with('{') && FindComment(line, '#') == line.npos;
}

bool Nginx::EndedSection(const std::string& line) const {
  return Trimmed(line).starts_with('}');
}

void Nginx::GetIdentParams(StringSet& names) const {
  names.insert({"server_name", "ssl", "ssl_prefer_server_ciphers"});
}

std::string Nginx::MakeSectionPath(const std::string& element, const StringMap& ident) const {
  std::string name = element;
  if (const auto found = ident.find("server_name"); found != ident.end() && found->second.find("{%") == name.npos) {
    const std::string line = str::Replace(found->second, ";", "");
    for (const auto word : {Directive(line), Directive(Arguments(line))})
      str::inpl::Append(name, std::string(word), " ");
  }
  if (ident.contains("ssl") || ident.contains("ssl_prefer_server_ciphers")) name += " ssl on";
  return name;
}

bool Nginx::IsConstExpression(const std::string& line) const {
  const auto name = Directive(line);
  return name == "ssl_ciphers" || name == "ssl_protocols";
}

std::string Nginx::GetKeyFieldConstParam(const std::string& line) const {
  return IsConstExpression(line) ? std::string(Directive(line)) : line;
}

bool Nginx::IsUniqueParam(const std::string& line) const {
  return Trimmed(line).starts_with("listen");
}

LineIterator Nginx::RegisterUniqueParam(const std::string& path, LineIterator& pos) {
  return listens_[path].emplace_back(pos);
}

LineIterator Nginx::AppendUniqueParam(const std::string& path, LineIterator pos, const std::string& line) {
  LineGroup& group = listens_[path];
  auto last = pos;
  for (const auto& listen : ListenLines(line)) {
    // By its beginning: nginx refuses a second line for an address, also when the first has a comment.
    if (std::ranges::any_of(group, [&](LineIterator known) { return Trimmed(*known).starts_with(listen); })) continue;
    last = group.emplace_back(AppendParam(pos, SetIndent(path, listen)));
  }
  return last;
}

void Nginx::RemoveUniqueParam(const std::string& path, const std::string& line, bool, LineGroup& removed) {
  for (const auto& listen : ListenLines(line)) {
    listens_[path].remove_if([&](LineIterator known) {
      if (!Trimmed(*known).starts_with(listen)) return false;
      removed.push_back(known);
      return true;
    });
  }
}

void Nginx::ChangeUniqueParam(const std::string& path, LineIterator& pos, const std::string& line, LineGroup& removed) {
  LineGroup& group = listens_[path];
  if (group.empty()) return;
  removed.splice(removed.end(), group);
  AppendUniqueParam(path, pos, line);
}

}  // namespace axo_template
