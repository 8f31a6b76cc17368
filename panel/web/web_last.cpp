/*
 * Closes the chain of web servers, and prepares what they share when the module starts:
 * Diffie-Hellman parameters and default pages. The functions at the end are for other code of the
 * web servers. Many paths are relative, so the process has to run in the directory that holds
 * "etc", "www" and "sbin".
 */
#include <core/feature/catalog/in_use.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <tvodb/tvodb.h>
#include <web/web.h>
#include <web/web_last.h>

namespace web {
namespace {

axo_log::Module logger("web", "panvera");

/// Ends the chain of the web servers: a site can only have what one of them serves.
struct WebLast : EventWeb {
  // Greater numbers run first, so a server's hook needs one above 10 to have its turn before this.
  WebLast() : EventWeb("really_last", "#10") {}
  // With "cgi" left over, the save fails and names "cgi". When all is served, the inherited Delete
  // is called instead, which does nothing.
  void Edit(tvo_api::Session&, StringSet& features) const override {
    if (!features.empty()) throw axo_err::Missed("feature", str::Join(features, " "));
  }
};

bool HasDhParam(const std::string& size) {
  return !axo_file::Info("/etc/ssl/certs/dhparam" + size + ".pem", axo_file::IgnoreMissed).IsMissed();
}

// Only the 4096 file counts here: with just the 2048 one, the script is still started. A call
// while it runs does nothing, for which the name "dhparam" must be the same in both places below.
void MakeDhParam() {
  const bool missing = !HasDhParam("4096");
  const bool running = axo_task::IsRuning("/bin/sh", "dhparam", "");
  AXO_DEBUG(logger, "Is no file? %s, Is running? %s", missing ? "on" : "off", running ? "on" : "off");
  if (!missing || running) return;
  axo_task::LongTask("/bin/sh", "dhparam", "")
      .SetParam(axo_file::ConcatPath(axo_file::GetCurrentDir(), "sbin/dhparam.sh"))
      .Start(axo_task::AtCommit | axo_task::Reenter);
}

/// Every page that is delivered has this line. Who changes one of them enters the digest of the old one below.
const std::string PageMarker = "<meta name=\"generator\" content=\"Panvera\">";

const struct DefaultPage {
  const char* source;
  const char* target;
  const char* madeUnless;  // a skeleton that stands is the administrator's, also without this page
  const char* earlierDigest;
} DefaultPages[] = {
    {"etc/dist/www.skel/index.html", "etc/www.skel/index.html", "etc/www.skel", ""},
    {"etc/dist/templates/disabled.html", "www/disabled/index.html", "www/disabled/index.html", ""},
    {"etc/dist/templates/webstat.default", "etc/templates/webstat.default", "etc/templates/webstat.default", ""},
};

void InstallDefaultPages() {
  const axo_file::Attrs folder(0755), file(0644);
  try {
    for (const auto& page : DefaultPages) {
      if (axo_file::Exists(page.source) && !axo_file::Exists(page.madeUnless)) {
        axo_file::MkDir(axo_file::SplitPath(page.target).first, &folder);
        axo_file::CopyFile(page.source, page.target, &file);
      }
      CheckUpdateTemplate(page.source, page.target, PageMarker, page.earlierDigest);
    }
  } catch (const axo_err::Error&) {
    AXO_LOG(logger, WARNING, "failed to replace www.skel/index.html template");
  }
}

StringVector SiteNames() {
  StringVector names;
  for (auto site = tvo_db::GetCache()->Query("SELECT name_idn FROM webdomain ORDER BY name"); !site->Eof();
       site->Next())
    names.push_back(site->AsString(0));
  return names;
}

TVO_MODULE(web_last, "webdomain") {
  new WebLast;
  tvo_features::KeepWhileInUse({"httpd", "httpd-itk", "nginx"}, SiteNames);
  MakeDhParam();
  InstallDefaultPages();
}

}  // namespace

// Prefers the greater size. An empty result means that neither file exists yet; the caller has to
// do without one, and a later call can find it.
std::string ObtainDhParam() {
  for (const char* size : {"4096", "2048"})
    if (HasDhParam(size)) return size;
  MakeDhParam();
  return {};
}

std::string GetDisabledPageDir() {
  return axo_file::ConcatPath(axo_file::GetCurrentDir(), "www/disabled");
}

// Replaces a page only while it is as it was delivered: it must have the marker, and its MD5 in
// hex must equal `digest`. One changed byte is enough to keep an administrator's page.
void CheckUpdateTemplate(const std::string& source, const std::string& target, const std::string& marker,
                         const std::string& digest) {
  AXO_DEBUG(logger, "checking '%s'", target.c_str());
  if (!axo_file::Exists(target) || !axo_file::Exists(source)) return;
  const std::string page = axo_file::Read(target);
  if (page.find(marker) == std::string::npos) return;
  if (str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(page).Str()) != digest) return;
  AXO_DEBUG(logger, "replacing '%s' with '%s'", target.c_str(), source.c_str());
  axo_file::CopyFile(source, target);
}

}  // namespace web
