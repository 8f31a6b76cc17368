#pragma once
#include <backup/engine/plan.h>
#include <tvoapi/filter.h>

#include <functional>
#include <string>

/// The pages "backup.plan": what is saved, how often, and how long it is kept.
namespace backup_pages {

class BackupPlanList : public tvo_api::ListAction {
 public:
  BackupPlanList();
  void List(tvo_api::Session& ses) const override;

  /// Deletes plans with their backups.
  class PlanDelete : public tvo_api::FormAction {
   public:
    explicit PlanDelete(const BackupPlanList* list) : FormAction("delete", list->access(), list) {}
    void Get(tvo_api::Session& ses, const std::string& elid) const override;
    void Set(tvo_api::Session& ses, const std::string& elid) const override;
    virtual void ProcessOne(tvo_api::Session& ses, const std::string& id) const;
  };

  class Filter : public tvo_api::FilterAction {
   public:
    using FilterAction::FilterAction;
    void FormTune(tvo_api::Session& ses) const override;
  };

 private:
  PlanDelete delete_;
  Filter filter_;
};

/// The form of a plan, with the times of "scheduler.edit" in its page "page_scheduler".
class PlanEdit : public tvo_api::FormAction {
 public:
  PlanEdit() : FormAction("backup.plan.edit", axo_access::AccessAdmin) {}
  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void SetValues(tvo_api::Session& ses, const std::string& field, const std::string& value) const override;

 protected:
  /// What a new plan can save: the page "page_filters", and the rules that come of it for the plan "planid".
  virtual void getFilters(tvo_api::Session& ses) const = 0;
  virtual void setFilters(tvo_api::Session& ses) const = 0;
  /// A box of that page.
  static void AddBox(tvo_api::Session& ses, const std::string& field, const std::string& text, bool checked);

 private:
  void getSched(tvo_api::Session& ses, const std::string& plan) const;
  void getPlan(tvo_api::Session& ses, const std::string& plan) const;
  void fillPlan(tvo_api::Session& ses, const backup_engine::Plan& plan) const;
};

/// Passes the folders that no restore could use: those of the kernel, of backups, and what is there for a while.
void EachUseless(const tvo_api::Session& ses,
                 const std::function<void(const std::string& path, const std::string& why)>& visit);

/// Has backups deleted: ids of rows in "backups", joined with ", ". `clean`: from the storages too.
void DeleteBackups(const tvo_api::Session& ses, const std::string& elids, bool clean);
void DeleteBackup(const tvo_api::Session& ses, const std::string& backup, const std::string& storage, bool clean);

}  // namespace backup_pages
