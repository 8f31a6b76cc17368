// A certificate on its way to another owner: first both have it, then one of them loses it.
#include <core/ssl/action_cert.h>
#include <libaxo/axostr.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/tables.h>

#include <optional>

namespace tvopriv_action_cert {
namespace {

using datapass::PassResult;
using tvo_api::Session;

struct Texts {
  std::string crt, key, cacrt;
  bool operator==(const Texts&) const = default;
};

std::optional<Texts> Read(const std::string& owner, const std::string& name) {
  const auto list = sslcert::GetSslCertList()->GetUserCertList(owner);
  axo_thread::SafeSection section(list->lock());
  if (!list->Find(name)) return std::nullopt;
  const auto cert = list->GetCertParam();
  return Texts{cert.Text("ssl_crt"), cert.Text("ssl_key"), cert.Text("ssl_cacrt")};
}

/// The certificate of a pass, as its old owner has it now.
struct Original {
  explicit Original(const std::string& elid) : name(elid) {
    const std::string owner = str::GetWord(name, sslcert::Separator);
    texts = Read(owner, name);
  }
  std::string name;
  std::optional<Texts> texts;
};

// Names a certificate that must not outlast a kill: a copy of whose "action" the transfer knows nothing, or the
// original of a "queue" that is committed.
const char Surplus[] = "sslcert.pass";

void RemoveSurplus(std::string name, StringMap facts) {
  if (facts.contains("queue") ? !datapass::IsCommitted(facts["queue"]) : datapass::HasBegun(facts["action"])) return;
  const auto list = sslcert::GetSslCertList()->GetUserCertList(str::GetWord(name, sslcert::Separator));
  axo_thread::SafeSection section(list->lock());
  if (list->Find(name)) list->Delete();
}

class EventPassSslCert : public datapass::EventProcessDatapass {
 public:
  EventPassSslCert() : EventProcessDatapass("sslcert") {}

  std::string FromSesToObjElid(Session& ses, const std::string& elid) const override {
    return ses.auth.level() == axo_access::User ? ses.auth.name() + sslcert::Separator + elid : elid;
  }

  std::string GetListKey(Session&) const override { return "key"; }

  PassResult Process(Session&, const DatapassParams& params) const override {
    const auto [name, texts] = Original(params.obj_elid);
    if (!texts) throw datapass::PassError("no_cert").SetErrorMsgParam("name", name);
    // The new owner's own of that name stays what it is.
    std::string copy = name;
    for (long number = 2; Read(params.new_owner, copy); ++number) copy = name + "-" + str::Str(number);
    datapass::SetNewName(params.queue, name, copy);
    tvo_api::NoteUnfinished(Surplus, params.new_owner + sslcert::Separator + copy, {{"action", params.action}});
    sslcert::GetSslCertList()->GetUserCertList(params.new_owner)->Add(copy, texts->crt, texts->key, texts->cacrt);
    return Done();
  }

  PassResult OnCommit(Session& ses, const DatapassParams& params) const override {
    // Meanwhile the original may have been renewed, or the copy deleted.
    const auto [name, texts] = Original(params.obj_elid);
    const std::string copy = datapass::NewName(params.queue, name);
    if (texts && Read(params.new_owner, copy) != texts)
      throw datapass::PassError("cert_changed").SetErrorMsgParam("name", name);
    tvo_api::NoteUnfinished(Surplus, params.obj_elid, {{"queue", params.queue}});
    tvo_api::InternalCall("sslcert.chown", {{"elid", params.obj_elid},
                                            {"old_owner", params.old_owner},
                                            {"new_owner", params.new_owner},
                                            {"new_name", copy}});
    Delete(ses, params.obj_elid);
    return Done();
  }

  PassResult OnRollback(Session& ses, const DatapassParams& params) const override {
    const auto [name, texts] = Original(params.obj_elid);
    const std::string copy_name = datapass::NewName(params.queue, name);
    const auto copy = Read(params.new_owner, copy_name);
    // One with another key is the new owner's own. The deletion refuses a copy that he has begun to use.
    if (texts && copy && copy->key == texts->key) Delete(ses, params.new_owner + sslcert::Separator + copy_name);
    return Done();
  }

 private:
  static void Delete(const Session& ses, const std::string& elid) {
    tvo_api::Submit(ses, "sslcert.delete", {{"elid", axo_session::AppendElid("", elid)}});
  }
  PassResult Done() const { return {GetDataType(), datapass::PassResultState::Done}; }
};

}  // namespace

void MakePassExecutor() {
  new EventPassSslCert;
  tvo_api::OnUnfinished(Surplus, RemoveSurplus);
}

}  // namespace tvopriv_action_cert
