/*
 * Serves the list of SSL certificates: showing, deleting and prolonging them, handing their texts
 * to the backup, and counting their uses against a limit. Requests that name a certificate mostly
 * go through Chosen, which finds owner and name and keeps the owner's list locked while it lives.
 * What changes a certificate takes the owner's database row first, by LockOwner, and the list
 * after it; for a deletion EventUseCount does so before Del runs. The module's constructor at the
 * end creates and registers all the parts.
 */
#include <core/ssl/action_cert.h>
#include <core/ssl/subject.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/filter.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/ssl_replace.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_action_cert {

using sslcert::logger;
using sslcert::SSLCertParam;
using tvo_api::Session;

// GetUserName fills owner and name inside the initializer of `list`, by the comma operator. This
// works because both are declared before `list` and so exist already; `section_` comes last since
// it needs the list. Reordering the members would break it. On the way out the lock is released
// before the pointer to the list is dropped.
Chosen::Chosen(const Session& ses)
    : list((sslcert::GetUserName(ses, owner, name), sslcert::GetSslCertList()->GetUserCertList(owner))),
      section_(list->lock()) {}

void LockOwner(const Session& ses) {
  std::string owner, name;
  sslcert::GetUserName(ses, owner, name);
  // The user's row serves as the lock, and the cursor is of no further use. Requests for the same
  // owner wait for each other, those for different owners don't.
  tvo_db::GetCache()->Get<tvo_db::User>()->DbFindForUpdate("name = ?", owner);
}

void AnnounceChange(Session& ses, const std::string& owner, const SSLCertParam& cert) {
  ses.SetParam("crtandca_path", cert.Path("ssl_crt_and_ca"));
  ses.SetParam("cacrt_path", cert.Path("ssl_cacrt"));
  ses.SetParam("ssl_cert", cert.name);
  ses.SetParam("user", owner);
}

// The order of the tests matters: limits are looked up only for callers from User up to below
// Admin who lack full rights. Limits are compared as text, and whatever isn't "0" counts as open,
// so webdomains "0" with emaildomains "5" gives true. An empty list of limits gives false.
bool MayHaveAny(const tvo_api::Authen& who, std::initializer_list<const char*> limits) {
  if (who.level() >= axo_access::Admin) return true;
  if (who.level() < axo_access::User) return false;
  if (tvo_api::HasAllRights(who)) return true;
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>(who.ext("id"));
  return std::ranges::any_of(limits, [&user](const char* limit) { return tvo_limit::GetLimit(user, limit) != "0"; });
}

void HideOwnerFromUsers(Session& ses) {
  if (ses.auth.level() == axo_access::User) ses.xml.RemoveNodes("/doc/metadata/*/*[@name='owner']");
}

void OfferOwnersToFilter(Session& ses, bool by_id) {
  HideOwnerFromUsers(ses);
  if (ses.auth.level() > axo_access::User) tvo_api::GetUsersSelectForFilter(ses, "owner", by_id);
}

namespace {

class ActionSSLCert : public tvo_api::StdListAction {
 public:
  ActionSSLCert()
      : StdListAction("sslcert", axo_access::AccessUser), dump_(this), prolong_(this), filter_(this), happy_(this) {}

  bool CheckAccess(const tvo_api::Authen& who) const override {
    return MayHaveAny(who, {"webdomains", "emaildomains"});
  }

  void BuildMetadata(Session& ses) const override { HideOwnerFromUsers(ses); }

  void List(Session& ses) const override {
    sslcert::GetSslCertList()->MakeList(ses, {{"ssl_owner", "owner"},
                                              {"ssl_key", "key"},
                                              {"ssl_name", "name"},
                                              {"ssl_info", "info"},
                                              {"ssl_type", "type"},
                                              {"ssl_dafter", "valid_after"}});
  }

  void Get(Session& ses, const std::string&) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    const Chosen chosen(ses);
    ses.NewNode("name", chosen.name);
    const SSLCertParam cert = chosen.list->Get(chosen.name);
    cert.MakeCRTInfo(ses, "sslcert.edit");
    // The texts are long, and come after what they say.
    if (const auto texts = ses.xml.GetNode("/doc/metadata/form/page[@name='texts']"))
      texts.Parent().AppendChild(texts.Unlink());
    // Paths of files on the server are told to internal callers only; a browser gets just the
    // texts below.
    if (ses.conn.isInternal()) {
      ses.NewNode("ssl_crt", cert.Path("ssl_crt"));
      ses.NewNode("ssl_key", cert.Path("ssl_key"));
      ses.NewNode("ssl_crtbundle", cert.Path("ssl_crt_and_ca"));
      if (cert.paths.contains("ssl_cacrt")) ses.NewNode("ssl_bundle", cert.Path("ssl_cacrt"));
      // The line break keeps the last line of the certificate from running into the first line of
      // its chain, which would spoil both PEM blocks.
      if (!sslcert::ServersAccept(cert.crt + "\n" + cert.Text("ssl_cacrt"))) ses.NewNode("ssl_weak", "on");
    }
    // Each row leads from a file's role in the certificate to its field in the form, and to the
    // name under which the same text is sent once more when "backup2" is checked.
    const struct {
      const char *role, *field, *backup;
    } files[] = {
        {"ssl_crt", "crt", "crt_text"}, {"ssl_key", "crtkey", "key_text"}, {"ssl_cacrt", "cacrt", "bundle_text"}};
    for (const auto& file : files) {
      const std::string text = cert.Text(file.role);
      ses.NewNode(file.field, text);
      if (ses.Checked("backup2")) ses.NewNode(file.backup, text);
    }
  }

  void Del(Session& ses, const std::string&) const override {
    const Chosen chosen(ses);
    if (str::Int(ses.Param("use_count")) != 0) throw axo_err::Error("cert_used");
    // Delete takes no name: it removes the entry that Find has just selected, so the two belong
    // together under one lock. A certificate that is gone already is no error.
    if (chosen.list->Find(chosen.name)) chosen.list->Delete();
  }

 private:
  /// A certificate's texts for the backup.
  struct Dump : Action {
    explicit Dump(const Action* list) : Action("dump", axo_access::AccessAdmin, list) {}
    void Execute(Session& ses) const override {
      std::string name = sslcert::Required(ses, "name");
      // Called for what it does to `name`: the part up to the separator is cut off and dropped.
      // The owner comes from its own parameter instead, and the check below joins the two again.
      str::GetWord(name, sslcert::Separator);
      const std::string owner = sslcert::Required(ses, "owner");
      // An administrator who doesn't manage this owner gets the same answer as for a user who
      // doesn't exist, and so can't find out which names are taken.
      if (ses.auth.level() < axo_access::Super && !sslcert::Manages(ses, owner)) throw axo_err::Missed("users", owner);
      tvo_api::RequireSeen(ses, "sslcert", owner + sslcert::Separator + name);
      const auto list = sslcert::GetSslCertList()->GetUserCertList(owner);
      axo_thread::SafeSection section(list->lock());
      const SSLCertParam cert = list->Get(name);
      ses.NewNode("data");
      // PEM texts contain line breaks and plus signs, which URL encoding carries through
      // unchanged.
      for (const std::string text : {"cacrt", "crt", "key"})
        ses.AddChildNode(text, str::url::Encode(cert.Text("ssl_" + text)));
    }
  };

  /// Takes the next certificate for the same key.
  struct Prolong : tvo_api::FormAction {
    explicit Prolong(const Action* list) : FormAction("prolong", axo_access::AccessUser, list) {}
    void Get(Session& ses, const std::string&) const override {
      AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
      const Chosen chosen(ses);
      ses.NewNode("name", chosen.name);
      chosen.list->Get(chosen.name).MakeCRTInfo(ses, "sslcert.prolong");
    }
    void Set(Session& ses, const std::string&) const override {
      // The database row comes first and the list's lock second, as in a deletion. If one of them
      // took the locks the other way round, two requests could each hold what the other waits for.
      LockOwner(ses);
      const Chosen chosen(ses);
      ses.NewNode("name", chosen.name);
      // Throws unless the certificate exists, and selects it for EditCRT, which is given no name.
      // No key is passed either: the new certificate has to fit the one in place.
      chosen.list->Assert(chosen.name);
      chosen.list->EditCRT(ses.Param("crt"), ses.Param("cacrt"));
      // Read again after the edit, so that the hooks are told the paths of the new chain and not
      // those from before.
      AnnounceChange(ses, chosen.owner, chosen.list->Get(chosen.name));
    }
  };

  struct Filter : tvo_api::FilterAction {
    using FilterAction::FilterAction;
    void FormTune(Session& ses) const override { OfferOwnersToFilter(ses, false); }
  };

  struct HappyFilter : tvo_api::HappyFilterAction {
    using HappyFilterAction::HappyFilterAction;
    std::shared_ptr<tvo_db::User> GetOwnerByElid(Session& ses, const std::string&) const override {
      std::string owner, name;
      sslcert::GetUserName(ses, owner, name);
      return tvo_db::UserByName(owner);
    }
  };

  Dump dump_;
  Prolong prolong_;
  Filter filter_;
  HappyFilter happy_;
};

/// Other modules add their uses to "use_count", which comes from the request: with -1 a user could take away the
/// certificate of a site, and the web server would start for nobody any more.
struct EventUseCount : tvo_api::Event {
  EventUseCount() : Event("sslcert.delete.one", "sslcert.usecount", Before, "#1000") {}
  void BeforeExecute(Session& ses) const override {
    // Negative counts are refused like positive ones, hence no test for "greater than zero".
    if (str::Int(ses.Param("use_count")) != 0) throw axo_err::Error("cert_used");
    LockOwner(ses);  // nor may a site be given it after they have counted
  }
};

struct CheckCodeName : tvo_api::CheckValue {
  CheckCodeName() : CheckValue("ccode", true, axo_access::AccessAll) {}
  // Changes the value in place, so the caller goes on with the tidy form: " de" becomes "DE" and
  // passes, while "d1" and "DEU" are refused. The test of the size is also what refuses an empty
  // value, for which all_of would be true. Comparing with 'A' and 'Z' keeps out letters beyond
  // ASCII whatever the locale.
  bool Check(std::string& value, const std::string&) const override {
    value = str::Upper(str::Trim(value));
    return (value.size() == 1 || value.size() == 2) &&
           std::ranges::all_of(value, [](char c) { return c >= 'A' && c <= 'Z'; });
  }
};

/// What counts is not certificates but their uses, which the modules that have them tell.
struct SSLLimit : tvo_limit::Limit {
  // The second argument is a mask of access levels with one bit set, that of User.
  SSLLimit() : Limit("ssl", 1u << axo_access::User) {}
  // Asks the other modules through the internal function "ssl.limit" and adds up the nodes they
  // have put into the reply: nodes of 2 and 3 give "5", none at all gives "0". The name is encoded
  // so that a character such as "&" in it can't begin another parameter.
  std::string GetUsed(const tvo_limit::UserCursor& user) const override {
    const auto reply = tvo_api::InternalCall("ssl.limit", "elid=" + str::url::Encode(user->Name) + "&out=xml");
    AXO_DEBUG(logger, "xml = '%s'", reply.Str().c_str());
    int used = 0;
    for (const auto& count : reply.GetNodes("/doc/ssl_limit/*")) used += static_cast<int>(str::Int(count.Str()));
    return str::Str(used);
  }
};

// After the modules for sites and mail, which "panvera" loads, but also on a server that has only one of them.
TVO_MODULE(sslcert_action, "panvera tvolimit datapass sslcert") {
  tvo_api::AddFeature("ssl_has_chain");
  // The pointers aren't kept here: the objects are registered by the constructors of their base
  // classes and have to outlive this function.
  new ActionSSLCert;
  new EventUseCount;
  MakeAddWizard();
  new CheckCodeName;
  new SSLLimit;
  // Creates the function that SSLLimit calls; it does nothing but give other modules a place to
  // add their counts.
  new tvo_api::EventEntry("ssl.limit");
  MakeEvents();
  new tvo_api::EventHappyFilter("sslcert", "owner", "name");
  MakePassExecutor();
  new common_ssl_actions::ActionSSLCertReplace;
  new common_ssl_events::EventSSLCertReplaceData;
}

}  // namespace
}  // namespace tvopriv_action_cert
