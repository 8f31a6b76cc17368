#pragma once
#include <libaxo/axostr.h>
#include <tvoapi/module.h>

#include <string>

namespace tvo_update {

/// A one-time repair of many objects, which may fail for some or take longer than a start may. The names of its small
/// fixes are written to a file once; a periodic function then strikes each that succeeds, until none is left.
///
/// Made with `new` in the constructor of a module that depends on "periodic", which then calls FillList.
class FixByList {
 public:
  /// `name` is also the one-time fix that draws up the list; `period` names the setting with the minutes between two
  /// runs of the function `action`.
  FixByList(const std::string& name, const std::string& action, const std::string& period);
  virtual ~FixByList();
  FixByList(const FixByList&) = delete;
  FixByList& operator=(const FixByList&) = delete;

  virtual std::string Filename() const = 0;
  /// In the order in which they are to be tried. A name has no line feed, and no blank at its ends.
  virtual void GetFixlist(StringList& fixes) const = 0;
  /// True when it is done. One that answers false or throws is tried again at the next run.
  virtual bool ProcessFix(const std::string& fix) const = 0;
  virtual bool IsAppliable() const { return true; }

  const std::string& Name() const { return name_; }
  const std::string& ActionName() const { return action_; }
  /// Draws up the list, unless that was done before. With nothing to fix it is drawn up again at the next start.
  void FillList() const;

 private:
  tvo_api::ModuleGuard guard_;
  std::string name_;
  std::string action_;
};

}  // namespace tvo_update
