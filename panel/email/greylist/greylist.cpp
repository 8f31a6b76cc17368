// Greylisting, whichever daemon does it: its switches in the forms of domains and boxes, and its white list.
#include <email/greylist/greylist.h>
#include <libaxo/axotest.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

namespace greylist {
namespace {

Interface* _interface = nullptr;

}  // namespace

void RegisterInterface(Interface* backend) {
  email::filter::Register(_interface, backend, "Greylisting management interface already created");
}

Interface* interface() {
  return email::filter::Registered(_interface, "Try to use greylisting management interface before it was created");
}

void StoreClients(const StringVector& entries) {
  const auto row = tvo_db::GetCache()->Get<tvo_db::GreyWListTable>();
  row->DbDelete("1=1");
  for (const std::string& entry : entries) {
    if (entry.size() > 255 || row->Name.Lookup(entry)) continue;
    row->New();
    row->Name = entry;
    row->Post();
  }
}

}  // namespace greylist

namespace tvopriv_mxmod_greylist {
namespace {

using email::Box;
using email::Domain;
using greylist::interface;
using tvo_api::Session;

using EventEDomainEditGreylist = email::filter::EventDomainEdit;
using EventEmailEditGreylist = email::filter::EventBoxEdit;
using EventEDomainDeleteGreylist = email::filter::EventDomainDelete;
using EventEmailDeleteGreylist = email::filter::EventBoxDelete;
using EventUserDeleteGreylist = email::filter::EventUserDelete;

class Greylist : public tvo_api::TableNameListAction<tvo_db::GreyWListTable> {
 public:
  Greylist() : NameKeyed("greylist", axo_access::AccessAdmin, *tvo_db::GetCache()) {}

  void List(Session& ses) const override {
    email::Lock();
    interface()->CacheClients();
    for (const auto row = cache().Query("SELECT id, name FROM greywlist"); !row->Eof(); row->Next()) {
      ses.NewElem();
      ses.AddChildNode("id", row->AsString(0));
      for (const char* column : {"name", "origname"}) ses.AddChildNode(column, row->AsString(1));
    }
  }

  void TableSet(Session& ses, const Record& row) const override {
    std::string entry = ses.Param("name");
    if (!email::WListValValid(entry)) throw axo_err::Value("name", ses.Param("name"), "mail_sender", "");
    email::Lock();
    if (!row->IsNew()) interface()->Delete(ses.Param("elid"));
    row->Name = entry;
    row->Post();
    std::string host = entry;
    interface()->Set(axo_cf::GetParam("Greylisting") == "postgrey" && test::Domain(host) ? host : entry);
  }

  void TableBeforeDelete(Session&, const Record& row) const override {
    email::Lock();
    interface()->Delete(row->Name.AsString());
  }
};

TVO_MODULE(greylist, "email_interface") {
  tvo_db::GetCache()->Register<tvo_db::GreyWListTable>();
  new Greylist;
  const email::filter::Backend backend{
      .option = greylist::Option,
      .cache = [](const Domain& domain) { interface()->CacheRecipients(domain); },
      .exempt_domain = [](const Domain& domain) { interface()->Set(domain); },
      .filter_domain = [](const Domain& domain, bool with_boxes) { interface()->Delete(domain, with_boxes); },
      .exempt_box = [](const Box& box) { interface()->Set(box); },
      .filter_box = [](const Box& box) { interface()->Delete(box); }};
  new EventEDomainEditGreylist("greylist.domain", backend);
  new EventEmailEditGreylist("greylist.email", backend);
  new EventEDomainDeleteGreylist("greylist.emaildomain.delete", backend);
  new EventEmailDeleteGreylist("greylist.email.delete", backend);
  new EventUserDeleteGreylist("greylist.user.delete", backend);
  new tvo_api::MailDomainOptToList(backend.option);
  new tvo_api::MailOptToList(backend.option);
  tvo_api::AddFeature("greylist");
}

}  // namespace
}  // namespace tvopriv_mxmod_greylist
