// sbin/feature switches the software of etc/features/ on and off. The page "Software" runs it as a task:
//
//   feature +SYSNAME... -SYSNAME...      a package that is on already is set up again
//   feature --resume                     goes on with a change that was cut off
//   feature --update                     sets up all that is on, as a new version of the panel does
//   feature --knows SYSNAME              only says by its status whether there is such a package
//
// It does as it is told: only the page refuses to remove what sites, mail or databases still use.
// Status 0 means that the panel runs with the new software. After a failure, what ran before runs again. It may be
// killed at any moment and asked again. var/feature.log has all that apt and the scripts have said.
#include <core/feature/catalog/change.h>
#include <launcher/tvomain.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <cstdio>

#include "apt.h"
#include "panel.h"
#include "run.h"
#include "setup.h"

namespace tvo_features {
namespace {

axo_log::Module logger("feature", "panvera");

/// Descriptions name these, but they outlast their packages: the panel itself calls the first three, and the server's
/// other software counts on the rest.
const StringSet LastingDebs = {"bind9-dnsutils", "curl", "gnupg", "quota", "logrotate", "ssl-cert"};

StringSet operator+(StringSet a, const StringSet& b) {
  a.insert(b.begin(), b.end());
  return a;
}

StringSet operator-(StringSet a, const StringSet& b) {
  for (const auto& name : b) a.erase(name);
  return a;
}

StringSet operator&(const StringSet& a, const StringSet& b) {
  return a - (a - b);
}

StringSet PresentDebs() {
  StringSet names;
  for (const auto& [name, version] : InstalledDebs()) names.insert(name);
  return names;
}

/// Whether the server is going down, as after "./run; reboot". Then nothing can be started any more, neither new nor
/// old, and the next boot goes on as after a kill.
bool IsGoingDown() {
  using axo_proc::Execute;
  return Execute({"systemctl", "is-system-running"}, Execute::OutAndErr).Str().starts_with("stopping");
}

/// One change of the server. Its sets hold names of packages, unless they are called debs.
class Change {
 public:
  /// Takes over what an earlier run has left unfinished.
  Change(const Catalog& catalog, const StringVector& wishes, const StringVector& unfinished)
      : catalog_(catalog),
        origin_(catalog.On() + Named(unfinished, '-') - Named(unfinished, '+')),
        goal_(Outcome(catalog, wishes)),
        resumed_(!unfinished.empty()) {
    // A package whose debs somebody has removed by hand still has its switch, and its rival must not find that.
    const StringSet concerned = Kin(Named(wishes, '+') + Named(wishes, '-'));
    going_ = origin_ + (concerned & Switched()) - goal_;
    changed_ = going_ + (goal_ - origin_) + (goal_ & Named(wishes, '+'));
    for (const char sign : {'+', '-', '='}) changed_.merge(Named(unfinished, sign));
  }

  /// Returns what went wrong.
  StringVector Make() {
    if (changed_.empty()) return {};
    try {
      Forward();
    } catch (const std::exception& error) {
      failures_.push_back(error.what());
      if ((!begun_ && !resumed_) || IsGoingDown()) return failures_;
      Back();
    }
    for (const auto& failure : panel::TakeUp(catalog_, changed_, Switched())) failures_.push_back(failure);
    if (failures_.empty() || !IsGoingDown()) axo_file::RemoveFile(UnfinishedFile);
    return failures_;
  }

 private:
  void Forward() {
    // After a failure they may be half the panel's.
    if (const StringSet coming = goal_ - origin_; !coming.empty() && !resumed_) {
      StringVector argv = {"etc/features/handmade.sh"};
      argv.insert(argv.end(), coming.begin(), coming.end());
      Run(argv, "Nothing was changed.");
    }
    const StringSet wanted_debs = DebsOf(catalog_, goal_);
    const apt::Order order{.install = wanted_debs - old_debs_,
                           .remove = (DebsOf(catalog_, origin_ + going_) & old_debs_) - wanted_debs - LastingDebs};
    const StringSet rival_debs = DebsOf(catalog_, Choices());
    new_debs_ = order.install + apt::Prepare(order, rival_debs) - old_debs_;

    Note();
    begun_ = true;
    if (const auto servers = WebServers(origin_); !servers.empty() && servers != WebServers(goal_))
      panel::ShutSitesDown();
    for (const auto package : Reversed(going_)) SwitchOff(catalog_, *package, goal_);
    apt::Apply(order);
    // Many a guide installs "php-fpm" and "php-mysql". Once these stand for a newer PHP, "apt autoremove" would take
    // away that of all sites.
    if (!wanted_debs.empty()) apt::Keep(wanted_debs);
    for (const auto package : SetUpOrder(catalog_, goal_ & Kin(changed_))) {
      tried_.insert(package->name);
      SwitchOn(catalog_, *package, goal_);
    }
  }

  /// Brings back what was there, as far as that goes. New packages that work stay, unless they took the place of
  /// others.
  void Back() {
    const StringSet on = going_.empty() ? origin_ + (goal_ & Catalog().On()) : origin_;
    for (const auto package : Reversed(goal_ - on)) {
      // A daemon that was installed by hand, and that we could not take over, goes on running.
      const bool ours = !(DebsOf(catalog_, {package->name}) & new_debs_).empty() && tried_.contains(package->name);
      if (ours || axo_file::Exists(SwitchFile(*package))) Attempt([&] { SwitchOff(catalog_, *package, on); });
    }
    // What is left half installed would make every later run of apt fail.
    const StringSet present_debs = PresentDebs(), wanted_debs = DebsOf(catalog_, on);
    const StringSet spare_debs = new_debs_ & (DebsOf(catalog_, goal_) + (new_debs_ - present_debs));
    Attempt(
        [&] { apt::Apply({.install = old_debs_ + wanted_debs - present_debs, .remove = spare_debs - wanted_debs}); });
    for (const auto package : SetUpOrder(catalog_, on & Kin(changed_)))
      Attempt([&] { SwitchOn(catalog_, *package, on); });
  }

  template <class Step>
  void Attempt(const Step& step) {
    try {
      step();
    } catch (const std::exception& error) {
      if (std::ranges::count(failures_, error.what()) == 0) failures_.push_back(error.what());
    }
  }

  void Note() const {
    const StringSet coming = goal_ - origin_;
    std::string lines;
    for (const auto& name : changed_)
      lines += (going_.contains(name) ? "-" : coming.contains(name) ? "+" : "=") + catalog_.Find(name)->sysname + "\n";
    axo_file::Replace(UnfinishedFile, lines);
  }

  template <class Test>
  StringSet Those(const Test& test) const {
    StringSet names;
    for (const auto& package : catalog_.Packages())
      if (test(package)) names.insert(package.name);
    return names;
  }

  StringSet Named(const StringVector& wishes, char sign) const {
    return Those([&](const auto& package) { return std::ranges::count(wishes, sign + package.sysname) > 0; });
  }

  StringSet Switched() const {
    return Those([](const auto& package) { return axo_file::Exists(SwitchFile(package)); });
  }

  StringSet WebServers(const StringSet& names) const {
    return names & Those([](const auto& package) { return !package.web.empty(); });
  }

  /// All packages of the features that these belong to.
  StringSet Kin(const StringSet& names) const {
    StringSet features;
    for (const auto& name : names) features.insert(catalog_.Find(name)->feature);
    return Those([&](const auto& package) { return features.contains(package.feature); });
  }

  /// All packages of the groups in which a new one is chosen.
  StringSet Choices() const {
    StringSet fields;
    for (const auto& name : goal_ - origin_) fields.insert(FieldName(*catalog_.Find(name)));
    return Those([&](const auto& package) { return !package.group.empty() && fields.contains(FieldName(package)); });
  }

  std::vector<const PackageInfo*> Reversed(const StringSet& names) const {
    auto packages = SetUpOrder(catalog_, names);
    std::ranges::reverse(packages);
    return packages;
  }

  const Catalog& catalog_;
  const StringSet origin_;  // on before the change
  const StringSet goal_;    // on after it
  const bool resumed_;
  StringSet going_;
  StringSet changed_;  // all that come, go or are asked for
  const StringSet old_debs_ = PresentDebs();
  StringSet new_debs_;
  StringSet tried_;
  bool begun_ = false;
  StringVector failures_;
};

/// The panel's texts are not at hand here.
std::string Words(const axo_err::Error& error) {
  if (error.object() == "package") return "There is no such change of software: " + error.value();
  if (error.object() != "needed") return error.what();
  return error.xml().GetNode("//param[@name='package']").Str() + " doesn't work without " + error.value() + ".";
}

/// The panel starts these by itself, or has told an administrator to.
bool IsUpkeep(const StringVector& args) {
  return args == StringVector{"--resume"} || args == StringVector{"--update"};
}

StringVector Work(const StringVector& args) {
  axo_file::Lock lock;
  lock.DoLock(TaskLock, true);
  try {
    apt::AwaitTurn();
  } catch (const Failure& busy) {
    return {busy.what()};
  }
  // The monitor of services would start a daemon that was stopped to make room for another.
  axo_file::Lock monitor;
  monitor.DoLock("var/srvmon.lock", true);
  if (axo_file::Exists(UnfinishedFile)) apt::Repair();
  const Catalog catalog;
  StringVector unfinished = UnfinishedWishes(catalog);
  // A loss of power can leave notes that dpkg can't read. All that is on would seem to be off, and would go.
  if (unfinished.empty() && InstalledDebs().empty())
    return {"Nothing was changed: the server's list of packages can't be read. \"dpkg --audit\" tells why."};
  if (args == StringVector{"--update"})
    for (const auto& package : catalog.Packages())
      if (axo_file::Exists(SwitchFile(package))) unfinished.push_back("=" + package.sysname);
  StringVector wishes = args;
  if (IsUpkeep(args)) {
    wishes = unfinished;
    std::erase_if(wishes, [](const auto& wish) { return wish.front() == '='; });
    if (wishes.empty()) setenv("NEW_VERSION", "yes", 1);  // for common.sh: no package comes or goes
  }
  for (auto& wish : wishes)
    if (const auto package = wish.empty() ? nullptr : catalog.FindSysname(wish.substr(1)))
      wish = wish.front() + package->sysname;  // it may have been an alias
  try {
    return Change(catalog, wishes, unfinished).Make();
  } catch (const axo_err::Error& error) {
    return {Words(error)};
  }
}

}  // namespace
}  // namespace tvo_features

extern "C" int tvomain(int argc, char** argv) {
  using namespace tvo_features;
  const StringVector args(argv + 1, argv + argc);
  axo_file::MkDir("var");
  axo_log::Init("feature", axo_log::INFO);
  if (args.size() == 2 && args[0] == "--knows") return Catalog().FindSysname(args[1]) ? 0 : 1;

  const StringVector failures = Work(args);
  for (const auto& failure : failures) {
    AXO_LOG(logger, ERROR, "%s", failure.c_str());
    std::fprintf(stderr, "%s\n", failure.c_str());
  }
  if (IsUpkeep(args) && !IsGoingDown()) panel::Tell(failures);
  return failures.empty() ? 0 : 1;
}
