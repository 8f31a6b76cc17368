#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axothread.h>
#include <tvoapi/action.h>
#include <tvoapi/update.h>
#include <tvocommonbase/fixbylist.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/private.h>

namespace tvo_update {
namespace {

using tvopriv_helpers::logger;

/// Filled while modules are made, and only read afterwards.
std::map<std::string, const FixByList*>& Lists() {
  static auto& lists = *new std::map<std::string, const FixByList*>;  // modules may go after the statics
  return lists;
}

void AddFixByList(const FixByList& list) {
  AXO_DEBUG(logger, "Adding '%s' fix_by_list", list.Name().c_str());
  const std::string twice = "FixByList '" + list.Name() + "' already registered!";
  axo_err::Assert(Lists().emplace(list.Name(), &list).second, twice.c_str());
}

const FixByList& Registered(const std::string& name) {
  const auto found = Lists().find(name);
  axo_err::Assert(found != Lists().end(), "Try to work with unregistered FixByList");
  return *found->second;
}

StringList FBLGetFixlist(const FixByList& list) {
  StringList fixes;
  try {
    if (list.IsAppliable()) list.GetFixlist(fixes);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to process FixList '%s': '%s'", list.Name().c_str(), error.what());
    throw;
  }
  return fixes;
}

bool FBLProcessFix(const FixByList& list, const std::string& fix) {
  try {
    return list.ProcessFix(fix);
  } catch (const axo_err::Error& error) {
    AXO_DEBUG(logger, "Failed to fix '%s' - '%s', skip it. %s", list.Name().c_str(), fix.c_str(), error.what());
    return false;
  }
}

void WorkOff(const FixByList& list) {
  const std::string path = list.Filename();
  if (!list.IsAppliable() || !axo_file::Exists(path)) return;
  AXO_LOG(logger, EXTINFO, "FixByList processing '%s'", list.Name().c_str());
  StringList fixes, left;
  str::Split(axo_file::Read(path), "\n", fixes);
  for (const auto& fix : fixes)
    if (!FBLProcessFix(list, fix)) left.push_back(fix);
  // As jobs: a name is struck only together with its fix.
  if (left.empty())
    new axo_job::RemoveFile(path);
  else
    new axo_job::CreateFile(path, str::Join(left, "\n"));
}

class FixByListProcessAction : public tvo_api::ConstAction {
 public:
  FixByListProcessAction(const std::string& name, const std::string& list)
      : ConstAction(name, axo_access::AccessAdmin), list_(list) {}

  void Execute(tvo_api::Session& ses) const override {
    ses.Ok();
    if (!mutex_.TryLock()) {
      AXO_DEBUG(logger, "'%s' already in process", list_.c_str());
      return;
    }
    new tvopriv_helpers::UnlockOnDone(mutex_);
    try {
      WorkOff(Registered(list_));
    } catch (const axo_err::Error& error) {
      AXO_DEBUG(logger, "Failed to process fix '%s': %s", list_.c_str(), error.what());
    }
  }

 private:
  std::string list_;
  mutable axo_thread::Mutex mutex_;
};

}  // namespace

FixByList::FixByList(const std::string& name, const std::string& action, const std::string& period)
    : guard_(this), name_(name), action_(action) {
  AddFixByList(*this);
  new FixByListProcessAction(action, name);
  periodic::RegisterAction(action, "", period);
}

FixByList::~FixByList() {
  Lists().erase(name_);
}

void FixByList::FillList() const {
  tvo_api::Fix fix(name_, false);
  if (!fix) return;
  const StringList fixes = FBLGetFixlist(*this);
  if (fixes.empty()) return;
  axo_file::Write(Filename(), str::Join(fixes, "\n"));
  fix.Done();
}

}  // namespace tvo_update
