// Mails about what scans have found: to each user about his report, and to the administrator about all new ones.
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/email_notify.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using tvo_api::Session;
using tvo_db::GetCache;

namespace {

// An empty set returns early, because "IN ()" is not valid SQL everywhere. The UPDATE goes past
// the cached records, so the table's cache is cleared after it.
void MarkReported(const StringSet& reports, bool reported) {
  if (reports.empty()) return;
  GetCache()->Query("UPDATE virusdie_reports SET reported='" + str::OnOff(reported) + "' WHERE id IN (" +
                    plugin_virusdie::EscapeDbSet(reports) + ")");
  GetCache()->ClearCache("virusdie_reports");
}

/// What the mails tell: the threats of one report, or of all that the administrator has not heard of yet, and the
/// blacklists that name sites of the same users.
class VDCollectNotifyData : public tvo_api::ConstAction {
 public:
  VDCollectNotifyData() : ConstAction("virusdie.collect.user", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // The report's id counts only together with a user. Without a user the action collects all
    // that is unreported, and marks it.
    const std::string one = ses.Param("user").empty() ? "" : ses.Param("report_id");
    const auto threats = ses.xml.GetRoot().AppendChild("threat_list");
    StringSet owners, reports;
    for (const auto row =
             GetCache()->Query("SELECT u.name AS owner, r.id AS report, r.started AS date FROM virusdie_reports r "
                               "INNER JOIN users u ON r.users = u.id WHERE processed = 'on'" +
                               (one.empty() ? " AND r.reported='off'" : GetCache()->Sql(" AND r.id = ?", one)));
         !row->Eof(); row->Next()) {
      // The owner is noted before his threats are read, so his blacklisted sites are listed even
      // if the report yields no threats.
      owners.insert(row->AsString(0));
      reports.insert(row->AsString(1));
      AddThreats(ses, threats, row);
    }
    const auto locked = ses.xml.GetRoot().AppendChild("locked_list");
    // The language becomes part of a column's name in the SQL, where no value can be bound, so it
    // is reduced to one of two fixed words.
    if (!owners.empty()) AddLocked(locked, owners, ses.Param("rlang") == "ru" ? "ru" : "en");
    // Exactly the reports that were read are marked; one that comes in meanwhile waits for the
    // next mail. The mail to a single user leaves the marks alone, so the administrator still
    // hears of his report.
    if (one.empty()) MarkReported(reports, true);
    AXO_DEBUG(logger, "%s:%d Collect xml:\n%s", __FILE__, __LINE__, ses.xml.Str().c_str());
  }

 private:
  // A mail names a few. Customers can write reports with any number, which would all have to be held at once.
  static constexpr int Most = 1000;

  // One call lists the places in the report, then one call for each place lists its threats, with
  // the place as elid and the report as plid.
  static void AddThreats(const Session& ses, const axo_xml::XmlNode& list, const axo_db::QueryPtr& report) {
    const std::string id = report->AsString(1);
    int count = 0;
    const auto places = tvo_api::InternalCall(ses, "virusdie.userreports.details", {{"elid", id}});
    for (const auto& place : places.GetNodes("/doc/elem")) {
      std::string site = place.Text("name");
      // A place whose name is no domain still has its threats listed, but they get no domain node
      // and so never appear among the title's sites.
      const bool named = test::Domain(site);
      const auto found =
          tvo_api::InternalCall(ses, "virusdie.userreports.threatlist", {{"elid", place.Text("id")}, {"plid", id}});
      for (const auto& threat : found.GetNodes("/doc/elem")) {
        // The count runs over all places of one report: the 1000th threat is added, the 1001st
        // ends the whole report. The next report starts again at zero.
        if (++count > Most) return;
        const auto elem = list.AppendChild(threat);
        // This adds the query's columns owner, report and date to the threat. The links in the
        // mail, and the taking back of marks, read them from there.
        FillNodeFromQuery(elem, report);
        if (named) elem.AppendChild("domain", place.Text("name"));
      }
    }
  }

  // The inner joins give one element for each blacklist that names a site, so a site on two lists
  // appears twice. A site without stored list names does not appear.
  static void AddLocked(const axo_xml::XmlNode& list, const StringSet& owners, const std::string& lang) {
    if (!tvo_api::HasFeature("web")) return;
    AddElemFromQuery(list,
                     "SELECT u.name AS owner, w.name AS locking_site, bl.scanned_time AS date, "
                     "bd.blacklist_database AS blacklist, bd.unblock_url AS unblock_url, bd.unblock_email AS "
                     "unblock_email, bd.unblock_instructions_" +
                         lang +
                         " AS unblock_instructions "
                         "FROM vd_webdomain_blacklist bl "
                         "INNER JOIN vd_blacklist_databases bd ON bl.id = bd.vd_webdomain_blacklist "
                         "INNER JOIN webdomain w ON bl.webdomain = w.id INNER JOIN users u ON w.users = u.id "
                         "WHERE u.name IN (" +
                         plugin_virusdie::EscapeDbSet(owners) + ")");
  }
};

}  // namespace
}  // namespace tvopriv_virusdie

namespace plugin_virusdie {

using tvo_api::Session;
namespace email_notify = tvo_api::email_notify;

namespace {

struct MessageParams {
  MessageParams(const std::string& recipient, const std::string& role)
      : recipient(recipient),
        language(email_notify::GetUserLanguage(recipient)),
        messages(language, "virusdie_email", true),
        role(role) {}

  // For the role "admin", the name "title_locked" looks up "admin_title_locked".
  std::string Msg(const std::string& name) const { return messages.Msg(role + "_" + name); }

  // The order matters: members are initialised as declared, and messages is built from language.
  std::string recipient, language;
  tvo_api::Messages messages;
  axo_xml::Xml data;  // of virusdie.collect.user
  std::string role;   // "user" or "admin": each has his own wording
  // The senders fill these in after construction. An empty axourl takes the link out of the body.
  std::string axourl, address;
};

/// Names of files can be anything, and the reader is root.
std::string Html(const std::string& text) {
  // Quotes are replaced too, so that a value can't end an attribute in which it stands.
  return str::Replace(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&#39;"}});
}

/// What every text of a mail may name.
StringMap CommonValues(const MessageParams& params) {
  // Takes the value from the first threat that has one, and gives an empty string when there is
  // none, as in a mail about blacklists alone.
  const auto first = [&](const std::string& name) {
    const auto node = params.data.GetNode("/doc/threat_list/elem/" + name);
    return node ? node.Str() : "";
  };
  std::string report = "elid=" + first("report");
  // Report 12 of user bob gives "elid=12" in his own mail and "elid=12&plid=bob" in the
  // administrator's. The owner is encoded for the URL here, and the whole is escaped for HTML
  // below.
  if (params.role == "admin") report += "&plid=" + str::url::Encode(first("owner"));
  return {{"__report_id__", Html(report)}, {"__plugin__", "virusdie"}, {"__zaxourl__", Html(params.axourl)}};
}

// Each line is filled in one pass: a file's name may look like a place for another value.
std::string GetElements(const MessageParams& params, const std::string& path, const std::string& line) {
  const StringMap common = CommonValues(params);
  std::string text;
  for (const auto& elem : params.data.GetNodes(path)) {
    // Each element starts from a fresh copy, so a value that one element lacks is not taken over
    // from the one before.
    StringMap values = common;
    // The children's names make the places: a child called owner fills __owner__. An empty child
    // shows the "missed" text instead of a gap.
    for (auto child = elem.FirstChild(); child; child = child.Next())
      if (child.IsNode())
        values["__" + child.Name() + "__"] = child.Str().empty() ? params.Msg("missed") : Html(child.Str());
    // Set after the children, so that a child called status can't replace it. Only "off" counts as
    // not curable; a missing value counts as curable.
    values["__status__"] =
        params.Msg(elem.Text("curable") == "off" ? "threats_elem_curestate_non" : "threats_elem_curestate_yes");
    str::inpl::Append(text, str::Replace(params.Msg(line), values), "\n");
  }
  return text;
}

std::string GetThreatElements(const MessageParams& params) {
  return GetElements(params, "/doc/threat_list/elem[position() <= 5]", "threats_elem");
}

std::string GetLockedElements(const MessageParams& params) {
  return GetElements(params, "/doc/locked_list/elem[position() <= 3]", "locked_site_elem");
}

std::string GetMessageTitle(const MessageParams& params) {
  // The first kind with any sites wins, so infected sites go before blacklisted ones, and with
  // neither the plain title stays. The predicate keeps a name's first occurrence only, and the
  // brackets make position() count over the whole document: a.com, a.com, b.com, c.com gives
  // "a.com, b.com".
  const std::pair<const char*, const char*> kinds[] = {
      {"title_threat_sites", "(/doc/threat_list/elem/domain[not(.=preceding::domain)])[position()<=2]"},
      {"title_locked", "(/doc/locked_list/elem/locking_site[not(.=preceding::locking_site)])[position()<=2]"}};
  std::string title = "title_threat", sites;
  for (const auto& [name, path] : kinds) {
    for (const auto& site : params.data.GetNodes(path)) str::inpl::Append(sites, site.Str(), ", ");
    if (sites.empty()) continue;
    title = name;
    break;
  }
  std::string server = axo_net::GetHostName();
  std::list<std::string> addresses;
  axo_net::GetIpList(addresses);
  if (!addresses.empty()) server += " (" + addresses.front() + ")";
  const std::string text = str::Replace(params.Msg(title), {{"__sites__", sites}, {"__server__", server}});
  // The title becomes a mail header, which has to stay on one line, whatever the texts or names
  // contain.
  return str::Replace(text, {{"\r", " "}, {"\n", " "}});
}

/// Empty when there is nothing to tell.
std::string GetMessageBody(const MessageParams& params) {
  const std::string locked = GetLockedElements(params), threats = GetThreatElements(params);
  if (locked.empty() && threats.empty()) return {};
  const std::string kind = threats.empty() ? "locked" : locked.empty() ? "threat" : "both";
  const std::string attention =
      str::Append(locked.empty() ? "" : params.Msg("locked_site"), threats.empty() ? "" : params.Msg("threats"), "\n");
  // The texts are put together first, as they may hold places of their own. The collected data
  // goes in only with the last Replace(), so nothing in a file's name is taken for a place
  // afterwards.
  std::string body = str::Replace(
      params.Msg("message_body"),
      {{"__attention_block__", attention}, {"__recommendations__", params.Msg("recommendations_" + kind)}});
  // This has to happen while the link's place is still unfilled text of the message, before the
  // values go in.
  if (params.axourl.empty()) email_notify::RemoveUrlNode(body);
  StringMap values = CommonValues(params);
  if (!locked.empty()) values["__elems_locked__"] = locked;
  if (!threats.empty()) values["__elems_threat__"] = threats;
  return str::Replace(body, values);
}

void SendVDEmailNotify(const MessageParams& params) {
  const std::string body = GetMessageBody(params);
  if (!body.empty())
    email_notify::SendCustomHTMLMessage(GetMessageTitle(params), email_notify::GetCustomMessageBody(body),
                                        params.recipient, params.address);
}

struct SendAdminReports : tvo_api::Action {
  SendAdminReports() : Action("virusdie_send_admin_reports", axo_access::AccessAdmin) {}

  void Execute(Session&) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // Tested before anything is collected: while these mails are off, no report is marked, and all
    // of them wait until the mails are switched on.
    if (!IsAdminNotifyEnabled()) return;
    MessageParams params("root", "admin");
    params.axourl = GetPropValue("admin_axourl", "");
    params.address = GetPropValue("email", "");
    // The marks are stored before the mail server is asked: nobody's change waits for it.
    RunApart([&] {
      // As the panel: whoever calls may not be shown all users.
      params.data =
          tvo_api::InternalCall("virusdie.collect.user", StringMap{{"out", "xml"}, {"rlang", params.language}});
    });
    try {
      SendVDEmailNotify(params);
    } catch (const std::exception&) {
      // Many threats can name the same report; the set keeps each id once. The marks were stored
      // in a step of their own, so the exception alone would not take them back.
      StringSet reports;
      for (const auto& report : params.data.GetNodes("/doc/threat_list/elem/report")) reports.insert(report.Str());
      RunApart([&] { tvopriv_virusdie::MarkReported(reports, false); });  // the next mail tells of them
      throw;
    }
  }
};

}  // namespace

// Sends nothing when the user has no settings record or has not asked for mails. Passing the user
// along with the report's id makes the collecting action read this one report and leave its mark
// as it is.
void SendUserEmailNotify(const std::string& user_id, int report_id) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  AXO_DEBUG(logger, "%s:%d User %s, %d", __FILE__, __LINE__, user_id.c_str(), report_id);
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  user->Assert(user_id);
  const auto settings = tvo_db::GetCache()->Get<VDUserSettings>();
  if (!settings->FindByUser(user_id) || !settings->SendEmail) return;
  MessageParams params(user->Name, "user");
  params.axourl = settings->AxoUrl;
  // The user's own address of the panel goes first, then the administrator's; if both are empty,
  // the mail has no link.
  if (params.axourl.empty()) params.axourl = GetPropValue("admin_axourl", "");
  params.data = tvo_api::InternalCall(
      "virusdie.collect.user",
      StringMap{{"user", user->Name}, {"report_id", str::Str(report_id)}, {"out", "xml"}, {"rlang", params.language}});
  SendVDEmailNotify(params);
}

// Both objects are created without keeping a pointer. SendAdminReports reaches the collecting
// action by its name, "virusdie.collect.user", so that name must stay the same in both places.
void MakeNotices() {
  new tvopriv_virusdie::VDCollectNotifyData;
  new SendAdminReports;
}

}  // namespace plugin_virusdie
