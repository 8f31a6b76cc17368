// The mailboxes, with their aliases and forwards.
#include <email/backend.h>
#include <email/private.h>
#include <libaxo/axofile.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/dbdata.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/userrights.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/happyfilter.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <regex>

namespace tvopriv_email {
namespace {

using tvo_api::MailOptToList;
using tvo_db::GetCache;
using tvo_db::Sql;

const std::string Secret = "email_secret";  // the internal parameter with what the column is to hold

bool Has(const StringVector& list, const std::string& value) {
  return std::ranges::find(list, value) != list.end();
}

/// The name of a box or an alias in its stored form. It may be given with the domain.
std::string LocalPart(const std::string& field, const std::string& given, const std::string& domain) {
  std::string address = str::Trim(given);
  if (address.find('@') == std::string::npos) address += "@" + domain;
  if (!IsAddress(address) || !address.ends_with("@" + domain)) throw axo_err::Value(field, given, "mail_name", "");
  return str::CGetWord(address, '@');
}

// The servers would keep the first line for an address, and say nothing.
bool IsTaken(const std::string& name, const std::string& domain_id) {
  const std::string where = " WHERE e.domain=" + domain_id;
  const std::string sql = Sql("SELECT e.id FROM email e" + where +
                                  " AND e.name=? UNION SELECT e.id FROM email_alias a JOIN email e ON e.id=a.email" +
                                  where + " AND a.name=?",
                              name, name);
  return !Column(sql).empty();
}

void AssertFree(const std::string& name, const Domain& domain) {
  if (IsTaken(name, domain->Id.AsString()))
    throw axo_err::Exists("email", name + "@" + str::puny::Decode(domain->Name));
}

Domain ChosenDomain(const Session& ses) {
  return VisibleDomain(ses, ses.Param(ses.Param("domainname").empty() ? "plid" : "domainname"));
}

bool IsHash(const std::string& text) {
  return email::LooksHashed(text) && std::ranges::all_of(text, [](char c) { return c > ' ' && c < 127 && c != ':'; });
}

// Dovecot checks all log-ins one after the other: a hash that makes much work would let nobody in any more. The kind
// that an administrator has chosen for all boxes may take longer.
bool IsCheap(const std::string& hash) {
  std::string text = hash.substr(1);
  const std::string scheme = str::Upper(str::GetWord(text, '}'));
  if (scheme.starts_with("OTP")) return false;  // names its own number of rounds
  const auto has = [&](const char* form) { return std::regex_match(text, std::regex(form)); };
  if (scheme.find("CRYPT") != std::string::npos) return str::IsQuickHash(text) || has("[A-Za-z0-9./]{13}");
  if (scheme.starts_with("ARGON2"))
    return scheme == str::Upper(axo_cf::GetParam("DovecotPwScheme")) &&
           has(R"(\$argon2id?\$v=\d+\$m=\d{1,5},t=\d,p=\d\$.*)");
  if (scheme.starts_with("PBKDF2")) return has(R"(\$1\$[^$]*\$\d{1,4}\$.*)");
  return !scheme.starts_with("SCRAM") || has(R"(\d{1,4},.*)");
}

/// Whether the password comes from another box, and can be its hash.
bool IsCarried(const Session& ses) {
  const std::string unchecked = ses.Param("disablepasswordcheck");
  return unchecked == "on" || unchecked == "yes" || ses.Checked("hash") || ses.Checked("backup2");
}

/// Empty when the request gives no new password.
std::string NewSecret(const Session& ses, const std::string& address, bool required) {
  std::string password = ses.Param("passwd");
  const bool carried = IsCarried(ses);
  if (password.empty()) {
    if (required && !carried) throw axo_err::Error("required", "passwd", "");
    return {};
  }
  if (ses.Has("confirm") && ses.Param("confirm") != password) throw axo_err::Error("emailbox", "confirm");
  if (password.size() > 1000 || password.find_first_of(std::string("\0\r\n", 3)) != std::string::npos)
    throw axo_err::Error("emailbox", "passwd");
  if (carried && IsHash(password)) {
    if (IsCheap(password)) return password;
    // Whoever moves in gets the box with its letters nevertheless.
    if (!ses.Has("disablepasswordcheck")) throw axo_err::Error("emailbox", "costly");
    if (!required) return {};
    AXO_LOG(logger, WARNING, "'%s' gets a new password: its hash would take too long to check", address.c_str());
    password = str::GenerateSalt(12);
  }
  if (email::PwdInterface()) return email::PwdInterface()->Hash(address, password);
  if (email::LooksHashed(password)) throw axo_err::Error("emailbox", "hashlike");
  return password;
}

void PrepareForm(Session& ses) {
  const Box box = ses.Param("elid").empty() ? nullptr : VisibleBox(ses, ses.Param("elid"));
  if (box) ses.SetParam("elid", email::GetEmailName(box));
  for (const char* param : {"plid", "domainname"})
    if (!ses.Param(param).empty()) ses.SetParam(param, VisibleDomain(ses, ses.Param(param))->Name);
  if (!ses.IsSubmitted()) return;
  const std::string domain = (box ? email::GetDomain(box->Domain) : ChosenDomain(ses))->Name;
  const std::string name = box ? box->Name.AsString() : LocalPart("name", ses.Param("name"), domain);
  ses.SetParam("name", name);
  ses.SetParam("domainname", domain);
  if (box) KeepOptions(ses, *GetCache()->Get<tvo_db::EmailOptionsTable>(), box->Id.AsString(), MailOptToList::All());
  ses.SetIParam(Secret, NewSecret(ses, name + "@" + domain, !box));
}

/// The greatest box that a user may have, in MiB; 0 for any.
int GreatestSize(const UserCursor& owner) {
  return static_cast<int>(std::min(str::Int(tvo_limit::GetLimit(owner, "email_quota")), 999'999'999L));
}

void SetFields(const Session& ses, const Box& box, const UserCursor& owner) {
  if (box->IsNew() || ses.Has("maxsize")) {
    std::string size = ses.Param("maxsize");
    if (!test::Trim<&test::Numeric>(size) || size.size() > 9) throw axo_err::Value("maxsize", size, "mail_size", "");
    // One without a limit stays so, as the owner's form says, when its password is changed after he has got one.
    if (const int chosen = static_cast<int>(str::Int(size)); chosen || box->IsNew() || box->MaxSize != 0)
      box->MaxSize = chosen ? chosen : GreatestSize(owner);
  }
  if (ses.Has("dontsave")) box->DontSave = ses.Checked("dontsave");
  if (ses.Has("note")) {
    // The panel has all of an owner's in memory for each of his backups.
    const size_t size = ses.Param("note").size(), most = std::max<size_t>(100'000, box->Note.AsString().size());
    if (size > most) throw axo_err::Error("field_data_too_long", "note", str::Str(static_cast<long>(most)));
    box->Note = ses.Param("note");
  }
  if (!ses.IParam(Secret).empty()) box->Passwd = ses.IParam(Secret);
}

/// A size that was meant in GiB, or lies below what the box holds: new mail would go back to its senders, and nobody
/// here would know.
void WarnOfNoRoom(Session& ses, const Box& box) {
  const int size = box->MaxSize, used = box->Used;
  constexpr int few_letters = 10;  // MiB
  if (ses.conn.isInternal() || box->DontSave || size == 0 || size >= used + few_letters) return;
  ses.NewBanner("box_without_room", Session::Banner::Warning)
      .SetParam("size", str::Str(size))
      .SetParam("used", str::Str(used));
}

/// Each is a change of the mail server's tables, and all other changes wait meanwhile: with thousands for hours.
void RefuseMany(const Session& ses, const StringVector& before, const StringVector& names) {
  constexpr size_t most = 1000;
  if (names.size() > std::max(most, before.size()) && !tvo_api::MayGiveNames(ses))
    throw axo_err::Error("emailbox", "many", str::Str(most));
}

/// Whether the box or one to which it forwards keeps its mail, or another server gets it.
bool IsKept(const Box& box, StringSet& asked) {
  if (!box->DontSave) return true;
  const Box next = GetCache()->Get<tvo_db::EmailTable>();
  for (const std::string& target : email::GetForwards(box)) {
    if (!asked.insert(target).second) continue;
    if (!email::FindByEmailName(target, next) || IsKept(next, asked)) return true;
  }
  return false;
}

/// Stores aliases and forwards, and returns the aliases that the box no longer has. What it has already isn't checked
/// again: an administrator may have written it by hand.
StringVector SetNames(const Session& ses, const Box& box, const Domain& domain) {
  StringVector dropped = email::GetAliases(box);
  if (ses.Has("aliases")) {
    StringVector aliases = str::Listed(ses.Param("aliases"));
    RefuseMany(ses, dropped, aliases);
    for (std::string& alias : aliases) {
      if (!Has(dropped, alias)) alias = LocalPart("aliases", alias, domain->Name);
      if (Has(dropped, alias)) continue;
      // A restored box comes without a name that another one has by now.
      if (ses.Checked("backup2") && IsTaken(alias, domain->Id.AsString())) {
        AXO_LOG(logger, WARNING, "'%s' comes without the name '%s'", email::GetEmailName(box).c_str(), alias.c_str());
        alias.clear();
      } else {
        AssertFree(alias, domain);
      }
    }
    email::StoreAliases(box, aliases);
  }
  for (const std::string& kept : email::GetAliases(box)) std::erase(dropped, kept);

  const StringVector before = email::GetForwards(box);
  if (ses.Has("forward") && ses.Param("forward") != str::Join(before, " ")) {
    StringVector forwards = str::Listed(ses.Param("forward"));
    RefuseMany(ses, before, forwards);
    for (std::string& target : forwards) {
      if (Has(before, target)) continue;
      if (!IsAddress(target)) throw axo_err::Value("forward", target, "mail_address", "");
      const std::string name = str::CGetWord(target, '@');
      if (target.ends_with("@" + domain->Name) && (box->Name == name || Has(email::GetAliases(box), name)))
        throw axo_err::Value("forward", target, "mail_loop", "");
    }
    email::StoreForwards(box, forwards);
  }
  StringSet asked;
  if (!IsKept(box, asked) && (asked.empty() || !IsCarried(ses))) throw axo_err::Error("emailbox", "dontsave");
  return dropped;
}

/// Each box's names in a table, with blanks between them.
StringMap NamesByBox(const std::string& table, const std::string& boxes) {
  StringMap names;
  for (const auto row = GetCache()->Query("SELECT n.email, n.name FROM " + table + " n JOIN email e ON e.id=n.email" +
                                          boxes + " ORDER BY n.id");
       !row->Eof(); row->Next())
    str::inpl::Append(names[row->AsString(0)], row->AsString(1), " ");
  return names;
}

/// Takes an address, or its beginning, where a name is asked for.
struct BoxFilter : OwnerFilter {
  using OwnerFilter::OwnerFilter;

  std::string OnSetSingleValue(Session& ses, const axo_xml::XmlNode& field, const std::string& name,
                               const std::string& value) const override {
    std::string domain = str::Lower(str::Trim(value));
    const std::string box = str::GetWord(domain, '@');
    if (name != "name" || domain.empty()) return OwnerFilter::OnSetSingleValue(ses, field, name, value);
    return GetCache()->Sql("(e.name=? AND d.name_idn>=? AND d.name_idn<?)", box, domain, domain + "\xF4\x8F\xBF\xBF");
  }
};

class ActionBoxes : public tvo_api::ExtListAction {
 public:
  ActionBoxes() : ExtListAction("email", axo_access::AccessUser), filter_(this, *GetCache()) {}

  bool CheckAccess(const tvo_api::Authen& who) const override { return MayHaveMail(who); }
  void List(Session& ses) const override;
  void Get(Session& ses, const std::string& elid) const override;
  void New(Session& ses) const override;
  void Set(Session& ses, const std::string& elid) const override;
  void Del(Session& ses, const std::string& elid) const override;
  void Suspend(Session& ses, const std::string& elid) const override { Switch(VisibleBox(ses, elid), false); }
  void Resume(Session& ses, const std::string& elid) const override { Switch(VisibleBox(ses, elid), true); }
  std::string KeyOf(axo_db::CustomTable& record) const override {
    const auto box = dynamic_cast<tvo_db::EmailTable*>(&record);
    return box ? email::GetEmailName(Box(Box(), box)) : std::string();
  }

 private:
  static void GetDefaults(Session& ses);
  static void Switch(const Box& box, bool active);

  BoxFilter filter_;
};

void ActionBoxes::List(Session& ses) const {
  std::string boxes = " JOIN emaildomain d ON d.id=e.domain JOIN users u ON u.id=d.users WHERE " + Managed(ses);
  if (ses.Param("elid").empty()) {
    ses.xml.RemoveNodes("/doc/metadata/toolbar//toolbtn[@name='back']");
  } else {
    const Domain domain = VisibleDomain(ses, ses.Param("elid"));
    boxes += " AND d.id=" + domain->Id;
    ses.NewNode("plid", domain->Name);
  }
  const Options options = ReadOptions("email_options", "email", MailOptToList::All());
  const std::pair<const char*, StringMap> names[] = {{"aliases", NamesByBox("email_alias", boxes)},
                                                     {"forward", NamesByBox("email_forward", boxes)}};
  const std::string sql =
      "SELECT e.id, e.name, d.name, u.name, e.used, e.maxsize, e.active, r.arenable FROM email e"
      " LEFT JOIN email_responder r ON r.email=e.id" +
      boxes;
  enum { Id, Name, DomainName, Owner, Used, MaxSize, Active, Responds };
  for (const auto row = GetCache()->Query(filter_.AddFilter(ses, sql) + " ORDER BY d.name, e.name"); !row->Eof();
       row->Next()) {
    const std::string id = row->AsString(Id), name = row->AsString(Name), domain = row->AsString(DomainName);
    ses.NewElem();
    ses.AddChildNode("name", name);
    ses.NodeProp("orig", name + "@" + domain);
    ses.AddChildNode("domain", domain);
    ses.AddChildNode("owner", row->AsString(Owner));
    ses.AddChildNode("active", row->AsString(Active));
    if (row->AsString(Responds) == "on") ses.AddChildNode("arenable", "on");
    for (const auto& [column, by_box] : names)
      if (const auto found = by_box.find(id); found != by_box.end()) ses.AddChildNode(column, found->second);
    if (const auto found = options.find(id); found != options.end())
      for (const std::string& option : found->second) ses.AddChildNode(option, "on");
    ses.NewIndicator("size", row->AsLong(Used), row->AsLong(MaxSize));
  }
}

/// The name that a mail program is given: the certificate there has to fit it. Many know no letters such as "ü".
void TellServer(Session& ses, const Domain& domain) {
  std::string server = domain && domain->Secure ? domain->SecureAlias.AsString() : "";
  if (server.empty()) server = axo_net::GetHostName();
  // Hosters' images call it only "web1", and nobody finds that. The domain's own zone has the other name.
  if (domain && server.find('.') == std::string::npos) server = "mail." + domain->Name;
  ses.NewNode("server", server);
}

void ActionBoxes::GetDefaults(Session& ses) {
  const std::string domains =
      "SELECT d.name, d.name_idn FROM emaildomain d JOIN users u ON u.id=d.users WHERE " + Managed(ses);
  // The first one is chosen already. Few want boxes in a domain that only leads to another.
  const auto rows = GetCache()->Query(domains + " ORDER BY d.defaction='redir_domain', d.name_idn");
  if (rows->Eof()) throw axo_err::Error("emailbox", "nodomain");
  const std::string first = rows->AsString(0);
  const bool only = tvo_api::DbSelect(ses, "domainname", rows, "") == 1;
  const bool chosen = !ses.Param("domainname").empty() || !ses.Param("plid").empty();
  if (!chosen && !only) return TellServer(ses, {});
  const Domain domain = chosen ? ChosenDomain(ses) : VisibleDomain(ses, first);
  TellServer(ses, domain);
  ses.NewNode("domainname", domain->Name);
  if (const int size = GreatestSize(GetOwner(domain))) ses.NewNode("maxsize", str::Str(size));
}

void ActionBoxes::Get(Session& ses, const std::string& elid) const {
  for (const char* option : {"spamassassin", "greylist"})
    if (!MailOptToList::All().contains(option)) RemoveField(ses, option);
  if (!ses.Param("plid").empty()) ses.NewNode("plid", ses.Param("plid"));
  if (elid.empty()) {
    RemoveField(ses, "login");
    return GetDefaults(ses);
  }

  const Box box = VisibleBox(ses, elid);
  const Domain domain = email::GetDomain(box->Domain);
  ses.NewSelect("domainname");
  ses.AddChildNode("val", domain->FieldByName("name_idn")->AsString());
  ses.NodeProp("key", domain->Name);
  for (const char* field : {"name", "domainname"}) LockField(ses, field);
  TellServer(ses, domain);
  ses.NewNode("elid", elid);
  const std::string address = box->Name + "@" + domain->FieldByName("name_idn")->AsString();
  ses.NewNode("address", address);
  if (address == elid) {
    RemoveField(ses, "login");
  } else {
    ses.NewNode("login", elid);
  }
  ses.NewNode("domainname", domain->Name);
  for (const char* field : {"name", "dontsave", "note", "active"})
    ses.NewNode(field, box->FieldByName(field)->AsString());
  ses.NewNode("maxsize", box->MaxSize == 0 ? "" : box->MaxSize.AsString());
  ses.NewNode("aliases", str::Join(email::GetAliases(box), " "));
  ses.NewNode("forward", str::Join(email::GetForwards(box), " "));
  if (ses.Checked("backup2") || (ses.auth.level() >= axo_access::Admin && ses.Checked("needhash")))
    ses.NewNode("passwd", box->Passwd);
  if (ses.auth.level() >= axo_access::Admin && ses.Checked("needhash")) ses.NewNode("path", box->Path);
}

void ActionBoxes::New(Session& ses) const {
  const Domain domain = ChosenDomain(ses);
  const UserCursor owner = GetOwner(domain);
  const std::string name = ses.Param("name");
  AssertFree(name, domain);
  const Box box = GetCache()->Get<tvo_db::EmailTable>();
  box->New();
  box->Name = name;
  box->Domain = domain->Id;
  box->Path = axo_file::ConcatPath(DomainFolder(domain), name);
  SetFields(ses, box, owner);
  box->Post();
  for (const char* limit : {"emails", "email_quota"}) tvo_limit::CheckLimit(ses, owner, limit);
  SetNames(ses, box, domain);
  AddBox(box);
  // Where these are missing each program makes its own, under another name, and Outlook keeps what it sends on that
  // computer alone. A box from elsewhere brings those that it has.
  if (!IsCarried(ses)) email::Pop3()->AddFolders(box);
  ses.NewNode("id", email::GetEmailName(box));
  WarnOfNoRoom(ses, box);
  if (ses.Has("forward")) WarnOfNobody(ses, email::GetForwards(box), owner);
}

void ActionBoxes::Set(Session& ses, const std::string& elid) const {
  const Box box = VisibleBox(ses, elid);
  const Domain domain = email::GetDomain(box->Domain);
  const UserCursor owner = GetOwner(domain);
  SetFields(ses, box, owner);
  BoxChange change{.size = ses.Has("maxsize") && box->MaxSize.IsChanged(), .password = !ses.IParam(Secret).empty()};
  box->Post();
  if (change.size) tvo_limit::CheckLimit(owner, "email_quota");
  change.dropped_aliases = SetNames(ses, box, domain);
  ChangeBox(box, change);
  ses.NewNode("elid", elid);
  if (change.size) WarnOfNoRoom(ses, box);
  if (ses.Has("forward")) WarnOfNobody(ses, email::GetForwards(box), owner);
}

/// Somebody has left, and "info@" still goes on to him: from now on all its letters go back.
void WarnOfSenders(Session& ses, const StringVector& gone, const Domain& domain) {
  if (ses.conn.isInternal()) return;
  if (domain->DefAction.AsString().starts_with("redir_") && !Has(gone, domain->RedirVal)) return;
  StringSet senders;
  for (const std::string& address : gone) {
    for (const std::string& id : Column("SELECT f.email FROM email_forward f JOIN email e ON e.id=f.email "
                                        "JOIN emaildomain d ON d.id=e.domain WHERE f.name=? AND d.users=?",
                                        address, domain->User))
      senders.insert(email::GetEmailName(GetCache()->Get<tvo_db::EmailTable>(id)));
    for (const std::string& name :
         Column("SELECT name FROM emaildomain WHERE defaction='redir_email' AND redirval=? AND users=?", address,
                domain->User))
      senders.insert("*@" + name);
  }
  if (!senders.empty())
    ses.NewBanner("forwards_to_deleted", Session::Banner::Warning)
        .SetParam("names", str::Join(senders, ", "))
        .SetParam("address", gone[0]);
}

void ActionBoxes::Del(Session& ses, const std::string& elid) const {
  const Box box = VisibleBox(ses, elid);
  if (OnlyRows(ses)) return box->Delete();
  const Domain domain = email::GetDomain(box->Domain);
  StringVector addresses = {email::GetEmailName(box)};
  for (const std::string& alias : email::GetAliases(box)) addresses.push_back(alias + "@" + domain->Name);
  RemoveBox(box);
  box->Delete();
  WarnOfSenders(ses, addresses, domain);
}

void ActionBoxes::Switch(const Box& box, bool active) {
  if (bool(box->Active) == active) return;
  box->Active = active;
  box->Post();
  SwitchBox(box);
}

}  // namespace

void WarnOfNobody(Session& ses, const StringVector& targets, const UserCursor& owner) {
  if (ses.conn.isInternal()) return;
  // By a query: the record of a domain that an administrator may not see would refuse him the forward.
  for (const std::string& target : targets)
    for (const std::string& id : Column("SELECT id FROM emaildomain WHERE name=? AND users=? AND defaction='error'",
                                        str::CRGetWord(target, '@'), owner->Id))
      if (!IsTaken(str::CGetWord(target, '@'), id))
        ses.NewBanner("forward_to_nobody", Session::Banner::Warning).SetParam("address", target);
}

void MakeBoxes() {
  MakeResponder(new ActionBoxes);
  new Guard("email.edit", PrepareForm);
  GuardGroups("email",
              [](const Session& ses, const std::string& name) { return email::GetEmailName(VisibleBox(ses, name)); });
  new tvo_api::EventHappyFilter("email", "owner", "name");
}

}  // namespace tvopriv_email
