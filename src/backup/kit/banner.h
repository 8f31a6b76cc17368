#pragma once
#include <tvoapi/action.h>

#include <string>

/// Notices of backups and restores that ended while nobody looked. Each is a file "KIND_STATUS_SUBJECT" that holds the
/// name of whom it is for, or nothing for administrators. Kinds are "backup", whose subject is a plan, and "restore",
/// whose subject is a backup; the program that works leaves those of the status "error".
namespace backup_pages::Banner {

std::string BannerDir();
/// Writes the notice of a success; a former one of the same subject goes.
void AddSuccess(const std::string& kind, const std::string& name, const std::string& user);
void AddBackupSuccess(const std::string& user, const std::string& plan);
void AddRestoreSuccess(const std::string& user, const std::string& backup);
/// Removes all whose names begin so.
void RemoveBanner(const std::string& prefix);

/// Removes the notices that a user closes.
struct BannerDismiss : tvo_api::Event {
  BannerDismiss() : Event("dismiss", "", After, "") {}
  void BeforeExecute(tvo_api::Session& ses) const override;
};

/// Shows them on the lists that he opens.
struct EventBackupBanners : tvo_api::GlobalEvent {
  EventBackupBanners() : GlobalEvent("backup", Before, "banner") {}
  void AfterAction(tvo_api::Session& ses) const override;
};

}  // namespace backup_pages::Banner
