// What the panel's forms give, they take again. A backup knows no tables: it walks the menu, the lists, the lists below
// their rows and the forms, and a restore sends the forms back. So does this trial, with a customer who has everything.
//
// A new list or form is found by itself. If nobody has such an object yet, it needs a row in Customer.
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "hosting.h"

namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

/// What amy makes, in this order, with few values that a new form would have too.
const std::pair<const char*, const char*> Customer[] = {
    {"domain.edit", "name=amy.example&ip=192.0.2.1&dnssec=on"},
    {"domain.edit", "name=alone.example&ip=192.0.2.7"},
    {"domain.record.edit", "plid=alone.example&name=note&rtype=txt&ttl=77&value=one, two; \"three\""},
    {"domain.record.edit", "plid=alone.example&name=_s&rtype=srv&priority=1&weight=2&port=3&srvdomain=far.example."},
    {"domain.record.edit", "plid=alone.example&rtype=caa&caa_flags=0&caa_tag=issue&caa_value_domain=far.example"},
    {"domain.record.edit", "plid=alone.example&name=child&rtype=ns&domain=ns.far.example."},
    {"domain.record.edit",
     "plid=alone.example&name=child&rtype=ds&ds_key_tag=7&ds_algorithm=13&ds_digest_type=2&"
     "ds_digest=F6AA3B6D376F1833C319CD358E924D92BFD55797198EB874616DC9AD7CFC71F0"},
    {"sslcert.csr.edit",
     "name=asked&domain=amy.example&code=XX&state=XX&city=XX&org=XX&department=XX&email=a@b.example"},
    {"webdomain.edit",
     "name=amy.example&aliases=www.amy.example *.amy.example&ipsrc=manual&ipaddrs=192.0.2.1&secure=on&"
     "redirect_http=on&hsts=on&php=on&php_mode=php_mode_fcgi_nginxfpm&home=www/elsewhere&dirindex=start.html a.php&"
     "charset=UTF-8&email=master@amy.example&ssi=off&srv_gzip=on&gzip_level=7&srv_cache=on&"
     "expire_times=expire_times_h&expire_period=5&ddosshield=on&nginx_limitrequest=70&nginx_burstrequest=90&"
     "log_error=off&rotation_period=every_week&rotation_count=3&analyzer=awstats&analyzer_period=every_day&"
     "analyzer_lang=de&analyzer_secure=on&analyzer_passwd=amy-secret&analyzer_confirm=amy-secret"},
    {"webdomain.edit",
     "name=module.example&ipaddrs=192.0.2.1&php=on&php_mode=php_mode_mod&autosubdomain=autosubdomain_subdir&cgi=on&"
     "cgi_ext=.pl&log_access=off&rotation_period=by_size&rotation_size=50"},
    {"webdomain.suspend", "elid=module.example"},
    {"webdomain.error.edit", "plid=amy.example&code=404&uri=/missing.html"},
    {"webdomain.redirect.edit", "plid=amy.example&path=/old&url=https://far.example/new"},
    {"webdomain.diraccess.add", "plid=amy.example&path=/closed&name=ann&passwd=amy-secret"},
    {"webdomain.diraccess.user.edit", "plid=amy.example/closed&name=ben&passwd=amy-secret"},
    {"webdomain.diraccess.user.suspend", "plid=amy.example/closed&elid=ben"},
    {"emaildomain.edit",
     "name=amy.example&defaction=redir_email&redirval=friend@far.example&secure=on&secure_alias=post.amy.example&"
     "dkim=on&dkim_selector=mine&dkim_keylen=1024&dmarc=on"},
    {"email.edit",
     "name=box&domainname=amy.example&passwd=amy-secret&aliases=info sales&forward=friend@far.example&maxsize=70&"
     "dontsave=on&note=Mine"},
    {"email.edit", "name=locked&domainname=amy.example&passwd=amy-secret"},
    {"email.suspend", "elid=locked@amy.example"},
    {"email.responder", "elid=box@amy.example&arenable=on&arsubj=Away&arbody=Back soon"},
    {"addsorter",
     "plid=box@amy.example&name=Bills&allany=anyof&what_1=subject&match_1=contains&text_1=bill&what_2=size&"
     "compare_2=over&size_2=5&deed_1=fileinto&folder_1=Bills&deed_2=stop"},
    {"db.edit", "server=MySQL&name=amy_my&username=amy_my&password=amy-secret&charset=latin1"},
    {"db.users.edit", "plid=amy_my->MySQL&username=amy_reader&password=amy-secret&select=on"},
    {"db.edit", "server=MySQL&name=amy_more&user=amy_my"},
    {"db.edit",
     "server=PostgreSQL&name=amy_pg&username=amy_pg&password=amy-secret&remote_access=on&addr_list=192.0.2.2"},
    {"ftp.user.edit", "name=amy_ftp&passwd=amy-secret&home=/www"},
    {"ftp.user.edit", "name=amy_locked&passwd=amy-secret"},
    {"ftp.user.suspend", "elid=amy_locked"},
    {"scheduler.edit",
     "schedule_type=type_expert&input_min=7&input_hour=*/3&input_dmonth=*&input_month=*&input_dweek=1-5&"
     "command=date +%F&description=Mine&hideout=on"},
    {"scheduler.edit",
     "schedule_type=type_basic&run_every=every_week&wday2=on&wday5=on&time_hour=5&time_min=6&command=true&active=off"},
    {"scheduler.edit",
     "schedule_type=type_basic&run_every=every_year&month=3&month_day=4&time_hour=5&time_min=6&command=false"},
    {"scheduler.prop", "mailto=friend@far.example&path=/usr/bin:/bin"},
    {"phpconf.settings", "plid=native&time_zone=Europe/Berlin&memory_limit=200&display_errors=on"},
    {"phpconf.edit", "plid=native&elid=max_input_vars&fpm_value=3000"},
    {"phpextensions.resume", "plid=native&elid=calendar"},
    {"usrparam", "lang=de&email=amy@far.example&dnssec_notify=on&free_space=on"},
};

/// What lets her in with her passwords.
const std::pair<const char*, const char*> Doors[] = {
    {"curl -sS -m 30 ftp://amy_ftp:amy-secret@192.0.2.1/", "elsewhere"},
    {"curl -sSk -m 30 -u box@amy.example:amy-secret imaps://192.0.2.1/", "INBOX"},
    {"curl -sSk -m 30 --connect-to ::192.0.2.1: -u ann:amy-secret -o /dev/null -w '%{http_code}' "
     "https://amy.example/closed/",
     "404"},
    {"mariadb --no-defaults -u amy_reader -pamy-secret -e 'SHOW DATABASES'", "amy_my"},
    {"PGPASSWORD=amy-secret psql -h 127.0.0.1 -U amy_pg -l", "amy_pg"},
};

/// Objects that go back through another function than their form, or with more than its fields: from a node of the
/// form's answer or, if it has none, of the row. A text that begins with "=" stands for itself.
struct Detour {
  std::string taker;
  StringMap more;
};
const std::map<std::string, Detour> Detours = {
    {"db.edit", {"db.edit", {{"server", "server"}}}},
    {"db.users.edit", {"db.users.edit", {{"hash", "hash"}}}},
    {"ftp.user.edit", {"ftp.user.edit", {{"hash", "hash"}}}},
    {"sslcert.csr.edit", {"sslcert.csr.restore", {{"name", "name"}}}},
    {"sslcert.edit",
     {"sslcert.setcrt",
      {{"crtname", "name"},
       {"crt", "crt_text"},
       {"key", "key_text"},
       {"cacrt", "bundle_text"},
       {"crttype", "=existing"}}}},
    {"webdomain.edit", {"webdomain.edit", {{"home", "docroot"}, {"skip_wwwskel", "=on"}}}},
};

/// Lists and forms with nothing that a backup's forms could bring back, and why.
const StringSet Passed = {
    "file",              // his files are copied
    "totp",              // its key lies in another device
    "aps.user_catalog",  // what could be installed
    "problems",          // they come by themselves
    "userlogs",          // so do logs
};

/// An object as a backup keeps it: the form that takes it back, its fields, and what belongs to it.
struct Kept {
  std::string list;  // where it stands; empty for a form of its own
  std::string func, elid;
  StringMap fields;
  bool active = true;
  std::vector<Kept> below;
};
using Objects = std::vector<Kept>;

std::string Text(const Xml& answer, const std::string& place) {
  const auto node = answer.GetNode(place);
  return node ? node.Str() : "";
}

std::string Key(const Xml& list, const XmlNode& row) {
  const auto cell = row.FindNode(list.GetNode("/doc/metadata").GetProp("key"));
  return !cell ? "" : cell.GetProp("orig").empty() ? cell.Str() : cell.GetProp("orig");
}

bool Has(const Xml& list, const std::string& key) {
  const auto rows = list.GetNodes("/doc/elem");
  return std::any_of(rows.begin(), rows.end(), [&](const XmlNode& row) { return Key(list, row) == key; });
}

/// One line for each field.
void Describe(const Objects& all, const std::string& above, StringMap& lines) {
  for (const Kept& kept : all) {
    std::string place = above + kept.func + " " + kept.elid + ": ";
    while (lines.contains(place)) place += "again: ";
    lines[place] = kept.active ? "active" : "suspended";
    for (const auto& [field, value] : kept.fields) lines[place + field] = value;
    Describe(kept.below, place, lines);
  }
}

void ExpectSame(const std::string& when, const Objects& before, const Objects& after) {
  StringMap was, is;
  Describe(before, "", was);
  Describe(after, "", is);
  for (const auto& [place, value] : was) {
    const auto now = is.find(place);
    if (now == is.end()) ADD_FAILURE() << when << ", lost: " << place << value;
    if (now != is.end() && now->second != value)
      ADD_FAILURE() << when << ", changed: " << place << value << " -> " << now->second;
  }
  for (const auto& [place, value] : is)
    if (!was.contains(place)) ADD_FAILURE() << when << ", new: " << place << value;
}

/// Calls the panel as a backup does: for the customer, with a request for each step.
class Roundtrip : public trials::HostingTest {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = std::string(Debs) + " apache2 libapache2-mpm-itk libapache2-mod-php8.2 awstats postgresql "
                                                "php8.2-pgsql"}))
      return;
    Software(AllSoftware + std::string(" +httpd-itk +postgresql +awstats"));
  }

  static void Call(const std::string& func, const std::string& fields) {
    const Xml answer = Request(true, func, AddressFields("sok=ok&" + fields));
    if (answer.GetNode("/doc/error")) throw std::runtime_error(func + " " + fields + ": " + answer.Str());
  }

  /// All that she has, once her zone is signed: until then its form offers less.
  Objects Save() {
    EXPECT_TRUE(Soon("sbin/axoctl -m panvera domain su=amy", " signed "));
    for (const auto& row : Request(true, "actionlist", {}).GetNodes("/doc/elem"))
      types_[row.FindNode("action").Str()] = row.FindNode("type").Str();
    Objects all = {Form("user.edit", {{"elid", "amy"}, {"su", ""}})};
    for (const auto& entry : Ask("menu").GetNodes("//node[@action]"))
      if (const std::string func = entry.GetProp("action"); func != "email") Save(func, "", "", all);
    for (const auto& [func, has_rows] : has_rows_) EXPECT_TRUE(has_rows) << "amy has nothing in " << func;
    // Zones come before all that adds records to them, certificates before the sites that use them.
    const StringVector first = {"", "domain", "sslcert.csr", "sslcert"};
    std::ranges::stable_sort(all, {},
                             [&](const Kept& kept) { return std::ranges::find(first, kept.list) - first.begin(); });
    return all;
  }

  /// Sends it, to what is there or for anew. `elid` and `plid` say below what it stands.
  void Restore(const Objects& all, const std::string& elid = "", const std::string& plid = "") const {
    for (auto kept = all.begin(); kept != all.end();) {
      const std::string name = kept->list;
      const Xml list = name.empty() ? Xml() : Ask(name, {{"elid", elid}, {"plid", plid}, {"p_disable", "on"}});
      const std::string parent = name.empty() ? plid : Text(list, "/doc/plid");
      StringSet given;
      for (; kept != all.end() && kept->list == name; ++kept) {
        Give(*kept, name.empty() || Has(list, kept->elid), list, parent);
        given.insert(kept->elid);
      }
      if (name != "domain.record") continue;
      for (const auto& row : list.GetNodes("/doc/elem"))
        if (const std::string key = Key(list, row); !given.contains(key) && !IsMailsOwn(key))
          Ask("domain.record.delete", {{"elid", key}, {"plid", parent}});
    }
  }

 private:
  Xml Ask(const std::string& func, StringMap params = {}) const {
    params.insert({{"su", "amy"}, {"filter", "off"}, {"backup2", "on"}, {"hash", "on"}});
    return Request(true, func, params);
  }

  /// Made by the mail domain.
  static bool IsMailsOwn(const std::string& record) {
    return record.find("v=DKIM1") != record.npos || record.find("v=DMARC1") != record.npos;
  }

  Kept Form(const std::string& func, StringMap address, const XmlNode& row = {}) const {
    const Xml answer = Ask(func, address);
    if (answer.GetNode("/doc/error")) ADD_FAILURE() << func << " " << address["elid"] << ": " << answer.Str();
    const auto detour = Detours.find(func);
    Kept kept{.func = detour == Detours.end() ? func : detour->second.taker, .elid = address["elid"]};
    axo_session::XmlFormInputEnumerator inputs(
        answer, [&](axo_session::BaseSession& ses, const std::string& name, XmlNode& input, bool) {
          const std::string safe = input.GetProp("safevalue");
          kept.fields[name] = ses.Param(name);
          if (!safe.empty()) kept.fields[safe] = ses.Param(safe);
          // His own is in "user.edit", that of the statistics in the folder that it protects.
          if (input.GetProp("type") == "password" && ses.Param(safe.empty() ? name : safe).empty() &&
              func != "usrparam" && !name.starts_with("analyzer_"))
            ADD_FAILURE() << func << " " << kept.elid << " keeps its " << name << " to itself";
          return true;
        });
    inputs.Run();
    if (detour != Detours.end())
      for (const auto& [param, source] : detour->second.more) {
        const bool constant = source[0] == '=';
        XmlNode cell = constant ? XmlNode() : answer.GetNode("/doc/" + source);
        if (!cell && row && !constant) cell = row.FindNode(source);
        kept.fields[param] = constant ? source.substr(1) : cell ? cell.Str() : "";
      }
    kept.active = Text(answer, "/doc/active") != "off";
    return kept;
  }

  void Save(const std::string& func, const std::string& elid, const std::string& plid, Objects& all) {
    if (Passed.contains(func)) return;
    if (func == "domain.dnssecinfo") return SaveKeys(elid, all);
    if (func == "email.sorter") return SaveRules(elid, plid, all);
    if (types_[func] == "form") return all.push_back(Form(func, {{"elid", elid}, {"plid", plid}}));
    if (types_[func] != "list") return;
    const Xml list = Ask(func, {{"elid", elid}, {"plid", plid}, {"p_disable", "on"}});
    const bool has_form = func == "webdomain.diraccess" || list.GetNode("//toolbtn[@func='" + func + ".edit']");
    const auto below =
        list.GetNodes("//toolbtn[@type='editlist' or @func='email.responder' or @func='scheduler.prop']");
    if (!has_form && !below && func != "phpextensions") return;  // it only tells something
    has_rows_[func] |= bool(list.GetNode("/doc/elem"));
    if (func == "phpconf") all.push_back(Form("phpconf.settings", {{"plid", elid}}));
    const std::string parent = Text(list, "/doc/plid");
    for (const auto& row : list.GetNodes("/doc/elem")) {
      const std::string key = Key(list, row);
      const auto cell = [&](const char* name) { return row.FindNode(name) ? row.FindNode(name).Str() : ""; };
      if (func == "domain.record" && IsMailsOwn(key)) continue;
      if (func == "phpconf" && cell("default") != "no" && cell("apache_default") != "no" && cell("fpm_default") != "no")
        continue;
      if (func == "phpextensions" && cell("state") != "enable") continue;
      Kept kept =
          has_form ? Form(func + ".edit", {{"elid", key}, {"plid", parent}}, row) : Kept{.func = func, .elid = key};
      if (func == "phpextensions") kept.func += ".resume";
      kept.list = func;
      for (const auto& button : below) Save(button.GetProp("func"), key, parent, kept.below);
      all.push_back(kept);
    }
  }

  /// A rule with its conditions and actions goes back in one call.
  void SaveRules(const std::string& box, const std::string& plid, Objects& all) const {
    const auto rows = [&](const std::string& func, const std::string& elid, const std::string& above) {
      const Xml list = Ask(func, {{"elid", elid}, {"plid", above}});
      std::vector<Kept> forms;
      for (const auto& row : list.GetNodes("/doc/elem"))
        forms.push_back(Form(func + ".edit", {{"elid", Key(list, row)}, {"plid", Text(list, "/doc/plid")}}));
      return forms;
    };
    for (Kept& rule : rows("email.sorter", box, plid)) {
      for (const char* part : {"email.sorter.cond", "email.sorter.action"}) {
        int n = 0;
        for (const Kept& form : rows(part, rule.elid, box)) {
          ++n;
          for (const auto& [field, value] : form.fields) rule.fields[field + "_" + std::to_string(n)] = value;
        }
      }
      rule.list = "email.sorter";
      rule.elid = rule.fields["name"];
      rule.func = "addsorter";
      all.push_back(rule);
    }
  }

  /// A signed zone's keys come as such a tree already.
  void SaveKeys(const std::string& zone, Objects& all) const {
    const Xml answer = Ask("dnssec.backup.get", {{"elid", zone}});
    const auto keys = answer.GetNode("/doc/dnssec[not(@notused)]/list");
    if (!keys) return;
    Take(keys, all);
    all.push_back({.func = "dnssec.backup.resign", .elid = zone, .fields = {{"domain", zone}}});
  }

  static void Take(const XmlNode& list, Objects& all) {
    for (auto elem = list.FirstChild(); elem; elem = elem.Next()) {
      if (elem.Name() != "elem") continue;
      Kept kept{.func = elem.GetProp("name"), .elid = elem.GetProp("elid"), .fields = {{"plid", list.GetProp("plid")}}};
      for (auto part = elem.FirstChild(); part; part = part.Next())
        if (part.Name() == "list")
          Take(part, kept.below);
        else
          kept.fields[part.GetProp("name")] = part.Str();
      all.push_back(kept);
    }
  }

  void Give(const Kept& kept, bool exists, const Xml& list, const std::string& parent) const {
    if (exists && kept.func.starts_with("sslcert.")) return;
    if (kept.func == "addsorter") {
      for (const auto& rule : list.GetNodes("/doc/elem"))
        if (rule.FindNode("name").Str() == kept.elid)
          Ask("email.sorter.delete", {{"elid", Key(list, rule)}, {"plid", parent}});
      exists = false;
    }
    if (kept.func == "user.edit") exists = !Request(true, kept.func, {{"elid", kept.elid}}).GetNode("/doc/error");
    // A version of PHP isn't the customer's; only what stands below it is.
    if (kept.func != kept.list)
      if (const Xml answer = Ask(kept.func, Params(kept, exists, parent)); answer.GetNode("/doc/error")) {
        ADD_FAILURE() << kept.func << " " << kept.elid << " isn't taken: " << answer.Str();
        return;
      }
    if (!kept.active) Ask(kept.list + ".suspend", {{"elid", kept.elid}, {"plid", parent}});
    Restore(kept.below, kept.elid, parent);
  }

  /// The fields as its form wants them.
  StringMap Params(const Kept& kept, bool exists, const std::string& parent) const {
    StringMap params = kept.fields;
    params.insert({{"sok", "ok"}, {"plid", parent}});
    if (exists) params["elid"] = kept.elid;
    if (kept.func == "user.edit") params["su"] = "";
    if (kept.func == "domain.edit") params["dnssec"] = "off";  // the zone's keys come back below it
    if (kept.func == "addsorter") params["pos"] = "pos_last";
    if (params["analyzer_secure"] == "on") params["analyzer_passwd"] = params["analyzer_confirm"] = "another-secret";
    // A database is made together with its first user, and others join it by name if they have another one already.
    if (kept.func == "db.edit" && !exists) {
      const Kept& user = kept.below.front();
      if (Offers(Ask(kept.func, {{"server", params["server"]}}), "user", user.elid)) {
        params["user"] = user.elid;
      } else {
        params.insert(user.fields.begin(), user.fields.end());
      }
    }
    if (kept.func == "db.users.edit" && !exists && Offers(Ask(kept.func, {{"plid", parent}}), "name", kept.elid))
      params["name"] = kept.elid;
    return params;
  }

  static bool Offers(const Xml& form, const std::string& field, const std::string& choice) {
    const auto choices = form.GetNodes("/doc/slist[@name='" + field + "']/*");
    return std::any_of(choices.begin(), choices.end(), [&](const XmlNode& node) { return node.Str() == choice; });
  }

  std::map<std::string, std::string> types_;  // of all functions
  std::map<std::string, bool> has_rows_;      // each list that was met
};

TEST_F(Roundtrip, FormsTakeWhatTheyGive) {
  ReachCore();
  Call("dnsparam", "usednssec=on");
  Call("preset.edit", "name=Small&limit_ssl=on");
  Call("user.edit",
       "name=amy&passwd=amy-secret&fullname=Amy Example&preset=Small&limit_db=9&limit_db_users=9&limit_domains=9&"
       "limit_emaildomains=9&limit_emails=9&limit_ftp_users=9&limit_webdomains=9&limit_email_quota=900&limit_shell=on&"
       "limit_cgi=on&limit_ssl=on&limit_php_mode_fcgi_nginxfpm=on&limit_php_mode_mod=on&limit_php_mode_cgi=on");
  for (const auto& [func, fields] : Customer) Call(func, std::string("su=amy&") + fields);
  const Objects before = Save();
  Restore(before);
  ExpectSame("sent again", before, Save());

  Call("user.delete", "elid=amy");
  Restore(before);
  ExpectSame("restored", before, Save());

  EXPECT_TRUE(Request(false, "auth", {{"username", "amy"}, {"password", "amy-secret"}}).GetNode("/doc/auth"));
  for (const auto& [door, text] : Doors) EXPECT_TRUE(Soon(door, text));
}

}  // namespace
