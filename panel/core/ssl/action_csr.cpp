// Signing requests: the panel keeps the key until the authority's certificate comes, and then makes a pair of them.
#include <core/backup/old_part.h>
#include <core/ssl/action_cert.h>
#include <core/ssl/subject.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/apistat.h>
#include <tvocommonbase/happyfilter.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_csr {

using axo_crypto::x509;
using sslcert::logger;
using sslcert::Required;
using tvo_api::Session;
using tvo_db::GetCache;
using tvo_db::Sql;

// One stored signing request: the private key, the request made with it, and the user they belong
// to. The Cascade reference ties a row to its user, so requests are not meant to outlive their
// owner.
class SSLCSRTable : public axo_db::Table {
 public:
  SSLCSRTable()
      : Table("sslcert_csr", 255),
        Key(this, "csr_pk", tvo_db::GetPrivateKey()),
        Request(this, "csr_req"),
        Owner(this, "users", "users", axo_db::ReferenceType::Cascade) {
    // Id, Key, Request and Owner are closed to writing from outside; only the code below fills
    // them, in TableSet and Restore. Name is not in the list, because TableSet finds it in the row
    // already and only checks it.
    for (axo_db::Field* field : std::initializer_list<axo_db::Field*>{&Id, &Key, &Request, &Owner})
      field->info().access_write = axo_access::AccessNone;
  }

  // Owner holds the user's id, not his name, so the cached user is fetched by id.
  std::shared_ptr<tvo_db::User> GetOwner() const { return GetCache()->Get<tvo_db::User>(Owner.AsString()); }

  // Passes when the cursor stands on no row, and for super administrators. An administrator
  // reaches only requests of plain users, a reseller those of users whose own Owner is he, and a
  // user those that carry his id. Here `who` is an id, not a login name.
  bool CheckAccess(int level, const std::string& who) override {
    if (Eof() || level >= axo_access::Super) return true;
    if (level == axo_access::Admin) return GetOwner()->Level == axo_access::User;
    if (level == axo_access::Reseller)
      return GetOwner()->Owner.AsString() == GetCache()->Get<tvo_db::User>(who)->Id.AsString();
    return level == axo_access::User && Owner.AsString() == who;
  }

  // Dump and Approve read it back as text with AsString, so whoever gets that far gets the usable
  // key.
  axo_db::CryptedField Key;
  // Must stay readable for x509::DecodeRequest, since TableGet and Approve::Get decode it each
  // time they show the request.
  axo_db::TextField Request;
  axo_db::ReferenceField Owner;
};

namespace {

/// Of an owner whom the caller names.
std::string UserId(const Session& ses, const std::string& name) {
  // A plain user passes only with his own name or through Manages. A name he may not act for gives
  // the same error as one that does not exist.
  const bool own = ses.auth.level() == axo_access::User && name == ses.auth.name();
  if (!own && !sslcert::Manages(ses, name)) throw axo_err::Missed("users", name);
  const auto user = tvo_db::UserByName(name);
  return user->Id.AsString();
}

// A request's name need not be a domain, and then has no other form.
std::string Ascii(const std::string& name) {
  return str::puny::TryEncode(name).value_or(name);
}

// Run before a row is filled, by the form and by Restore alike. The name must also do as a file
// name, and Approve offers it as the certificate's name. Lookup asks the whole table, so two
// owners cannot have requests of the same name.
void RequireNewName(const std::string& name) {
  if (name.empty() || !test::Const<&test::FileName>(name)) throw axo_err::Value("name", "");
  if (GetCache()->Get<SSLCSRTable>()->Name.Lookup(name)) throw axo_err::Exists("name", name);
  sslcert::RequireRoom("etc");  // with the panel's database
}

// "DNS:a, DNS:b". They are the authority's to judge, but it reads only ASCII.
std::string AltNames(const std::string& text) {
  // Blanks in a row may give empty words, which are skipped: "a.example  b.example" becomes
  // "DNS:a.example, DNS:b.example". Text of nothing but blanks gives an empty list, and TableSet
  // then adds no extension.
  const auto names = str::Split<StringVector>(text, " ");
  std::string list;
  for (const auto& name : names)
    if (!name.empty()) str::inpl::Append(list, "DNS:" + Ascii(name), ", ");
  return list;
}

// Offers the owner as the single choice of "username", by name, since the row itself keeps just
// his id.
void ShowOwner(Session& ses, const SSLCSRTable& row) {
  const std::string name = row.GetOwner()->Name;
  ses.NewSelect("username");
  ses.AddChildNode("val", name);
}

// The list of requests and what can be done with one. TableSet makes key and request together,
// TableGet shows them, and Approve joins the key with the authority's certificate by way of
// "sslcert.add". Dump and Restore carry a row out of the table and back into it.
class ActionSSLCertCSR : public tvo_api::TableNameListAction<SSLCSRTable> {
 public:
  ActionSSLCertCSR()
      : NameKeyed("sslcert.csr", axo_access::AccessUser, *GetCache()),
        approve_(this),
        dump_(this),
        restore_(this),
        filter_(this),
        happy_(this) {}

  bool CheckAccess(const tvo_api::Authen& who) const override {
    return tvopriv_action_cert::MayHaveAny(who, {"webdomains"});
  }

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    if (field == "domain") sslcert::SuggestFromDomain(ses, value);
  }

  void BuildMetadata(Session& ses) const override { tvopriv_action_cert::HideOwnerFromUsers(ses); }

  // Joined with users so that the owner appears by name. A user is matched by csr.users, his own
  // id, and a reseller by u.users, the id of the owner's owner. The ids go in through the
  // placeholder, not by joining text.
  std::string TableList(Session& ses, const std::string& table) const override {
    const std::string all = "SELECT csr.id AS id, csr.name AS name, u.name AS owner FROM " + table +
                            " csr INNER JOIN users u ON u.id=csr.users";
    if (ses.auth.level() == axo_access::User) return Sql(all + " WHERE csr.users=?", ses.auth.ext("id"));
    if (ses.auth.level() == axo_access::Reseller) return Sql(all + " WHERE u.users=?", ses.auth.ext("id"));
    return all;
  }

  void TableGet(Session& ses, const Record& row) const override;

  void TableDefaults(Session& ses) const override {
    sslcert::OfferKeyLengths(ses);
    sslcert::OfferOwners(ses);
  }

  void TableSet(Session& ses, const Record& row) const override;

 private:
  class Approve : public tvo_api::FormAction {
   public:
    explicit Approve(const ActionSSLCertCSR* list) : FormAction("approve", axo_access::AccessUser, list), list_(list) {}
    void Get(Session& ses, const std::string& elid) const override;
    void Set(Session& ses, const std::string& elid) const override;

   private:
    // Get and Set both start here, so the form and its submission pass the same check of access.
    // The row comes from a cursor of the list, and a failed search ends with the name of the
    // element asked for.
    Record Require(Session& ses, const std::string& elid) const {
      const Record row = list_->GetCursor();
      if (!list_->FindAndCheck(ses, row, elid)) throw axo_err::Missed("elid", elid);
      return row;
    }
    // Not owned. The list holds this action as a member and so outlives it.
    const ActionSSLCertCSR* list_;
  };

  // Gives out the key in readable form, hence the level of administrators; UserId further confines
  // them to the users they manage.
  struct Dump : Action {
    explicit Dump(const Action* list) : Action("dump", axo_access::AccessAdmin, list) {}
    void Execute(Session& ses) const override {
      const std::string name = Required(ses, "name"), owner = UserId(ses, Required(ses, "owner"));
      const auto row = GetCache()->Get<SSLCSRTable>();
      const auto find = [&](const std::string& spelling) { return row->DbFind("users=? AND name=?", owner, spelling); };
      // Restore stores names in ASCII while TableSet leaves them as they come, so both spellings
      // are tried. The successful search leaves the cursor on the row that is read below.
      if (!find(name) && !find(Ascii(name))) throw axo_err::Missed("name", Ascii(name));
      ses.NewNode("data");
      ses.AddChildNode("csr_pk", row->Key.AsString());
      ses.AddChildNode("csr_req", row->Request.AsString());
    }
  };

  // Puts a request with its key back under its owner, from the values that Dump gives out.
  struct Restore : Action {
    explicit Restore(const Action* list) : Action("restore", axo_access::AccessUser, list) {}
    void Execute(Session& ses) const override {
      if (!ses.IsSubmitted()) return;
      const std::string name = Ascii(Required(ses, "name"));
      std::string owner;
      // A user restores for himself, whatever "owner" says; administrators must name the owner.
      if (ses.auth.level() == axo_access::User) owner = ses.auth.name();
      if (ses.auth.level() >= axo_access::Admin) owner = Required(ses, "owner");
      const std::string id = UserId(ses, owner);
      const auto row = GetCache()->Get<SSLCSRTable>();
      // It would stand a second time, in its other spelling.
      if (row->Name.Lookup(ses.Param("name"))) throw axo_err::Exists("name", name);
      RequireNewName(name);
      row->New();
      row->Name = name;
      row->Owner.Set(id);
      row->Key = Text(ses, "csr_pk");
      row->Request = Text(ses, "csr_req");
      // Called for its check alone, as the result is dropped. It has to stand before Post, so that
      // a request it refuses is not stored.
      x509::DecodeRequest(row->Request.AsString());
      row->Post();
    }
    // The shift binds tighter than the comparison, so the limit is 65536 bytes: a text of just
    // that length passes, one byte more is refused. The error names the field and does not repeat
    // the text.
    static std::string Text(const Session& ses, const char* field) {
      std::string text = Required(ses, field);
      if (text.size() > 64 << 10) throw axo_err::Value(field, "");
      return text;
    }
  };

  struct Filter : tvo_api::DbFilterAction {
    using DbFilterAction::DbFilterAction;
    void FormTune(Session& ses) const override { tvopriv_action_cert::OfferOwnersToFilter(ses, true); }
  };

  struct HappyFilter : tvo_api::HappyFilterAction {
    using HappyFilterAction::HappyFilterAction;
    // The identifier is the request's name here. AssertByName has to move the row there before
    // GetOwner can read its Owner.
    std::shared_ptr<tvo_db::User> GetOwnerByElid(Session&, const std::string& elid) const override {
      const auto row = GetCache()->Get<SSLCSRTable>();
      row->AssertByName(elid);
      return row->GetOwner();
    }
  };

  Approve approve_;
  Dump dump_;
  Restore restore_;
  Filter filter_;
  HappyFilter happy_;
};

// A request that is stored can only be looked at.
void ActionSSLCertCSR::TableGet(Session& ses, const Record& row) const {
  // The fields for entering a new request go, and read-only pages take their place.
  ses.xml.RemoveNodes("/doc/metadata/form/field");
  const auto form = ses.xml.GetNode("/doc/metadata/form");
  if (!form) return;
  sslcert::MakeInfo(ses, "sslcert.csr.edit", x509::DecodeRequest(row->Request.AsString()), "subject");
  const auto page = form.AppendChild("page").SetProp("name", "csrdata");
  // Returns the control, not the field around it; the loop below reaches the field through Parent.
  const auto add = [&page](const char* control, const std::string& name) {
    const auto field = page.AppendChild("field").SetProp("name", name);
    return field.AppendChild(control).SetProp("name", name).SetProp("readonly", "yes");
  };
  if (ses.auth.level() > axo_access::User) {
    add("select", "username");
    ShowOwner(ses, *row);
  }
  // The loop variable is a std::string so that the comparison with "csr_pk" compares text and not
  // pointers.
  for (const std::string name : {"csr_req", "csr_pk"}) {
    const auto text = add("textarea", name).SetProp("fontfamily", "Courier New").SetProp("rows", "18");
    text.Parent().SetProp("fullwidth", "yes");
    if (name == "csr_pk") text.SetProp("bcolor", "#FFFFDD");
  }
  form.SetProp("nosubmit", "yes");
}

void ActionSSLCertCSR::TableSet(Session& ses, const Record& row) const {
  // The form without a submit button does not stop a call made directly, so stored rows are
  // refused here too. Otherwise the key could be replaced while the authority works on the old
  // request.
  if (!row->IsNew()) throw axo_err::Access("function", "sslcert.csr.edit");
  RequireNewName(row->Name);
  row->Owner.Set(UserId(ses, ses.auth.level() == axo_access::User ? ses.auth.name() : ses.Param("username")));

  sslcert::rdn subject;
  subject.altnames = Required(ses, "domain");
  // GetWord cuts the word off its argument: "a.example b.example" leaves "a.example" as the domain
  // and "b.example" in altnames.
  subject.domain = str::GetWord(subject.altnames, ' ');
  sslcert::CheckDomain(subject.domain);
  subject.code = Required(ses, "code");
  sslcert::CheckCountry(subject.code);
  const unsigned bits = sslcert::KeyLength(ses);
  subject.state = Required(ses, "state");
  subject.department = Required(ses, "department");
  subject.org = Required(ses, "org");
  subject.city = Required(ses, "city");
  subject.email = ses.Param("email");

  // The form's required values have all been read by now, so an incomplete form costs no key. The
  // address may be empty.
  axo_crypto::Request request(bits);
  for (const auto& [field, value] : sslcert::SubjectFields(subject)) request.AddToSubject(field, value);
  if (const std::string names = AltNames(subject.altnames); !names.empty())
    request.AddToExtensions("subjectAltName", names);
  // Key and request must come from the same object, or the certificate issued for the request
  // would not fit the stored key.
  row->Key = axo_crypto::pem_private::Encode(request.key());
  row->Request = x509::Encode(request);
}

void ActionSSLCertCSR::Approve::Get(Session& ses, const std::string& elid) const {
  if (elid.empty()) return;
  const Record row = Require(ses, elid);
  // The request's name is proposed for the certificate too; Set takes whatever the form sends back
  // as "crtname".
  ses.NewNode("crtname", row->Name.AsString());
  ses.NewNode("csrname", row->Name.AsString());
  if (ses.auth.level() > axo_access::User) {
    ShowOwner(ses, *row);
  } else {
    ses.xml.RemoveNodes("/doc/metadata/form/field[@name='username']");
  }
  sslcert::MakeInfo(ses, "sslcert.csr.approve", x509::DecodeRequest(row->Request.AsString()), "subject");
}

void ActionSSLCertCSR::Approve::Set(Session& ses, const std::string& elid) const {
  if (elid.empty()) return;
  const Record row = Require(ses, elid);
  // The key comes from the row, so the caller sends just the certificate and perhaps a chain.
  // "existing" marks it as made by somebody else.
  StringMap cert = {{"crttype", "existing"},
                    {"crtname", ses.Param("crtname")},
                    {"crt", ses.Param("crt")},
                    {"key", row->Key.AsString()}};
  if (!ses.Param("cacrt").empty()) cert["cacrt"] = ses.Param("cacrt");
  // The caller may be acting for somebody else, so the owner is named; otherwise the certificate
  // would not be tied to him.
  if (ses.auth.level() > axo_access::User) cert["username"] = row->GetOwner()->Name;
  // Stands before Delete on purpose: if it throws, the row stays with the only key that fits the
  // certificate, and approval can be tried again.
  tvo_api::Submit(ses, "sslcert.add", cert);
  if (!ses.Checked("save_req")) row->Delete();  // the store has the key now
}

// Adds the requests to the list of what can be backed up, each by its name alone.
struct EventBackup : tvo_api::Event {
  EventBackup() : Event("backup.list", "sslcsr", After, "") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    tvopriv_action_cert::ListForBackup(ses, "sslcsr", "sslcert.csr",
                                       [](const axo_xml::XmlNode& backup, const std::string&, const std::string& name) {
                                         backup.AppendChild("name", name);
                                       });
  }
};

// Passes a backup's part on to "sslcert.csr.restore", so names, sizes and the request are checked
// as in any other restore.
struct ActionRestore : tvo_api::Action {
  ActionRestore() : Action("restore.sslcsr", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    backup2::OldPart(ses).Send("sslcert.csr.restore");
  }
};

// The table goes into the cache first, since the actions made after it take their rows from there.
TVO_MODULE(sslcsr_action, "sslcert_action") {
  GetCache()->Register<SSLCSRTable>();
  new ActionSSLCertCSR;
  new tvo_api::EventHappyFilter("sslcert.csr", "owner", "id");
  new EventBackup;
  new ActionRestore;
  apistat::ModuleUse("sslcsr");
}

}  // namespace
}  // namespace tvopriv_action_csr
