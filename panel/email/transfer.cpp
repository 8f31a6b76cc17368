// A mail domain on its way to another owner, with all its mail.
#include <email/backend.h>
#include <email/private.h>
#include <email/sorter/rule.h>
#include <libaxo/axofile.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/redirect.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>

namespace tvopriv_email {
namespace {

using datapass::PassResult;
using datapass::PassResultState;

class EventPassDomain : public datapass::EventProcessDatapass {
 public:
  EventPassDomain() : EventProcessDatapass("emaildomain") {}

  PassResult Process(Session& ses, const DatapassParams& params) const override {
    const Domain domain = Movable(ses, params);
    const UserCursor owner = GetOwner(domain);
    // A domain without boxes has no folder yet.
    const axo_file::Attrs own(0700, owner->Uid, owner->Gid);
    safe_file::JobCreateOddDirAbs(owner, DomainFolder(domain), own);
    CreateDefaultLongtask(params, RelPath(domain));
    return {GetDataType(), PassResultState::Running};
  }

  PassResult CheckProcessing(Session&, const DatapassParams& params) const override {
    return CheckDefaultLongtask(params);
  }
  void CancelProcessing(Session&, const DatapassParams& params) const override { KillDefaultLongtask(params); }
  PassResult OnRollback(Session&, const DatapassParams& params) const override {
    return DefaultLongtaskRollback(params);
  }

  // Its certificate is the new owner's too by now, and leaves the old one after this.
  PassResult OnCommit(Session& ses, const DatapassParams& params) const override {
    BeginChange();
    const Domain domain = Movable(ses, params);
    const auto heir = tvo_db::UserByName(params.new_owner);
    const std::string path = RelPath(domain), old_folder = DomainFolder(domain);
    DefaultLongtaskCommitMove(params, path);
    domain->User = heir->Id;
    domain->SslName = datapass::NewName(params.queue, domain->SslName);
    domain->Post();
    for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next()) {
      const Box& box = walk.box();
      box->Path =
          DomainFolder(domain) + (box->Path == "" ? "/" + box->Name : box->Path.AsString().substr(old_folder.size()));
      box->Post();
      ChangeBox(box, {.size = true});  // the line with its size has its owner and its folder too
      SwitchForeignRulesOff(box);
      RestoreRules(box);  // their scripts stay behind
    }
    WriteDomain(domain);
    ShowCertificate(domain);
    // What rests for its owner's sake rests and wakes with the new one.
    if (heir->Active ? domain->IntSuspend : domain->Active) {
      domain->Active = bool(heir->Active);
      domain->IntSuspend = !heir->Active;
      domain->Post();
      SwitchDomain(domain);
    }
    email::Mta()->Flush();
    return {GetDataType(), PassResultState::Done};
  }

  std::string GetRelPath(Session& ses, const DatapassParams& params) const override {
    return RelPath(VisibleDomain(ses, params.obj_elid));
  }
  // Whoever knows a box's password must not read the others by it.
  bool HasClosedFolders() const override { return true; }
  // A delivery that fails in its last steps has left the letter in the box, and would bring it once more.
  ResHandle HoldChanges(const DatapassParams& params) const override {
    return email::Pop3()->HoldDeliveries(tvo_db::UserByName(params.old_owner)->Uid);
  }
  // A session stays in the folder with which it began, and would make it anew.
  PassResult OnLeave(Session& ses, const DatapassParams& params) const override {
    email::Pop3()->EndSessions(VisibleDomain(ses, params.obj_elid));
    return {GetDataType(), PassResultState::Done};
  }

 private:
  static std::string RelPath(const Domain& domain) { return GetOwner(domain)->GetHomeRelPath(DomainFolder(domain)); }

  // No page shows what they do, and it can be that the old owner gets each letter.
  static void SwitchForeignRulesOff(const Box& box) {
    for (const std::string& id : RuleIds(box)) {
      const auto row = tvo_db::GetCache()->Get<tvo_db::EmailFilterTable>(id);
      if (!IsForeign(row)) continue;
      row->Active = false;
      row->Post();
    }
  }

  // Mail that lies elsewhere would stay behind, where the new owner can't read it.
  static Domain Movable(const Session& ses, const DatapassParams& params) {
    const Domain domain = VisibleDomain(ses, params.obj_elid);
    if (GetOwner(domain)->Name != params.old_owner) throw axo_err::Missed("emaildomain", params.obj_elid);
    const std::string folder = DomainFolder(domain) + "/";
    for (const std::string& path : Column("SELECT path FROM email WHERE domain=" + domain->Id))
      if (!path.empty() && !path.starts_with(folder))
        throw datapass::PassError("mail_elsewhere").SetErrorMsgParam("path", path);
    return domain;
  }
};

struct ActionPassRedirect : datapass::PassDomainRedirect {
  ActionPassRedirect() : PassDomainRedirect(&tvo_api::GetAction("emaildomain"), "passdomain") {}

  void GetNameAndOwner(Session& ses, std::string& name, std::string& owner) const override {
    const Domain domain = VisibleDomain(ses, ses.Param("elid"));
    name = domain->Name;
    owner = GetOwner(domain)->Name;
  }
};

TVO_MODULE(email_transfer, "email datapass") {
  if (!tvo_api::HasFeature("email")) return;
  new EventPassDomain;
  new ActionPassRedirect;
}

}  // namespace
}  // namespace tvopriv_email
