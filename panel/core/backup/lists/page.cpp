/*
 * Finds out where in a backup a request stands and adds to the reply what the pages share: the way
 * down, buttons, users' rows and banners. Catalog joins "plid" and "elid", checks them and splits
 * off the backup's name; since its constructor throws on anything else, its other methods test
 * nothing again. Names stay in their encoded form in paths and links, and are decoded only to look
 * into the archive or to be shown. The free functions keep no state and work on the session's
 * reply, so a toolbar must be there before its buttons are changed.
 */
#include "page.h"

#include <backup_common/kit/encode.h>
#include <backup_common/kit/journal.h>
#include <backup_common/kit/side_files.h>
#include <core/backup/state.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

#include "restores.h"
#include "stored.h"

namespace tvopriv_action_backup2 {
namespace {

/// Folders of customers have all kinds of names; this one is only looked for among those of an archive. It must not
/// lead out of there, and goes into a line of a listing.
bool IsPlace(const std::string& path) {
  // With a slash at both ends one search finds ".." at the start, in the middle and at the end:
  // "a/.." becomes "/a/../". A name such as "..a" passes. Bytes are compared unsigned, or letters
  // outside ASCII would count as control characters.
  const std::string parts = "/" + path + "/";
  return parts.find("/../") == std::string::npos && parts.find("/./") == std::string::npos &&
         std::ranges::none_of(path, [](unsigned char c) { return c < ' '; });
}

/// Without a slash at an end, and with one between two names.
std::string Tidy(const std::string& path) {
  std::string tidy;
  for (std::string rest = path; !rest.empty();) str::inpl::Append(tidy, str::GetWord(rest, '/'), "/");
  return tidy;
}

}  // namespace

Catalog::Catalog(tvo_api::Session& ses) : ses_(ses) {
  const std::string elid = ses.Param("elid"), plid = ses.Param("plid");
  if (elid.empty()) throw axo_err::Missed("elid", "");
  const std::string opened = Tidy(elid);
  // An "elid" of slashes alone isn't empty, but nothing is left of it once tidied.
  if (opened.empty() || !IsPlace(elid)) throw axo_err::Value("elid", elid);
  const std::string place = str::Append(Tidy(plid), opened, "/");
  ses.NewNode("plid", place);
  path_ = place;
  // GetWord shortens path_, so the reply got the whole place before. From "custom/data" and "www"
  // come the catalog "custom" and the path "data/www". With an empty "plid" the opened name is the
  // backup itself and the path is empty.
  catalog_ = str::GetWord(path_, '/');
  if (!IsPlace(plid) || !backup2::CheckDate(catalog_)) throw axo_err::Value("plid", plid);
}

std::string Catalog::folder() const {
  return backup2::DecodeBadPath(path_);
}

void Catalog::FixBackLink(const std::string& function) const {
  // "data" is the top and gets the new target; "data/www" lies deeper and keeps the button as it
  // is.
  if (path_.find('/') != std::string::npos) return;
  const auto button = ses_.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='back']");
  if (!button) return;
  button.DropProp("sametab");
  button.SetProp("func", function);
}

void Catalog::MakeBreadCrumbs(const std::string& function, const std::string& root_function) const {
  const auto crumbs = ses_.NewNode("breadcrumb");
  BreadCrumb(crumbs, GetTitle(ses_, catalog_), root_function, catalog_);
  std::string way = catalog_;
  for (std::string rest = path_; !rest.empty();) {
    const std::string key = str::GetWord(rest, '/');
    const std::string name = backup2::EncodeBadFileName(backup2::DecodeBadFileName(key)).second;
    BreadCrumb(crumbs, name, function, key, way);
    // Grows only after the step was added, as a step's "plid" ends above it. For "custom" and
    // "data/www" the steps are "data" in "custom", then "www" in "custom/data", which Catalog
    // joins to the same places again.
    way += "/" + key;
  }
}

axo_xml::XmlNode BreadCrumb(const axo_xml::XmlNode& parent, const std::string& name, const std::string& function,
                            const std::string& elid, const std::string& plid) {
  const auto crumb = parent.AppendChild("elem").SetProp("func", function).SetProp("name", name + "/");
  crumb.AppendChild("param", elid).SetProp("name", "elid");
  if (!plid.empty()) crumb.AppendChild("param", plid).SetProp("name", "plid");
  return crumb;
}

std::string GetTitle(const tvo_api::Session& ses, const std::string& backup) {
  if (backup != "custom") return backup;
  return backup2::GetInfo(backup2::GetInfoFile(backup2::GetLocalDir(ses.auth), GetOwner(ses.auth), backup))["date"];
}

void LookAgain(const tvo_api::Session& ses) {
  // Set anew in each reply while work goes on, so the first reply after its end stops the
  // reloading.
  if (const auto page = ses.xml.GetNode("/doc/metadata")) page.SetProp("autoupdate", "10");
}

void RemoveToolBtn(const tvo_api::Session& ses, const std::string& name) {
  // EscapePropValue also brings the quotes, so none stand here.
  ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name=" + axo_xml::EscapePropValue(name) + "]");
}

axo_xml::XmlNode AddUserElem(tvo_api::Session& ses, const StringMap& info, const std::string& name,
                             const std::string& hash, bool foreign) {
  // `info` is const, so operator[] can't be used; what is missing counts as empty.
  const auto value = [&](const std::string& key) {
    const auto found = info.find(key);
    return found == info.end() ? std::string() : found->second;
  };
  const auto row = ses.NewElem();
  const auto cell = ses.AddChildNode("name", name);
  if (value("type") == "full") cell.SetProp("color", "blue");
  const bool restoring = IsRestoring(name), other_password = NeedsPassword(info, hash);
  if (restoring) ses.AddChildNode("restore", "on");
  // The download of such a backup sends nothing when the password is another one, so the row
  // doesn't offer it.
  if (restoring || other_password) ses.AddChildNode("disabled_download", "on");
  if (info.contains("deleted"))
    ses.AddChildNode("deleted", value("deleted"));
  else
    ses.AddChildNode("restoreas_enabled", "off");
  ses.AddChildNode("size", value("size")).SetProp("orig", value("size"));  // for the statistics
  for (const std::string key : {"finished", "duration"}) ses.AddChildNode(key, value(key));
  if (other_password) {
    ses.AddChildNode("need_passwd", "");
    if (foreign) ses.AddChildNode("foreign_and_chpasswd", "on");
  }
  if (foreign) row.SetProp("color", "yellow");
  return row;
}

std::string GetBackupDocUrl(const tvo_api::Session& ses) {
  // Both settings are empty by default; callers must be ready for an empty address, as
  // AddDarBanner is, which then leaves out the link.
  const std::string host = axo_cf::GetParam(ses.conn.lang() == "ru" ? "BackupDocHostRu" : "BackupDocHost");
  return host.empty() ? ""
                      : "http://" + host +
                            "/index.php/%D0%A0%D0%B5%D0%B7%D0%B5%D1%80%D0%B2%D0%BD%D0%BE%D0%B5_%D0%BA%D0%BE%D0%BF%D0%B8"
                            "%D1%80%D0%BE%D0%B2%D0%B0%D0%BD%D0%B8%D0%B5_%D0%B2_Panvera";
}

void AddDarBanner(tvo_api::Session& ses) {
  auto banner = ses.NewBanner("backup2_has_dar_archive", tvo_api::Session::Banner::Info);
  if (const std::string url = GetBackupDocUrl(ses); !url.empty()) banner.SetLink(url, tvo_api::Session::Banner::Url);
}

}  // namespace tvopriv_action_backup2
