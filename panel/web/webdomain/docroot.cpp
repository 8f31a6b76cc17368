#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/docroot.h>
#include <web/webdomain/repairs.h>
#include <web/webdomain/request.h>

namespace tvopriv_action_webdomain {
namespace {

using axo_file::ConcatPath;
using axo_file::safe::Folder;

const std::string Skeleton = "www.skel";
const std::string Statistics = "webstat";

std::string WithSiteName(const std::string& page, const std::string& site) {
  return str::Replace(page, "__SITE__", str::puny::Decode(site));
}

void CopySkeleton(const Folder& parent, const std::string& leaf, const SiteCursor& site, const UserCursor& owner) {
  new axo_job::safe::CopyFile(Folder("etc"), Skeleton, parent, leaf, OwnedBy(owner));
  const std::string page = "index.html", original = "etc/" + Skeleton + "/" + page;
  const axo_file::Info info(original, axo_file::IgnoreMissed);
  const Folder docroot = parent.GetFolder(leaf);
  if (info.IsMissed() || !info.IsFile() || !docroot) return;
  // The copy is the user's already, and by now may be any file: root doesn't write into it.
  docroot.Remove(page, false);
  docroot.MkFile(page, OwnedBy(owner, info.GetAttrs().mode()))
      .Write(WithSiteName(axo_file::Read(original), site->Name));
}

void MakeDocRoot(const Folder& parent, const std::string& leaf, const SiteCursor& site, const UserCursor& owner,
                 bool empty) {
  const std::string unicode = str::puny::Decode(site->Name);
  const bool linked =
      site->Name != unicode && site->DocRoot == ChooseDocRoot(owner, site->Name, "") && parent.Info(unicode).IsMissed();
  tvo_api::NoteUnfinished("webdomain", site->Name,
                          {{"owner", owner->Name}, {"docroot", site->DocRoot}, {"link", linked ? unicode : ""}});
  if (!empty && Folder("etc/" + Skeleton)) {
    CopySkeleton(parent, leaf, site, owner);
  } else {
    new axo_job::safe::CreateDir(parent, leaf, OwnedBy(owner, 0755));
  }
  if (linked) new axo_job::safe::SymLink(parent, unicode, leaf, OwnedBy(owner));
}

void MakeStatistics(const Folder& docroot, const SiteCursor& site, const UserCursor& owner) {
  const std::string path = "etc/templates/webstat.default";
  std::string page = axo_file::ReadE(path + site->AnalyzerLang);
  if (page.empty()) page = axo_file::ReadE(path);
  new axo_job::safe::CreateDir(docroot, Statistics, OwnedBy(owner, 0755));
  const Folder folder = docroot.GetFolder(Statistics);
  if (!folder) throw axo_err::Access("docroot", site->DocRoot);
  new axo_job::safe::CreateFile(folder, "index.html", WithSiteName(page, site->Name), OwnedBy(owner, 0644));
}

/// Whether a folder holds nothing but what has come from that one, with the site's name in it or without.
bool IsCopyOf(const std::string& original, const Folder& folder, const std::string& site) {
  for (auto dir = folder.GetDir(); dir.Read();) {
    const std::string path = ConcatPath(original, dir.name());
    const auto entry = dir.Info();
    if (entry.IsDir()) {
      if (!axo_file::Exists(path) || !IsCopyOf(path, folder.GetFolder(dir.name()), site)) return false;
      continue;
    }
    const std::string page = axo_file::ReadE(path), named = WithSiteName(page, site);
    const bool may_be =
        entry.IsFile() && !page.empty() && (entry.Size() == std::ssize(page) || entry.Size() == std::ssize(named));
    if (!may_be) return false;
    if (const std::string text = folder.GetFile(dir.name()).Read(); text != page && text != named) return false;
  }
  return true;
}

/// The site's folder if its owner has done nothing with that yet: it holds the first page at most.
Folder Untouched(const SiteCursor& site, const UserCursor& owner) {
  const Folder docroot = owner->GetHome().GetFolder(owner->GetHomeRelPath(site->DocRoot));
  return docroot && IsCopyOf("etc/" + Skeleton, docroot, site->Name) ? docroot : Folder();
}

}  // namespace

axo_file::Attrs OwnedBy(const UserCursor& owner, int mode) {
  return axo_file::Attrs(mode, owner->Uid, owner->Gid);
}

std::string FreeName(const Folder& folder, const std::string& wanted) {
  std::string name = wanted;
  // He may have taken millions of numbers, and nobody else could save anything while they are counted.
  while (!folder.Info(name).IsMissed()) name = wanted + "." + str::hex::Encode(str::Random(4));
  return name;
}

std::string ChooseDocRoot(const UserCursor& owner, const std::string& site, const std::string& home) {
  if (home.empty()) return ConcatPath(ConcatPath(owner->Home, "www"), site);
  if (!IsQuotablePath(home)) throw axo_err::Value("home", home, "site_path", "");
  // It may be given with the owner's home before it, as other programs show it, or with "~" for that, as in a shell.
  const std::string top = axo_file::GoodPath(owner->Home) + "/", whole = axo_file::GoodPath(home);
  const std::string below = (home + "/").starts_with("~/") ? home.substr(1) : home;
  const std::string docroot = (whole + "/").starts_with(top) ? whole : ConcatPath(owner->Home, below);
  const auto has = [&docroot](const char* step) { return (docroot + "/").find(step) != std::string::npos; };
  if (has("/../") || has("/./") || !axo_file::IsChild(owner->Home, docroot)) throw axo_err::Access("home", home);
  return docroot;
}

Folder ObtainDocRoot(const SiteCursor& site, const UserCursor& owner, bool empty) {
  const Folder home = owner->GetHome();
  const auto [path, leaf] = axo_file::SplitPath(owner->GetHomeRelPath(site->DocRoot));
  if (leaf.empty()) throw axo_err::Access("docroot", site->DocRoot);
  // Web developers' tools switch a site to its next version by a link on the way. Nothing is made behind one.
  const Folder above = home.GetFolder(path);
  const bool is_there = above && !above.Info(leaf).IsMissed();
  const Folder parent = is_there ? above : safe_file::JobCreateOddDir(home, path, OwnedBy(owner, 0755));
  const auto entry = parent.Info(leaf);
  if (entry.IsMissed()) MakeDocRoot(parent, leaf, site, owner, empty);

  // A link may lead anywhere in the home.
  const bool openable =
      entry.IsMissed() || entry.IsDir() || (entry.IsLink() && axo_file::IsChild(owner->Home, site->DocRoot));
  const Folder docroot = openable ? home.GetFolder(ConcatPath(path, leaf)) : Folder();
  if (!docroot) throw axo_err::Access("docroot", site->DocRoot);
  return docroot;
}

bool DropFirstPage(const SiteCursor& site, const UserCursor& owner) {
  const Folder docroot = Untouched(site, owner);
  if (!docroot) return false;
  StringVector pages;
  for (auto dir = docroot.GetDir(); dir.Read();) pages.push_back(dir.name());
  for (const std::string& page : pages) new axo_job::safe::RemoveFile(docroot, page);
  return true;
}

void ActionDropFirstPage::Execute(Session& ses) const {
  const SiteCursor site = GetDomain(ses, ses.Param("elid"));
  if (Untouched(site, GetOwner(site)))
    tvo_api::Submit(ses, "webdomain.edit", {{"elid", site->Name}, {"home", ses.Param("home")}, {"skip_wwwskel", "on"}});
  ses.Ok();
}

void PrepareStatistics(Session& ses, const SiteCursor& site, const UserCursor& owner, const Folder& docroot) {
  const std::string analyzer = site->Analyzer, before = ses.Has("elid") ? ses.OldValue("analyzer") : "off";
  ses.SetIParam("statdir", ConcatPath(site->DocRoot, Statistics));
  ses.SetIParam("statdir_rel", Statistics);
  if (analyzer != "off")
    ses.SetIParam("WebstatEncoding", axo_cf::GetParam(analyzer == "awstats" ? "AwstatsEncoding" : "WebalizerEncoding"));
  if (analyzer == before) return;

  AXO_DEBUG(logger, "Analyzer data folder '%s'", ses.IParam("statdir").c_str());
  if (!docroot.Info(Statistics).IsMissed()) {
    // Onto a folder that lies there a move would go file by file, and he can have millions of them.
    const std::string aside = Statistics + "." + before;
    new axo_job::safe::MoveFile(docroot, aside, docroot, FreeName(docroot, aside));
    new axo_job::safe::MoveFile(docroot, Statistics, docroot, aside);
  }
  if (const std::string kept = Statistics + "." + analyzer; !docroot.Info(kept).IsMissed()) {
    new axo_job::safe::MoveFile(docroot, kept, docroot, Statistics);
  } else if (analyzer != "off") {
    MakeStatistics(docroot, site, owner);
  }
}

Folder OpenParent(const UserCursor& owner, const std::string& docroot) {
  if (!axo_file::Exists(axo_file::SplitPath(axo_file::GoodPath(docroot)).first)) return {};
  return safe_file::SplitAbsPath(owner, docroot).first;
}

StringVector NameLinks(const Folder& parent, const std::string& site) {
  AXO_DEBUG(logger, "Checking directory: %s", parent.name().c_str());
  constexpr size_t most = 100;      // else it is no link of the panel's, but one of thousands that he has made
  constexpr int most_read = 10000;  // nor one among so many: all others wait
  StringVector links;
  int read = 0;
  for (auto dir = parent.GetDir(); links.size() < most && ++read <= most_read && dir.Read();) {
    const auto entry = parent.Info(dir.name());
    if (!entry.IsMissed() && entry.IsLink() && parent.ReadLink(dir.name()) == site) links.push_back(dir.name());
  }
  return links;
}

void RemoveDocRoot(const SiteCursor& site, const UserCursor& owner) {
  const std::string name = site->Name, leaf = axo_file::SplitPath(owner->GetHomeRelPath(site->DocRoot)).second;
  if (leaf.empty()) throw axo_err::Access("docroot", site->DocRoot);
  const Folder parent = OpenParent(owner, site->DocRoot);
  if (!parent) return;
  const StringVector links = NameLinks(parent, name);
  tvo_api::NoteUnfinished(
      "webdomain", name, {{"owner", owner->Name}, {"docroot", site->DocRoot}, {"link", links.empty() ? "" : links[0]}});
  for (const auto& link : links) {
    AXO_DEBUG(logger, "\tlink '%s' destination '%s' is similar to deleting webdomain name. Delete it.", link.c_str(),
              name.c_str());
    new axo_job::safe::RemoveFile(parent, link);
  }
  new axo_job::safe::RemoveFile(parent, leaf);
}

void DropUnfinishedDocRoot(const std::string& site, StringMap facts) {
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
  if (facts["docroot"].empty() || !owner->Name.Lookup(facts["owner"])) return;
  const auto [parent, leaf] = safe_file::SplitAbsPath(owner, facts["docroot"]);
  if (!parent) return;
  // The note may be years old, and the site have been in use since: a repair can fail again and again.
  const auto entry = parent.Info(leaf);
  if (entry.IsMissed() || !entry.IsDir() || !IsCopyOf("etc/" + Skeleton, parent.GetFolder(leaf), site)) return;
  new axo_job::safe::RemoveFile(parent, leaf);
  const std::string link = facts["link"];
  if (!link.empty() && parent.Info(link).IsLink()) new axo_job::safe::RemoveFile(parent, link);
}

}  // namespace tvopriv_action_webdomain
