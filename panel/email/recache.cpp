// The functions that read the servers' files back into the rows.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

namespace tvopriv_email {
namespace {

using email::Mta;
using email::Pop3;

// Turns a plain function into an action for administrators. It holds a bare function pointer, so a
// lambda given to it may capture nothing.
class ActionRecache : public tvo_api::Action {
 public:
  ActionRecache(const std::string& name, void (*pass)()) : Action(name, axo_access::AccessAdmin), pass_(pass) {}
  void Execute(Session& ses) const override {
    pass_();
    ses.Ok();
  }

 private:
  void (*const pass_)();
};

// The order matters: reading the boxes passes over a line whose domain has no row yet, so the
// domains come first.
void ReadAll() {
  Pop3()->Measure();
  BeginChange();
  Mta()->CacheDomains();
  Mta()->CacheEmails();
  Pop3()->Cache();
  Mta()->CacheWhitelist();
  Mta()->CacheBlacklist();
  Mta()->Flush();
}

void ReadSizes() {
  if (Column("SELECT id FROM email LIMIT 1").empty()) return;
  Pop3()->Measure();
  BeginChange();
  Pop3()->CacheSizes();
}

void ReadAliases() {
  BeginChange();
  const auto responder = tvo_db::GetCache()->Get<tvo_db::EmailResponderTable>();
  for (const std::string& id : Column("SELECT id FROM email ORDER BY id")) {
    Mta()->CacheAliases(email::GetBox(static_cast<int>(str::Int(id))));
    if (responder->Find(id)) Mta()->GetResponder(responder);
  }
}

void RestoreAllRules() {
  BeginChange();
  // A box with several filters has several rows here but needs its rules restored once.
  for (const std::string& id : Column("SELECT DISTINCT email FROM emailfilter"))
    RestoreRules(email::GetBox(static_cast<int>(str::Int(id))));
}

}  // namespace

void MakeRecache() {
  new ActionRecache("recache.email", ReadAll);
  new ActionRecache("recache.email.alias", ReadAliases);
  new ActionRecache("recache.email.filter", RestoreAllRules);
  new ActionRecache("recache.email.dmarc", ReadDmarc);
  new ActionRecache("recache.email.used", ReadSizes);
  if (!tvo_api::HasAction("recache.email.dkim")) new ActionRecache("recache.email.dkim", [] {});
  // The periodic action finds its interval under this parameter's name, so the default is set
  // before it is registered.
  axo_cf::AddParam("EmailUsedPeriod", "30");
  periodic::RegisterAction("recache.email.used", "", "EmailUsedPeriod");
}

}  // namespace tvopriv_email
