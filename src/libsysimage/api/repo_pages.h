#pragma once
#include <libaxo/axostr.h>
#include <libsysimage/ostemplates_common.h>
#include <tvoapi/action_kinds.h>

#include <memory>
#include <string>

/// The list of a catalogue's repositories with its form, for administrators. What differs between the catalogues is
/// filled in below.
class RepoPages : public tvo_api::StdListAction {
 public:
  explicit RepoPages(const tvo_api::Action* parent);

  void List(tvo_api::Session& ses) const override;
  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void New(tvo_api::Session& ses) const override;
  void Del(tvo_api::Session& ses, const std::string& elid) const override;

 protected:
  virtual std::unique_ptr<ostemplate::Repo> Load() const = 0;
  /// The folder with what is fetched from them.
  virtual std::string Folder() const = 0;
  virtual std::string DefaultMark(const std::string& name, bool builtin) const = 0;
  virtual bool IsGoodName(const std::string& name) const = 0;
  /// What is wanted from a location, to name it when it isn't there.
  virtual std::string WantedFile(const std::string& location) const = 0;
  virtual void OnDeleted(const std::string& /*name*/) const {}

 private:
  void SaveRepo(ostemplate::Repo& repos, const std::string& name, const std::string& location) const;
};

/// Fetches all of them again and shows a message: the first one, or the other with the names of those that failed.
/// Returns these.
StringSet Refresh(tvo_api::Session& ses, ostemplate::Repo& repos, const std::string& folder, bool force,
                  const std::string& failure);
