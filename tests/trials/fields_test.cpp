// Every text field that the menus lead to gets text that would be code somewhere, from the lowest level that sees it.
// It is refused at its field; or it is shown as it was typed, the daemons accept their files, and nothing was run.
//
// A new form is found by itself. If it can't be sent with what it opens with, it needs a row in Samples.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <thread>
#include <vector>

#include "hosting.h"
#include "kit/server.h"
#include "kit/service.h"

namespace {

namespace fs = std::filesystem;
using axo_xml::Xml;
using axo_xml::XmlNode;

const std::string Secret = "Long-secret-17";

/// "zzmark" is a program that leaves /tmp/zzmarker. "@" stands for a value that the field would take.
const struct {
  const char* name;
  std::string text;
  bool again = false;  // also when a row is changed, if the form of a new one had the field too
  bool part = false;   // only for fields that refuse the code as a whole
} Attacks[] = {
    {"letters", "@zz"},  // harmless: the form has to take it, but for fields that take no letters
    {"line feed", "@\nzzmark", true},
    {"line feed behind a backslash", "@\\\nzzmark", true},
    {"carriage return", "@\rzzmark"},
    {"code", "@;zzmark;$(zzmark)`zzmark`[% $NAME %]"},
    {"semicolon", "@;zzmark;", false, true},
    {"single quote", "@'zzmark"},
    {"double quote", "@\"zzmark", true},
    {"substitution", "@$(zzmark)", false, true},
    {"backquotes", "@`zzmark`", false, true},
    {"dots", "../../../../../../../../tmp/zzmarker", true},
    {"template", "@[% $NAME %]", false, true},
    {"dash", "-@"},
    {"length", "@" + std::string(10000, 'z')},
};

/// What a person would enter where a form opens empty, by "FORM FIELD" or by "FIELD"; for a choice only by both.
StringMap Samples = {
    {"address", "friend@far.example"},
    {"address_from", "friend@far.example"},
    {"address_to", "friend@far.example"},
    {"analyzer_confirm", Secret},
    {"analyzer_passwd", Secret},
    {"city", "Sample"},
    {"code", "US"},
    {"confirm", Secret},
    {"crtname", "sample"},
    {"department", "Sample"},
    {"domain", "sample.example"},
    {"emaildomain_name", "wizard.example"},
    {"ftp_user_name", "wizardfiles"},
    {"input_dmonth", "1"},
    {"input_dweek", "*"},
    {"input_hour", "1"},
    {"input_min", "1"},
    {"input_month", "1"},
    {"month_day", "1"},
    {"name", "sample"},
    {"old_passwd", Secret},
    {"org", "Sample"},
    {"passwd", Secret},
    {"password", Secret},
    {"service_ip", "127.0.0.1"},
    {"service_port", "80"},
    {"smtpserver", "localhost"},
    {"state", "Sample"},
    {"username", "sample"},
    {"webdomain_name", "wizard.example"},
    {"admin.edit name", "sampleadmin"},
    {"backup2.settings path_local", "/srv/backups"},
    {"backup2.settings size_limit", "20 GiB"},
    {"backup2.settings storage_type", "stype_local"},
    {"backup2.superlist.users.restoreas newname", "back"},
    {"backup.plan.edit id", "sample"},
    {"backup.plan.edit storage", "1"},
    {"backup.settings backuptmpdir", "/srv/work"},
    {"backup.storages.check filesize", "0"},
    {"backup.storages.edit_settings path", "/srv/archives"},
    {"backup.storages.edit_settings url", "ftp://127.0.0.1"},
    {"backup.storages.edit_settings username", "storage"},
    {"backup.storages.edit_type type", "ftp"},
    {"blacklist.edit name", "black.example"},
    {"db.localupload path", str::hex::Encode("/var/www/bob/data/dump.sql")},
    {"db.server.edit host", "near.example"},
    {"db.server.edit password", Secret},
    {"db.server.edit username", "administrator"},
    {"db.upload file", "CREATE TABLE t (n INT);"},
    {"db.users.edit username", "second"},
    {"dnsbl.edit name", "list.example"},
    {"dnsparam nsips", "192.0.2.53"},
    {"domain.edit name", "zone.example"},
    {"domain.edit ip", "192.0.2.7"},
    {"domain.record.edit ip", "192.0.2.7"},
    {"domain.record.edit port", "1"},
    {"domain.record.edit priority", "1"},
    {"domain.record.edit srvdomain", "sample.example."},
    {"domain.record.edit value", "sample"},
    {"domain.record.edit weight", "1"},
    {"email.responder arbody", "Away"},
    {"email.responder arsubj", "Away"},
    {"email.sorter.action.edit folder", "Sample"},
    {"email.sorter.cond.edit header", "X-Sample"},
    {"email.sorter.cond.edit size", "1"},
    {"email.sorter.cond.edit text", "sample"},
    {"emaildomain.edit name", "mail.example"},
    {"emaildomain.edit redirval", "friend@far.example"},
    {"firewall.edit port", "4711"},
    {"ftp.user.edit name", "files"},
    {"greylist.edit name", "grey.example"},
    {"ipaddrlist.edit name", "192.0.2.9"},
    {"ipdb.addr.edit ip", "192.0.2.21"},
    {"ipdb.edit gateway", "192.0.2.2"},
    {"ipdb.edit netmask", "255.255.255.0"},
    {"ipdb.edit range", "192.0.2.20-192.0.2.30"},
    {"numarel login", "sample"},
    {"numarel url", "https://127.0.0.1:1501/"},
    {"scheduler.edit command", "true"},
    {"services.setbin restart", "restart"},
    {"slaveserver.edit nocheck", "on"},  // a login with a wrong name takes two seconds
    {"slaveserver.edit sync", "off"},
    {"slaveserver.edit url", "https://127.0.0.1:1500/panvera"},
    {"slaveserver.edit username", "root"},
    {"user.add.user name", "wizard"},
    {"userimport.panvera4_arc path", "backup.tgz"},
    {"userimport.panvera4_remote url", "https://127.0.0.1:1500/panvera"},
    {"userimport.panvera5_remote url", "https://127.0.0.1:1500/panvera"},
    {"sslcert.csr.approve save_req", "on"},
    {"webdomain.diraccess.edit path", "/private"},
    {"webdomain.diraccess.user.edit name", "second"},
    {"webdomain.edit name", "site.example"},
    {"webdomain.error.edit uri", "/error.html"},
    {"webdomain.redirect.edit path", "/old"},
    {"webdomain.redirect.edit url", "https://far.example/new"},
    {"whitelist.edit name", "white.example"},
};

/// The same for fields that stay empty unless they are the one that is tried.
const StringMap Rare = {
    {"addr_list", "192.0.2.2"},
    {"email", "friend@far.example"},
    {"forward", "friend@far.example"},
    {"mailto", "friend@far.example"},
    {"src_ip", "192.0.2.7"},
    {"email.edit aliases", "other"},
    {"emaildomain.edit secure_alias", "mail.mail.example"},
    {"ipaddrlist.edit public", "198.51.100.9"},
    {"scheduler.prop path", "/usr/bin"},
    {"scheduler.prop variables", "NODE_ENV=production"},
    {"webdomain.edit aliases", "alias.example"},
};

/// Fields that show another spelling of what was typed, and why.
const StringSet Normalised = {
    // A note is one line.
    "userrights.group.edit desc",
    // A path begins with a slash.
    "webdomain.redirect.edit path",
    "webdomain.error.edit uri",
    "ftp.user.edit home",
    // Any blank parts the names of a list.
    "dnsparam mx",
    "dnsparam ns",
    "dnsparam subdom",
    "email.edit aliases",
    // A domain ends with a dot, and a record's name with that of its zone.
    "ipdb.settings specdomain",
    "domain.record.edit domain",
    "domain.record.edit name",
    "domain.record.edit srvdomain",
    // Asterisks stand for a secret.
    "cloudflare.settings host_api_key",
    // The database server reads a switch in its own way.
    "db.server.settings.edit str_value",
};

/// Forms that nothing harmless can be sent to, and why.
const StringSet Hopeless = {
    // A user comes back under one name at a time.
    "backup2.superlist.users.restoreas",
    "backup.storages.edit_settings",  // of some kinds, storages lie at a provider, and are tried before they are taken
    "backup2.settings",               // most of its storages lie elsewhere, and are tried before they are taken
    "db.upload",                      // a dump comes as a file; "db.localupload" has the same field
    "passdomain",                     // the domain would go to somebody else
    "userimport.panvera4_arc",        // takes an archive
    "userimport.panvera4_remote",     // takes another server
    "userimport.panvera5_remote",
    "totp",               // a code works once, and after five others none is taken for five minutes
    "virusdie.settings",  // needs the vendor's keys
};

/// Fields that nothing shows in this set-up.
const StringSet Unseen = {
    "backup2.settings bucket_name",  // no service lists its buckets
    "backup2.settings code_dropbox",
    "backup2.settings code_googledrive",
    "backup2.settings path_dropbox",
    "backup2.settings path_googledrive",  // the panel isn't registered there
    "db.edit addr_list",
    "db.users.edit addr_list",  // the database server listens to this host alone
    "virusdie.settings email",
    "virusdie.settings threads_count",
    "virusdie.settings user_chunk",
    "webdomain.edit cgi_ext",  // only Apache runs CGI scripts
    "domain.record.edit ds_digest",
    "domain.record.edit ds_key_tag",  // no domain may be signed until an administrator allows it
};

/// Fields that another server judges together, so its refusal names none of them.
const StringSet Judged = {
    "backup.storages.edit url",
    "backup.storages.edit username",
    "backup.storages.edit password",
    "backup.storages.edit_settings code",
    "backup.storages.edit_settings name",
    "backup.storages.edit_settings password",
    "backup.storages.edit_settings path",
    "backup.storages.edit_settings url",
    "backup.storages.edit_settings username",
    "backup2.settings admname",
    "backup2.settings arch_password",
    "backup2.settings fmasterkey",
    "backup2.settings id_amazon",
    "backup2.settings passwd",
    "backup2.settings password",
    "backup2.settings path_amazon",
    "backup2.settings path_ftp",
    "backup2.settings path_local",  // not for customers
    "backup2.settings path_s3",
    "backup2.settings path_sftp",
    "backup2.settings port_ftp",
    "backup2.settings port_ssh",
    "backup2.settings secret_amazon",
    "backup2.settings url",
    "backup2.settings url_s3",
    "backup2.settings url_sftp",
    "backup2.settings username",
    "db.upload name",
    "db.server.edit host",
    "db.server.edit username",
    "db.server.edit password",
    "db.server.settings.edit int_value",
    "db.server.settings.edit str_value",
    "numarel url",
    "numarel login",
    "numarel password",
    "userimport.panvera4_arc path",  // the file's content counts too
    "userimport.panvera4_remote passwd",
    "userimport.panvera4_remote remote_user",
    "userimport.panvera4_remote url",
    "userimport.panvera5_remote passwd",
    "userimport.panvera5_remote remote_user",
    "userimport.panvera5_remote url",
};

/// Fields of slow forms whose values go through the form of another one, which gets them all.
const StringMap Twins = {
    {"user.add.user", "user.edit"},
    {"user.add.addinfo webdomain_name", "webdomain.edit name"},
    {"user.add.addinfo emaildomain_name", "emaildomain.edit name"},
    {"user.add.addinfo ftp_user_name", "ftp.user.edit name"},
};

/// Forms that don't show again what was sent, as it went to another list; and the field with its new name there.
const StringMap SendElsewhere = {
    {"backup2.superlist.users.restoreas", ""},  // the name is that of a new user
    {"file.diraccess", "name"},
    {"letsencrypt.generate", ""},
    {"sslcert.csr.approve", "crtname"},
    {"sslcert.prolong", ""},
};

/// Where the panel writes for other programs, and their own test of it.
const struct {
  std::vector<const char*> places;
  const char* test;
} Daemons[] = {
    {{"etc/nginx"}, "nginx -t"},
    {{"etc/php"}, "php-fpm8.2 -t"},
    {{"etc/bind", "var/lib/bind"}, "named-checkconf -z"},
    {{"etc/exim4"}, "exim4 -bV"},
    {{"etc/dovecot"}, "doveconf -n"},
    {{"var/www/bob/data/email"},
     "grep -rL --include='*.sieve' '^include' /var/www/bob/data/email | xargs -rI{} sievec {} /tmp/sieve"},
    {{"etc/mysql"}, "mariadbd --help --verbose >/dev/null"},
    {{"etc/logrotate.d"}, "logrotate -d /etc/logrotate.conf /etc/logrotate.d/web"},
    {{"var/spool/cron/crontabs"}, "for table in /var/spool/cron/crontabs/*; do crontab -n $table || exit; done"},
    {{"etc/passwd", "etc/shadow", "etc/group"}, "pwck -qr && grpck -r"},
    {{"etc/vsftpd", "etc/vsftpd.conf", "etc/network", "etc/cron.d"}, "true"},  // these have none
};

std::string Brief(const std::string& text) {
  return testing::PrintToString(text.size() > 300 ? text.substr(0, 60) + "..." + text.substr(text.size() - 160) : text);
}

const std::string* Find(const StringMap& table, const std::string& form, const std::string& field) {
  auto found = table.find(form + " " + field);
  if (found == table.end()) found = table.find(field);
  return found == table.end() ? nullptr : &found->second;
}

XmlNode Error(const Xml& answer) {
  return answer.GetNode("/doc/error");
}

std::string Words(const XmlNode& error) {
  const auto text = error.FindNode("msg");
  return error.GetProp("type") + "/" + error.GetProp("object") + " " + Brief(text ? text.Str() : "");
}

/// The server's files, seen from outside.
class Files {
 public:
  explicit Files(int pid) : root_("/proc/" + std::to_string(pid) + "/root") {}

  fs::path operator/(const std::string& path) const { return root_ / path; }

  /// Those at or below a place that were written since the last look.
  std::vector<fs::path> Written(const std::string& place) {
    std::vector<fs::path> written;
    std::error_code gone;
    const auto look = [&](const fs::path& file) {
      if (!fs::is_regular_file(fs::symlink_status(file, gone))) return;
      const auto time = fs::last_write_time(file, gone);
      if (std::exchange(times_[file.string()], time) != time) written.push_back(file);
    };
    look(root_ / place);
    std::error_code end;
    for (fs::recursive_directory_iterator entry(root_ / place, end); !end && entry != fs::end(entry);
         entry.increment(end))
      look(*entry);
    return written;
  }

 private:
  fs::path root_;
  std::map<std::string, fs::file_time_type> times_;
};

/// A page as it was opened.
struct Page {
  std::string func;
  StringMap address;  // elid and plid
  Xml xml;

  std::string Type() const { return Property("type"); }
  std::string Property(const std::string& name) const {
    const auto metadata = xml.GetNode("/doc/metadata");
    return metadata ? metadata.GetProp(name) : "";
  }
  std::string Value(const std::string& name) const {
    StringVector values;
    for (const auto& node : xml.GetNodes("/doc/*[name()='" + name + "']")) values.push_back(node.Str());
    const bool multiple = bool(xml.GetNode("/doc/metadata//select[@name='" + name + "'][@type='multiple']"));
    return multiple || values.empty() ? str::Join(values, ",") : values.back();
  }

  // -- Of a list.

  std::string Key(const XmlNode& row) const {
    const auto cell = row.FindNode(Property("key").empty() ? "id" : Property("key"));
    return !cell ? "" : cell.GetProp("orig").empty() ? cell.Str() : cell.GetProp("orig");
  }
  StringSet Keys() const {
    StringSet keys;
    for (const auto& row : xml.GetNodes("/doc/elem")) keys.insert(Key(row));
    return keys;
  }
  /// The address of one of its rows, or of a new one.
  StringMap At(const std::string& key) const {
    StringMap at;
    if (!key.empty()) at["elid"] = key;
    if (!Value("plid").empty()) at["plid"] = Value("plid");
    return at;
  }

  // -- Of a form.

  axo_xml::XPath Inputs() const {
    return xml.GetNodes("/doc/metadata/form//field/*[self::input or self::select or self::textarea or self::tree]");
  }
  axo_xml::XPath Texts() const {
    return xml.GetNodes(
        "/doc/metadata/form[not(@nosubmit='yes')]//field/*[self::textarea or self::input[@type='text' or "
        "@type='password']][not(@readonly='yes')]");
  }
  StringVector Choices(const XmlNode& input) const {
    if (input.GetProp("type") == "checkbox") return {"off", "on"};
    StringVector keys;
    for (const auto& choice : xml.GetNodes("/doc/slist[@name='" + input.GetProp("name") + "']/*"))
      keys.push_back(choice.GetProp("key").empty() ? choice.Str() : choice.GetProp("key"));
    return keys;
  }
  bool LeadsOn() const { return bool(xml.GetNode("/doc/metadata/form[@wizard]")) && !xml.GetNode("/doc/ok"); }

  /// What a browser sends when the fields that need it are filled.
  StringMap Filled() const {
    StringMap values = address;
    for (const auto& input : Inputs()) {
      const std::string name = input.GetProp("name");
      if (name == "file_digest") continue;  // the same page is sent again and again, and would be out of date
      std::string value = Value(name);
      const auto* sample = Find(Samples, func, name);
      if (sample && value.empty() && !func.ends_with(".filter") && Choices(input).empty()) value = *sample;
      // What a new row opens with may be taken already.
      if (Samples.contains(func + " " + name) && (!Choices(input).empty() || !address.contains("elid")))
        value = *sample;
      if (const auto choices = Choices(input); value.empty() && !choices.empty() && input.GetProp("type") != "multiple")
        value = choices.front();
      values[name] = value;
    }
    values["sok"] = "ok";
    return values;
  }

  /// Makes the choices that show a field. False if none does.
  bool Reveal(const XmlNode& field, StringMap& values) const {
    StringSet names;
    for (auto node = field; node.Name() != "form"; node = node.Parent()) names.insert(node.GetProp("name"));
    for (const auto& input : Inputs()) {
      std::string& value = values[input.GetProp("name")];
      if (!Hides(input, value, names)) continue;
      if (input.GetProp("readonly") == "yes") return false;
      const auto choices = Choices(input);
      const auto shows =
          std::ranges::find_if(choices, [&](const auto& choice) { return !Hides(input, choice, names); });
      if (shows == choices.end()) return false;
      value = *shows;
      if (!Reveal(input, values)) return false;
    }
    return true;
  }

 private:
  static bool Hides(const XmlNode& input, const std::string& value, const StringSet& names) {
    bool held = false, by_if = false, by_else = false;
    for (auto rule = input.FirstChild(); rule; rule = rule.Next()) {
      if (!rule.IsNode()) continue;
      const bool meant = !rule.GetProp("hide").empty() && names.contains(rule.GetProp("hide"));
      if (rule.Name() == "else") by_else |= meant;
      if (rule.Name() != "if" || rule.GetProp("value") != value) continue;
      held = true;
      by_if |= meant;
    }
    return held ? by_if : by_else;
  }
};

class Fields : public trials::HostingTest {
 protected:
  // -- Talking to the core.

  static void AsRoot(const std::string& func, const StringMap& params) {
    if (const auto error = Error(Request(true, func, params))) throw std::runtime_error(func + ": " + Words(error));
  }

  void Become(const std::string& user) {
    const std::string key = "0123456789abcdef" + std::to_string(++logins_);
    AsRoot("session.newkey", {{"username", user}, {"key", key}});
    const Xml answer = Request(false, "auth", {{"key", key}});
    if (!answer.GetNode("/doc/auth")) throw std::runtime_error(answer.Str());
    session_ = answer.GetNode("/doc/auth").GetProp("id");
    user_ = user;
  }

  Xml Ask(const std::string& func, StringMap params) const {
    params["auth"] = session_;
    for (;;) {
      const Xml answer = Request(false, func, params);
      if (const auto error = Error(answer); !error || error.GetProp("object") != "searching") return answer;
      std::this_thread::sleep_for(std::chrono::milliseconds(100));  // the last search for viruses ends first
    }
  }

  Page Open(const std::string& func, const StringMap& address = {}) const {
    const Xml answer = Ask(func, address);
    const auto ok = answer.GetNode("/doc/ok");
    if (!ok || !ok.Str().starts_with("func=")) return Shown(func, address, answer);
    // Some buttons only lead on.
    StringMap next = AddressFields(ok.Str());
    const std::string target = next.extract("func").mapped();
    return Open(target, next);
  }

  static Page Shown(const std::string& func, const StringMap& address, const Xml& xml) {
    Page page{func, address, xml};
    if (page.LeadsOn()) page.func = xml.GetRoot().GetProp("func");
    return page;
  }

  /// Sends a form, and the rest of its wizard.
  Xml Send(const Page& form, const StringMap& values) {
    last_ = {form.func, values};
    for (int steps = 0;; ++steps) {
      const Page next = Shown(last_.first, form.address, Ask(last_.first, last_.second));
      if (steps == 5 || !next.LeadsOn() || Error(next.xml)) return next.xml;
      last_ = {next.func, next.Filled()};
    }
  }

  // -- The walk.

  void Walk(const std::string& user) {
    Become(user);
    opened_.clear();
    const auto entries = Ask("menu", {}).GetNodes("/doc/mainmenu/node/node");
    ASSERT_GT(entries.size(), 10u) << user;
    for (const auto& entry : entries) Visit(Open(entry.GetProp("name")), {});
    // Only messages and programs lead to these.
    for (const char* func : {"paramlist.edit", "pathlist.edit", "ipdb_set_gateway"})
      VisitForm(Open(func, {{"elid", "192.0.2.77"}}), {});
  }

  void Visit(const Page& page, const Page& list) {
    if (page.Type() == "list" && ++opened_[page.func] <= 2) VisitList(page);
    if (page.Type() == "form") VisitForm(page, list);
  }

  void VisitList(Page list) {
    const auto buttons = [&](const std::string& types) {
      return list.xml.GetNodes("/doc/metadata/toolbar//toolbtn[@func][contains(' " + types +
                               " ', concat(' ', @type, ' ')) or contains(' " + types +
                               " ', concat(' ', @name, ' '))][not(contains(@func, 'happyfilter'))]");
    };
    // Each list gets a row of its own, for the forms and lists behind it.
    const StringSet before = list.Keys();
    for (const auto& button : buttons("new func filter")) {
      const Page page = Open(button.GetProp("func"), list.At(""));
      if (page.xml.GetNode("/doc/metadata/form[@action]")) continue;  // it goes to another program
      const bool known = made_.contains(page.func);
      Visit(page, list);
      if (button.GetProp("name") != "new" || known || page.Type() != "form") continue;
      made_.insert(page.func);
      if (const auto error = Error(Send(page, page.Filled())))
        ADD_FAILURE() << page.func << " wants samples: " << Words(error);
    }
    list = Open(list.func, list.address);
    std::vector<XmlNode> rows;
    for (const auto& row : list.xml.GetNodes("/doc/elem")) rows.push_back(row);
    std::ranges::stable_partition(rows, [&](const XmlNode& row) { return !before.contains(list.Key(row)); });
    for (const auto& button : buttons("edit list editlist passredirect")) {
      int left = 6;  // rows differ in what their forms show
      for (const auto& row : rows)
        if (Offers(button, row) && left-- > 0) Visit(Open(button.GetProp("func"), list.At(list.Key(row))), list);
    }
  }

  static bool Offers(const XmlNode& button, const XmlNode& row) {
    for (auto rule = button.FirstChild(); rule; rule = rule.Next())
      if (rule.IsNode() && rule.Name() == "hide")
        if (const auto cell = row.FindNode(rule.GetProp("name")); cell && cell.Str() == rule.GetProp("value"))
          return false;
    return true;
  }

  /// What a call doesn't send stays as it is.
  void ExpectUnsentStays(const Page& form, const Page& list) {
    const bool makes_row = !list.func.empty() && !form.address.contains("elid") && form.func.ends_with(".edit");
    if (makes_row || form.xml.GetNode("/doc/metadata/form[@wizard or @nosubmit='yes']")) return;
    if (SendElsewhere.contains(form.func) || !bare_.insert(form.func).second) return;
    for (const char* deed : {"delete", "restore", "reboot", "monitoring.add"})
      if (form.func.find(deed) != std::string::npos) return;
    StringMap params = form.address;
    params["sok"] = "ok";
    Ask(form.func, params);  // or it is refused
    const Page after = Open(form.func, form.address);
    for (const auto& input : form.Inputs())
      if (const std::string name = input.GetProp("name"); form.Value(name) != after.Value(name))
        ADD_FAILURE() << form.func << " as " << user_ << ", not sent: " << name << " " << Brief(form.Value(name))
                      << " becomes " << Brief(after.Value(name));
  }

  void VisitForm(const Page& form, const Page& list) {
    ExpectUnsentStays(form, list);
    AddRowSamples(form);
    // Fields that are seen at the same time are tried in one go. By the choices that show them, and their kind:
    std::map<std::pair<StringMap, std::string>, std::vector<XmlNode>> together;
    for (const auto& field : form.Texts()) {
      const std::string name = field.GetProp("name");
      StringMap values = form.Filled();
      if (!form.Reveal(field, values)) {
        hidden_.insert(form.func + " " + name);
        continue;
      }
      if (!tried_.insert(form.func + " " + name + (form.address.contains("elid") ? " of a row" : "")).second) continue;
      // A text of many lines may have lines of its own, and a repeated password follows the first one.
      const std::string kind = field.Name() == "textarea" ? "text" : name.ends_with("confirm") ? "repeated" : "";
      together[{values, kind}].push_back(field);
    }
    for (const auto& [shown, fields] : together) {
      forms_.insert(form.func);
      Try(form, list, fields, shown.first);
    }
    if (!form.xml.GetNode("/doc/metadata/form[@wizard='first' or @wizard='middle']")) return;
    // A step without texts is a choice between ways.
    StringMap values = form.Filled();
    const auto choice = form.Texts() ? XmlNode() : form.xml.GetNode("/doc/metadata/form//select");
    for (const auto& way : choice ? form.Choices(choice) : StringVector{""}) {
      if (choice) values[choice.GetProp("name")] = way;
      Visit(Shown(form.func, form.address, Ask(form.func, values)), list);
    }
  }

  /// An authority's answer has to fit the key that its row has.
  void AddRowSamples(const Page& form) {
    const bool renewal = form.func == "sslcert.prolong";
    if ((!renewal && form.func != "sslcert.csr.approve") || tried_.contains(form.func + " crt of a row")) return;
    const Page row = Open(renewal ? "sslcert.edit" : "sslcert.csr.edit", form.address);
    std::ofstream(*files_ / "tmp/key") << row.Value(renewal ? "crtkey" : "csr_pk");
    Samples[form.func + " crt"] = Sh("openssl req -x509 -key /tmp/key -subj /CN=sample.example -days 500");
  }

  // -- The trial of a form's fields.

  using Hostile = std::map<std::string, XmlNode>;

  void Try(const Page& form, const Page& list, const std::vector<XmlNode>& fields, StringMap harmless) {
    for (const auto& field : fields) {
      std::string& value = harmless[field.GetProp("name")];
      if (const auto* rare = Find(Rare, form.func, field.GetProp("name")); rare && value.empty()) value = *rare;
      const bool number = field.GetProp("check") == "int";
      const auto least = std::max<std::int64_t>(1, str::Int64(str::CGetWord(field.GetProp("checkargs"), ',')));
      if (value.empty()) value = number ? std::to_string(least) : "sample";
    }
    // One algorithm serves both keys, and the page has the other choice follow.
    for (const auto& [chosen, other] :
         {std::pair("ksk_algorithm", "zsk_algorithm"), {"zsk_algorithm", "ksk_algorithm"}})
      if (harmless.contains(chosen) && harmless[chosen] != form.Value(chosen)) harmless[other] = harmless[chosen];
    const bool filter = form.func.ends_with(".filter"), has_list = !list.func.empty();
    const bool of_row = form.address.contains("elid");
    const auto tried_before = [&](const std::string& name) {
      if (const auto field = Twins.find(form.func + " " + name); field != Twins.end())
        return tried_.contains(field->second);
      const auto twin = Twins.find(form.func);
      if (twin == Twins.end() && !of_row) return false;
      return tried_.contains((twin == Twins.end() ? form.func : twin->second) + " " + name);
    };
    const auto elsewhere = SendElsewhere.find(form.func);
    // Other lists, such as that of problems, get rows by themselves.
    const bool makes_rows = has_list && !filter && list.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='new']");
    const StringSet before = makes_rows ? Open(list.func, list.address).Keys() : StringSet();
    bool works = Hopeless.contains(form.func), changed = false;
    StringSet strict;   // fields that take no letters: they would refuse most other texts for the same reason
    StringSet lenient;  // those that take all of the code
    for (const auto& attack : Attacks) {
      Hostile hostile;
      if (elsewhere != SendElsewhere.end() && !elsewhere->second.empty())
        harmless[elsewhere->second] = "sample" + std::to_string(sent_);
      StringMap values = harmless;
      for (const auto& field : fields) {
        const std::string name = field.GetProp("name");
        const bool known = strict.contains(name) && attack.text.find('z') != std::string::npos;
        if (attack.part && lenient.contains(name)) continue;
        if (!attack.again && (known || tried_before(name))) continue;
        hostile[name] = field;
        values[name] = str::Replace(attack.text, "@", harmless.at(name));
      }
      if (hostile.empty()) continue;
      sent_ += int(hostile.size());
      std::string what = form.func + " as " + user_ + ", " + attack.name + ": ";
      // With its harmless values the form has to work: or it was refused for another reason than a field's text.
      const bool taken = SendUntilTaken(what, form, harmless, values, hostile, works);
      if (&attack == Attacks)
        for (const auto& field : fields)
          if (!hostile.contains(field.GetProp("name"))) strict.insert(field.GetProp("name"));
      if (!taken) continue;
      if (attack.name == std::string("code"))
        for (const auto& [name, field] : hostile) lenient.insert(name);
      works = true;
      taken_ += int(hostile.size());
      for (const auto& [name, field] : hostile) what += name + " ";
      if (form.func == "usrparam") Become(user_);  // a new password ends all sessions
      if (!hostile.empty()) ExpectUnharmed(what, fields.front().Name() == "textarea");

      if (elsewhere != SendElsewhere.end()) continue;
      std::string made;  // the key of a new row, or the new key of this one
      if (has_list) {
        const Page now = Open(list.func, list.address);
        if (Error(now.xml)) ADD_FAILURE() << what << "its list fails: " << Words(Error(now.xml));
        for (const auto& key : now.Keys())
          if (makes_rows && !before.contains(key) && (made.empty() || key.find("zz") != std::string::npos)) made = key;
      }
      const Page again = Open(form.func, made.empty() ? form.address : list.At(made));
      if (!form.LeadsOn())
        for (const auto& [name, field] : hostile) ExpectShown(what, again, field, values[name]);

      if (form.func == "usrparam") {
        StringMap back = harmless;
        back["old_passwd"] = values["passwd"];
        ExpectTakenBack(what, Ask(form.func, back));
        Become(user_);
      } else if (made.empty()) {
        changed = !form.LeadsOn();
      } else if (!of_row || form.func == "db.localupload") {  // under another name a new database is made
        StringMap row = list.At(made);
        row["sok"] = "ok";  // some ask before
        ExpectTakenBack(what, Ask(list.func + ".delete", row));
      } else {
        ExpectTakenBack(what, Ask(form.func, Page{form.func, again.address, form.xml}.Filled()));
      }
    }
    StringMap former = form.Filled();
    if (filter) former["drop"] = "on";
    if (changed) ExpectTakenBack(form.func + ": ", Ask(form.func, former));
  }

  /// Sends the values. Each field at which they are refused gets its harmless value instead, until the form is taken:
  /// or, if it is known to work, until no field is hostile any more.
  bool SendUntilTaken(const std::string& what, const Page& form, const StringMap& harmless, StringMap& values,
                      Hostile& hostile, bool works) {
    for (;;) {
      for (const auto& [name, value] : values)
        if (const auto repeated = values.find(Repeated(name));
            !hostile.contains(Repeated(name)) && repeated != values.end())
          repeated->second = value;
      const Xml answer = Send(form, values);
      const auto error = Error(answer);
      if (fs::remove_all(*files_ / "tmp/zzmarker")) ADD_FAILURE() << what << "the marker is there";
      if (!error) return true;
      const std::string at = RefusedField(error, hostile);
      const auto judged = [&](const auto& field) { return Judged.contains(form.func + " " + field.first); };
      if (at.empty() && std::ranges::any_of(hostile, judged)) {
        for (const auto& field : hostile)
          if (judged(field)) values[field.first] = harmless.at(field.first);
        std::erase_if(hostile, judged);
        if (hostile.empty() && works) return false;
        continue;
      }
      if (at.empty()) {
        std::string names;
        for (const auto& [name, field] : hostile) names += " " + name;
        ADD_FAILURE() << what << "refused, but not at its field: " << Words(error) << " Fields:" << names;
        return false;
      }
      if (const std::string said = error.FindNode("msg") ? error.FindNode("msg").Str() : "";
          said.find(' ') == std::string::npos || said.find("__") != std::string::npos)
        ADD_FAILURE() << what << at << " is refused without words: " << Words(error);
      values[at] = harmless.at(at);
      hostile.erase(at);
      if (hostile.empty() && works) return false;
    }
  }

  /// The field that repeats this one, a password.
  static std::string Repeated(const std::string& name) {
    if (name == "arch_password") return "arch_confirm";
    return name.ends_with("passwd") && name != "old_passwd" ? name.substr(0, name.size() - 6) + "confirm" : "";
  }

  /// The field that the refusal names, or at which the page that a browser gets has the reason.
  std::string RefusedField(const XmlNode& error, const Hostile& hostile) const {
    const auto input = error.FindNode("param[@name='input']");
    for (const std::string& told : {input ? input.Str() : "", error.GetProp("object")})
      if (hostile.contains(told)) return told;
    StringMap values = last_.second;
    values["auth"] = session_;
    const std::string page = Raw(false, last_.first, values);
    for (const auto& [name, field] : hostile)
      if (page.find("id=\"field-" + field.Parent().GetProp("name") + "\" class=\"field bad") != std::string::npos)
        return name;
    return "";
  }

  static void ExpectTakenBack(const std::string& what, const Xml& answer) {
    if (Error(answer)) ADD_FAILURE() << what << "it can't be taken back: " << Words(Error(answer));
  }

  static void ExpectShown(const std::string& what, const Page& form, const XmlNode& field, const std::string& typed) {
    const std::string name = field.GetProp("name");
    if (Error(form.xml)) {
      ADD_FAILURE() << what << "its form fails: " << Words(Error(form.xml));
      return;
    }
    // Some are asked only of a new row.
    if (field.GetProp("type") == "password" || !form.xml.GetNode("/doc/metadata/form//field/*[@name='" + name + "']"))
      return;
    const std::string shown = form.Value(name);
    // In a text of many lines a browser puts the carriage returns in by itself.
    if (shown == typed || (field.Name() == "textarea" && shown == str::Replace(typed, "\r", ""))) return;
    if (!Normalised.contains(form.func + " " + name))
      ADD_FAILURE() << what << Brief(typed) << " is shown as " << Brief(shown);
  }

  void ExpectUnharmed(const std::string& what, bool may_have_lines) {
    // Root's scripts read the panel's settings by their lines.
    if (HasLineOfItsOwn(*files_ / (testkit::PanelDir().substr(1) + "/etc/panvera.conf")))
      ADD_FAILURE() << what << "a line of its own in the panel's settings";
    for (const auto& daemon : Daemons) {
      bool written = false;
      for (const char* place : daemon.places)
        for (const auto& file : files_->Written(place)) {
          written = true;
          if (!may_have_lines && HasLineOfItsOwn(file)) ADD_FAILURE() << what << "a line of its own in " << file;
        }
      if (!written) continue;
      EXPECT_TRUE(Soon(daemon.test)) << what;
    }
  }

  /// Not that of a mail alias, which is one more name in a list.
  static bool HasLineOfItsOwn(const fs::path& file) {
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);)
      if (line.starts_with("zzmark") && line.find_first_of("@:.") != 6) return true;
    return false;
  }

  std::unique_ptr<Files> files_;
  std::string user_, session_;
  std::pair<std::string, StringMap> last_;  // the function and the values that were sent last
  std::map<std::string, int> opened_;
  StringSet made_, forms_, tried_, hidden_, bare_;
  int logins_ = 0, sent_ = 0, taken_ = 0;
};

TEST_F(Fields, RefuseHostileTextOrKeepItAsText) {
  files_ = std::make_unique<Files>(system().Pid());
  ReachCore();
  Sh(R"(printf '#!/bin/sh\n: >/tmp/zzmarker\n' >/usr/bin/zzmark && chmod 755 /usr/bin/zzmark)");
  Sh("ln -sf true /usr/bin/clamscan");                          // a search for viruses can then be scheduled
  Sh("ln -sf /bin/true /usr/sbin/nft");                         // the firewall's package is not among the trials'
  Sh("sed -i 's/^hosts:.*/hosts: files/' /etc/nsswitch.conf");  // other names are unknown without a wait
  Sh("systemctl stop cron");                                    // it is a job's purpose to be run, as its owner
  Must("user.edit sok=ok name=bob passwd=" + Secret + " limit_cgi=on limit_php_mode_fcgi_nginxfpm=on " + Unlimited);
  AsRoot("admin.edit", {{"sok", "ok"}, {"name", "ada"}, {"passwd", Secret}});
  AsRoot("backup2.settings",
         {{"sok", "ok"}, {"enabled", "on"}, {"storage_type", "stype_local"}, {"path_local", "/srv/backups"}});
  AddUser("gone");
  Sh("sbin/backup2 --user gone --date 2026-01-04 && sbin/backup2 --user bob --date 2026-01-04");
  Must("user.delete elid=gone");
  // What other lists need, wherever the menu has them.
  for (const char* func : {"webdomain.edit", "emaildomain.edit"})
    AsRoot(func, {{"sok", "ok"}, {"su", "bob"}, {"name", "bob.example"}});
  Samples["sslcert.setcrt key"] = Sh("openssl genrsa 2>/dev/null | tee /tmp/key");
  Samples["sslcert.setcrt crt"] = Samples["cacrt"] = Sh("openssl req -x509 -key /tmp/key -subj /CN=sample.example");
  Sh("echo 'CREATE TABLE t (n INT);' >/var/www/bob/data/dump.sql && chown bob: /var/www/bob/data/dump.sql");
  Sh("echo 127.0.0.1 near.example >>/etc/hosts; mysql -e \"CREATE USER administrator@'%' IDENTIFIED BY '" + Secret +
     "'; GRANT ALL ON *.* TO administrator@'%' WITH GRANT OPTION\"");
  Samples["slaveserver.edit password"] = RootPassword;
  // The older backups, with a storage of each kind that can be here.
  AsRoot("ftp.user.edit", {{"sok", "ok"}, {"su", "bob"}, {"name", "storage"}, {"passwd", Secret}, {"home", "/"}});
  Sh("echo 'Option EnableOldBackup' >>etc/panvera.conf");
  Restart();
  AsRoot("backup.storages.edit", {{"sok", "ok"}, {"type", "local"}, {"name", "first"}, {"path", "/srv/first"}});
  Sh("sbin/webgated 127.0.0.1 1500");
  const testkit::Service numarel(
      [](const auto&) {
        return testkit::Service::Answer{"<doc><axo>numarel</axo><user name=\"sample\" level=\"16\"/><ok/></doc>"};
      },
      {.port = 1501, .certificate = testkit::Certificate("localhost"), .system = system().Pid()});
  for (const auto& daemon : Daemons) {
    for (const char* place : daemon.places) files_->Written(place);
    ASSERT_TRUE(Soon(daemon.test));
  }

  for (const char* user : {"bob", "ada", "root"}) Walk(user);

  std::cout << forms_.size() << " forms, " << tried_.size() << " fields, " << sent_ << " values, " << taken_
            << " taken\n";
  for (const auto& field : hidden_)
    if (!Unseen.contains(field) && !tried_.contains(field) && !tried_.contains(field + " of a row"))
      ADD_FAILURE() << "nothing shows " << field;
  EXPECT_GT(tried_.size(), 300u) << "the walk has lost its way";
}

}  // namespace
