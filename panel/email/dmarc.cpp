// The option "dmarc" of a domain. The record itself is written by the hooks of DNS, which read the request after us.
#include <email/filters.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <optional>

namespace tvopriv_email {
namespace {

const std::string Dmarc = "dmarc";

auto DomainOptions() {
  return tvo_db::GetCache()->Get<tvo_db::EmailDomainOptionsTable>();
}

/// The domain's records in the nearest zone; nothing when that is not on this server, or can't be read.
std::optional<StringSet> Published(const std::string& domain) {
  std::string zone = domain;
  const std::string master = "SELECT id FROM domain WHERE COALESCE(dtype, '')!='slave' AND name=";
  while (!zone.empty() && Column(master + "?", zone).empty()) str::GetWord(zone, '.');
  if (zone.empty()) return {};
  try {
    const auto records = tvo_api::InternalCall("domain.record", StringMap{{"elid", zone}, {"filter", "off"}});
    const std::string name = axo_xml::EscapePropValue("_dmarc." + domain + ".");
    StringSet texts;
    for (const auto& text : records.GetNodes("/doc/elem[rtype='txt'][name=" + name + "]/value"))
      texts.insert(str::Trim(text.Str()));
    return texts;
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "The zone '%s' is not read: %s", zone.c_str(), error.what());
    return {};
  }
}

struct EventEdit : tvo_api::Event {
  EventEdit() : Event("emaildomain.edit", "email.dmarc", After, "#20") {}

  void AfterExecute(Session& ses) const override {
    if (ses.IsSetValues()) return;
    if (!tvo_api::HasFeature("dns")) return RemoveField(ses, Dmarc);
    const auto option = DomainOptions();
    if (!ses.IsSubmitted()) {
      const bool on = ses.Param("elid").empty() || option->Find(VisibleDomain(ses, ses.Param("elid"))->Id, Dmarc);
      ses.NewNode(Dmarc, str::OnOff(on));
      return;
    }
    const std::string id = VisibleDomain(ses, ses.Param("name"))->Id;
    if (option->Find(id, Dmarc) == ses.Checked(Dmarc)) return;
    if (ses.Checked(Dmarc)) {
      option->Insert(id, Dmarc);
      // One that the owner has written, or a backup has brought, is not replaced by the usual one.
      const std::string record = axo_cf::GetParam("DefaultDMARC");
      if (!record.empty() && Published(ses.Param("name")).value_or(StringSet()).empty())
        ses.SetParam("dmarc.autotxt", str::url::Encode(record));
    } else {
      option->Delete();
      ses.SetParam("dmarc.autotxt.delete", "on");
    }
  }
};

struct EventZoneEdit : tvo_api::Event {
  EventZoneEdit() : Event("domain.edit", "email.dmarc", After, "") {}

  void AfterExecute(Session& ses) const override {
    email::filter::PublishAgain(ses, [](const Domain& domain) {
      return std::pair("_dmarc", DomainOptions()->Find(domain->Id, Dmarc) ? axo_cf::GetParam("DefaultDMARC") : "");
    });
  }
};

struct EventDelete : tvo_api::Event {
  EventDelete() : Event("emaildomain.delete.one", "email.dmarc", After, "") {}

  void BeforeExecute(Session& ses) const override {
    const Domain domain = VisibleDomain(ses, ses.Param("elid"));
    // One that the owner has written may be for another provider, who has his mail by now.
    if (DomainOptions()->Find(domain->Id, Dmarc) &&
        Published(domain->Name) == StringSet{axo_cf::GetParam("DefaultDMARC")})
      ses.SetParam("dmarc.autotxt.delete", "on");
  }
};

}  // namespace

void ReadDmarc() {
  if (!tvo_api::HasFeature("dns")) return;
  std::map<std::string, bool> published;  // by the domain's id
  for (const auto row = tvo_db::GetCache()->Query("SELECT id, name FROM emaildomain"); !row->Eof(); row->Next())
    if (const auto found = Published(row->AsString(1))) published[row->AsString(0)] = !found->empty();

  email::Lock();
  const auto option = DomainOptions();
  for (const auto& [id, on] : published) {
    if (!tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>()->Find(id)) continue;
    if (on) {
      option->Insert(id, Dmarc);
    } else if (option->Find(id, Dmarc)) {
      option->Delete();
    }
  }
}

void MakeDmarc() {
  new tvo_api::MailDomainOptToList(Dmarc);
  new EventEdit;
  new EventZoneEdit;
  new EventDelete;
}

}  // namespace tvopriv_email
