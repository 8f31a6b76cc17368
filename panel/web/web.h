#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>

#include <string>

namespace web {

/// A web server's hook on the five functions of a site. It runs after them; the greater order number first.
///
/// A saved site is a set of features: "http", and the `duty` of each ticked box and chosen value of its form. The set
/// goes from hook to hook, and each server takes out what it serves. One that takes only a part makes the next its back
/// end; what nobody takes fails the save.
class EventWeb : public tvo_api::Event {
 public:
  /// `order` is "#" and a number.
  EventWeb(const std::string& name, const std::string& order);

  void AfterExecute(tvo_api::Session& ses) const override;

  /// The site was saved, and these features have no server yet.
  virtual void Edit(tvo_api::Session& ses, StringSet& features) const;
  /// The site's files are shown or saved as text.
  virtual void Plain(tvo_api::Session& ses) const;
  /// The site was deleted, or it was saved and the servers before this one serve all of it.
  virtual void Delete(tvo_api::Session& ses) const;
  virtual void Suspend(tvo_api::Session& ses) const;
  virtual void Resume(tvo_api::Session& ses) const;
};

}  // namespace web

namespace axo_job {

/// A further name of the source in place of whatever stands at the target.
class HardLink : public RemoveFile {
 public:
  HardLink(const std::string& source, const std::string& target);
};

/// Makes the target a further name of the source when the transaction ends, whichever way it does.
class RestoreHardLink : public SafeJob {
 public:
  RestoreHardLink(const std::string& source, const std::string& target) : source_(source), target_(target) {}

 protected:
  void onCommit() override { Restore("onCommit"); }
  void onRollback() override { Restore("onRollback"); }

 private:
  void Restore(const char* end) const;

  std::string source_;
  std::string target_;
};

}  // namespace axo_job
