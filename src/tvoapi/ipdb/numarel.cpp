// The choice between the pool's own ranges and Numarel.
#include <libaxo/axojob.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>

#include "pages.h"
#include "remote.h"

namespace ippool {
namespace {

using tvo_api::Session;

// Refuses an account unless the request gets through, the answer names numarel as the product and
// the user has level 16. Each failure has its own error, so the form can tell which it was.
void CheckAccount(const Numarel& account) {
  axo_xml::Xml answer;
  try {
    answer = account.Send("func=whoami&" + account.AuthInfo());
  } catch (const axo_err::Error&) {
    throw axo_err::Error("ipdb", "connecterror");
  }
  const auto product = answer.GetNode("//axo");
  if (!product) throw axo_err::Error("ipdb", "badresponse");
  if (product.Str() != "numarel") throw axo_err::Error("ipdb", "notnumarel", product.Str());
  if (TextAt(answer, "//user/@level") != "16") throw axo_err::Error("ipdb", "badlevel");
}

/// Tells Numarel of addresses that the pool has given out. A failed request takes all of that back.
class ExportJob : public axo_job::SafeJob {
 public:
  explicit ExportJob(const Numarel& account) : account_(account) {}

  // Numarel may know the address already, so any failure to add it leads to a second attempt,
  // which changes the domain of the existing record. If that fails as well, the exception reaches
  // ExportAll.
  void Export(const std::string& ip, const std::string& domain, const std::string& type) {
    AXO_DEBUG(logger, "Adding IP '%s' to Numarel", ip.c_str());
    try {
      account_.Ask("func=ip.edit&ip=?&sok=ok&family=?&count=1&domain=?&iptype=?&prefnet=any",
                   {ip, FamilyWord(axo_net::Ip(ip).Family()), domain, type});
      // Noted only once Numarel has accepted it, so that a rollback releases nothing that was
      // there before.
      added_.push_back(ip);
      return;
    } catch (const std::exception&) {
      AXO_DEBUG(logger, "Couldn't add IP, trying to change domain name...");
    }
    // Read before the change, which would overwrite the former domain.
    const auto known = account_.Ask("func=ip.edit&elid=?", {ip});
    SetDomain(ip, domain);
    former_domains_[ip] = TextAt(known, known.GetNode("//domain") ? "//domain" : "/doc/name");
  }

 protected:
  // Each undo stands alone, so one that fails does not keep the others from running.
  void onRollback() override {
    for (const auto& ip : added_) Try([&] { account_.Release(ip); });
    for (const auto& former : former_domains_) Try([&] { SetDomain(former.first, former.second); });
  }

 private:
  void SetDomain(const std::string& ip, const std::string& domain) const {
    account_.Ask("func=ip.edit&ip=?&elid=?&sok=ok&domain=?", {ip, ip, domain});
  }

  template <class Undo>
  static void Try(Undo undo) {
    try {
      undo();
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "An exported address stays in Numarel: %s", e.what());
    }
  }

  // A copy, for the job outlives the form's own account object and needs it in a rollback.
  const Numarel account_;
  StringVector added_;
  StringMap former_domains_;
};

void ExportAll(const Numarel& account) {
  // Not deleted here: a later step of the request can still fail, and then onRollback needs the
  // lists.
  const auto job = new ExportJob(account);
  // Only addresses in use pass these conditions: free rows have no domain, and reserved ones, such
  // as gateways, are not of type off.
  for (auto row = GetCache()->Query("SELECT ips.name, ips.domain, ranges.type FROM ips LEFT JOIN ranges ON "
                                    "ips.ranges=ranges.id WHERE ips.domain!='' AND ips.type='off'");
       !row->Eof(); row->Next()) {
    const std::string ip = row->AsString(0), domain = row->AsString(1), type = row->AsString(2);
    try {
      job->Export(ip, domain, type);
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Rollback exporting IP addresses: %s", e.what());
      throw axo_err::Error("ipdb", "export", ip)
          .add_param("domain", domain)
          .add_param("type", type)
          .set_help("ipdb_export");
    }
  }
  AXO_DEBUG(logger, "Exporting IP addresses was finished");
}

class aNumarel : public tvo_api::FormAction {
 public:
  aNumarel() : FormAction("numarel", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    const Numarel stored = Numarel::Configured();
    // The first-run page opens this form with usenumarel=on, which ticks the box before any URL is
    // stored.
    if (!stored.url.empty() || ses.Checked("usenumarel")) ses.NewNode("usenumarel", "on");
    ses.NewNode("url", stored.url);
    ses.NewNode("login", stored.login);
    // The stored password is not sent to the form; Set keeps it if this comes back empty with the
    // same URL and login.
    ses.NewNode("password", "");
  }

  void Set(Session& ses, const std::string&) const override {
    const Numarel stored = Numarel::Configured();
    Numarel sent{ses.Has("url") ? ses.Param("url") : stored.url, ses.Has("login") ? ses.Param("login") : stored.login,
                 ses.Param("password")};
    // The stored password goes to nobody but the one whom it is for.
    if (sent.password.empty() && sent.url == stored.url && sent.login == stored.login) sent.password = stored.password;
    // A request without the field leaves the present choice as it is.
    if (ses.Has("usenumarel") ? ses.Checked("usenumarel") : !stored.url.empty()) {
      CheckAccount(sent);
      // Only a change from the pool's own ranges exports; a new URL for Numarel does not. The read
      // lock of With puts off an exchange of the source until the export is over.
      if (stored.url.empty()) IPDBAccessor::Get().With([&](IpDb&) { ExportAll(sent); });
    } else {
      sent.url.clear();  // it alone says where addresses come from
    }
    if (sent.url != stored.url) axo_cf::SetParam("NumarelURL", sent.url);
    if (sent.login != stored.login) axo_cf::SetParam("NumarelLogin", sent.login);
    if (sent.password != stored.password) axo_cf::SetParam("NumarelPassword", sent.password);
    // Comes after the parameters are written, since the new source is made from them.
    IPDBAccessor::Get().FollowSettings();
    ses.Ok(Session::OkTop);
  }
};

class aIpdbFirstRun : public tvo_api::FormAction {
 public:
  aIpdbFirstRun() : FormAction("ipdb.firstrun", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    ses.NewSelect("integration");
    for (const char* choice : {"no", "yes"}) ses.AddChildNode("msg", choice);
  }

  // Nothing is stored here; the answer only chooses the form that comes next.
  void New(Session& ses) const override {
    ses.Ok(Session::OkForm, ses.Param("integration") == "yes" ? "func=numarel&usenumarel=on" : "func=ipdb.edit");
  }
};

/// Numarel still counts an address as this server's.
class FreeIpProblem : public tvo_api::Problem {
 public:
  FreeIpProblem() : Problem("ipdb_freeip", axo_access::AccessAdmin) {}

  bool Solve(Session&, const std::string& address, const tvo_api::ProblemParams&) const override {
    // It was taken again meanwhile: a release would hand an address in use to another server.
    if (const auto row = GetCache()->Get<IpTable>(); row->Name.Lookup(address) && row->InUse()) return true;
    try {
      // The account is read at this moment, so the release goes to the Numarel that is configured
      // now.
      Numarel::Configured().Release(address);
      return true;
    } catch (const std::exception&) {
      return false;
    }
  }
};

}  // namespace

void MakeNumarelPages() {
  new aNumarel;
  new aIpdbFirstRun;
  new FreeIpProblem;
}

}  // namespace ippool
