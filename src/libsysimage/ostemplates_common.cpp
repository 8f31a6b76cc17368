#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostream.h>
#include <libsysimage/ostemplates_common.h>

#include <algorithm>
#include <cstdio>

static axo_log::Module logger("quimbar", "core");

namespace ostemplate {

ConfRef GetConf() {
  return OstemplatesConf::Config("etc/ostemplates.conf", true);
}

Repo::Repo(const std::string& kind, const std::string& default_location) : kind(kind) {
  repos[BuiltinRepo] = {default_location, true};
  const auto lines = GetConf().Get<RepoDS>();
  for (lines->First(); !lines->Eof(); lines->Next())
    if (lines->prefix.Str() == kind) repos[lines->name.Str()] = {lines->location.Str(), false};
}

void Repo::Set(const std::string& id, const std::string& location) {
  const auto lines = GetConf().Get<RepoDS>();
  if (!lines->Find(kind + id)) {
    lines->New();
    lines->prefix.Set(kind);
    lines->name.Set(id);
  }
  lines->location.Set(location);
  lines->Post();
  repos[id] = {location, false};
}

bool Repo::Delete(const std::string& id) {
  const auto lines = GetConf().Get<RepoDS>();
  if (!lines->Find(kind + id)) return false;
  lines->Delete();
  return true;
}

std::string Repo::GetLocation(const std::string& id) const {
  const auto repo = repos.find(id);
  return repo == repos.end() ? "" : repo->second.location;
}

std::string Repo::GetID(const std::string& location) const {
  for (const auto& [id, repo] : repos)
    if (repo.location == location) return id;
  return {};
}

bool IsEntryName(const std::string& text) {
  return !text.empty() && text != "." && text != ".." &&
         std::none_of(text.begin(), text.end(), [](unsigned char c) { return c == '/' || c < ' ' || c == 127; });
}

void Fetch(const std::string& url, const std::string& path, std::size_t seconds) {
  axo_stream::OutStream file(path, std::ios::binary | std::ios::trunc);
  try {
    if (file) axo_rpc::HttpQuery().SetTimeout(seconds).Get(url, file);
    file.flush();
    if (file) return;
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "Fetch failed: %s", e.what());
  }
  throw axo_err::Error("fetch", "file", url);
}

void ReplaceDir(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_EXCHANGE) == 0) return;
  if (!axo_file::Exists(to)) return axo_file::Move(from, to);
  axo_file::TmpDir aside(to);
  aside.keep = true;  // it may hold the only copy
  const std::string old = aside.path + "/old";
  axo_file::Move(to, old);
  try {
    axo_file::Move(from, to);
    aside.keep = false;
  } catch (...) {
    axo_file::Remove(to);
    axo_file::Move(old, to);
    aside.keep = false;
    throw;
  }
}

}  // namespace ostemplate
