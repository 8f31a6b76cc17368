#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/session.h>

#include <string>

/// What the pages of backups have in common.
namespace tvopriv_action_backup2 {

/// Where a page stands inside a backup: "elid" is what was opened, "plid" the way to it, which the reply has too. A
/// name on the way stands as its row's key.
class Catalog {
 public:
  /// Refuses what is no backup, and a way out of it.
  explicit Catalog(tvo_api::Session& ses);

  const std::string& catalog() const { return catalog_; }  // a date, or "custom"
  const std::string& path() const { return path_; }
  /// The same place by the names in the archive.
  std::string folder() const;

  /// At the top of a backup the button "back" opens that list.
  void FixBackLink(const std::string& function) const;
  /// The way from the backup down to here. `root_function` lists what a backup holds.
  void MakeBreadCrumbs(const std::string& function, const std::string& root_function) const;

 private:
  tvo_api::Session& ses_;
  std::string catalog_, path_;
};

/// Adds a step of the way to a page's "breadcrumb". Without `plid` the step has none.
axo_xml::XmlNode BreadCrumb(const axo_xml::XmlNode& parent, const std::string& name, const std::string& function,
                            const std::string& elid, const std::string& plid = {});
/// How people call one of the caller's own backups: its date, also where it was imported.
std::string GetTitle(const tvo_api::Session& ses, const std::string& backup);

/// Has a page that shows work at its beginning show its end too.
void LookAgain(const tvo_api::Session& ses);

void RemoveToolBtn(const tvo_api::Session& ses, const std::string& name);

/// A user's row in an administrator's list. `hash` is that of the present archive password; a `foreign` row shows a
/// backup of an earlier date.
axo_xml::XmlNode AddUserElem(tvo_api::Session& ses, const StringMap& info, const std::string& name,
                             const std::string& hash, bool foreign);

/// The documentation's chapter about backups; empty as long as the settings don't say where it is.
std::string GetBackupDocUrl(const tvo_api::Session& ses);
/// Says that there are archives which only an older version could read.
void AddDarBanner(tvo_api::Session& ses);

}  // namespace tvopriv_action_backup2
