/*
 * Answers two kinds of question from table webdomain: which sites use an address or a domain name,
 * and how each site is set up, for statistics. Both handlers for busy objects take the end of
 * their query from Uses() and put their own SELECT in front, so a count and a list follow from the
 * same condition. An empty end means that there is nothing to ask, and they add nothing.
 */
#include <libaxo/axostr.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/events.h>

// What the sites tell other modules of themselves.
namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

// The end of a query with a row for each use of the thing by a site "w"; empty when no site can use it.
std::string Uses(objbusy::BusyObjectType type, const std::string& name) {
  if (type == objbusy::ipaddr && tvo_db::GetCache()->Get<IPAddr>()->FindByIp(name))
    return Sql(" FROM webdomain w INNER JOIN webdomain_ipaddr iw ON w.id=iw.webdomain WHERE iw.value=?", name);
  if (type != objbusy::domainname) return {};
  std::string condition = Sql("wa.name LIKE ?", "%." + name);
  // Each round cuts off the first label. For "shop.example" the query finds names that end with
  // ".shop.example", "shop.example" itself and "example" above it.
  for (std::string above = name; !above.empty(); str::GetWord(above, '.')) condition += Sql(" OR wa.name=?", above);
  // The ORs have no brackets around them: a condition put behind with AND would bind to the last
  // name alone.
  return " FROM webdomain w INNER JOIN webdomain_alias wa ON wa.webdomain=w.id WHERE " + condition;
}

}  // namespace

void WebBusyEvent::FillOccupyTypes(Session& ses, objbusy::BusyObjectType type, const std::string& name) const {
  const std::string uses = Uses(type, name);
  if (uses.empty()) return;
  const std::string count = tvo_db::GetCache()->Query("SELECT COUNT(*)" + uses)->Str();
  if (count != "0") AddOccupyType(ses, "webdomain", "", count);
}

void WebBusyEvent::FillOccupyObjects(Session& ses, objbusy::BusyObjectType type, const std::string& name) const {
  const std::string uses = Uses(type, name);
  if (uses.empty()) return;
  const auto site = tvo_db::GetCache()->Query("SELECT DISTINCT w.id, w.name, w.users" + uses + " ORDER BY w.name");
  for (; !site->Eof(); site->Next())
    AddOccupyObject(ses, {"webdomain", site->AsString(0), site->AsString(1), "", site->AsString(2)});
}

void WebSpecStatEvent::Collect(specstat::StatRawData& data) const {
  FillFromQuery(data,
                "SELECT w.name AS name, u.name AS owner, w.foreground AS foreground, w.secure AS secure, "
                "w.redirect_http AS redirect_http, w.php AS php, w.php_mode AS php_mode, "
                "w.php_cgi_version AS php_cgi_version, w.autosubdomain AS autosubdomain "
                "FROM webdomain w INNER JOIN users u ON w.users=u.id",
                {"name", "owner"});
}

}  // namespace tvopriv_action_webdomain
