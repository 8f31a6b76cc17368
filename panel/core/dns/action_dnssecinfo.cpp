// What owners see of the signing of their zones: the page "domain.dnssecinfo", banners and mails.
#include <dns/tables.h>
#include <tvoapi/convert.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/email_notify.h>
#include <tvodb/tvodb.h>

#include <libaxo/axostr_codec.h>

#include <ctime>

#include "action_domain.h"
#include "delegation.h"

namespace tvopriv_action_dns {
namespace {

using tvo_api::Session;
using tvo_dns::DnssecInfo;

/// In the order in which the list shows them.
const StringVector Banners = {"dnssec_banner_has_ds_records", "dnssec_banner_signed_error",
                              "dnssec_banner_resign_error", "dnssec_banner_resign_rollover",
                              "dnssec_banner_unpublished"};

/// The notices "banner" of the zones "dnssec" that the caller may see, behind a FROM.
std::string VisibleBanners(const Session& ses) {
  // The text ends within the WHERE, in a complete condition, so callers can go on with AND or
  // ORDER BY.
  const std::string all =
      "core_dnssec_banner banner JOIN core_dnssec_domain dnssec ON banner.core_dnssec_domain=dnssec.id WHERE ";
  if (ses.auth.level() >= axo_access::Admin) return all + tvo_api::IsSeenUser(ses, "dnssec.user");
  const std::string caller = ses.auth.ext("id");
  // Below an administrator the caller sees his own zones and those of users whose "users" column
  // holds his id. The zones keep the user's name and not his id, hence the inner SELECT.
  return tvo_db::Sql(all + "dnssec.user IN (SELECT name FROM users WHERE id=? OR users=?)", caller, caller);
}

// Cuts the first label off its own copy of the name: "shop.example.com" becomes "example.com".
std::string ParentOf(std::string name) {
  str::GetWord(name, '.');
  return name;
}

// Digests and keys can come in groups or on several lines. Shown on the page, mailed or stored in
// a DS record they must be one word: "AB CD" becomes "ABCD".
std::string Unbroken(const std::string& digest) {
  return str::Replace(digest, {{"\n", ""}, {" ", ""}, {"\t", ""}});
}

std::string AsDate(const Session& ses, const axo_date::AccurateDateTime& time) {
  return tvo_api::GetConverter("date", ses.conn.lang())->Decode(time.AsDate());
}

void AddRow(const axo_xml::XmlNode& list, std::initializer_list<std::pair<const char*, std::string>> fields) {
  const auto row = list.AppendChild("elem");
  for (const auto& [name, value] : fields) row.AppendChild(name, value);
}

// Get() shows the page and stops with a single banner at the first reason why there is nothing to
// show. Set() changes no setting: it handles the two buttons and opens the page again, with flags
// in its address that tell Get() which of them have been pressed.
class DnsseInfoAction : public tvo_api::FormAction {
 public:
  DnsseInfoAction() : FormAction("domain.dnssecinfo", axo_access::AccessUser) {}
  bool CheckAccess(const tvo_api::Authen& who) const override { return ActionCheckAccess(who); }

  void Get(Session& ses, const std::string& name) const override {
    // Set() asks for this banner after a transfer. It names the zone above, which has received the
    // records.
    if (ses.Checked("transfer_ds_records_banner"))
      ses.NewBanner("transfer_ds_records_banner", Session::Banner::Info).SetParam("value", ParentOf(name));
    if (!axo_cf::FindOption("DNSSEC")) return OnlySay(ses, "banner_non_dnssec");
    const Domain domain = OwnDomain(ses, name);
    ses.NewNode("plname", Readable(name));
    ses.NewNode("plid", name);
    if (!ses.Has("elname")) ses.SetParam("elname", Readable(name));
    // A slave zone gets its records from its master, signatures included, so its keys are not to
    // be found here.
    if (domain->IsSlave()) return OnlySay(ses, "banner_non_master");
    auto view = OpenView();
    // The zone has to be chosen in the view before isUsingDnssec() can answer for it.
    view.Assert(name);
    if (!view.isUsingDnssec()) return OnlySay(ses, "banner_non_signed");

    DnssecInfo info;
    view.GetDnssecInfo(name, info);
    ses.NewNode("status", info.status);
    ses.NewNode("algorithm", "algorithm_" + str::Str(info.ksk.algorithm));
    ShowKey(ses, "ksk", info.ksk);
    ShowKey(ses, "zsk", info.zsk);
    ShowRecords(ses, tvo_dns::AppendLastDot(Readable(name)), info);
    if (info.notice.shown) {
      auto banner = ses.NewBanner(info.notice.name, Session::Banner::Error).SetParam("value", info.notice.value);
      if (info.notice.name == "dnssec_banner_new_ds_records")
        banner.SetParam("deadline", AsDate(ses, info.notice.date));
    }
    // A flag that came with the address goes into the form again, so that the next press of a
    // button brings it back to Set(). Its own button has done its work and disappears.
    for (const char* flag : Flags) {
      if (!ses.Checked(flag)) continue;
      ses.NewNode(flag, "on");
      RemoveButton(ses, flag);
    }
    // Without a master zone of the same owner above, TransferDsRecords() would refuse, so its
    // button isn't offered.
    if (!HasParentDomain(ses, domain->Owner.AsString())) RemoveButton(ses, "transfer_ds_records");
  }

  void Set(Session& ses, const std::string& name) const override {
    std::string form = "func=domain.dnssecinfo";
    const std::string button = ses.Param("clicked_button");
    if (button != "transfer_ds_records" && button != "show_dnskey") return;
    // The pressed button is left out here because it is added at the end, and would otherwise be
    // there twice. The flags become strings so that != compares text and not pointers. If
    // "transfer_ds_records" is pressed for example.com while the keys are shown, the result is
    // "func=domain.dnssecinfo&show_dnskey=on&transfer_ds_records_banner=on&transfer_ds_records=on&elid=example.com".
    for (const std::string flag : Flags)
      if (ses.Checked(flag) && flag != button) form += "&" + flag + "=on";
    if (button == "transfer_ds_records") {
      // If this throws, the line that asks for the banner of success is never reached.
      TransferDsRecords(ses);
      form += "&transfer_ds_records_banner=on";
    }
    ses.Ok(Session::OkForm, form + "&" + button + "=on&elid=" + str::url::Encode(name));
  }

 private:
  // Each name is at once that of a button, of a parameter in the address and of a node in the
  // form.
  static constexpr const char* Flags[] = {"show_dnskey", "transfer_ds_records"};

  // Empties the whole form, fields and buttons alike, so that only the banner remains.
  static void OnlySay(Session& ses, const char* banner) {
    ses.NewBanner(banner, Session::Banner::Warning);
    ses.xml.RemoveNodes("/doc/metadata/form/*");
  }

  static void RemoveButton(Session& ses, const std::string& name) {
    ses.xml.RemoveNodes("/doc/metadata/form/buttons/button[@name='" + name + "']");
  }

  static void ShowKey(Session& ses, const std::string& type, const DnssecInfo::Key& key) {
    ses.NewNode(type + "_update_date", AsDate(ses, key.update_date));
    ses.NewNode(type + "_update_period", str::Str(key.period));
    ses.NewNode(type + "_size", str::Str(key.size));
    // A size of 0 means that there is none to show, so the field leaves the form.
    if (key.size == 0) ses.xml.RemoveNodes("/doc/metadata/form//field[@name='" + type + "_size']");
  }

  static void ShowRecords(Session& ses, const std::string& owner, const DnssecInfo& info) {
    const axo_xml::XmlNode digests = ses.NewNode("list").SetProp("name", "ds_records");
    for (const auto& ds : info.ds_records)
      AddRow(digests, {{"start_of_record", owner + " IN DS"},
                       {"key_tag", str::Str(ds.key_tag)},
                       {"algorithm", str::Str(ds.algorithm)},
                       {"digest_type", str::Str(ds.digest_type)},
                       {"digest", Unbroken(ds.digest)}});
    const axo_xml::XmlNode keys = ses.NewNode("list").SetProp("name", "dnskey_records");
    // The zone above vouches for the key that signs the other keys, so keys of type "zsk" are of
    // no use there. A key of any other type is listed.
    for (const auto& key : info.dnskey_records)
      if (key.type != "zsk")
        AddRow(keys, {{"start_of_record", owner + " IN DNSKEY"},
                      {"flags", str::Str(key.flags)},
                      {"protocol", str::Str(key.protocol)},
                      {"algorithm", str::Str(key.algorithm)},
                      {"public_key", Unbroken(key.public_key)},
                      {"key_tag", str::Str(key.key_tag)}});
  }

  /// Whether the zone above "elid" is a master zone of that owner.
  static bool HasParentDomain(const Session& ses, const std::string& owner) {
    const auto parent = tvo_db::GetCache()->Get<dns_db::DomainTable>();
    // FindByName() moves the table to the row that IsSlave() and Owner then read, so the order
    // matters. An empty owner is refused first: two zones that belong to nobody don't count as
    // having the same owner.
    return !owner.empty() && parent->FindByName(ParentOf(ses.Param("elid"))) && !parent->IsSlave() &&
           parent->Owner.AsString() == owner;
  }

  static void TransferDsRecords(const Session& ses) {
    // The lock comes before the check of the owner, so that what was checked still holds when the
    // zone above is changed.
    LockZones();
    const std::string name = ses.Param("elid");
    // Get() only hides the button. The request can still arrive, for instance from a page opened
    // before the zone above changed hands, so the condition is tested again.
    if (!HasParentDomain(ses, OwnDomain(ses, name)->Owner.AsString()))
      throw axo_err::Access("domain", Readable(ParentOf(name)));
    auto view = OpenView();
    auto parent = view.GetZone(ParentOf(name)), child = view.GetZone(name);
    DnssecInfo info;
    view.GetDnssecInfo(name, info);

    // Earlier DS records of this zone go first, or digests of replaced keys would stay beside the
    // new ones. The loop has no step of its own: Delete() already leads to the following record,
    // and a Next() after it would skip one of two neighbours.
    for (parent.First(); !parent.Eof();)
      parent.Current().Type() == "DS" && parent.Current().Name() == child.Name() ? parent.Delete() : parent.Next();
    // DS records have a meaning only at a delegation, so the zone above has to delegate this one
    // before it gets them.
    Delegate(parent, name);
    for (const auto& ds : info.ds_records) {
      parent.New("DS")
          .SetName(child.Name())
          .SetTTL(tvo_dns::GetDefaultTTL())
          .SetValue("ds_key_tag", str::Str(ds.key_tag))
          .SetValue("ds_algorithm", str::Str(ds.algorithm))
          .SetValue("ds_digest_type", str::Str(ds.digest_type))
          .SetAddr(Unbroken(ds.digest));
      parent.Post();
    }
    // All changes to the zone above are committed together. Only then is the zone marked as
    // published, as its DS records must be there by that time.
    parent.Commit();
    view.PublishDnssecDomain(name);
  }
};

}  // namespace

// Gathers the zones by kind of notice, so that a caller with many zones gets one banner for each
// kind, with their names in a row, and not one for each zone.
void DomainManagement::AddDnssecBanner(Session& ses) {
  StringMap zones;
  StringSet due;
  for (auto rows = tvo_db::GetCache()->Query("SELECT dnssec.domain, banner.banner, banner.datetime FROM " +
                                             VisibleBanners(ses) + " ORDER BY dnssec.domain");
       !rows->Eof(); rows->Next()) {
    const std::string banner = rows->AsString(1);
    str::inpl::Append(zones[banner], Readable(rows->AsString(0)), ", ");
    // Only the notice of unpublished records can wait: its time may lie ahead, where
    // EventCloseDnssecBanner has put it. The name of the zone is added above in either case, so
    // one zone whose time has come brings up the banner with all zones of that kind.
    if (banner != "dnssec_banner_unpublished" || rows->AsLong(2) <= std::time(nullptr)) due.insert(banner);
  }
  // Going through Banners and not through the map gives the fixed order. A kind that isn't listed
  // there doesn't appear.
  for (const std::string& banner : Banners) {
    if (!due.contains(banner)) continue;
    ses.NewBanner(banner, Session::Banner::Error).SetParam("value", zones[banner]);
    // The last banner is the one just added. The mark lets the reader close it, which
    // EventCloseDnssecBanner then handles.
    ses.xml.GetLastNode("/doc/banner").SetProp("dismiss", "yes");
  }
}

}  // namespace tvopriv_action_dns

namespace tvopriv_event_dns {
namespace {

using namespace tvopriv_action_dns;
namespace notify = tvo_api::email_notify;

/// DS records that are missing are recalled a week later.
struct EventCloseDnssecBanner : tvo_api::Event {
  EventCloseDnssecBanner() : Event("dismiss", "close_dnssec_banner", After, "") {}

  void AfterExecute(Session& ses) const override {
    const std::string name = ses.Param("id");
    // Banners of other parts of the panel are closed by the same function; the prefix picks out
    // those of DNSSEC.
    if (!name.starts_with("dnssec_banner_") || ses.auth.level() < axo_access::User) return;
    // One banner stands for several zones, so closing it deals with the notices of that kind for
    // all zones that the caller may see, and for no others.
    for (const auto& banner : tvo_dns::Rows<tvo_dns::DnssecBannerTable>(
             tvo_db::Sql("id IN (SELECT banner.id FROM " + VisibleBanners(ses) + " AND banner.banner=?)", name))) {
      if (name != "dnssec_banner_unpublished") {
        // The row is shared by all who may see the zone, so the notice disappears for them too.
        banner->Delete();
        continue;
      }
      // The time is moved seven days ahead, and AddDnssecBanner() doesn't count the notice as due
      // before then: closed on a Monday, it is back on the next one.
      banner->Raised = long(axo_date::DateTime().AddDays(7));
      banner->Post();
    }
  }
};

struct DnssecNotify : tvo_api::Event {
  DnssecNotify() : Event("dnssec.notify", "panvera_mintu_dnssec_notify", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (!tvo_api::CanSendEmail()) return;
    const StringMap places = Places(ses);
    // The map holds each name once, so an owner who is an administrator as well gets a single
    // mail. "root" is in it from the start, whatever the query finds.
    std::map<std::string, int> readers = {{"root", axo_access::Super}};
    for (auto users = tvo_db::GetCache()->Query(
             "SELECT name, level FROM users WHERE active='on' AND (level>24 OR name=?)", ses.Param("owner"));
         !users->Eof(); users->Next())
      readers[users->AsString(0)] = users->AsInt(1);

    // One address that is refused keeps nobody else from his mail.
    std::exception_ptr failure;
    for (const auto& [user, level] : readers) {
      const std::string address = tvo_api::GetVerifiedEmail(user);
      if (address.empty() || !notify::CanDnssecNotify(user)) continue;
      // This concerns the level of administrators alone. Those above it get the mail without the
      // question, and so does the owner himself below it.
      if (level == axo_access::Admin && !Sees(user, ses.Param("owner"))) continue;
      // Administrators have texts of their own: a message type "signed" would lead to
      // "signed_for_admin_title" and "signed_for_admin_message_body", and for the owner to
      // "signed_title" and "signed_message_body".
      const std::string type = ses.Param("message_type") + (level >= axo_access::Admin ? "_for_admin" : "");
      try {
        notify::SendCustomHTMLMessage(notify::GetHTMLNode("dnssec_email", type + "_title", places, user),
                                      notify::GetHTMLNode("dnssec_email", type + "_message_body", places, user), user,
                                      address);
      } catch (const axo_err::Error&) {
        failure = std::current_exception();
      }
    }
    // The caller still learns that something went wrong, but only after everybody has had his
    // turn. Of several failures the last one is reported.
    if (failure) std::rethrow_exception(failure);
  }

 private:
  // A filter may hide the domain's owner from an administrator.
  static bool Sees(const std::string& admin, const std::string& owner) {
    // The list of users is asked for in the administrator's name, so it is cut down by his own
    // filter; if the owner isn't in it, he doesn't see him. A zone without an owner is hidden from
    // nobody.
    return owner.empty() || tvo_api::InternalCall("user", {{"su", admin}})
                                .GetNode("/doc/elem[name=" + axo_xml::EscapePropValue(owner) + "]");
  }

  // The values for the placeholders in the texts of the mails. They are the same for all readers,
  // so they are gathered once, before the loop.
  static StringMap Places(const Session& ses) {
    const std::string name = ses.Param("domain"), time = ses.Param("update_time");
    StringMap places = {{"__ip__", ses.Param("ip")},
                        {"__domain__", Readable(name)},
                        {"__update_time__", time.empty() ? "" : axo_date::Date(time_t(str::Int64(time))).AsDate()}};
    DnssecInfo info;
    OpenView().GetDnssecInfo(name, info);
    for (const std::string which : {"first", "second"}) {
      const std::string tag = places["__tag" + which + "__"] = ses.Param("tag_" + which);
      // Taking the reference creates the entry, so the placeholder is replaced by nothing when no
      // record has this tag. A key can have several digests, and each gets its own line, such as
      // "example.com. IN DS 12345 8 2 " followed by the digest.
      std::string& lines = places["__ds_records_" + which + "__"];
      for (const auto& ds : info.ds_records)
        if (str::Str(ds.key_tag) == tag)
          lines += name + str::Format(". IN DS %d %d %d ", ds.key_tag, ds.algorithm, ds.digest_type) +
                   Unbroken(ds.digest) + '\n';
    }
    return places;
  }
};

/// Everybody chooses on the page with his address whether he gets those mails.
struct EventNotifyChoice : tvo_api::Event {
  EventNotifyChoice() : Event("usrparam", "dnssec_notify", After, "") {}

  // With DNSSEC switched off the field is taken from the page. Otherwise opening the page shows
  // the present choice, and sending it stores the new one.
  void AfterExecute(Session& ses) const override {
    if (!axo_cf::FindOption("DNSSEC")) {
      ses.xml.RemoveNodes("/doc/metadata/form//field[@name='dnssec_notify']");
    } else if (ses.IsGet()) {
      // A form that was sent without the field leaves the choice as it is; a missing field isn't
      // taken for "off".
      ses.NewNode("dnssec_notify", str::OnOff(notify::CanDnssecNotify(ses.auth.name())));
    } else if (ses.IsSubmitted() && ses.Has("dnssec_notify")) {
      notify::SetDnssecNotify(ses.auth.name(), ses.Checked("dnssec_notify"));
    }
  }
};

// The feature "dns" is set by the module "dnsdomain", which therefore has to be loaded before the
// test here.
TVO_MODULE(dnssecinfo, "dnsdomain") {
  if (!tvo_api::HasFeature("dns")) return;
  new DnsseInfoAction;
  new EventCloseDnssecBanner;
  new DnssecNotify;
  new EventNotifyChoice;
}

}  // namespace
}  // namespace tvopriv_event_dns
