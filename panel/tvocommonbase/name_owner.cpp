#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/name_owner.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <vector>

namespace tvo_api {
namespace {

using tvo_db::Sql;

struct Claim {
  std::string name, owner;
  bool is_zone, is_copy;  // of another server's zone
};

std::vector<Claim> ClaimsOf(const StringVector& names) {
  StringVector queries;
  if (HasAction("domain")) queries.push_back(Sql("SELECT name, users, dtype FROM domain WHERE name IN (?)", names));
  if (HasAction("emaildomain"))
    queries.push_back(Sql("SELECT name, users, 'mail' FROM emaildomain WHERE name IN (?)", names));
  if (HasAction("webdomain")) {
    StringVector sites = names;
    for (const std::string& name : names) sites.push_back("*." + name);
    queries.push_back(
        Sql("SELECT a.name, w.users, 'site' FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain WHERE a.name "
            "IN (?)",
            sites));
  }
  std::vector<Claim> claims;
  for (const std::string& query : queries)
    for (auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next()) {
      const std::string kind = row->AsString(2);
      claims.push_back({row->AsString(0), row->IsNull(1) ? "" : row->AsString(1), kind == "master" || kind == "slave",
                        kind == "slave"});
    }
  return claims;
}

/// Whether another customer has a site or a mail domain below the name.
bool HoldsStrangers(const std::string& name, const std::string& user) {
  const std::string below = "%." + name;
  const auto any = [](const std::string& query) { return !tvo_db::GetCache()->Query(query + " LIMIT 1")->Eof(); };
  return (HasAction("webdomain") &&
          any(Sql("SELECT 1 FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain WHERE a.name LIKE ? AND "
                  "w.users<>?",
                  below, user))) ||
         (HasAction("emaildomain") &&
          any(Sql("SELECT 1 FROM emaildomain WHERE name LIKE ? AND users<>?", below, user)));
}

/// Whether the server itself or its name servers are called by names in that zone.
bool IsProviders(const std::string& zone) {
  for (std::string names = axo_net::GetHostName() + ' ' + axo_cf::GetParam("NameServers"); !names.empty();) {
    std::string name = '.' + str::Lower(str::GetWord(names));
    if (name.ends_with('.')) name.pop_back();
    if (name.ends_with('.' + zone)) return true;
  }
  return false;
}

}  // namespace

std::string StrangersDomain(const std::string& name, const tvo_limit::UserCursor& user) {
  StringVector names = {name};
  for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    names.push_back(name.substr(dot + 1));
  const std::vector<Claim> claims = ClaimsOf(names);
  const std::string id = user ? user->Id.AsString() : "";
  // A reseller has what his customers have.
  const auto is_own = [&id](const std::string& owner) {
    return owner == id ||
           (!id.empty() && !owner.empty() && tvo_db::GetCache()->Get<tvo_db::User>(owner)->Owner.AsString() == id);
  };
  bool with_zones = true;
  for (const std::string& domain : names) {
    bool own = false, strangers = false, administrators = false, copy = false;
    for (const Claim& claim : claims) {
      // Who serves all names below a domain has it.
      if ((claim.name != domain && claim.name != "*." + domain) || (claim.is_zone && !with_zones)) continue;
      if (is_own(claim.owner)) {
        own = true;
      } else if (claim.owner.empty() || (user && claim.owner == user->Owner.AsString())) {
        (claim.is_copy ? copy : administrators) = true;
      } else if (claim.name == name) {
        return domain;
      } else {
        strangers = true;
      }
    }
    if (own) return {};
    if (strangers) return domain;
    // Those who may have no zones get theirs from an administrator. Who has names there already may be the one.
    if (administrators) {
      const bool has_none = tvo_limit::GetLimit(user, "domains") == "0";
      return has_none && !IsProviders(domain) && !HoldsStrangers(name, id) ? "" : domain;
    }
    // The zone above has given the name of a copy away.
    with_zones = with_zones && !copy && !axo_cf::FindOption("InsecureDomain");
  }
  return {};
}

}  // namespace tvo_api
