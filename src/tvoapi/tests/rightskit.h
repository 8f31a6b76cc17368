/*
 * Sets up a small panel for tests of rights: a login method, a list of users, sites with an edit
 * form, a menu and the descriptions of their pages. The login method and the user list read one
 * constant table of accounts, while the sites work on a single stored record that a request can
 * change. A test module registers the handlers through MakeFunctions, the suite's setup writes the
 * pages and then starts the framework, and Ask sends a request in the name of one of the accounts.
 * Before each test the user files go, the main configuration is emptied and the site is stored
 * anew.
 */
#pragma once
#include <kit/caught.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/connection.h>
#include <tvoapi/filter.h>
#include <tvoapi/rights_subject.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "panelkit.h"

// A small panel for the tests of rights: ann and amy administrate, bob resells to cid and dan, and eve has no reseller.
// All of them have sites.
namespace rightskit {

struct Account {
  int level;
  std::string owner;
};
// The map is sorted by name, so an administrator's unfiltered list runs from amy to eve. An empty
// owner stands for no reseller.
inline const std::map<std::string, Account> accounts = {{"amy", {29, ""}},    {"ann", {29, ""}},    {"bob", {24, ""}},
                                                        {"cid", {16, "bob"}}, {"dan", {16, "bob"}}, {"eve", {16, ""}}};

struct Accounts : tvo_api::AuthMethod {
  Accounts() : AuthMethod("accounts", Before, "") {}
  // An unknown name leaves the reply as it was, without an ok node. A known one gets its level as
  // text, such as 24 for bob.
  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override {
    const auto account = accounts.find(name);
    if (account == accounts.end()) return;
    const auto ok = reply.GetRoot().AppendChild("ok").SetProp("method", "accounts");
    ok.SetProp("name", name).SetProp("level", str::Str(account->second.level));
  }
  // From level 29 up everybody counts as owned, even a name that the table lacks. Below that only
  // the direct owner counts: bob owns cid and dan, but not himself, since his own entry names no
  // owner.
  bool IsOwner(const tvo_api::Authen& who, const std::string& name) const override {
    const auto account = accounts.find(name);
    return who.level() > 28 || (account != accounts.end() && account->second.owner == who.name());
  }
};

struct Users : tvo_api::ListAction {
  Users() : ListAction("user", axo_access::AccessRegistered), filter(this) {}
  void List(tvo_api::Session& ses) const override {
    for (const auto& [name, account] : accounts) {
      // The same border as in IsOwner. Of the accounts here bob sees cid and dan, and cid sees
      // nobody, not even himself.
      if (ses.auth.level() < 29 && account.owner != ses.auth.name()) continue;
      if (!tvo_api::FilterAction::CheckValue(ses, "name", name)) continue;
      ses.NewElem();
      ses.AddChildNode("name", name);
      ses.AddChildNode("level", str::Str(account.level));
    }
  }
  tvo_api::FilterAction filter;
};

/// Its only site is the last one stored.
struct Sites : tvo_api::ExtListAction {
  Sites() : ExtListAction("sites", axo_access::AccessRegistered), filter(this) {}
  void List(tvo_api::Session& ses) const override {
    // A filter that the owner doesn't pass gives an empty list, not an error.
    if (!tvo_api::FilterAction::CheckValue(ses, "owner", site["owner"])) return;
    ses.NewElem();
    for (const auto& [name, value] : site) ses.AddChildNode(name, value);
  }
  // With an empty elid the form stays without values. Any other elid shows the one stored site,
  // even if its domain is a different one.
  void Get(tvo_api::Session& ses, const std::string& elid) const override {
    if (!elid.empty())
      for (const auto& [name, value] : site) ses.NewNode(name, value);
  }
  // Goes through the keys already stored, so only domain and owner are taken from the request and
  // other parameters are ignored. The elid isn't looked at: whichever site is saved, it replaces
  // the same record.
  void Set(tvo_api::Session& ses, const std::string&) const override {
    for (auto& [name, value] : site) value = ses.Param(name);
  }
  // This and the next two accept the call and leave the stored site alone, so a test can tell a
  // permitted call from a refused one and still find the site afterwards.
  void Del(tvo_api::Session&, const std::string&) const override {}
  void Resume(tvo_api::Session&, const std::string&) const override {}
  void Suspend(tvo_api::Session&, const std::string&) const override {}
  tvo_api::FilterAction filter;
  // Static, because MakeFunctions keeps no pointer to the registered object, and the setup of a
  // test has to reach the record without one.
  static inline StringMap site;
};

/// Belongs to the sites by its name alone, as most lists do.
struct Notes : tvo_api::ListAction {
  Notes() : ListAction("sites.notes", axo_access::AccessRegistered) {}
  void List(tvo_api::Session&) const override {}
};

/// What the core process brings: texts in replies, and the menu.
struct MessagesOfPage : tvo_api::GlobalEvent {
  MessagesOfPage() : GlobalEvent("messages", Before, "") {}
  void BeforeAction(tvo_api::Session& ses) const override {
    const std::string page = ses.action.name();
    // The pages below hold no metadata for desktop, so it has to be named here to get its menu
    // texts.
    if (tvo_api::GetMetadata(page).GetNode("/metadata") || page == "desktop")
      ses.xml.GetRoot().AppendChild(tvo_api::GetMessages("en", page).GetRoot());
  }
};
struct Menu : tvo_api::ConstAction {
  explicit Menu(const char* name) : ConstAction(name, axo_access::AccessRegistered) {}
  void Execute(tvo_api::Session& ses) const override {
    ses.xml.GetRoot().AppendChild(tvo_api::GetMenu(ses.auth.level()).GetRoot());
  }
};

/// To be called by a module of the test.
inline void MakeFunctions() {
  new tvo_api::EventEntry("user.ondelete");
  new tvo_api::EventEntry("user.onrename");
  new Accounts;
  new Users;
  new Sites;
  new Notes;
  new MessagesOfPage;
  new Menu("menu");
  new Menu("desktop");  // its texts are the page's
  // The paths pick rows of the user list by the level node that Users writes: the first matches
  // amy and ann, the second cid, dan and eve. bob, with level 24, is matched by neither.
  new tvo_api::RightsCallback(29, "user", "name", "", "/doc/elem[level='29']/");
  new tvo_api::RightsCallback(16, "user", "name", "", "/doc/elem[level='16']/");
}

// The names of columns and fields have to agree with the nodes that the lists write: domain and
// owner for the sites, name for the users.
inline const char* const pages = R"(<axodata>
  <mainmenu level="user+"><node name="main"><node name="sites" type="list"/><node name="user" type="list"/></node></mainmenu>
  <metadata name="sites" type="list" key="domain"><toolbar>
    <toolbtn name="new" func="sites.edit" type="new"/><toolbtn name="edit" func="sites.edit" type="edit"/>
    <toolbtn name="delete" func="sites.delete" type="group"/><toolbtn name="back" func="user" type="back"/>
  </toolbar><coldata><col name="domain" edit="sites.edit"/><col name="owner"/></coldata></metadata>
  <metadata name="sites.edit" type="form"><form>
    <field name="domain"><input type="text" name="domain"/></field>
    <field name="owner"><input type="text" name="owner"/></field>
  </form></metadata>
  <metadata name="sites.filter" type="form"><form>
    <field name="owner"><input type="text" name="owner"/></field>
  </form></metadata>
  <metadata name="user" type="list"><coldata><col name="name"/></coldata></metadata>
  <metadata name="user.filter" type="form"><form>
    <field name="name"><input type="text" name="name"/></field>
  </form></metadata>
  <lang name="en">
    <messages name="sites"><msg name="title">Sites</msg><msg name="domain">Domain</msg><msg name="owner">Owner</msg></messages>
    <messages name="sites.edit"><msg name="title">Site</msg></messages>
    <messages name="desktop"><msg name="menu_sites">Sites</msg><msg name="menu_user">Users</msg></messages>
  </lang></axodata>)";

inline tvo_api::Authen Who(const std::string& name) {
  // A name that isn't in the table makes at() throw, so a misspelt account stops the test instead
  // of running it with some other level.
  tvo_api::Authen who = panelkit::User(name, accounts.at(name).level);
  // The same name that Accounts gives to its constructor.
  who.set_method("accounts");
  return who;
}

/// Calls a function as that user, from outside.
inline axo_xml::Xml Ask(const std::string& name, const std::string& func, const std::string& query = {}) {
  return panelkit::Call(Who(name), func, "lang=en&" + query);
}

/// Texts of the nodes, with blanks between them.
inline std::string Texts(const axo_xml::Xml& reply, const std::string& xpath) {
  std::string texts;
  for (const auto& node : reply.GetNodes(xpath)) str::inpl::Append(texts, node.Str(), " ");
  return texts;
}

class RightsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    testkit::WriteFile("etc/xml/panvera_test.xml", pages);
    panelkit::StartFramework();
  }
  void SetUp() override {
    std::filesystem::remove_all("var/userconf");
    testkit::WriteFile("etc/panvera.conf", "");
    // The owner is cid, who belongs to bob, so the site can be looked at by its owner, by the
    // owner's reseller and by strangers such as dan.
    Sites::site = {{"domain", "a.example"}, {"owner", "cid"}};
  }
  void TearDown() override { panelkit::Commit(); }
};

}  // namespace rightskit
