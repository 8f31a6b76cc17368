// The wizard's questions: where the application goes, its licence, its settings and its database.
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>
#include <web/aps/step.h>

#include <algorithm>
#include <functional>

namespace tvopriv_action_aps {
namespace {

using axo_xml::EscapePropValue;
using tvo_api::InternalCall;

StringList ServicesOf(const Application& package) {
  StringList services;
  package.Services(services);
  return services;
}

/// The one that the request names, else the package's first.
std::string GetService(const Session& ses, const Application& package) {
  const StringList services = ServicesOf(package);
  // A package without services leaves the name empty, and the check below then refuses it, since
  // an empty list holds no name. The licence and settings pages, which call this, are relevant
  // only for a package that has a service.
  const std::string service =
      ses.Param("service").empty() && !services.empty() ? services.front() : ses.Param("service");
  if (!std::ranges::count(services, service)) throw axo_err::Value("service", service);
  AXO_DEBUG(logger, "service = %s", service.c_str());
  return service;
}

StringVector Texts(const axo_xml::Xml& reply, const std::string& xpath) {
  StringVector texts;
  for (const auto& node : reply.GetNodes(xpath)) texts.push_back(node.Str());
  return texts;
}

// `first` goes ahead of the rest as a "msg" node and is left out when empty; the choices are "val"
// nodes. The owner and server lists have no such entry, the database lists put NewDatabase or
// NewUser there.
void Offer(Session& ses, const std::string& field, const std::string& first, const StringVector& choices) {
  ses.NewSelect(field);
  if (!first.empty()) ses.AddChildNode("msg", first);
  for (const auto& choice : choices) ses.AddChildNode("val", choice);
}

struct ActionAPSInstall : Step {
  // The second argument names the page before. It is empty here because this page opens the chain
  // of start, license and settings.
  ActionAPSInstall() : Step("aps.install.start", "") {}

  bool Relevant(Session& ses) const override { return !ses.Checked("quick"); }

  void WizGet(Session& ses) const override {
    Trace();
    SetWizardTitle(ses);
    // A plain user gets no owner field. For the others, names that fail CheckUserAccess are
    // dropped before the list is offered.
    if (ses.auth.level() > axo_access::User) {
      StringVector owners = Texts(InternalCall(ses, "user", "out=xml"), "/doc/elem/name");
      std::erase_if(owners, std::not_fn(CheckUserAccess));
      Offer(ses, "owner", "", owners);
    }
    // The text shows the decoded name while "key" carries the ASCII form, and "depend" records the
    // site's owner.
    ses.NewSelect("webdomain");
    for (const auto& site : InternalCall(ses, "webdomain", "out=xml").GetNodes("/doc/elem"))
      ses.AddChildNode("val", str::puny::Decode(site.Text("name")))
          .SetProp("depend", site.Text("owner"))
          .SetProp("key", str::puny::Encode(site.Text("name")));
    Offer(ses, "server", "", Texts(InternalCall("db.server", "out=xml"), "/doc/elem[type='mysql']/name"));

    // After a step back the fields hold what was entered.
    if (!ses.Has("path")) ses.NewNode("path", "/");
    // Without a default in the answer the field stays unset, and a server entered earlier is kept
    // in preference to the default.
    const auto server = InternalCall("db.server.default.mysql").GetNode("/doc/default_aps");
    if (server && !ses.Has("server")) ses.NewNode("server", server.Str());
  }

  // GetVersionForWiz comes first and throws for a version that the caller may not use, so
  // APSInstall isn't reached with one. The package itself isn't loaded here, as nothing on this
  // page reads it.
  void EndOfStep(Session& ses) const override {
    Trace();
    APSInstall(ses, GetVersionForWiz(ses));
  }
};

struct ActionAPSLicense : Step {
  ActionAPSLicense() : Step("aps.install.license", "aps.install.start") {}

  // A licence alone isn't enough: WizGet and EndOfStep both call GetService, which throws for a
  // package without services.
  bool Relevant(Session& ses) const override {
    const auto package = GetInstanceForWiz(ses);
    return package->HasLicense() && !ServicesOf(*package).empty();
  }

  void WizGet(Session& ses) const override {
    Trace();
    SetWizardTitle(ses);
    const auto package = GetInstanceForWiz(ses);
    const std::string service = GetService(ses, *package);
    // Puts the resolved name into the request, so that later readers of the parameter find the
    // first service where none was named.
    ses.SetParam("service", service);
    if (const auto license = package->GetServicePart("license", service)) package->License(ses, license, service);
  }

  void EndOfStep(Session& ses) const override {
    Trace();
    const std::string box = EscapeApsField(GetService(ses, *GetInstanceForWiz(ses))) + "_must_accept";
    // A request without the box passes; one that has it unticked is refused. The box is named
    // after the escaped service, so the service must resolve here as it did in WizGet.
    if (ses.Has(box) && !ses.Checked(box)) throw axo_err::Error("must_accept");
  }
};

struct ActionAPSInstallSettings : Step {
  ActionAPSInstallSettings() : Step("aps.install.settings", "aps.install.license") {}

  bool Relevant(Session& ses) const override { return !ServicesOf(*GetInstanceForWiz(ses)).empty(); }

  void WizGet(Session& ses) const override {
    Trace();
    SetWizardTitle(ses);
    const auto package = GetInstanceForWiz(ses);
    const std::string service = GetService(ses, *package), type = RequirementPrefix(service) + "type";
    // SiteForm throws when no site is chosen, so FormTune isn't reached without one.
    const auto site = SiteForm(ses);
    ses.SetIParam("domain_name", site.Text("name"));
    ses.SetIParam("email_name", site.Text("email"));
    package->FormTune(ses, service);
    ses.NewNode("script_service_name", EscapeApsField(service));
    // The type that the form proposes is copied into the request before DatabaseChoice is built
    // from it, for OfferDatabases throws on an empty type. A form without this field gets no
    // database lists.
    if (const auto proposed = ses.xml.GetRoot().FindNode(type)) {
      ses.SetParam(type, proposed.Str());
      OfferDatabases(ses, DatabaseChoice(ses, service));
    }
  }

  // Whichever field has changed, the lists are built anew from the whole request; `field` and
  // `value` serve just the log.
  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    Trace();
    AXO_DEBUG(logger, "set valuels name %s, value %s", field.c_str(), value.c_str());
    const std::string service = GetService(ses, *GetInstanceForWiz(ses));
    ses.NewNode("script_service_name", EscapeApsField(service));
    OfferDatabases(ses, DatabaseChoice(ses, service));
  }

  void EndOfStep(Session& ses) const override {
    Trace();
    // The form as the panel has built it just now: what the site lacks doesn't travel with the pages.
    const auto form = ses.xml.GetRoot().FindNode("doc");
    if (ses.Checked("requirements_failed") || form.Text("requirements_failed") == "on") {
      // The text of the fresh form goes first, and the request's is the fallback when that is
      // empty.
      const std::string lacking = form.Text("requirements_failed_str");
      throw axo_err::Error(ses.Checked("with_domain") ? "requirements_failed_wdomain" : "requirements_failed")
          .add_param("value", lacking.empty() ? ses.Param("requirements_failed_str") : lacking);
    }
    const DatabaseChoice database(ses, GetService(ses, *GetInstanceForWiz(ses)));
    // The form sits as a "doc" inside the reply's own, hence the doubled step in the path. An
    // input's "checkpasswd" names the field that repeats it.
    for (const auto& input : ses.xml.GetNodes("/doc/doc/metadata/form//input[@checkpasswd]")) {
      const std::string name = input.GetProp("name"), again = input.GetProp("checkpasswd");
      // An existing database user keeps the stored password, so what these fields hold doesn't
      // count.
      if (name == database.prefix + "password" && !database.is_new_user) continue;
      if (ses.Has(again) && ses.Param(again) != ses.Param(name)) throw axo_err::Error("aps_confirm", again);
    }
    // An empty type means no database, and then no server is asked. Otherwise a name given for a
    // new user must not be among those that GetDbUsers finds on the chosen server.
    if (!database.type.empty() && database.is_new_user &&
        std::ranges::count(GetDbUsers(ses, ChosenServer(ses, database.type)), database.user))
      throw axo_err::Exists("username", database.user);
  }

 private:
  /// The owner's users there, whom he may give a new database.
  static StringVector GetDbUsers(const Session& ses, const std::string& server) {
    Trace();
    StringVector users;
    const auto form = InternalCall(ses, "db.edit", {{"server", server}, {"su", OwnerName(ses)}});
    // A value's "key" is the name when it has one, else its text is.
    for (const auto& user : form.GetNodes("/doc/slist[@name='user']/val"))
      users.push_back(user.GetProp("key").empty() ? user.Str() : user.GetProp("key"));
    // The "*" entry isn't taken for a user: it is neither offered nor compared with a new name in
    // EndOfStep.
    std::erase(users, "*");
    return users;
  }

  /// Each list follows from the choice above it. A choice that its list no longer holds counts as "new".
  static void OfferDatabases(Session& ses, const DatabaseChoice& chosen) {
    if (chosen.type.empty()) throw axo_err::Missed(chosen.prefix + "type", "");
    const std::string owner = OwnerName(ses), server = ChosenServer(ses, chosen.type);
    AXO_DEBUG(logger, "server name %s", server.c_str());
    const auto databases = InternalCall(ses, "db", StringMap{{"su", owner}});
    // No quotes are written around the value here, so EscapePropValue has to supply them too.
    const std::string there = "/doc/elem[server=" + EscapePropValue(server) + "]";
    Offer(ses, chosen.prefix + "name", NewDatabase, Texts(databases, there + "/name"));

    // Found only if the chosen database is still on the chosen server. After a change of server an
    // old name finds nothing, and the users offered are then the owner's on that server rather
    // than those of one database.
    const auto key = databases.GetNode(there + "[name=" + EscapePropValue(chosen.name) + "]/pair");
    const StringVector users =
        chosen.is_new || !key
            ? GetDbUsers(ses, server)
            : Texts(InternalCall(ses, "db.users", {{"elid", key.Str()}, {"su", owner}}), "/doc/elem/name");
    Offer(ses, chosen.prefix + "username", NewUser, users);

    // The user must be in the list just offered. One left from another database counts as new, so
    // no password is looked up for it.
    const bool exists = !chosen.is_new_user && std::ranges::count(users, chosen.user);
    const std::string password = exists ? StoredPassword(ses, owner, server, chosen.user) : "";
    ses.NewNode(chosen.prefix + "dbuser_passwd", password);
    // The password fields are hidden only when a stored password was found. An existing user
    // without one still has to enter it.
    ses.NewNode("hide_passwd_fields", password.empty() ? "" : "hide");
  }
};

}  // namespace

// Administrators pass without a look at limits. For others just the exact limit "0" refuses; any
// other text, an empty one included, lets them in.
bool CheckWizAccess(const tvo_api::Authen& who) {
  if (who.level() >= axo_access::Admin) return true;
  const auto user = tvo_db::UserByName(who.name());
  return tvo_limit::GetLimit(user, "webdomains") != "0";
}

// Administrators count all sites, a reseller those of the users assigned to him, a user his own.
// With id 7 the condition is u.users=7 for a reseller and u.id=7 for a user.
bool CheckDomainCount(const Session& ses) {
  std::string sql = "SELECT COUNT(*) FROM webdomain";
  if (ses.auth.level() < axo_access::Admin)
    sql += tvo_db::Sql(std::string(" AS w INNER JOIN users AS u ON w.users=u.id WHERE ") +
                           (ses.auth.level() == axo_access::Reseller ? "u.users=" : "u.id=") + "?",
                       ses.auth.ext("id"));
  return tvo_db::GetCache()->Query(sql)->Int() > 0;
}

// Each page gets its version through here, so the check for non-administrators is repeated at
// every step and an altered id is refused on later pages as well.
ApsCursor GetVersionForWiz(Session& ses) {
  const auto version = VersionById(GetElementId(ses));
  if (ses.auth.level() < axo_access::Admin && !version->UserUsable)
    throw axo_err::Missed(version->name(), version->CatalogId);
  return version;
}

// APSInstall runs before Load, which reads the metadata under the version's path. Each call loads
// it again, so a method that needs the package more than once should hold on to the result.
ApplicationPtr GetInstanceForWiz(Session& ses) {
  const auto version = GetVersionForWiz(ses);
  const auto package = GetInstance(version);
  APSInstall(ses, version);
  package->Load(GetPath(version) + "/" + MetaFile);
  return package;
}

// Changes only a title that the reply already has: "Install" becomes "Install - Blog". A second
// call on the same reply would append the name again.
void SetWizardTitle(Session& ses) {
  const std::string name = GetEntry(GetVersionForWiz(ses), "name");
  if (const auto title = ses.xml.GetNode("/doc/messages/msg[@name='title']")) title.SetContent(title + " - " + name);
}

axo_xml::XmlNode SiteForm(const Session& ses) {
  // Without a name it would be the form of a new site.
  if (ses.Param("webdomain").empty()) throw axo_err::Value("webdomain", "");
  return InternalCall(ses, "webdomain.edit", {{"elid", ses.Param("webdomain")}, {"su", OwnerName(ses)}}).GetRoot();
}

// OfferDatabases takes an empty result to mean that no password is stored.
std::string StoredPassword(const Session& ses, const std::string& owner, const std::string& server,
                           const std::string& user) {
  return InternalCall(ses, "get_dbuser_passwd", {{"su", owner}, {"db_user", user}, {"server", server}, {"out", "xml"}})
      .GetNode("/doc/password")
      .Str();
}

// Constructing a page is what adds it; the pointers aren't kept, and nothing here deletes the
// pages.
void AddWizardPages() {
  new ActionAPSInstall;
  new ActionAPSLicense;
  new ActionAPSInstallSettings;
}

}  // namespace tvopriv_action_aps
