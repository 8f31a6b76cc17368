/*
 * Builds the panel in which the plug-in's tests run. The module below registers the site table and
 * the functions that the plug-in hooks into, and the functions of the namespace web at the end
 * stand in for the web module. The fixture starts the database once for a suite; each test then
 * gets a Cloudflare service of its own, and TearDown removes the users it made. The helpers commit
 * what they write, so a later rollback in a test does not undo it.
 */
#pragma once
#include <libaxo/axofile.h>
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tests/tvodbkit.h>
#include <web/web_misc.h>
#include <web/web_server.h>

#include "service.h"

// A panel with the plug-in and a table of sites, and what the plug-in borrows from the module web.
namespace cloudflaretest {

// Empty means that nothing is refused. The fixture does not reset it, so a test that sets it has
// to clear it again.
inline std::string refused;  // a text that no web server takes

struct Sites : axo_db::Table {
  // Sites go with their owner: deleting the users in TearDown removes the sites of the test too.
  Sites() : Table("webdomain", 255), User(this, "users", "users", axo_db::ReferenceType::Cascade) {}
  axo_db::ReferenceField User;
};

struct SiteList : tvo_api::ListAction {
  SiteList() : ListAction("webdomain", axo_access::AccessUser) {}
  void List(tvo_api::Session& ses) const override {
    for (const auto& name : tvo_db::GetCache()->Column("SELECT name FROM webdomain")) {
      ses.NewElem();
      ses.AddChildNode("name", name);
    }
  }
};

/// Notices have owners whom somebody knows.
struct Accounts : tvo_api::AuthMethod {
  // The using-declaration keeps the other overloads of AuthenByName visible, which the override
  // below would hide.
  Accounts() : AuthMethod("accounts", Before, "") {}
  using AuthMethod::AuthenByName;
  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override {
    const auto user = tvo_db::UserByName(name);
    const auto ok = reply.GetRoot().AppendChild("ok");
    ok.SetProp("method", "accounts").SetProp("name", name).SetProp("level", user->Level);
    ok.AppendChild("ext", user->Id.AsString()).SetProp("name", "id");
  }
};

struct Plugins : tvo_api::FormAction {
  // Has no work of its own. It gives the name "plugin" to call, so that the plug-in's reaction to
  // a removal can be tested.
  Plugins() : FormAction("plugin", axo_access::AccessAdmin) {}
};

TVO_MODULE(webdomain, "tvodb") {
  tvo_db::GetCache()->Register<Sites>();
  new SiteList;
  new Plugins;
  new Accounts;
}

class Test : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // The two zones decide which sites count as domains of their own: a.co.example is one because
    // of "co.example". The file is written before the start, so it is there whenever the panel
    // looks for it.
    std::filesystem::create_directories("etc/templates");
    testkit::WriteFile("etc/templates/panvera_cf_zones.xml",
                       "<cloudflare_zones><zone name='example'/><zone name='co.example'/></cloudflare_zones>");
    tvodbkit::Start();
  }

  void SetUp() override {
    // The service belongs to the test object, so its address is set again for each test.
    axo_cf::SetParam(cloudflare_common::ApiParam, service.Address());
    cloudflare_db::SetSettingsValue("host_api_key", Cloudflare::PartnerKey);
    panelkit::Commit();
  }
  void TearDown() override {
    // A test that stopped halfway may leave changes open. They are dropped first, so that the
    // commit below stores only the deletion.
    axo_job::Rollback();
    tvo_db::GetCache()->Get<tvo_db::User>()->DbDelete("name<>'root'");
    panelkit::Commit();
  }

  static axo_xml::Xml Call(const std::string& user, const std::string& func, const std::string& query = "") {
    // Level and id come from the stored row, so the user must exist before he can call anything.
    const auto row = tvo_db::UserByName(user);
    auto who = panelkit::User(user, row->Level);
    who.set_ext("id", row->Id);
    return panelkit::Call(who, func, query);
  }

  static void AddSite(const std::string& name, int owner) {
    const auto site = tvo_db::GetCache()->Get<Sites>();
    site->New();
    site->Name = name;
    site->User = owner;
    site->Post();
    panelkit::Commit();
  }

  // Writes the account straight into the table without asking the service. The password is one
  // that tests look for later.
  static void Link(int owner, const std::string& email = Cloudflare::Email) {
    const auto user = tvo_db::GetCache()->Get<cloudflare_db::CFUser>();
    user->New();
    user->User = owner;
    user->Email = email;
    user->Passwd = "old-secret";
    user->UserApiKey = Cloudflare::ApiKey;
    user->Post();
    panelkit::Commit();
  }

  /// His domain "shop.example", which Cloudflare serves as the zone "z1".
  void AddZone(int owner) {
    Link(owner);
    AddSite("shop.example", owner);
    // The list creates the row of shop.example from the link and the site, so it has to be called
    // after both and before the row is loaded below.
    Call(tvo_db::GetCache()->Get<tvo_db::User>(str::Str(owner))->Name, "cloudflare");
    const auto domain = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>("shop.example");
    domain->Status = "active";
    domain->Type = "full";
    domain->ZoneId = "z1";
    domain->AutoRecords = true;
    domain->Post();
    panelkit::Commit();
    service.Add("zones", R"({"id":"z1","name":"shop.example","status":"active","type":"full"})");
    for (const char* list : {"dns_records", "pagerules", "firewall/access_rules/rules", "settings"})
      service.lists[std::string("zones/z1/") + list] = Json::arrayValue;
    for (const char* setting : {"ssl", "ipv6", "security_header", "challenge_ttl"})
      service.Add("zones/z1/settings", std::string("{\"id\":\"") + setting + "\",\"value\":\"off\"}");
  }

  /// The rows of a query, with blanks between the cells and a "|" behind each.
  static std::string Rows(const std::string& sql) {
    // An empty cell still has its blank: a, nothing and b give "a  b|". A query without rows gives
    // an empty string.
    std::string text;
    for (const auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next()) {
      for (int i = 0; i < row->ColCount(); ++i) text += (i ? " " : "") + row->AsString(i);
      text += "|";
    }
    return text;
  }

  Cloudflare service;
};

}  // namespace cloudflaretest

namespace web {
void LockConfig() {}
std::string GetTemplate(const std::string& path) {
  return path;
}
void ApacheConfigTest(const std::string& file) {
  // An empty text is found in any file, so without the first condition each configuration would be
  // refused.
  if (!cloudflaretest::refused.empty() && axo_file::Read(file).find(cloudflaretest::refused) != std::string::npos)
    throw axo_err::Error("web", "configtest", file);
}
void NginxConfigTest(const std::string& file) {
  // One text in `refused` therefore serves for both web servers, and the error is the same.
  ApacheConfigTest(file);
}
}  // namespace web
