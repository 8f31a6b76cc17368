// What the form "passdomain" shows: the objects, and how they fit the new owner's limits.
#include <libaxo/axotest.h>
#include <tvoapi/connection.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/datapass/action_passdomain.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/objbusy.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_action_passdomain {
namespace {

using datapass::logger;
using tvo_api::Session;

// Ties each form field and its flag to a set of Objects. Get writes the sets joined by blanks and
// Objects::From splits them at blanks again, both through this table, so a new kind of object
// needs one row for both directions.
const struct List {
  const char *field, *flag;
  StringSet Objects::*names;
} Lists[] = {{"webdomains", "has_web", &Objects::webdomains},
             {"domains", "has_dns", &Objects::domains},
             {"sslcerts", "has_certs", &Objects::sslcerts},
             {"emaildomains", "has_email", &Objects::emaildomains}};

std::string Flag(bool on) {
  return on ? "on" : "";
}

/// Follows a name to all of the owner's that shares a name or a certificate with it.
class Search {
 public:
  explicit Search(const UserPtr& owner) : owner_(owner) {}

  ActionPassDomain::CertsDesc certs;
  std::map<std::string, StringSet> aliases;
  StringMap alias_to_web;

  Objects From(const std::string& domain) {
    // A worklist: names wait in pending_ until they are looked up, and each lookup may add more.
    // The order does not matter, and the loop ends because Add lets a name in only once, through
    // seen_.
    for (Add({domain}); !pending_.empty();) {
      const std::string name = pending_.extract(pending_.begin()).value();
      if (const auto site = alias_to_web.find(name);
          site != alias_to_web.end() && !seen_.contains(site->second) && Owns(owner_, "webdomain", site->second))
        Add({site->second});
      std::list<objbusy::ObjectDesc> objects;
      objbusy::GetDetailedOccupy(objbusy::domainname, name, objects);
      for (const auto& object : objects) Take(object);
    }
    return found_;
  }

 private:
  void Add(const StringSet& names) {
    for (const std::string& name : names)
      if (seen_.insert(name).second) pending_.insert(name);
  }

  void Take(const objbusy::ObjectDesc& object) {
    if (object.owner != owner_->Id.AsString()) {
      AXO_LOG(logger, WARNING, "Object '%s' (of type '%s') belongs to other owner (%s)", object.name.c_str(),
              object.type.c_str(), object.owner.c_str());
      return;
    }
    // Done before the type is known, so the name is followed even when the object itself is of a
    // kind that stays with the old owner.
    Add({object.name});
    if (object.type == "webdomain") {
      found_.webdomains.insert(object.name);
      Add(aliases[object.name]);
      TakeCert(certs.webdomain_cert[object.name]);
    } else if (object.type == "emaildomain") {
      found_.emaildomains.insert(object.name);
      TakeCert(certs.emaildomain_cert[object.name]);
    } else if (object.type == "domain") {
      found_.domains.insert(object.name);
    } else {
      AXO_LOG(logger, WARNING, "Object '%s' (of type '%s') will belong to old owner", object.name.c_str(),
              object.type.c_str());
    }
  }

  void TakeCert(const std::string& cert) {
    // An empty name means that the site or mail domain has no certificate; the lookup with []
    // yields it for unknown names. A certificate already found stops here, otherwise its names are
    // followed, because everything that uses it has to move with it.
    if (cert.empty() || !found_.sslcerts.insert(cert).second) return;
    Add(certs.cert_webdomains[cert]);
    Add(certs.cert_emaildomains[cert]);
  }

  UserPtr owner_;
  StringSet seen_, pending_;
  Objects found_;
};

/// What the objects ask of their owner.
struct Needs {
  // Keyed by limit name without the prefix "limit_". A kind with no objects gets no entry, which
  // FillLimits takes as not examined.
  std::map<std::string, std::int64_t> amounts;
  StringSet rights, php_modes;

  Needs(Session& ses, const Objects& objects) {
    for (const std::string& name : objects.webdomains) {
      ++amounts["webdomains"];
      const auto site = tvo_api::InternalCall(ses, "webdomain.edit", {{"out", "xml"}, {"elid", name}});
      const auto value = [&site](const std::string& field) { return site.GetNode("/doc/" + field).Str(); };
      if (value("secure") == "on") rights.insert("ssl");
      if (value("cgi") == "on") rights.insert("cgi");
      // A set, because ten sites with the same mode ask for one right, not ten.
      if (value("php") == "on" && !value("php_mode").empty()) php_modes.insert(value("php_mode"));
    }
    if (!objects.domains.empty()) amounts["domains"] = std::ssize(objects.domains);
    for (const std::string& name : objects.emaildomains) {
      ++amounts["emaildomains"];
      const auto boxes = tvo_api::InternalCall(ses, "email", {{"out", "xml"}, {"elid", name}});
      amounts["emails"] += boxes.GetNodes("/doc/elem/name").size();
    }
  }
};

}  // namespace

Objects Objects::From(const Session& ses) {
  Objects objects;
  for (const List& list : Lists) str::Split(ses.Param(list.field), " ", objects.*list.names);
  return objects;
}

UserPtr OldOwner(const Session& ses) {
  return tvo_db::UserByName(ses.Param("owner"));
}

// The new owner comes as an id, the key of the form's select, while the old owner comes as a name.
// A hidden user gives the error for a missing one.
UserPtr NewOwner(const Session& ses) {
  const UserPtr user = tvo_db::GetCache()->Get<tvo_db::User>(ses.Param("new_owner"));
  if (tvo_api::HiddenUsers(ses).Has(user->Name)) throw axo_err::Missed("users", ses.Param("new_owner"));
  return user;
}

// Compares type, name and owner together, since one name can be occupied by several objects, such
// as a site and a mail domain, and these may have different owners.
bool Owns(const UserPtr& owner, const std::string& type, const std::string& name) {
  std::list<objbusy::ObjectDesc> objects;
  objbusy::GetDetailedOccupy(objbusy::domainname, name, objects);
  return std::ranges::any_of(objects, [&](const objbusy::ObjectDesc& object) {
    return object.type == type && object.name == name && object.owner == owner->Id.AsString();
  });
}

void ActionPassDomain::Get(Session& ses, const std::string&) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  std::string name = ses.Param("name");
  if (name.empty() || !test::Domain(name)) throw axo_err::Value("name", ses.Param("name"));
  if (ses.Param("owner").empty()) throw axo_err::Value("owner", "");
  const UserPtr owner = OldOwner(ses);
  // Must come before the limits are looked at: it puts the chosen new owner into the parameter
  // "new_owner", which is read below and by FillLimits.
  TuneForm(ses, name, owner);

  Search search(owner);
  GetCerts(ses, owner, search.certs);
  GetWebAliases(ses, search.aliases, search.alias_to_web);
  const Objects objects = search.From(name);
  for (const List& list : Lists) {
    const std::string names = str::Join(objects.*list.names, " ");
    ses.NewNode(list.field, names);
    // The parameter is set besides the node because FillLimits, and Set after it has run this
    // method, read the lists back with Objects::From.
    ses.SetParam(list.field, names);
    ses.NewNode(list.flag, Flag(!names.empty()));
  }
  if (ses.Param("new_owner").empty()) {
    ses.NewNode("limits_ok", "on");
  } else if (ses.conn.param("internal_get_metadata") != "on") {
    FillLimits(ses);
  }
}

void ActionPassDomain::TuneForm(Session& ses, const std::string& name, const UserPtr& owner) const {
  for (const auto& [field, value] : {std::pair{"name", name}, {"owner", owner->Name.AsString()}}) {
    ses.NewSelect(field);
    ses.AddChildNode("val", value);
    ses.NewNode(field, value);
  }
  ses.NewSelect("new_owner");
  std::string chosen;
  tvo_api::HiddenUsers hidden(ses);
  // The old owner is left out, as Set refuses a transfer to the same user.
  for (auto row = tvo_db::GetCache()->Query("SELECT id, name FROM users WHERE level = 16 AND id <> ? ORDER by name",
                                            owner->Id);
       !row->Eof(); row->Next()) {
    if (hidden.Has(row->AsString("name"), axo_access::User)) continue;
    const std::string id = row->AsString("id");
    ses.AddChildNode("val", row->AsString("name")).SetProp("key", id);
    // The first user is the default and a later match replaces it. With users 5, 7 and 9 and a
    // request for 7, the choice goes from 5 to 7 and stays; a request for an id not in the list
    // leaves 5.
    if (chosen.empty() || id == ses.Param("new_owner")) chosen = id;
  }
  if (chosen.empty()) throw axo_err::Error("datapass", "few_users");
  ses.NewNode("new_owner", chosen);
  // An empty parameter makes Get report "limits_ok" without examining limits, although the node
  // above still carries the default choice.
  ses.SetParam("new_owner", tvo_api::AskForOwner(ses, "new_owner") ? "" : chosen);
  ses.NewNode("maxtrys", "3");
}

void ActionPassDomain::GetCerts(Session& ses, const UserPtr& owner, CertsDesc& certs) const {
  // Without the action the maps stay empty, and the search simply finds no certificates.
  if (!tvo_api::HasAction("sslcert")) return;
  const auto list = tvo_api::InternalCall(ses, "sslcert", {{"su", owner->Name}, {"out", "xml"}});
  for (const auto& node : list.GetNodes("/doc/elem/name")) {
    const std::string cert = node.Str();
    str::Split(node.Parent().Text("webdomains"), " ", certs.cert_webdomains[cert]);
    // The reverse map holds one certificate for a site; if several rows name the same site, the
    // last one wins.
    for (const std::string& site : certs.cert_webdomains[cert]) certs.webdomain_cert[site] = cert;
    str::Split(node.Parent().Text("emaildomains"), " ", certs.cert_emaildomains[cert]);
    for (const std::string& domain : certs.cert_emaildomains[cert]) certs.emaildomain_cert[domain] = cert;
  }
}

void ActionPassDomain::GetWebAliases(Session& ses, std::map<std::string, StringSet>& aliases,
                                     StringMap& alias_to_web) const {
  if (!tvo_api::HasAction("webdomain.aliases")) return;
  const auto list = tvo_api::InternalCall(ses, "webdomain.aliases", "out=xml");
  for (const auto& node : list.GetNodes("/doc/elem/alias")) {
    const std::string alias = node.Str(), site = node.Parent().Text("name");
    if (alias == site) continue;
    aliases[site].insert(alias);
    alias_to_web[alias] = site;
  }
}

void ActionPassDomain::FillLimits(Session& ses) const {
  OldOwner(ses);
  const UserPtr user = NewOwner(ses);
  const Needs needs(ses, Objects::From(ses));
  // Starts with all names in limits_ and loses each one that gets reported. Those left at the end
  // receive an empty "has_" node, so the form has a flag for them too.
  StringSet unexamined = limits_;
  // `lack` is empty when the limit holds.
  const auto report = [&](const std::string& name, const std::string& lack) {
    unexamined.erase("limit_" + name);
    if (!lack.empty()) ses.NewNode("limit_" + name, lack);
    ses.NewNode("has_limit_" + name, Flag(!lack.empty()));
    return lack.empty();
  };

  bool amounts_ok = true;
  for (const auto& [name, count] : needs.amounts) {
    const std::string limit = tvo_limit::GetLimit(user, name);
    // An empty limit means no limit. Otherwise the excess is what the user would have beyond it: 3
    // new objects with 8 used and a limit of 10 give 1, and 2 new ones give 0, which fits.
    const auto excess = limit.empty() ? 0 : count + str::Int64(tvo_limit::GetUsed(user, name)) - str::Int64(limit);
    amounts_ok &= report(name, excess > 0 ? std::to_string(excess) : "");
  }
  ses.NewNode("check_limits_ok", Flag(amounts_ok));

  bool all_ok = amounts_ok;
  for (const auto& [field, names] : {std::pair{"check_rights_ok", &needs.rights}, {"check_php_ok", &needs.php_modes}}) {
    bool ok = true;
    // The &= does not cut evaluation short, so report runs for every name even after one has
    // failed, and the form shows all that is lacking at once.
    for (const std::string& name : *names) ok &= report(name, tvo_limit::GetLimit(user, name) == "on" ? "" : "off");
    ses.NewNode(field, Flag(ok));
    all_ok &= ok;
  }
  for (const std::string& name : unexamined) ses.NewNode("has_" + name, "");
  ses.NewNode("limits_ok", Flag(all_ok));
}

}  // namespace tvopriv_action_passdomain
