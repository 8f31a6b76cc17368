#pragma once
#include <core/feature/catalog/catalog.h>

namespace axo_session {
class BaseSession;
}

/// What is to change. A wish is a word as sbin/feature takes it: "+SYSNAME" for a package to be on, "-SYSNAME" for off.
namespace tvo_features {

// A feature's form.
inline constexpr char TurnOff[] = "turn_off";
inline constexpr char TurnOn[] = "turn_on";  // the package of a group that has only one

/// The field that stands for a package, and the value with which it is on.
std::string FieldName(const PackageInfo& package);
std::string OnValue(const Catalog& catalog, const PackageInfo& package);

/// What differs between the feature "elid" and its sent form. A field that is not sent is unchanged. Throws
/// axo_err::Value for a value that the form doesn't offer.
StringVector FormWishes(const Catalog& catalog, const axo_session::BaseSession& form);

/// What takes all of these features away. They are listed as in the "elid" of a group operation.
StringVector RemovalWishes(const Catalog& catalog, const std::string& features);

/// The names of the packages that are on when the wishes have come true. Who comes takes the place of the others of his
/// group, and brings along what he needs. Of two wishes for one package the later one holds.
/// Throws axo_err::Missed for an unknown package, and "feature"/"needed" when one would be without what it needs.
StringSet Outcome(const Catalog& catalog, const StringVector& wishes);

/// These packages in the order in which they are set up: each after what it needs; else first those of groups, then web
/// servers. So Apache has left port 80 when nginx starts.
std::vector<const PackageInfo*> SetUpOrder(const Catalog& catalog, const StringSet& names);

/// The system packages of a server on which just these are on.
StringSet DebsOf(const Catalog& catalog, const StringSet& names);

/// The wishes that sbin/feature has begun and not finished stand in this file, one in a line. "=SYSNAME" is a package
/// that stays as it is, but whose module has yet to take it up.
inline constexpr char UnfinishedFile[] = "var/feature.unfinished";
StringVector UnfinishedWishes(const Catalog& catalog);

/// sbin/feature holds this while it runs.
inline constexpr char TaskLock[] = "var/feature.lock";

}  // namespace tvo_features
