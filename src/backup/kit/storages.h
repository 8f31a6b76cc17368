#pragma once
#include <backup/engine/storage.h>
#include <tvoapi/filter.h>
#include <tvoapi/wizard.h>

#include <string>

/// The pages "backup.storages": where backups are kept. Of each kind, the page "backups.storage.KIND" has the fields
/// that its settings need, and their texts.
namespace backup_pages {

class StorageList : public tvo_api::ListAction {
 public:
  /// `for_users`: whether a storage can be opened to users.
  explicit StorageList(bool for_users);
  void List(tvo_api::Session& ses) const override;

  class Filter : public tvo_api::FilterAction {
   public:
    using FilterAction::FilterAction;
    void FormTune(tvo_api::Session& ses) const override;
  };

  class Check : public tvo_api::FormAction {
   public:
    explicit Check(const StorageList* list) : FormAction("check", list->access(), list) {}
    void Get(tvo_api::Session& ses, const std::string& elid) const override;
    void Set(tvo_api::Session& ses, const std::string& elid) const override;
  };

  class Edit : public tvo_api::FormAction {
   public:
    Edit(const StorageList* list, bool for_users) : FormAction("edit", list->access(), list), for_users_(for_users) {}
    void Get(tvo_api::Session& ses, const std::string& elid) const override;
    void Set(tvo_api::Session& ses, const std::string& elid) const override;

   private:
    void AddStorageParams(tvo_api::Session& ses, const std::string& kind) const;
    void StorageParams(const std::string& kind, StringList* names) const;
    void CutAllMissedFields(tvo_api::Session& ses) const;
    void MissedArchives(tvo_api::Session& ses, const axo_xml::Xml& error) const;
    void CheckNameUniq(tvo_api::Session& ses) const;
    void FillStorage(tvo_api::Session& ses, backup_engine::Storage& storage) const;
    /// Throws when the backups that should be there aren't found with the new settings.
    void FindArchives(tvo_api::Session& ses, const backup_engine::Storage& storage) const;

    bool for_users_;
  };

  class Del : public tvo_api::GroupAction {
   public:
    explicit Del(const StorageList* list) : GroupAction("delete", list->access(), list) {}
    void ProcessOne(tvo_api::Session& ses, const std::string& elid) const override;

   private:
    StringList DependBackups(tvo_api::Session& ses, const std::string& storage) const;
    StringList DependPlans(const std::string& storage) const;
  };

 private:
  Filter filter_;
  Check check_;
  Edit edit_;
  Del del_;
};

// The wizard "backup.storages.add": which kind, then its settings.

struct StorageEditType : tvo_api::Wizard {
  StorageEditType() : Wizard("backup.storages.add", "backup.storages.edit_type", axo_access::AccessAdmin, After, "") {}
  bool Relevant(tvo_api::Session& ses) const override;
  void WizGet(tvo_api::Session& ses) const override;
};

struct StorageEditSettings : tvo_api::Wizard {
  StorageEditSettings()
      : Wizard("backup.storages.add", "backup.storages.edit_settings", axo_access::AccessAdmin, After,
               "backup.storages.edit_type") {}
  void WizGet(tvo_api::Session& ses) const override;
  void WizDone(tvo_api::Session& ses) const override;
};

}  // namespace backup_pages
