// Whom the server takes mail from: the white list, the black list, and the block lists in DNS.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_email {
namespace {

/// A list of names. Changing one is deleting it and adding another.
class ActionNames : public tvo_api::StdListAction {
 public:
  using Check = bool (*)(std::string&);

  ActionNames(const std::string& name, Check check, const std::string& explanation)
      : StdListAction(name, axo_access::AccessAdmin), check_(check), explanation_(explanation) {
    for (const char* function : {".edit", ".delete"}) new Guard(name + function);
  }

  void List(Session& ses) const override {
    for (const std::string& entry : Entries()) {
      ses.NewElem();
      ses.AddChildNode("name", entry);
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    if (elid.empty()) return;
    ses.NewNode("elid", elid);
    ses.NewNode("name", Stored(elid));
  }

  void Set(Session& ses, const std::string& elid) const override {
    std::string entry = str::Trim(Sent(ses, "name", elid));
    if (!check_(entry)) throw axo_err::Value("name", entry, explanation_, "");
    if (!elid.empty()) Remove(Stored(elid));
    if (Has(entry)) throw axo_err::Exists("name", entry);
    Add(entry);
    ses.NewNode("id", entry);
  }

  void Del(Session&, const std::string& elid) const override { Remove(Stored(elid)); }

 private:
  virtual StringVector Entries() const = 0;
  virtual void Add(const std::string& entry) const = 0;
  virtual void Remove(const std::string& entry) const = 0;

  bool Has(const std::string& entry) const { return std::ranges::count(Entries(), entry); }

  // As it is given when it was written by hand, else in its normal form.
  std::string Stored(std::string entry) const {
    if (Has(entry) || (check_(entry) && Has(entry))) return entry;
    throw axo_err::Missed("name", entry);
  }

  const Check check_;
  const std::string explanation_;
};

/// A sender stands on one of the two lists: an entry leaves the other one.
template <class Table, class Opposite>
class ActionSenders : public ActionNames {
 public:
  explicit ActionSenders(const std::string& name) : ActionNames(name, email::WListValValid, "mail_sender") {}

 private:
  StringVector Entries() const override { return Column("SELECT name FROM email_" + name() + " ORDER BY name"); }

  void Add(const std::string& entry) const override {
    tvo_db::GetCache()->Get<Opposite>()->DbDelete("name=?", entry);
    const auto row = tvo_db::GetCache()->Get<Table>();
    row->New();
    row->Name = entry;
    row->Post();
    WriteSender(entry);
  }

  void Remove(const std::string& entry) const override {
    tvo_db::GetCache()->Get<Table>()->DbDelete("name=?", entry);
    WriteSender(entry);
  }
};

/// Only the server's file knows these.
class ActionDnsbl : public ActionNames {
 public:
  ActionDnsbl() : ActionNames("dnsbl", IsDomain, "mail_domain") {}

 private:
  StringVector Entries() const override {
    StringVector zones;
    email::Mta()->GetDNSBLs(zones);
    return zones;
  }
  void Add(const std::string& zone) const override { email::Mta()->AddDNSBL(zone); }
  void Remove(const std::string& zone) const override { email::Mta()->DeleteDNSBL(zone); }
};

}  // namespace

void MakeLists() {
  new ActionSenders<tvo_db::EmailWhitelist, tvo_db::EmailBlacklist>("whitelist");
  new ActionSenders<tvo_db::EmailBlacklist, tvo_db::EmailWhitelist>("blacklist");
  if (!email::Mta()->CanDNSBL()) return;
  tvo_api::AddFeature("dnsbl");
  new ActionDnsbl;
}

}  // namespace tvopriv_email
