// Every text field that the menus lead to gets text that would be code somewhere, from the lowest level that sees it.
// It is refused at its field; or it is shown as it was typed, the daemons accept their files, and nothing was run.
//
// A new form is found by itself. If it can't be sent with what it opens with, it needs a row in Samples.
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <vector>

#include "hosting.h"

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
} Attacks[] = {
    {"line feed", "@\nzzmark", true},
    {"carriage return", "@\rzzmark"},
    {"semicolon", "@;zzmark;"},
    {"single quote", "@'zzmark"},
    {"double quote", "@\"zzmark", true},
    {"substitution", "@$(zzmark)"},
    {"backquotes", "@`zzmark`"},
    {"dots", "../../../../../../../../tmp/zzmarker", true},
    {"template", "@[% $NAME %]"},
    {"dash", "-@"},
    {"length", "@" + std::string(10000, 'z')},
};

/// What a person would enter where a form opens empty, by "FORM FIELD" or by "FIELD".
const StringMap Samples = {
    {"address", "friend@far.example"},
    {"address_from", "friend@far.example"},
    {"address_to", "friend@far.example"},
    {"analyzer_confirm", Secret},
    {"analyzer_passwd", Secret},
    {"city", "Sample"},
    {"code", "US"},
    {"confirm", Secret},
    {"crt", "sample"},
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
    {"key", "sample"},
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
    {"blacklist.edit name", "black.example"},
    {"db.users.edit username", "second"},
    {"dnsbl.edit name", "list.example"},
    {"domain.edit name", "zone.example"},
    {"domain.record.edit ds_digest", std::string(40, 'a')},
    {"domain.record.edit ds_key_tag", "1"},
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
    {"ipaddrlist.edit name", "192.0.2.9"},
    {"ipdb.addr.edit ip", "192.0.2.21"},
    {"ipdb.edit gateway", "192.0.2.2"},
    {"ipdb.edit netmask", "255.255.255.0"},
    {"ipdb.edit range", "192.0.2.20-192.0.2.30"},
    {"scheduler.edit command", "true"},
    {"slaveserver.edit url", "https://127.0.0.1:9/"},
    {"user.add.user name", "wizard"},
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
    {"scheduler.prop path", "/usr/bin"},
    {"webdomain.edit aliases", "alias.example"},
};

/// Fields that show another spelling of what was typed, and why.
const StringSet Normalised = {
    // A path begins with a slash.
    "webdomain.redirect.edit path",
    "webdomain.error.edit uri",
    "ftp.user.edit home",
    // Any blank parts the names of a list.
    "email.edit aliases",
    // A domain ends with a dot.
    "ipdb.settings specdomain",
};

/// Forms that can't succeed here, so that any refusal will do.
const StringSet Hopeless = {
    "slaveserver.edit",
    "numarel",         // there is no other server
    "db.server.edit",  // nor one for databases
    "sslcert.setcrt",
    "sslcert.csr.approve",
    "sslcert.prolong",  // nor an authority
    "letsencrypt.generate",
    "totp",
    "db.upload",
    "db.localupload",  // they want a telephone, or a dump
    "firewall.edit",   // nftables isn't installed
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
    {{"etc/logrotate.d"}, "logrotate -d /etc/logrotate.conf"},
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
      std::string value = Value(name);
      if (const auto* sample = Find(Samples, func, name);
          sample && value.empty() && !func.ends_with(".filter") && Choices(input).empty())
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
  // -- Talking to the core, without a process for each of some thousand requests.

  static std::string Raw(bool as_root, const std::string& func, const StringMap& params) {
    std::string query = "func=" + func;
    for (const auto& [name, value] : params) query += "&" + name + "=" + str::url::Encode(value);
    const std::string answer = axo_client::Connect("panvera", as_root)->Ask(query, "192.0.2.2");
    if (answer.empty()) throw std::runtime_error("the core has ended at " + Brief(query));
    return answer;
  }

  static Xml Request(bool as_root, const std::string& func, StringMap params) {
    params["out"] = "devel";
    const std::string answer = Raw(as_root, func, params);
    const auto begin = answer.find("<doc");
    return axo_xml::XmlString(begin == std::string::npos ? "<doc/>" : answer.substr(begin));  // or it is a download
  }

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
    return Request(false, func, params);
  }

  Page Open(const std::string& func, const StringMap& address = {}) const {
    return Shown(func, address, Ask(func, address));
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

  /// Whether the page that a browser gets for the form that was last refused has the reason at that field.
  bool Marks(const XmlNode& field) const {
    StringMap values = last_.second;
    values["auth"] = session_;
    const std::string marked = "id=\"field-" + field.Parent().GetProp("name") + "\" class=\"field bad";
    return Raw(false, last_.first, values).find(marked) != std::string::npos;
  }

  // -- The walk.

  void Walk(const std::string& user) {
    Become(user);
    opened_.clear();
    const auto entries = Ask("menu", {}).GetNodes("/doc/mainmenu/node/node");
    ASSERT_GT(entries.size(), 10u) << user;
    for (const auto& entry : entries) Visit(Open(entry.GetProp("name")), {});
  }

  void Visit(const Page& page, const Page& list) {
    if (page.Type() == "list" && ++opened_[page.func] <= 2) VisitList(page);
    if (page.Type() == "form") VisitForm(page, list);
  }

  void VisitList(Page list) {
    const auto buttons = [&](const std::string& types) {
      return list.xml.GetNodes("/doc/metadata/toolbar//toolbtn[@func][contains(' " + types +
                               " ', concat(' ', @type, ' '))][not(contains(@func, 'happyfilter'))]");
    };
    // Each list gets a row of its own, for the forms and lists behind it.
    const StringSet before = list.Keys();
    for (const auto& button : buttons("new func filter")) {
      const Page page = Open(button.GetProp("func"), list.At(""));
      const bool known = made_.contains(page.func);
      Visit(page, list);
      if (button.GetProp("name") != "new" || known || Hopeless.contains(page.func) || page.Type() != "form") continue;
      made_.insert(page.func);
      if (const auto error = Error(Send(page, page.Filled())))
        ADD_FAILURE() << page.func << " wants samples: " << Words(error);
    }
    list = Open(list.func, list.address);
    std::vector<XmlNode> rows;
    for (const auto& row : list.xml.GetNodes("/doc/elem")) rows.push_back(row);
    std::ranges::stable_partition(rows, [&](const XmlNode& row) { return !before.contains(list.Key(row)); });
    for (const auto& button : buttons("edit list editlist")) {
      // Each value would restart the database server, which also has the last word on what is shown.
      if (button.GetProp("func") == "db.server.settings") continue;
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

  void VisitForm(const Page& form, const Page& list) {
    for (const auto& field : form.Texts()) {
      const std::string name = field.GetProp("name");
      StringMap values = form.Filled();
      if (!form.Reveal(field, values)) continue;
      if (!tried_.insert(form.func + " " + name + (form.address.contains("elid") ? " of a row" : "")).second) continue;
      forms_.insert(form.func);
      if (const auto* rare = Find(Rare, form.func, name); rare && values[name].empty()) values[name] = *rare;
      if (values[name].empty()) values[name] = "sample";
      if (name.starts_with("zsk_")) values["ksk_algorithm"] = values["zsk_algorithm"];  // as the page does
      Try(form, list, field, values);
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

  // -- The trial of a field.

  void Try(const Page& form, const Page& list, const XmlNode& field, const StringMap& harmless) {
    const std::string name = field.GetProp("name");
    const bool filter = form.func.ends_with(".filter"), has_list = !list.func.empty();
    // Other lists, such as that of problems, get rows by themselves.
    const bool makes_rows = has_list && !filter && list.xml.GetNode("/doc/metadata/toolbar//toolbtn[@name='new']");
    const StringSet before = makes_rows ? Open(list.func, list.address).Keys() : StringSet();
    bool changed = false;
    const bool repeated = form.address.contains("elid") && tried_.contains(form.func + " " + name);
    for (const auto& attack : Attacks) {
      if (repeated && !attack.again) continue;
      const std::string what = form.func + " " + name + " as " + user_ + ", " + attack.name + ": ";
      const std::string typed = str::Replace(attack.text, "@", harmless.at(name));
      StringMap values = harmless;
      values[name] = typed;
      if (name == "passwd") values["confirm"] = typed;
      ++sent_;
      if (const auto error = Error(Send(form, values))) {
        if (error.GetProp("object") != name && !Hopeless.contains(form.func) && !Marks(field))
          ADD_FAILURE() << what << "refused, but not at its field: " << Words(error);
        ExpectUnharmed(what, field, false);
        continue;
      }
      ++taken_;
      if (form.func == "usrparam" && name == "passwd") {
        Become(user_);
        StringMap back = harmless;
        back["old_passwd"] = typed;
        ExpectTakenBack(what, Ask(form.func, back));
        Become(user_);
      }
      ExpectUnharmed(what, field, true);

      std::string made;  // the key of a new row, or the new key of this one
      if (has_list) {
        const Page now = Open(list.func, list.address);
        if (Error(now.xml)) ADD_FAILURE() << what << "its list fails: " << Words(Error(now.xml));
        for (const auto& key : now.Keys())
          if (makes_rows && !before.contains(key) && (made.empty() || key.find("zz") != std::string::npos)) made = key;
      }
      const bool is_new = !made.empty() && !form.address.contains("elid");
      const Page again = Open(form.func, made.empty() ? form.address : list.At(made));
      if (!form.LeadsOn()) ExpectShown(what, again, field, typed);

      if (made.empty())
        changed = !form.LeadsOn() && field.GetProp("type") != "password";
      else if (is_new)
        ExpectTakenBack(what, Ask(list.func + ".delete", list.At(made)));
      else
        ExpectTakenBack(what, Ask(form.func, Page{form.func, again.address, form.xml}.Filled()));
    }
    StringMap former = form.Filled();
    if (filter) former["drop"] = "on";
    if (changed) ExpectTakenBack(form.func + " " + name + ": ", Ask(form.func, former));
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

  /// After a refusal the daemons' files are looked at with those of the next value that is taken.
  void ExpectUnharmed(const std::string& what, const XmlNode& field, bool taken) {
    if (fs::remove_all(*files_ / "tmp/zzmarker")) ADD_FAILURE() << what << "the marker is there";
    if (!taken) return;
    for (const auto& daemon : Daemons) {
      bool written = false;
      for (const char* place : daemon.places)
        for (const auto& file : files_->Written(place)) {
          written = true;
          if (field.Name() != "textarea" && HasLineOfItsOwn(file))
            ADD_FAILURE() << what << "a line of its own in " << file;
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
  StringSet made_, forms_, tried_;
  int logins_ = 0, sent_ = 0, taken_ = 0;
};

TEST_F(Fields, RefuseHostileTextOrKeepItAsText) {
  files_ = std::make_unique<Files>(system().Pid());
  fs::remove_all("tmp");
  fs::create_directory_symlink(*files_ / (testkit::PanelDir().substr(1) + "/tmp"), "tmp");  // the core's sockets
  Sh(R"(printf '#!/bin/sh\n: >/tmp/zzmarker\n' >/usr/bin/zzmark && chmod 755 /usr/bin/zzmark)");
  Sh("ln -sf true /usr/bin/clamscan");  // a search for viruses can then be scheduled
  Sh("systemctl stop cron");            // it is a job's purpose to be run, as its owner
  Must("user.edit sok=ok name=bob passwd=" + Secret + " limit_cgi=on limit_php_mode_fcgi_nginxfpm=on " + Unlimited);
  AsRoot("admin.edit", {{"sok", "ok"}, {"name", "ada"}, {"passwd", Secret}});
  // What other lists need, wherever the menu has them.
  for (const char* func : {"webdomain.edit", "emaildomain.edit"})
    AsRoot(func, {{"sok", "ok"}, {"su", "bob"}, {"name", "bob.example"}});
  for (const auto& daemon : Daemons) {
    for (const char* place : daemon.places) files_->Written(place);
    ASSERT_TRUE(Soon(daemon.test));
  }

  for (const char* user : {"bob", "ada", "root"}) Walk(user);

  std::cout << forms_.size() << " forms, " << tried_.size() << " fields, " << sent_ << " values, " << taken_
            << " taken\n";
  EXPECT_GT(tried_.size(), 300u) << "the walk has lost its way";
}

}  // namespace
