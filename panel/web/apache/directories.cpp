// A site's folders: those of its automatic subdomains, and the Directory sections of all.
#include <libaxo/axofile.h>
#include <libaxo/axojob_safe.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <web/apache/vhost.h>
#include <web/patterns.h>
#include <web/site_values.h>
#include <web/web_server.h>

#include <algorithm>

namespace tvopriv_template_apache {
namespace {

using axo_file::ConcatPath;
using tvo_api::Session;
using web::Trusted;

// Where the folder of a subdomain lies.
const std::string Beside = "autosubdomain_dir";     // beside the root, under the whole name
const std::string Inside = "autosubdomain_subdir";  // in the root, under the first label

StringSet Words(const std::string& list) {
  return str::Split<StringSet>(str::Trim(list), " ");
}

/// As a list in one of Apache's expressions.
std::string NameList(const std::string& name, const std::string& aliases) {
  return "{'" + str::Join(Words(name + " " + aliases), "', '") + "'}";
}

/// Apache takes a name's first label, and a link called like the site's own leads to its root. Where its owner has a
/// folder of that name there, such as "shop" in that of "shop.example", that would be the front page. So Apache counts
/// from the right then, as many labels as this says, and the site itself has none there.
size_t FromRight(const std::string& site, const std::string& docroot) {
  const std::string path = ConcatPath(docroot, str::CGetWord(site, '.'));
  const bool taken = axo_file::Info(path, axo_file::IgnoreMissed | axo_file::NoFollow).IsDir();
  return taken ? std::ranges::count(site, '.') + 2 : 0;
}

std::string Label(const std::string& name, size_t from_right) {
  const auto labels = str::Split<StringVector>(name, ".");
  if (from_right > labels.size()) return "_";  // Apache's word for none
  return from_right == 0 ? labels.front() : labels[labels.size() - from_right];
}

std::string Pattern(const std::string& docroot, bool beside, size_t from_right = 0) {
  if (beside) return ConcatPath(axo_file::SplitPath(docroot).first, "%0");
  return ConcatPath(docroot, from_right == 0 ? "%1" : "%-" + str::Str(from_right));
}

StringSet NewRoots(const Session& ses) {
  return Roots(ses, Trusted(ses, "autosubdomain"), Trusted(ses, "aliases"));
}

StringSet OldRoots(const Session& ses) {
  return Roots(ses, ses.OldValue("autosubdomain"), ses.OldValue("aliases"));
}

StringSet RootsGivenUp(const Session& ses) {
  StringSet roots = OldRoots(ses);
  for (const auto& root : NewRoots(ses)) roots.erase(root);
  return roots;
}

bool HasStatistics(const Session& ses) {
  const std::string analyzer = Trusted(ses, "analyzer");
  return !analyzer.empty() && analyzer != "off";
}

}  // namespace

StringSet Roots(const Session& ses, const std::string& mode, const std::string& aliases) {
  const std::string docroot = Trusted(ses, "docroot"), parent = axo_file::SplitPath(docroot).first;
  StringSet roots = {docroot};
  if (mode != Beside) return roots;
  for (const auto& name : Words(Trusted(ses, "name") + " " + aliases)) roots.insert(ConcatPath(parent, name));
  return roots;
}

void VHost::ProcessSubdomain(bool) {
  const std::string mode = Trusted(ses_, "autosubdomain"), old = ses_.OldValue("autosubdomain");
  const std::string docroot = Trusted(ses_, "docroot");
  const bool on = mode == Beside || mode == Inside;
  parser_.SetValue("VIRTUAL_DOCROOT", "", str::OnOff(on));
  parser_.SetValue("AUTOSUBDOMAIN", old, mode);
  Set("SUBDOMAINS_DIR", axo_file::SplitPath(docroot).first);
  parser_.SetValue("OWN_HOSTS", web::OwnHostsPattern(name_, ses_.OldValue("aliases")),
                   web::OwnHostsPattern(name_, Trusted(ses_, "aliases")));
  parser_.SetValue("OWN_NAMES", NameList(name_, ses_.OldValue("aliases")), NameList(name_, Trusted(ses_, "aliases")));
  const std::string front = axo_cf::GetPath("nginx-vhosts");
  Set("NGINX_SITES", front.empty() ? "" : ConcatPath(front, owner_->Name));
  if (on) {
    parser_.SetValue("VIRTUAL_DOCROOT_PATH", Pattern(docroot, old != Inside),
                     Pattern(docroot, mode == Beside, FromRight(name_, docroot)));
    LinkOwnNames();
  } else if (!old.empty()) {
    Set("VIRTUAL_DOCROOT_PATH", Pattern(docroot, old == Beside));
  }
}

/// Apache looks for every name by the pattern, so those of the site itself need links to its root. They are the
/// owner's, or Apache wouldn't follow them.
void VHost::LinkOwnNames() {
  const bool beside = ses_.Param("autosubdomain") == Beside;
  const std::string docroot = Trusted(ses_, "docroot");
  const auto [parent, leaf] = axo_file::SplitPath(docroot);
  const std::string base = beside ? parent : docroot, target = beside ? leaf : ".";
  const size_t from_right = FromRight(name_, docroot);
  const auto folder = owner_->Home == base ? owner_->GetHome() : owner_->GetHomeSubdirAbs(base);
  if (!folder) throw axo_err::Missed("docroot", base);

  for (const auto& name : Words(name_ + " " + Trusted(ses_, "aliases"))) {
    if (name.starts_with('*')) continue;
    const std::string link = beside ? name : Label(name, from_right);
    // A link to a folder beside it is left from another root, or from the site that had this name before. Anything else
    // that stands there is the user's.
    const auto entry = folder.Info(link);
    const bool left = beside && name != leaf && entry.IsLink() &&
                      (name == name_ || folder.ReadLink(link).find('/') == std::string::npos);
    if (!entry.IsMissed() && !left) continue;
    AXO_DEBUG(logger, "creating alias symlink '%s'->'%s'", target.c_str(), link.c_str());
    new axo_job::safe::SymLink(folder, link, target, Owners());
  }
}

void VHost::ApplyToEach(const char* value, const StringSet& folders, const std::string& below) {
  for (const auto& folder : folders) {
    Set(value, ConcatPath(folder, below));
    web::ApplyTemplate(parser_, "apache2-directory.template");
  }
}

// The template takes out what it is given until CREATE_DIRECTORY and CREATE_STATDIR are set.

void VHost::RemoveDirectory() {
  ApplyToEach("LOCATION_PATH", RootsGivenUp(ses_));
}

void VHost::CreateDirectory() {
  Set("CREATE_DIRECTORY", "");
  ApplyToEach("LOCATION_PATH", NewRoots(ses_));
}

void VHost::RemoveWebstatDir() {
  const std::string folder = ses_.IParam("statdir_rel");
  if (folder.empty()) return;
  const bool switchedOff = ses_.OldValue("analyzer") != "off" && !HasStatistics(ses_);
  ApplyToEach("STATDIR_LOCATION", switchedOff ? OldRoots(ses_) : RootsGivenUp(ses_), folder);
}

void VHost::CreateWebstatDir() {
  if (ses_.IParam("statdir").empty() || !HasStatistics(ses_)) return;
  const std::string encoding = ses_.IParam("WebstatEncoding");
  Set("CREATE_STATDIR", "");
  Set("WEBSTAT_ENCODING", encoding.empty() ? "utf-8" : encoding);
  ApplyToEach("STATDIR_LOCATION", NewRoots(ses_), ses_.IParam("statdir_rel"));
}

}  // namespace tvopriv_template_apache
