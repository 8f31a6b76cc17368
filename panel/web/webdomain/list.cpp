/*
 * Writes the list of sites into the session's XML, and finds a site or an owner for other
 * functions while checking who may have it. List builds one WHERE clause step by step, narrows it
 * to the sites of the page, and then walks two results side by side that are both ordered by site
 * id. GetDomain and ChooseOwner compare the session's level with the owner and throw instead of
 * returning a stranger's row. FindSiteAndOwner chooses between a new site and an existing one by
 * whether there is an elid.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/sort.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/web_server.h>
#include <web/webdomain/action_webdomain.h>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

const std::string Columns =
    "webdomain.id, webdomain.name, users.name, webdomain.docroot, users.home, webdomain.php, "
    "webdomain.php_mode, webdomain.secure, webdomain.cgi, webdomain.active, webdomain.analyzer, webdomain.foreground, "
    "webdomain.php_cgi_version";
// The values are positions in the list of Columns: Home is 4 because users.home is the fifth
// there. A column added to one must get the same place in the other, or AddSite reads the wrong
// cells.
enum Column { Id, Name, Owner, DocRoot, Home, Php, PhpMode, Secure, Cgi, Active, Analyzer, Foreground, Version };

void AddSite(Session& ses, const axo_db::QueryPtr& row, const StringMap& php_versions) {
  const auto on = [&row](Column column) { return row->AsString(column) == "on"; };
  ses.NewElem();
  ses.AddChildNode("name", row->AsString(Name)).SetProp("orig", row->AsString(Name));  // a page shows its own letters
  std::string docroot = row->AsString(DocRoot);
  if (ses.auth.level() > axo_access::User) {
    ses.AddChildNode("owner", row->AsString(Owner));
  } else {
    // At the user's level the path is shown without his home: GetWord takes the part up to and
    // including it off docroot. With the home "/home/ann", "/home/ann/www/a.example" becomes
    // "/www/a.example".
    str::GetWord(docroot, row->AsString(Home));
  }
  ses.AddChildNode("docroot", docroot);
  if (on(Secure)) ses.AddChildNode("secure", "on");
  const bool php = on(Php);
  if (php) ses.AddChildNode("php", "");
  // The row can still hold a mode while PHP is off, so the switch decides first.
  ses.AddChildNode("php_mode", php ? row->AsString(PhpMode) : "php_mode_nophp");
  if (php) {
    auto version = php_versions.find(row->AsString(Version));
    // A version that isn't in the map falls back to "native". Without the feature web_alt_version
    // the map stays empty, and then no php_version node is written.
    if (version == php_versions.end()) version = php_versions.find("native");
    if (version != php_versions.end()) ses.AddChildNode("php_version", version->second);
  }
  if (on(Cgi)) ses.AddChildNode("cgi", "");
  ses.AddChildNode("active", row->AsString(Active));
  ses.AddChildNode("analyzer", row->AsString(Analyzer));
  if (on(Foreground)) ses.AddChildNode("foreground", "");
}

void TellOfDroppedSites(Session& ses) {
  using Banner = Session::Banner;
  if (tvo_db::GetCache()->Query("SELECT count(*) FROM webdomain WHERE dropped_down='on'")->Int() > 0)
    ses.NewBanner("webdomain_has_bad", Banner::Error).SetLink("webdomain.bad", Banner::Func);
}

}  // namespace

ActionWebDomain::ActionWebDomain()
    : NameKeyed("webdomain", axo_access::AccessUser, *tvo_db::GetCache()),
      happy_filter_(this),
      aliases_(this),
      config_values_(this),
      delete_confirm_("delete.confirm", axo_access::AccessUser, this) {}

bool ActionWebDomain::CheckAccess(const tvo_api::Authen& who) const {
  // Below the administrator's level and without all rights, it is the value "0" alone that closes
  // the function; an unset limit leaves it open.
  return who.level() >= axo_access::Admin || tvo_api::HasAllRights(who) ||
         tvo_limit::GetLimit(tvo_db::UserByName(who.name()), "webdomains") != "0";
}

void ActionWebDomain::List(Session& ses) const {
  // With "webreconfigure" the list holds the dropped sites instead of the others, and levels below
  // Super are refused. The banner that leads to them is left out of that view itself.
  const bool dropped = ses.Checked("webreconfigure"), super = ses.auth.level() >= axo_access::Super;
  if (dropped && !super) throw axo_err::Access("function", name()).add_message("msgval", name());
  if (!dropped && super) TellOfDroppedSites(ses);

  // Kept apart from the columns because find runs it with different ones: first the id and one
  // cell to choose the page, then the full Columns. What is appended to it later therefore applies
  // to the second run only.
  std::string which = " FROM webdomain LEFT JOIN users ON webdomain.users = users.id WHERE users.level = 16 AND " +
                      tvo_api::IsSeenUser(ses, "users.name");
  // His site is a customer's also while no server has it: a backup without it would lose it.
  if (!ses.Checked("backup2")) which += Sql(" AND webdomain.dropped_down = ?", str::OnOff(dropped));
  if (ses.auth.level() < axo_access::Admin) which += Sql(" AND users.name = ?", ses.auth.name());
  StringMap php_versions;
  if (tvo_api::HasFeature("web_alt_version")) php::GetPHPVersions(php_versions);

  const auto find = [&](const std::string& columns) {
    return cache().Query(AddLimit(ses, AddFilter(ses, "SELECT " + columns + which) + " ORDER BY webdomain.id"));
  };
  std::string of_page;
  const StringMap cells = {{"name", "webdomain.name"}, {"owner", "users.name"}};
  // For these two columns the page is chosen from a small query of ids and one cell, and the
  // chosen ids then narrow both large queries. With another column of_page stays empty, and the
  // addresses are read for the whole table.
  if (const auto cell = cells.find(page::GetColumn(ses)); cell != cells.end()) {
    const StringVector sites = page::Choose(ses, *find("webdomain.id, " + cell->second));
    // Standard SQL has no empty " IN ()", so a page without sites asks for a null id and gets no
    // rows. The ids 3 and 7 give " IN (3,7)".
    of_page = sites.empty() ? " IS NULL" : " IN (" + str::Join(sites, ",") + ")";
    which += " AND webdomain.id" + of_page;
  }
  const auto row = find(Columns);
  const auto address = cache().Query("SELECT webdomain, value FROM webdomain_ipaddr" +
                                     (of_page.empty() ? "" : " WHERE webdomain" + of_page) + " ORDER BY webdomain");
  for (; !row->Eof(); row->Next()) {
    AddSite(ses, row, php_versions);
    StringSet addresses;
    // Both results ascend by site id, so one pass over the addresses is enough, and either ORDER
    // BY is needed for it. With addresses for the sites 2, 5 and 5 and rows for 5 and 8, row 5
    // skips the address of 2 and takes both of its own, and row 8 finds the end. The set drops
    // duplicates.
    for (const auto id = row->AsLong(Id); !address->Eof() && address->AsLong(0) <= id; address->Next())
      if (address->AsLong(0) == id) addresses.insert(address->AsString(1));
    if (!addresses.empty()) ses.AddChildNode("ipaddr", str::Join(addresses, ", "));
  }
}

void ActionWebDomainBad::List(Session& ses) const {
  tvo_api::SessionConnection connection(ses);
  // The dropped sites come from the ordinary list, called with this session's rights, so its check
  // for Super holds here too.
  connection.set_param("webreconfigure", "on");
  const auto sites = tvo_api::InternalCall(connection, ses.auth, tvo_api::GetAction("webdomain"));
  for (const auto& site : sites.GetNodes("/doc/elem")) ses.xml.GetRoot().AppendChild(site);
}

UserCursor ActionWebDomain::HappyFilter::GetOwnerByElid(Session&, const std::string& elid) const {
  const auto site = tvo_db::GetCache()->Get<Domain>();
  if (!site->Name.Lookup(elid)) throw axo_err::Missed(site->name(), elid);
  return GetOwner(site);
}

// The name may come in Unicode; the lookup uses its Punycode form. A user must own the site
// himself, while a reseller must own the user who has it, so different ids are compared. Other
// levels below Admin fall through to the refusal.
SiteCursor GetDomain(const Session& ses, const std::string& name) {
  const std::string ascii = str::puny::Encode(name);
  const auto site = tvo_db::GetCache()->Get<Domain>();
  if (!site->Name.Lookup(ascii)) throw axo_err::Missed(site->name(), ascii);
  const int level = ses.auth.level();
  if (level >= axo_access::Admin) return site;
  if (level == axo_access::User || level == axo_access::Reseller) {
    const std::string keeper = level == axo_access::User ? site->User.AsString() : GetOwner(site)->Owner.AsString();
    if (keeper == tvo_db::UserByName(ses.auth.name())->Id.AsString()) return site;
  }
  throw axo_err::Access(site->name(), name);
}

UserCursor GetOwner(const SiteCursor& site) {
  return tvo_db::GetCache()->Get<tvo_db::User>(site->User.AsString());
}

UserCursor ChooseOwner(const Session& ses, const std::string& name) {
  const int level = ses.auth.level();
  // The name asked for is ignored here: at this level somebody can choose nobody but himself.
  if (level <= axo_access::User) return tvo_db::UserByName(ses.auth.name());
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
  const bool known = owner->Name.Lookup(name);
  // A reseller doesn't learn which names others have.
  if (level < axo_access::Admin && !(known && owner->Owner.AsString() == ses.auth.ext("id")))
    throw axo_err::Access("owner", name);
  if (!known) throw axo_err::Missed(owner->name(), name);
  if (owner->Level != axo_access::User) throw axo_err::Access("owner", name);
  return owner;
}

// With a row from before the lock, a save would write the files that the site had with its former owner, of one that is
// deleted by now, or of one that has been suspended.
bool ActionWebDomain::Find(Session& ses, const Record& site, const std::string& name) const {
  if (ses.IsSubmitted() || ses.action.type() == "group") web::LockConfig();
  return site->DbFind("name = ?", name);
}

// An empty elid means a new site: the cursor stays without a row, which FormValidate recognizes by
// Eof, and the owner comes from the request. With an elid the owner is the one in the site's row,
// whatever the parameter "owner" says.
UserCursor ActionWebDomain::FindSiteAndOwner(Session& ses, const Record& site) const {
  const std::string elid = ses.Param("elid");
  if (elid.empty()) return ChooseOwner(ses, ses.Param("owner"));
  if (!FindAndCheck(ses, site, elid)) throw axo_err::Missed("webdomain", elid);
  return GetOwner(site);
}

}  // namespace tvopriv_action_webdomain
