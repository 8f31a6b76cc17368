// Signing a domain's mail: its fields in the domain's form.
#include <email/filters.h>
#include <email/opendkim/keys.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axouser.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvocommonbase/apistat.h>
#include <tvodb/tvodb.h>

namespace tvopriv_mxmod_opendkim {
namespace {

using dkim::interface;
using email::Domain;
using email::filter::IsOn;
using email::filter::Switch;
using tvo_api::Session;

const std::string Option = "dkim";

void Store(const Domain& domain, const std::string& selector, const std::string& bits) {
  const auto props = tvo_db::GetCache()->Get<tvo_db::EmailDomainProps>();
  props->Set(domain->Id, "dkim_selector", selector);
  props->Set(domain->Id, "dkim_keylen", bits);
}

// Without a domain the form is for a new one, and shows the defaults.
void Show(Session& ses, const Domain& domain) {
  if (domain && IsOn(domain, Option)) {
    ses.NewNode(Option, "on");
    const auto [labels, text] = interface()->Record(domain);
    ses.NewNode("dkim_record", labels + "." + domain->Name + "\n" + str::Trim(text));
    // The private key leaves the server only for a request with "backup2". A restore brings it
    // back as the parameter of the same name, which Set hands to TakeKey.
    if (ses.Checked("backup2")) ses.NewNode("dkim_key", interface()->Secret(domain->Name));
  } else {
    ses.xml.RemoveNodes("/doc/metadata/form//field[@name='dkim_record']");
    if (!domain) ses.NewNode(Option, "on");  // as a new user's domain has it
  }
  const std::string bits = domain ? interface()->GetDkimProp(domain->Name, "dkim_keylen", "2048") : "2048";
  // The set merges equal values: a stored "2048" leaves two choices, a stored "4096" makes three.
  ses.NewSelect("dkim_keylen");
  // With the length of a key that came from elsewhere: else saving the form would replace it.
  for (const std::string& choice : StringSet{"1024", "2048", bits}) ses.AddChildNode("val", choice);
  ses.NewNode("dkim_selector", domain ? interface()->GetDkimProp(domain->Name, "dkim_selector", "dkim") : "dkim");
  ses.NewNode("dkim_keylen", bits);
}

void SwitchOn(Session& ses, const Domain& domain) {
  const std::string selector = interface()->GetDkimProp(domain->Name, "dkim_selector", "dkim");
  // A domain without a stored length takes the form's, so that a missing value alone doesn't count
  // as a change and replace the key.
  const std::string bits = interface()->GetDkimProp(domain->Name, "dkim_keylen", ses.Param("dkim_keylen"));
  if (IsOn(domain, Option)) {
    // Saving the form unchanged must keep the key, as a new one would need a new record in DNS.
    if (selector == ses.Param("dkim_selector") && bits == ses.Param("dkim_keylen")) return;
    AXO_DEBUG(dkim::logger, "old dkim selector %s and key length %s", selector.c_str(), bits.c_str());
    // With the old selector, and before Store overwrites it. If the length goes from 1024 to 2048,
    // this removes the files, so that Set finds no key and makes one of the new length.
    interface()->Delete(ses, domain, selector);
  }
  // Set reads selector and length from the properties and not from the form, so they have to be
  // stored first.
  Store(domain, ses.Param("dkim_selector"), ses.Param("dkim_keylen"));
  Switch(domain, Option, true);
  interface()->Set(ses, domain);
}

// False for a domain that was off already, whose properties then stay as they are.
bool SwitchOff(Session& ses, const Domain& domain) {
  if (!IsOn(domain, Option)) return false;
  Switch(domain, Option, false);
  // The empty selector makes Delete look up the stored one, so the properties may be cleared only
  // after this call.
  interface()->Delete(ses, domain, "");
  return true;
}

// Before the hooks of DNS, which have a smaller number.
struct EventEDomainEditDkim : tvo_api::Event {
  EventEDomainEditDkim() : Event("emaildomain.edit", "dkim.emaildomain", After, "#10") {}
  void AfterExecute(Session& ses) const override {
    if (ses.IsSetValues()) return;
    const Domain domain = email::filter::EditedDomain(ses);
    if (!ses.IsSubmitted()) return Show(ses, domain);
    if (ses.Checked(Option)) return SwitchOn(ses, domain);
    if (SwitchOff(ses, domain)) Store(domain, "", "");
  }
};

struct EventEDomainDeleteDkim : tvo_api::Event {
  EventEDomainDeleteDkim() : Event("emaildomain.delete.one", "dkim.emaildomain.delete", After, "") {}
  // Runs ahead of the deletion, while the domain's row and properties, from which Delete takes the
  // selector, are still there.
  void BeforeExecute(Session& ses) const override {
    for (const Domain& domain : email::filter::NamedDomains(ses)) SwitchOff(ses, domain);
  }
};

// An edited zone gets the records of its signing domains again; an empty pair stands for a domain
// that has none to publish.
struct EventZoneEditDkim : tvo_api::Event {
  EventZoneEditDkim() : Event("domain.edit", "dkim.domain", After, "") {}
  void AfterExecute(Session& ses) const override {
    email::filter::PublishAgain(ses, [](const Domain& domain) {
      return IsOn(domain, Option) ? interface()->Record(domain) : std::pair<std::string, std::string>();
    });
  }
};

// Switches signing on for domains that have both key files but are off in the database. Those
// already on are passed over. The lock comes first, because Adopt also writes to the tables.
struct ActionRecacheEmailDkim : tvo_api::Action {
  ActionRecacheEmailDkim() : Action("recache.email.dkim", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    email::Lock();
    email::filter::ForAllDomains([](const Domain& domain) {
      if (!IsOn(domain, Option) && interface()->Adopt(domain)) Switch(domain, Option, true);
    });
    ses.Ok();
  }
};

// Exim's user may be left over on a server where OpenDKIM signs.
void FixDkimAttrs() {
  const tvo_api::Fix fix("fix_TVO-89_dkim_attrs", true);
  const std::string user = dkim::GetEximUser();
  if (!fix || axo_cf::GetParam("MTA") != "exim" || !axo_user::Exists(user)) return;
  // The same rights that the interface gives to new files when Exim signs.
  const axo_file::Attrs attrs(0600, axo_user::Uid(user), axo_user::GroupGid(user));
  for (axo_file::Dir dir(axo_cf::GetPath("opendkim-keyspath")); dir.Read();)
    if (dir.Info(false).IsFile()) attrs.SafeSet(dir.FullName());
}

void FixDkimKeylen() {
  if (const tvo_api::Fix fix("fix_TVO-544_mxmod_opendkim_keylen", true); fix)
    axo_task::LongTask("sbin/dkimresize", "dkimresize", "").Start(axo_task::AtCommit | axo_task::Reenter);
}

TVO_MODULE(opendkim, "email_interface") {
  new EventEDomainEditDkim;
  new EventEDomainDeleteDkim;
  new EventZoneEditDkim;
  new tvo_api::MailDomainOptToList(Option);
  new ActionRecacheEmailDkim;
  // Has to come before the callback below can run, which asks for the registered object. It stands
  // outside the try block, so the exception for a missing account isn't swallowed there.
  dkim::RegisterInterface(new dkim::Interface);
  apistat::ModuleInterface("mail", "opendkim");
  // The word must be the one that Set and Delete pass to NoteUnfinished.
  tvo_api::OnUnfinished("dkim", [](const std::string& name, StringMap) { interface()->Repair(name); });
  try {
    FixDkimAttrs();
    FixDkimKeylen();
  } catch (const axo_err::Error&) {
    // They are tried again at the next start.
  }
}

}  // namespace
}  // namespace tvopriv_mxmod_opendkim
