#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostream.h>
#include <libsysimage/ostemplates_common.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <future>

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
    // However long it is, the rest of the server needs room too.
    const auto room = std::filesystem::space(path).available / 10 * 9;
    if (file) axo_rpc::HttpQuery().SetTimeout(seconds).SetMaxSize(room).Get(url, file);
    file.flush();
    if (file) return;
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Fetch failed: %s", e.what());
  }
  throw axo_err::Error("fetch", "file", url);
}

std::pair<int, std::string> Unpack(const std::string& archive, const std::string& folder, int seconds) {
  const axo_file::Attrs own = axo_file::Info(folder).GetAttrs();
  // A name with a colon would be a host's.
  axo_proc::Execute tar({"tar", "--force-local", "-xf", archive, "-C", folder}, axo_proc::Execute::OutAndErr);
  tar.SetTimeout(seconds).Run();
  auto last = std::async(std::launch::async, [&out = tar.Out()] {
    std::string said;
    for (std::string line; axo_stream::GetLine(out, line);) said = line;
    return said;
  });
  bool full = false;
  for (unsigned pause = 1; !full && tar.IsAlive(); pause = std::min(pause * 2, 100U)) {
    full = axo_file::IsFull(folder);
    if (full) kill(tar.Pid(), SIGKILL);  // Terminate would take the output from its reader
    axo_proc::Sleep(pause);
  }
  std::string said = last.get();
  if (full) said = "The disk is full";
  own.Set(folder);  // the archive may have had others for it
  return {tar.Result(), said};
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
