// What blacklists say of the users' sites.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using plugin_virusdie::VDDomainBlacklist;
using tvo_api::Session;
using tvo_db::GetCache;

namespace {

// Both texts stay empty when the entry or its site no longer exists, as the inner join then gives
// no row.
struct WebdomainData {
  std::string name, docroot;

  explicit WebdomainData(const std::string& blacklist_id) {
    const auto row = GetCache()->Query(
        "SELECT w.name_idn AS name, w.docroot AS docroot FROM webdomain AS w "
        "INNER JOIN vd_webdomain_blacklist AS bl ON bl.webdomain=w.id WHERE bl.id=?",
        blacklist_id);
    if (row->Eof()) return;
    name = row->AsString(0);
    docroot = row->AsString(1);
  }
};

bool IsRussian(const Session& ses) {
  return ses.conn.lang() == "ru";
}

/// An address as a link. The texts come from outside: only what leads to a page or a mail is opened.
std::string Link(std::string value) {
  // The test gets a copy, so that the link is made from the value as it came.
  if (std::string address = value; test::Email(address)) return "mailto:" + value;
  for (const char* scheme : {"https://", "http://"})
    if (str::Lower(value).starts_with(scheme)) return value;
  throw axo_err::Value("value", value);
}

/// The five names that matter most, and how many more there are.
std::string Summary(const std::string& all, const std::string& and_more) {
  constexpr size_t Most = 5;
  auto names = str::Split<StringSet>(all, ",");
  // The caller puts a comma after each name, so the split can leave an empty one, which mustn't be
  // counted.
  names.erase("");
  StringVector shown;
  // These two are taken out of the set first, then the others fill up the five places in the set's
  // order. From "b,Google,a,c,d,e,f," come Google, a, b, c and d, followed by `and_more` and the
  // number 2.
  for (const char* first : {"Google", "Yandex"})
    if (names.erase(first)) shown.emplace_back(first);
  while (shown.size() < Most && !names.empty()) shown.push_back(names.extract(names.begin()).value());
  const std::string text = str::Join(shown, ", ");
  return names.empty() ? text : text + " " + and_more + " " + str::Str(names.size());
}

/// A list of rows that only the vendor's answers fill.
template <class Table>
class VendorList : public Below<tvo_api::TableIdListAction<Table>> {
 public:
  using Base = Below<tvo_api::TableIdListAction<Table>>;
  using Base::Base;
  using typename Base::Record;

  // Refuses to save for every caller, so a form of these lists can only be read.
  void TableSet(Session&, const Record&) const override { throw axo_err::Access("function", this->name()); }
};

/// What is known of one site. Whoever may not see the site may not see that.
template <class Table>
class SiteList : public VendorList<Table> {
 public:
  using typename VendorList<Table>::Record;
  SiteList(const std::string& name, const tvo_api::Action* parent)
      : VendorList<Table>(name, axo_access::AccessUser, *GetCache(), parent, "vd_webdomain_blacklist") {}

  // A row carries no owner that is asked here: the right to it is that to its blacklist entry. The
  // row has to be found first, as only it tells which entry that is.
  bool FindAndCheck(Session& ses, const Record& record, const std::string& elid) const override {
    if (!this->Find(ses, record, elid)) return false;
    AssertSite(ses, record->Blacklist);
    return true;
  }

  void List(Session& ses) const override {
    // Here elid is the id of the blacklist entry, while FindAndCheck gets that of a single row.
    // The check has to come before the base class puts any rows into the answer.
    const std::string site = ses.Param("elid");
    AssertSite(ses, site);
    VendorList<Table>::List(ses);
    ses.GetNode("plname").SetContent(WebdomainData(site).name);
  }

 private:
  static void AssertSite(const Session& ses, const std::string& id) {
    const auto site = GetCache()->Get<VDDomainBlacklist>();
    if (site->Find(id) && !site->CheckAccess(ses.auth.level(), ses.auth.ext("id"))) throw axo_err::Error("access");
  }
};

class VDBLDatabases : public SiteList<plugin_virusdie::VDBlacklistDatabases> {
 public:
  explicit VDBLDatabases(const tvo_api::Action* parent) : SiteList("databases", parent) { new Redirect(this); }

  std::string TableList(Session& ses, const std::string& table) const override {
    // The end of the column's name is one of two fixed words, so it can be joined as text, while
    // the id from the request goes in through the placeholder. The alias gives the column the same
    // name in both languages.
    return cache().Sql(std::string("SELECT id, blacklist_database, unblock_url, unblock_email, unblock_instructions_") +
                           (IsRussian(ses) ? "ru" : "en") + " AS unblock_instructions FROM " + table + " WHERE " +
                           parent_field() + " = ?",
                       ses.Param("elid"));
  }

  void List(Session& ses) const override {
    SiteList::List(ses);
    // Takes out what is empty once the rows are in the document, so an entry without an address
    // for unblocking has no such element at all.
    ses.xml.RemoveNodes("/doc/elem/*[not(normalize-space())]");
  }

  void TableGet(Session& ses, const Record& record) const override {
    for (const auto& [name, value] : {std::pair<std::string, std::string>("unblock_url", record->UnblockUrl),
                                      {"unblock_email", record->UnblockEmail}}) {
      if (value.empty()) continue;
      // The field is made only for an address that is there, so an empty one leaves no link in the
      // form.
      ses.NewField("link", name);
      std::string address = value;
      ses.GetNode(name).SetContent(test::Email(address) ? "mailto:" + value : value);
    }
    ses.NewNode("unblock_instructions",
                IsRussian(ses) ? record->UnblockInstructionsRu.AsString() : record->UnblockInstructionsEn.AsString());
  }

 private:
  struct Redirect : Below<tvo_api::Action> {
    explicit Redirect(const tvo_api::Action* parent) : Below("redirect", axo_access::AccessUser, parent) {}
    // Link throws before Ok is reached if the value is neither a mail address nor one of the web.
    void Execute(Session& ses) const override { ses.Ok(Session::OkBlank, Link(ses.Param("value"))); }
  };
};

class VDBLInfectedPages : public SiteList<plugin_virusdie::VDInfectedPages> {
 public:
  explicit VDBLInfectedPages(const tvo_api::Action* parent) : SiteList("pages", parent) {
    new PageAction("gofile", this, Edit);
    new PageAction("show_threat", this,
                   [](Session& ses, const Page& page) { plugin_virusdie::ShowThreat(ses, page.ThreatId.AsString()); });
  }

 private:
  using Page = plugin_virusdie::VDInfectedPages;

  // What both actions on a page have in common: finding it by elid and checking the caller's right
  // to it. The tasks don't check that again, so they rely on being called from here.
  class PageAction : public Below<tvo_api::ConstAction> {
   public:
    using Task = void (*)(Session&, const Page&);
    PageAction(const char* name, const tvo_api::Action* parent, Task task)
        : Below(name, axo_access::AccessUser, parent), task_(task) {}

    void Execute(Session& ses) const override {
      const auto page = GetCache()->Get<Page>();
      page->Assert(ses.Param("elid"));
      if (!page->CheckAccess(ses.auth.level(), ses.auth.ext("id"))) throw axo_err::Error("access");
      task_(ses, *page);
    }

   private:
    const Task task_;
  };

  static void Edit(Session& ses, const Page& page) {
    std::string folder = WebdomainData(page.Blacklist.AsString()).docroot;
    // A caller at the user's level gets the second part of what SplitHome makes of the folder,
    // others the site's docroot as it is stored.
    if (ses.auth.level() == axo_access::User)
      folder = plugin_virusdie::SplitHome(GetCache()->Get<tvo_db::User>(ses.auth.ext("id")), folder).second;
    const std::string url = page.Url;
    const auto slash = url.find('/');
    // What follows the first slash is the path within the site: shop.example/img/a.php gives
    // img/a.php, and an address without a slash gives an empty path. The fragment is stored just
    // as the vendor sent it, in Base64, and is decoded only here.
    plugin_virusdie::GoFile(ses, folder, slash == std::string::npos ? "" : url.substr(slash + 1),
                            str::base64::Decode(page.CodeFragment));
  }
};

class VDBlacklist : public VendorList<VDDomainBlacklist> {
 public:
  explicit VDBlacklist(const Virusdie* list) : VendorList("blacklist", axo_access::AccessUser, *GetCache(), list) {
    new VDBLDatabases(this);
    new VDBLInfectedPages(this);
  }

  std::string TableList(Session& ses, const std::string& table) const override {
    // The inner joins leave out an entry whose user or site no longer exists.
    const std::string all =
        "SELECT u.name AS owner, w.name AS name, bl.status AS status, bl.scanned_time AS scanned_time, bl.id AS id "
        "FROM " +
        table + " AS bl INNER JOIN users AS u ON bl.users=u.id INNER JOIN webdomain AS w ON bl.webdomain=w.id";
    // Only callers at the user's level are held to their own sites; others see those of all users,
    // with the owner's name in each row.
    return ses.auth.level() == axo_access::User ? cache().Sql(all + " WHERE bl.users=?", ses.auth.ext("id")) : all;
  }

  void List(Session& ses) const override {
    if (!tvo_api::HasFeature("web")) return;
    VendorList::List(ses);
    StringMap names;
    // One query for all entries instead of one for each row of the list. It isn't limited to the
    // caller's sites, but names are taken from the map only for ids that the list already shows.
    // An entry with the databases a and b gets the text "a,b,".
    for (const auto row =
             cache().Query("SELECT vd_webdomain_blacklist, blacklist_database FROM vd_blacklist_databases");
         !row->Eof(); row->Next())
      names[row->AsString(0)] += row->AsString(1) + ",";
    const std::string and_more = tvo_api::Messages(ses.conn.lang(), name(), false).Msg("and_more");
    // Needs the rows that the base class has put into the document above. A site that no database
    // names gets no such element.
    for (const auto& elem : ses.xml.GetNodes("/doc/elem"))
      if (const auto known = names.find(elem.Text("id")); known != names.end())
        elem.AppendChild("blacklisted", Summary(known->second, and_more));
  }
};

}  // namespace

// One object is enough: its constructor makes the lists of databases and pages, and these make
// their own actions.
void MakeBlacklistPages(const Virusdie* list) {
  new VDBlacklist(list);
}

}  // namespace tvopriv_virusdie
