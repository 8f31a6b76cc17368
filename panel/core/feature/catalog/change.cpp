/*
 * Works out what a request changes and what must follow from it. FormWishes and RemovalWishes turn
 * a form or a list of features into signed sysnames, Outcome applies these to the packages that
 * are on now, and SetUpOrder and DebsOf take a set of names such as Outcome returns. Nothing is
 * installed or written here. The package pointers belong to the Catalog that is passed in, which
 * must outlive them.
 */
#include "change.h"

#include <libaxo/axofile.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <functional>

namespace tvo_features {
namespace {

using Packages = std::vector<const PackageInfo*>;

/// The other packages of its group.
Packages Rivals(const Catalog& catalog, const PackageInfo& package) {
  Packages rivals;
  // Check boxes all have an empty group. Without this line those of one feature would count as
  // rivals and push each other out.
  if (package.group.empty()) return rivals;
  for (const auto& other : catalog.Packages())
    if (other.feature == package.feature && other.group == package.group && other.name != package.name)
      rivals.push_back(&other);
  return rivals;
}

/// The described packages of which any meets a need.
Packages Providers(const Catalog& catalog, const std::string& need) {
  // The order of the names is kept, and AddNeeded takes the first that is free, so "httpd|nginx"
  // prefers httpd. The result is empty when none of them is described, and callers then ignore the
  // need.
  const auto names = str::Split<StringVector>(need, "|");
  Packages providers;
  for (const auto& name : names)
    if (const auto package = catalog.Find(name)) providers.push_back(package);
  return providers;
}

bool AnyIn(const Packages& packages, const StringSet& names) {
  return std::ranges::any_of(packages, [&](auto package) { return names.contains(package->name); });
}

[[noreturn]] void ThrowNeeded(const PackageInfo& package, const Packages& providers) {
  std::string needed;
  for (const auto provider : providers) str::inpl::Append(needed, provider->dispname, " / ");
  throw axo_err::Error("feature", "needed", needed).add_param("package", package.dispname);
}

/// Adds what these packages need, unless that is to go or would push another one out. A need that leaves a choice comes
/// last: what the others bring may meet it.
void AddNeeded(const Catalog& catalog, StringSet needy, const StringSet& going, StringSet& names) {
  // Each round adds one package and then looks at all needs afresh, since the newcomer may meet
  // others or have needs itself. It ends because every round adds a described package that wasn't
  // in `names` before.
  while (true) {
    const PackageInfo* package = nullptr;
    Packages providers;
    for (const auto& name : needy) {
      for (const auto& need : catalog.Find(name)->needs) {
        const Packages able = Providers(catalog, need);
        // Once something is found, a need with several providers is passed over, while one with a
        // single provider replaces the find. So a choice is made only in a round where no
        // single-provider need is open.
        if (able.empty() || AnyIn(able, names) || (package && able.size() > 1)) continue;
        package = catalog.Find(name);
        providers = able;
      }
    }
    if (!package) return;
    const auto free = std::ranges::find_if(providers, [&](auto p) { return !AnyIn(Rivals(catalog, *p), names); });
    // A provider that the wishes take away is not brought back silently, not even when another one
    // would be free: the request is refused.
    if (free == providers.end() || AnyIn(providers, going)) ThrowNeeded(*package, providers);
    names.insert((*free)->name);
    needy.insert((*free)->name);
  }
}

}  // namespace

std::string FieldName(const PackageInfo& package) {
  return package.group.empty() ? "package_" + package.name : "packagegroup_" + package.group;
}

std::string OnValue(const Catalog& catalog, const PackageInfo& package) {
  if (package.group.empty()) return "on";
  return Rivals(catalog, package).empty() ? TurnOn : package.name;
}

StringVector FormWishes(const Catalog& catalog, const axo_session::BaseSession& form) {
  StringVector wishes;
  for (const auto& package : catalog.PackagesOf(form.Param("elid"))) {
    const std::string field = FieldName(package), value = form.Param(field);
    if (!form.Has(field)) continue;
    // All packages of a group share one field and are compared with it in turn. If httpd is on and
    // the form names another of its group, httpd gives "-panvera-pkg-httpd" and the other one its
    // own "+" wish.
    const bool wanted = package.group.empty() ? form.Checked(field) : value == OnValue(catalog, package);
    const auto chosen = [&](auto rival) { return rival->name == value; };
    // A value that isn't this package's own is still fine if it means off or names a rival. In a
    // group of one there are no rivals, so just TurnOn and TurnOff pass.
    if (!package.group.empty() && !wanted && value != TurnOff && std::ranges::none_of(Rivals(catalog, package), chosen))
      throw axo_err::Value(field, value);
    // Of one whose debs somebody has removed by hand the switch is left.
    if (wanted ? package.state != Installed : axo_file::Exists(SwitchFile(package)))
      wishes.push_back((wanted ? "+" : "-") + package.sysname);
  }
  return wishes;
}

StringVector RemovalWishes(const Catalog& catalog, const std::string& features) {
  StringVector wishes;
  // GetElid has to take a name off `rest` each time, or the loop wouldn't end.
  for (std::string rest = features; !rest.empty();)
    for (const auto& package : catalog.PackagesOf(axo_session::GetElid(rest)))
      if (axo_file::Exists(SwitchFile(package))) wishes.push_back("-" + package.sysname);
  return wishes;
}

StringSet Outcome(const Catalog& catalog, const StringVector& wishes) {
  const StringSet before = catalog.On();
  StringSet names = before, asked;
  for (const auto& wish : wishes) {
    const bool comes = str::StartsWith(wish, "+");
    // Only "+" and "-" are looked up. A wish with "=", as the file of unfinished ones may hold,
    // ends in Missed here.
    const auto package = comes || str::StartsWith(wish, "-") ? catalog.FindSysname(wish.substr(1)) : nullptr;
    if (!package) throw axo_err::Missed("package", wish);
    // The name goes out first whatever the sign, and comes back only for "+". So "+a" followed by
    // "-a" leaves it off.
    names.erase(package->name);
    if (!comes) continue;
    for (const auto rival : Rivals(catalog, *package)) names.erase(rival->name);
    names.insert(package->name);
    asked.insert(package->name);
  }
  StringSet going;
  // Taken before AddNeeded adds anything, this holds both what was removed by a wish and what a
  // rival has pushed out.
  std::ranges::set_difference(before, names, std::inserter(going, going.end()));

  // What a later wish has withdrawn or replaced must not bring in its needs any more.
  std::erase_if(asked, [&](const auto& name) { return !names.contains(name); });
  AddNeeded(catalog, asked, going, names);
  // This covers packages that no wish named. If php needs "httpd|nginx" and httpd goes, it is
  // refused unless nginx is on. A need that was unmet before and loses no provider now is let
  // through.
  for (const auto& name : names) {
    const auto package = catalog.Find(name);
    for (const auto& need : package->needs)
      if (const auto providers = Providers(catalog, need); AnyIn(providers, going) && !AnyIn(providers, names))
        ThrowNeeded(*package, providers);
  }
  return names;
}

Packages SetUpOrder(const Catalog& catalog, const StringSet& names) {
  Packages ranked, ordered;
  for (const auto& package : catalog.Packages()) ranked.push_back(&package);
  // False sorts before true, so packages with a group come first, and among equals those with a
  // `web` word. The stable sort leaves the rest in document order.
  std::ranges::stable_sort(ranked, {}, [](auto p) { return std::pair(p->group.empty(), p->web.empty()); });

  StringSet left = names;
  const std::function<void(const PackageInfo*)> place = [&](auto package) {
    // Erasing the name before following its needs places each package once and ends the recursion
    // where two need each other. A package outside `names` is skipped together with its needs.
    if (!left.erase(package->name)) return;
    for (const auto& need : package->needs) std::ranges::for_each(Providers(catalog, need), place);
    ordered.push_back(package);
  };
  std::ranges::for_each(ranked, place);
  return ordered;
}

StringSet DebsOf(const Catalog& catalog, const StringSet& names) {
  StringSet debs;
  for (const auto& package : catalog.Packages()) {
    if (!names.contains(package.name)) continue;
    debs.insert(package.debs.begin(), package.debs.end());
    // With php and httpd both on, libapache2-mod-php8.2 joins the set; without httpd it stays out.
    for (const auto& with : package.with)
      if (std::ranges::any_of(with.packages, [&](const auto& name) { return names.contains(name); }))
        debs.insert(with.debs.begin(), with.debs.end());
  }
  return debs;
}

StringVector UnfinishedWishes(const Catalog& catalog) {
  auto wishes = str::Split<StringVector>(axo_file::ReadE(UnfinishedFile), "\n");
  // The test for an empty line must come first, because substr(1) throws on an empty string.
  // Wishes with "=" stay, as the sign isn't looked at.
  std::erase_if(wishes, [&](const auto& wish) { return wish.empty() || !catalog.FindSysname(wish.substr(1)); });
  return wishes;
}

}  // namespace tvo_features
