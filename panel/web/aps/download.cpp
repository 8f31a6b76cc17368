// What comes from the catalogue's servers.
#include <libaxo/axofile.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <tvocommonbase/unzip.h>
#include <web/aps/action_aps.h>

#include <fstream>
#include <sstream>

namespace tvopriv_action_aps {
namespace {

using axo_file::safe::Folder;

// Fetches a package's archive over HTTPS and unpacks it below PackagesDir. APSInstall works in a
// temporary folder there: Fetch downloads the archive and compares its size with the catalogue's,
// the archive is unpacked, and one rename puts the result in place, so that a half-unpacked
// package never stands under its final path. Download follows redirects itself and asks Location
// for each next address. Folders left by a broken run are recognised by UnpackPrefix and removed
// by DropHalfUnpacked.
const std::string UnpackPrefix = ".unpack";
constexpr int MaxRedirects = 5, PackageSeconds = 20 * 60;
constexpr int64_t MaxArchive = int64_t(1) << 30;

axo_rpc::HttpQuery Client(int64_t limit, int seconds) {
  axo_rpc::HttpQuery client;
  client.SetFollowRedirect(false).AcceptAnyResponse().SetMaxSize(limit).SetTimeout(seconds);
  return client;
}

// The client itself would follow a redirect to plain HTTP too.
std::string Location(const std::string& url, int seconds) {
  std::stringstream answer;
  // Asks the same address again, this time with the header lines in the answer.
  Client(64 << 10, seconds).AcceptHeader().Get(url, answer);
  // Clears only the stream's error flags, not its text, so that getline can read.
  answer.clear();
  for (std::string line; std::getline(answer, line) && !str::Trim(line).empty();) {
    if (str::Lower(str::GetWord(line, ':')) != "location") continue;
    const std::string target = str::Trim(line);
    // Searching from index 9 skips the scheme's slashes: with a host of eleven characters the
    // slash is found at 19, and the first 19 characters are put before the target. A target
    // relative to the current folder comes back as it is, and Download then stops at it for want
    // of a scheme.
    return target.starts_with('/') ? url.substr(0, url.find('/', sizeof "https://")) + target : target;
  }
  return {};
}

bool IsPresent(const Folder& packages, const std::string& path) {
  const auto package = packages.GetFolder(path);
  return package && package.Info(MetaFile).IsFile();
}

void Fetch(Session& ses, const ApsCursor& version, const std::string& archive) {
  const std::string url = GetEntry(version, "file");
  const int64_t size = str::Int64(GetEntry(version, "size"));
  // The download counts for 100 steps; the last one is added by APSInstall after the move.
  ses.ProgressAddSteps(101);
  ses.ProgressAddFile(archive, size, 100, "downloading");
  ses.ProgressSetComment("downloading");
  // One byte more than is announced tells a longer file from the right one.
  const bool came = size > 0 && size <= MaxArchive && Download(url, archive, size + 1, PackageSeconds) == 200;
  const int64_t got = axo_file::Info(archive).Size();
  // With 1000 bytes announced, a transfer that breaks off at 400 is a failed fetch, while 900
  // bytes with status 200 are a bad size.
  if (!came && got <= size) throw axo_err::Error("fail_to_fetch", "", url);
  if (got != size) throw axo_err::Error("bad_size", "", str::Str(got) + "(" + str::Str(size) + ")");
}

}  // namespace

// Returns the last answer's status, or 0 after an error, a failed write, an address without HTTPS
// or more than five redirects.
int Download(const std::string& url, const std::string& path, int64_t limit, int seconds) {
  try {
    std::string address = url;
    for (int redirects = 0; redirects <= MaxRedirects && str::Lower(address).starts_with("https://"); ++redirects) {
      std::ofstream file(path, std::ios::binary | std::ios::trunc);
      auto client = Client(limit, seconds);
      client.Get(address, file);
      if (client.Status() >= 400)
        AXO_LOG(logger, WARNING, "Unable to download '%s'%s", url.c_str(), (": " + str::Str(client.Status())).c_str());
      if (client.Status() / 100 != 3) return file.flush() ? client.Status() : 0;
      axo_file::Truncate(path, 0);
      address = Location(address, seconds);
    }
    AXO_LOG(logger, WARNING, "Unable to download '%s'%s", url.c_str(), ": it doesn't lead to an HTTPS address");
  } catch (const axo_err::Error&) {
    AXO_LOG(logger, WARNING, "Unable to download '%s'%s", url.c_str(), "");
  }
  return 0;
}

void DropTemporary(const Folder& parent, const std::string& prefix) {
  if (!parent) return;
  StringVector names;
  for (auto dir = parent.GetDir(); dir.Read();)
    if (dir.name().starts_with(prefix + ".") && dir.name().ends_with(".tmp")) names.push_back(dir.name());
  // Removed only after the listing has ended, so that the directory doesn't change while it is
  // read.
  for (const auto& name : names) parent.Remove(name, true);
}

void DropHalfUnpacked() {
  if (axo_file::Exists(PackagesDir)) DropTemporary(Folder(PackagesDir), UnpackPrefix);
}

void APSInstall(Session& ses, const ApsCursor& version) {
  const std::string path = GetRelativePath(version);
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(PackagesDir, &closed);
  // One package's folder may lie in another's, which can hold links.
  const Folder packages(PackagesDir);
  if (IsPresent(packages, path)) return;

  // Inside PackagesDir, because a rename can't cross file systems.
  const auto work = packages.MkTmpFolder(UnpackPrefix, closed);
  const std::string archive = work.RealName() + "/package.zip";
  work.MkFile("package.zip");
  Fetch(ses, version, archive);
  ses.ProgressSetComment("extracting");
  const Folder package = work.MkFolder("package", axo_file::Attrs(0755));
  tvo_api::Unzip(archive, package.RealName());  // the copies in the sites get the modes that it sets
  if (!package.Info(MetaFile).IsFile()) throw axo_err::Error("unzip_proc");

  const auto [above, name] = axo_file::SplitPath(path);
  const Folder parent = above.empty() ? packages : packages.MkFolder(above, closed);
  // Fails when another request was faster.
  const bool moved = renameat(work.fd(), "package", parent.fd(), name.c_str()) == 0;
  // Losing the race is fine as long as the winner's package is there.
  if (!moved && !IsPresent(packages, path)) throw axo_file::Fail("move", GetPath(version));
  ses.ProgressAddDone(1);
}

}  // namespace tvopriv_action_aps
