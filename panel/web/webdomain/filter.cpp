/*
 * Fills the lists of the filter over the sites and turns what was chosen there into SQL. The lists
 * built here begin with "*", which asks for no restriction, and OnSetValue has to know that value
 * again, as well as the one for sites without PHP. It gets one field at a time, adds its condition
 * to the `data` that the fields share, and returns a text that tells people what is filtered.
 * Fields that it doesn't know go to the base class.
 */
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/php/php.h>
#include <web/webdomain/action_webdomain.h>

#include <algorithm>

namespace tvopriv_action_webdomain {
namespace {

using tvo_db::Sql;

const std::string All = "*", NoPhp = "php_mode_nophp";

void StartChoices(Session& ses, const std::string& field) {
  ses.NewSelect(field);
  ses.AddChildNode("msg", All);
}

// A site can still have an address that the server has lost.
void OfferAddresses(Session& ses) {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  // The search in the list keeps an address that is both on the server and in the table from being
  // offered twice.
  for (auto row = tvo_db::GetCache()->Query("SELECT DISTINCT value FROM webdomain_ipaddr"); !row->Eof(); row->Next())
    if (!std::ranges::count(addresses, row->AsString(0))) addresses.push_back(row->AsString(0));
  StartChoices(ses, "ipaddr");
  for (const auto& address : addresses) ses.AddChildNode("msg", address);
}

void OfferPhpModes(Session& ses) {
  const auto cache = tvo_db::GetCache();
  // Begins with AND because both queries that it is added to already have a WHERE.
  const std::string own = ses.auth.level() == axo_access::User ? Sql(" AND users=?", ses.auth.ext("id")) : "";
  StartChoices(ses, "php_mode");
  // Sites with PHP off share one entry, whatever mode is still stored with them; the query below
  // leaves them out.
  if (cache->Query("SELECT COUNT(*) FROM webdomain WHERE php='off'" + own)->Int() > 0) ses.AddChildNode("msg", NoPhp);
  for (auto row = cache->Query("SELECT DISTINCT php_mode FROM webdomain WHERE php='on'" + own); !row->Eof();
       row->Next())
    if (const std::string mode = row->AsString(0); !mode.empty()) ses.AddChildNode("msg", mode);
}

void OfferPhpVersions(Session& ses) {
  StringMap versions;
  php::GetPHPVersions(versions);
  StartChoices(ses, "php_version");
  for (const auto& [key, text] : versions) ses.AddChildNode("val", text).SetProp("key", key);
}

std::string Message(const Session& ses, const std::string& name) {
  // The path has no quotes around the name: EscapePropValue has to bring them, as the name can be
  // a value from the request.
  const auto message = ses.xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  return message ? message.Str() : name;
}

}  // namespace

void ActionWebDomainFilter::FormTune(Session& ses) const {
  DbFilterAction::FormTune(ses);
  if (ses.auth.level() > axo_access::User) tvo_api::GetUsersSelectForFilter(ses, "owner", true);
  OfferAddresses(ses);
  OfferPhpModes(ses);
  StartChoices(ses, "prop");
  for (const char* state : {"on", "off"}) ses.AddChildNode("msg", state);
  if (tvo_api::HasFeature("web_alt_version")) OfferPhpVersions(ses);
}

std::string ActionWebDomainFilter::OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field,
                                              const std::string& name, const std::string& value) const {
  AXO_DEBUG(logger, "filter data=%s\nnode=%s\nname=%s\nvalue=%s", data.c_str(), field.Str().c_str(), name.c_str(),
            value.c_str());
  std::string condition;
  if (name == "ipaddr") {
    if (value == All) return {};
    // EXISTS and not a join, so that a site with several addresses stays one row.
    condition =
        Sql("EXISTS(SELECT wip.id FROM webdomain_ipaddr as wip WHERE wip.webdomain = webdomain.id AND wip.value = ?)",
            value);
  } else if (name == "alias") {
    condition =
        Sql("EXISTS(SELECT wa.id FROM webdomain_alias as wa WHERE wa.webdomain = webdomain.id AND wa.name_idn LIKE ?)",
            "%" + value + "%");
  } else if (name == "php_mode") {
    if (value != All)
      condition = value == NoPhp ? "webdomain.php='off'" : Sql("webdomain.php='on' AND webdomain.php_mode=?", value);
  } else if (name == "php_version") {
    if (value != All) condition = Sql("webdomain.php='on' AND webdomain.php_cgi_version=?", value);
  } else {
    return DbFilterAction::OnSetValue(ses, data, field, name, value);
  }
  str::inpl::Append(data, condition, " AND ");
  return GetHumanDesk(ses, field, value, name == "php_mode");
}

// Only the values of `php_mode` are names of messages; addresses and versions are shown as they
// are. Without a delimiter of its own, a field "alias" with "shop" reads "alias = shop" when there
// is no message for it.
std::string ActionWebDomainFilter::GetHumanDesk(const Session& ses, const axo_xml::XmlNode& field,
                                                const std::string& value, bool translate) {
  const std::string delimiter = field.GetProp("delimiter");
  return Message(ses, field.GetProp("name")) + (delimiter.empty() ? " = " : delimiter) +
         (translate ? Message(ses, value) : value);
}

}  // namespace tvopriv_action_webdomain
