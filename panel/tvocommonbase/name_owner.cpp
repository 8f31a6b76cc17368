#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/datapass/tables.h>
#include <tvocommonbase/name_owner.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/notloaded.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace tvo_api {
namespace {

using tvo_db::Sql;

struct Claim {
  std::string name, owner;
  std::string object;     // the site's own name, for one of its aliases
  bool is_zone, is_copy;  // of another server's zone
};

/// Where root has written sites into the web servers' own files, a site of the panel with such a name would get their
/// visitors, and a certificate. No other bare word there looks like a domain, but for hosts that they rely on.
StringSet WordsOfOwnSites() {
  std::string words;
  constexpr char parts[] = "/etc/nginx/conf.d";  // many write their sites there, and switch them off by another ending
  for (const std::string folder : {parts, "/etc/nginx/sites-enabled", "/etc/apache2/sites-enabled"})
    for (axo_file::Dir file(folder, axo_file::IgnoreMissed); file.Read();) {
      if (!file.Info(axo_file::IgnoreMissed).IsFile()) continue;  // a folder, or a link to what has gone
      if (folder == parts && !file.name().ends_with(".conf")) continue;
      for (const auto& line : str::Split<StringVector>(axo_file::Read(file.FullName()), "\n"))
        words += line.substr(0, line.find('#')) + ' ';
    }
  std::ranges::replace_if(
      words, [](char c) { return std::strchr("\t\r:;{}\"'", c) != nullptr; }, ' ');
  return str::Split<StringSet>(str::Lower(words), " ");
}

/// The zones that he has written into the name server's file. It would answer from a customer's zone below one of them.
StringSet OwnZones(const StringVector& names) {
  StringSet zones;
  if (!HasAction("domain")) return zones;
  const auto known = tvo_db::GetCache()->Column<StringSet>("SELECT name FROM domain WHERE name IN (?)", names);
  std::string text;
  for (const char* file : {"/etc/bind/named.conf.local", "/etc/powerdns/named.conf"})
    text += '\n' + str::Lower(axo_file::ReadE(file));
  for (const std::string& name : names) {
    const auto at = text.find("\nzone \"" + name + '"');
    if (at == text.npos || known.contains(name)) continue;
    const std::string statement = text.substr(at, text.find("\nzone ", at + 1) - at);
    for (const char* kind : {"type master", "type primary"})
      if (statement.find(kind) != statement.npos) zones.insert(name);
  }
  return zones;
}

std::vector<Claim> ClaimsOf(const StringVector& names, bool with_kept) {
  StringVector queries, sites = names;
  for (const std::string& name : names) {
    sites.push_back("*." + name);
    // Who has www.com doesn't have all that ends in ".com".
    if (name.find('.') != std::string::npos && !IsPublicSuffix(name)) sites.push_back("www." + name);
  }
  if (HasAction("domain"))
    queries.push_back(Sql("SELECT name, users, dtype, name FROM domain WHERE name IN (?)", names) +
                      (with_kept ? "" : " AND kept<>'on'"));
  if (HasAction("emaildomain"))
    queries.push_back(Sql("SELECT name, users, 'mail', name FROM emaildomain WHERE name IN (?)", names));
  if (HasAction("webdomain"))
    queries.push_back(
        Sql("SELECT a.name, w.users, 'site', w.name FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain WHERE "
            "a.name IN (?)",
            sites));
  std::vector<Claim> claims;
  for (const std::string& query : queries)
    for (auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next()) {
      const std::string kind = row->AsString(2);
      claims.push_back({row->AsString(0), row->IsNull(1) ? "" : row->AsString(1), row->AsString(3),
                        kind == "master" || kind == "slave", kind == "slave"});
    }
  for (const std::string& server : GetServersNames())
    if (std::ranges::count(names, server)) claims.push_back({server, "", "", false, false});
  for (const std::string& zone : OwnZones(names)) claims.push_back({zone, "", "", true, false});
  const StringSet words = WordsOfOwnSites();
  for (const std::string& site : sites)
    if (site.find('.') != std::string::npos && words.contains(site)) claims.push_back({site, "", "", false, false});
  return claims;
}

bool MayGiveAny(const Session& ses, const std::string& name) {
  const auto gone = str::Split<StringVector>(ses.Param("gone_names"), " ");
  if (std::ranges::any_of(gone, [&](const auto& domain) { return ('.' + name).ends_with('.' + domain); })) return false;
  return MayGiveNames(ses);
}

}  // namespace

std::string StrangersDomain(const Session& ses, const std::string& name, const tvo_limit::UserCursor& user) {
  // What an administrator moves in comes in any order.
  return MayGiveAny(ses, name) ? "" : StrangersDomain(name, user, !AnswersForAdmin(ses));
}

StringSet StrangersBelow(const std::string& domain, const std::string& user_id, bool with_itself) {
  const std::pair<const char*, std::string> lists[] = {
      {"domain", "SELECT a.name FROM domain a"},
      {"emaildomain", "SELECT a.name FROM emaildomain a"},
      {"webdomain", "SELECT a.name FROM webdomain_alias a JOIN webdomain w ON w.id=a.webdomain"}};
  // A reseller has what his customers have.
  const std::string strangers =
      Sql(" WHERE (a.name LIKE ? OR a.name=?) AND users NOT IN (SELECT id FROM users WHERE id=? OR users=?)",
          "%." + domain, with_itself ? domain : "", user_id, user_id);
  StringSet names;
  for (const auto& [list, query] : lists) {
    if (!HasAction(list)) continue;
    for (auto row = tvo_db::GetCache()->Query(query + strangers); !row->Eof(); row->Next())
      names.insert(row->AsString(0));
  }
  return names;
}

std::string StrangersDomain(const std::string& name, const tvo_limit::UserCursor& user, bool with_below) {
  AssertLoaded({"webdomain", "emaildomain"});  // else their names would seem free
  StringVector names = {name};
  for (auto dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    names.push_back(name.substr(dot + 1));
  const std::vector<Claim> claims = ClaimsOf(names, with_below);
  const std::string id = user ? user->Id.AsString() : "";
  // A reseller has what his customers have.
  const auto is_own = [&id](const std::string& owner) {
    return owner == id ||
           (!id.empty() && !owner.empty() && tvo_db::GetCache()->Get<tvo_db::User>(owner)->Owner.AsString() == id);
  };
  // What he adds below a domain while that is being handed over would stay his.
  const StringSet leaving = user && HasAction("datapass") ? datapass::LeavingFrom(user->Name) : StringSet();
  bool with_zones = true;
  for (const std::string& domain : names) {
    bool own = false, others = false, copy = false, www = false;
    for (const Claim& claim : claims) {
      // Some enter only that for their domain, which leads here too.
      www = www || (claim.name == "www." + domain && !claim.is_zone && !is_own(claim.owner));
      // Who serves all names below a domain has it.
      if ((claim.name != domain && claim.name != "*." + domain) || (claim.is_zone && !with_zones)) continue;
      const bool is_administrators = claim.owner.empty() || (user && claim.owner == user->Owner.AsString());
      if (is_own(claim.owner)) {
        if (leaving.contains(claim.object)) return domain;
        if (claim.is_zone && claim.name == name) return {};  // zones come first
        own = true;
      } else if (!is_administrators && claim.name == name) {
        return domain;
      } else {
        (is_administrators && claim.is_copy ? copy : others) = true;
      }
    }
    if (own) return {};
    if (others || www) return domain;
    // The zone above has given the name of a copy away.
    with_zones = with_zones && !copy && !axo_cf::FindOption("InsecureDomain");
  }
  // A site with all names below a domain would also answer at others' that have none.
  for (const std::string list : {"domain", "emaildomain"}) {
    if (!name.starts_with("*.") || !HasAction(list)) continue;
    const std::string below = Sql(" WHERE name LIKE ? AND (users IS NULL OR users<>?)", '%' + name.substr(1), id);
    if (auto row = tvo_db::GetCache()->Query("SELECT name FROM " + list + below); !row->Eof()) return row->AsString(0);
  }
  const StringSet below = with_below && !name.starts_with("*.") ? StrangersBelow(name, id) : StringSet();
  return below.empty() ? "" : *below.begin();
}

}  // namespace tvo_api
