#include <libaxo/axosession_form.h>

#include "panel.h"

namespace {

using tvo_api::Session;

/// The panel's own zone: its records by their keys, as the form "domain.record.edit" has them.
const std::map<std::string, StringMap> zone = {
    {"a. A  1", {{"rtype", "a"}, {"name", "a."}, {"ip", "1"}}},
    {"b. A  2", {{"rtype", "a"}, {"name", "b."}, {"ip", "2"}}},
    {"ns. NS  x", {{"rtype", "ns"}, {"name", "ns."}}},
    {"srv", {{"rtype", "srv"}, {"name", "_sip._tcp.shop.example."}, {"port", "1"}}},
    {"odd", {{"rtype", "srv"}, {"name", "sip.shop.example."}}},
    {"refused", {{"rtype", "txt"}, {"name", "t."}}},
};

struct Records : tvo_api::ListAction {
  Records() : ListAction("domain.record", axo_access::AccessUser) {}
  void List(Session& ses) const override {
    for (const auto& [key, fields] : zone) {
      ses.NewElem();
      ses.AddChildNode("rkey", key);
      ses.AddChildNode("rtype", fields.at("rtype"));
    }
  }
};

struct RecordForm : tvo_api::FormAction {
  RecordForm() : FormAction("domain.record.edit", axo_access::AccessUser) {}
  void Get(Session& ses, const std::string& key) const override {
    const auto form = ses.xml.GetRoot().AppendChild("metadata").SetProp("type", "form").AppendChild("form");
    for (const auto& [name, value] : zone.at(key)) {
      form.AppendChild("field").AppendChild("input").SetProp("name", name).SetProp("type", "text");
      ses.NewNode(name, value);
    }
  }
};

std::string sent;

/// The form of a record at Cloudflare.
struct Edit : tvo_api::Action {
  Edit() : Action("cloudflare.records.edit", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    for (const char* name : {"elid", "name", "ip", "proxied", "service", "proto", "plid"})
      if (!ses.Param(name).empty()) sent += ses.Param(name) + " ";
    sent += "|";
    if (ses.Param("rtype") == "txt") throw axo_err::Error("cloudflare", "dns_records", "no");
  }
};

struct Refresh : tvo_api::Action {
  Refresh() : Action("cloudflare.records.refresh", axo_access::AccessUser) {}
  void Execute(Session&) const override {}
};

struct Push : tvo_api::Action {
  Push() : Action("push", axo_access::AccessUser) {}
  void Execute(Session& ses) const override {
    cloudflare_common::SendAllDomainRecords(ses, tvo_db::GetCache()->Get<cloudflare_db::CFDomain>(ses.Param("elid")));
  }
};

TVO_MODULE(zones, "tvodb") {
  new Records;
  new RecordForm;
  new Edit;
  new Refresh;
  new Push;
}

class PushTest : public cloudflaretest::Test {};

TEST_F(PushTest, SendsWhatCloudflareTakesAndKeepsItsProtection) {
  const int bob = tvodbkit::MakeUser("bob", axo_access::User);
  AddSite("shop.example", bob);
  Link(bob);
  Call("bob", "cloudflare");
  const auto domain = tvo_db::GetCache()->Get<cloudflare_db::CFDomain>("shop.example");
  const auto record = tvo_db::GetCache()->Get<cloudflare_db::CFDomainRecords>();
  record->New();
  record->WebDomain = domain->WebDomain;
  record->Account = domain->Account;
  record->Rkey = "a. A  1";
  record->Proxied = true;
  record->Post();
  panelkit::Commit();
  Call("bob", "push", "elid=shop.example");
  EXPECT_EQ(sent,
            "a. A  1 a. 1 on shop.example |b. 2 shop.example |t. shop.example |"
            "_sip._tcp.shop.example. _sip _tcp shop.example |");
}

}  // namespace
