// Customers and administrators change sites in any order. After every few steps all names and files are asked for, and
// held against what the panel's pages promise. Other steps, and more of them: SEED=7 STEPS=200 ./test web.promises
#include <libaxo/axotypes.h>
#include <tvocommonbase/datapass/tests/transfers.h>
#include <web/php/tests/php.h>

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <random>
#include <sstream>

namespace {

using testkit::Quote;

// The one PHP mode in which nginx needs no Apache; IsApaches goes by it.
constexpr char Fpm[] = "php_mode_fcgi_nginxfpm";

// One set-up of web servers. `software` lists what to install (+) and remove (-), and `php_modes`
// the modes that SetRights grants and Save chooses from.
struct SetUp {
  const char *name, *software;
  StringSet php_modes;
  std::string other;  // a web server that can come and go beside it
};

// googletest finds this by the type's namespace and prints the name; without it a failure would
// show the bytes of the struct.
void PrintTo(const SetUp& set_up, std::ostream* out) {
  *out << set_up.name;
}

// The names aren't only for show: Save and IsApaches compare them as text, so a new name has to be
// changed there too.
const SetUp SetUps[] = {
    {"Apache", "+httpd-itk +php -phpfpm -nginx", {"php_mode_mod", "php_mode_cgi"}, "nginx"},
    {"NginxBeforeApache", "+httpd-itk +nginx +php +phpfpm", {"php_mode_mod", "php_mode_cgi", Fpm}, ""},
    {"Nginx", "+nginx +php +phpfpm -httpd-itk", {Fpm}, "httpd-itk"},
};

// What each site has. A page, or what a script prints, says whose it is and where it lies. Visitors never read SOURCE
// or FOREIGN, nor STRANGERS, which only a picture prints that is run.
constexpr char Tree[] = R"sh(
mkdir -p .git app cgi-bin closed/in private/in shop && rm -f out out.txt index.html
for file in index.html page.html page.shtml a.png shop/index.html closed/secret.html closed/secret.png \
    closed/in/secret.txt private/a.html private/in/a.png private/a.sql; do
  echo "[$site] /$file <!--#include virtual=\"/closed/secret.html\" -->" >$file
done
for file in run.php app/index.php shop/run.php closed/secret.php; do
  echo "<?php /* SOURCE */ echo '[$site] /$file ', 'by ', posix_getpwuid(posix_geteuid())['name'], '. ',
    ini_get('memory_limit'), '.';" >$file
done
for file in run.cgi run.pl run.py cgi-bin/run cgi-bin/run.cgi shop/run.cgi closed/run.cgi; do
  printf '#!/bin/sh\n# SOURCE\nprintf "Content-Type: text/plain\\n\\n[%s] /%s by $(id -un)."\n' $site $file >$file
  chmod 755 $file
done
for file in photo.php.jpg photo.php.docx photo.cgi.jpg; do echo "<?php echo 'STRANGER', 'S'; ?>" >$file; done
printf 'Require all denied\n# SOURCE\n' >private/.htaccess
echo 'ann:SOURCE' | tee .htpasswd .env .git/config app/index.php~ run.php.bak RUN.PHP >error_log
echo '; SOURCE' >.user.ini
echo 'Sorry' >error.html
echo 'FOREIGN' >~/foreign.txt
ln -s /var/www/$other/data/foreign.txt out.txt
ln -s /var/www/$other/data out
ln -sfn . way # automatic subdomains need such links, and leave them behind
)sh";
// Split at blanks by Questions. Besides what Tree makes there are files that must stay hidden, and
// one path for which there is no file.
constexpr char Paths[] =
    "/ /index.html /page.html /page.shtml /a.png /shop/ /closed/secret.html /closed/secret.png /closed/in/secret.txt "
    "/private/a.html /private/in/a.png /private/a.sql /run.php /app/ /shop/run.php /closed/secret.php /run.cgi /run.pl "
    "/run.py /cgi-bin/run /cgi-bin/run.cgi /shop/run.cgi /closed/run.cgi /photo.php.jpg /photo.php.docx /photo.cgi.jpg "
    "/private/.htaccess /.htaccess /.htpasswd /error_log /.user.ini /.env /.git/config "
    "/app/index.php~ /run.php.bak /RUN.PHP /out.txt /out/foreign.txt /nothing.html";

const StringSet Names = {"a.example", "sub.a.example", "de.sub.a.example", "b.example", "sub.b.example"};

// Keeps a small model of the sites beside the real panel. Step changes both, ReadStates brings the
// model up to date from the panel's database, and Faults compares what the servers answer with
// what the model allows.
class Promises : public datapass::tests::Transfers<web::tests::PhpTest>, public testing::WithParamInterface<SetUp> {
 protected:
  static void SetUpTestSuite() { ServePhp("+httpd-itk +php", ""); }

  // Begins from a clean state, whatever earlier tests have left. All choices come from the one
  // seeded generator, so the same seed and number of steps make the same choices as long as the
  // panel replies alike.
  void Play(unsigned seed, int steps) {
    random_.seed(seed);
    // Call and not Try: most of these sites may not exist, and a refusal here is no part of the
    // story told on failure.
    for (const std::string& name : Names) Call("webdomain.delete elid=" + name);
    Sh("rm -rf /var/www/{bob,eve}/data/{www/*,apart}");
    Software(GetParam().software);
    for (const std::string user : {"bob", "eve"}) {
      Call("user.resume elid=" + user);
      SetRights(user, "on", "on");
    }
    for (int i = 1; i <= steps; ++i) {
      Step();
      // Asks after every fourth step and after the last one: with 10 steps after 4, 8 and 10.
      if (i % 4 != 0 && i != steps) continue;
      const std::string faults = Faults();
      if (!faults.empty()) FAIL() << faults << "\nseed " << seed << " after" << steps_;
    }
  }

 private:
  // What is known of one site. Owner, aliases and `fields` are read back from the panel;
  // `redirects`, `closed` and `is_sorry` are kept by the steps themselves, and so change only when
  // a request has succeeded.
  struct Site {
    std::string owner;
    StringSet aliases, redirects;
    std::map<std::string, bool> closed;  // folders with a password, and whether it lets ann in
    bool is_sorry = false;               // has a page for addresses that aren't there
    StringMap fields;

    // A field that hasn't been read yet equals nothing, not even an empty value.
    bool Is(const std::string& field, const std::string& value = "on") const {
      const auto at = fields.find(field);
      return at != fields.end() && at->second == value;
    }
    // Needs `fields` as ReadStates fills them; before that, `at` throws.
    bool IsOn(const std::string& address) const { return fields.at("ipaddrs").find(address) != std::string::npos; }
    bool HasName(const std::string& name) const { return aliases.contains(name); }
  };

  // The bound must not be 0, so lists to choose from must not be empty.
  size_t Below(size_t bound) { return random_() % bound; }

  // A braced list has no type to deduce, so the default lets callers write Any({"a", "b"}). The
  // result is a copy, since such a list ends with the call.
  template <class List = StringSet>
  typename List::value_type Any(const List& list) {
    return *std::next(list.begin(), Below(list.size()));
  }

  std::string OnOff() { return Below(2) ? "on" : "off"; }

  // A refusal is no fault, as random steps often ask for what isn't allowed. It is noted with its
  // first line, and callers change the model only on true.
  bool Try(const std::string& request) {
    const auto reply = Call(request);
    steps_ += "\n  " + request;
    if (reply.code != 0) steps_ += " (refused: " + reply.text.substr(0, reply.text.find('\n')) + ")";
    return reply.code == 0;
  }

  static std::string Field(const std::string& site, const std::string& field) {
    return Value("webdomain.edit elid=" + site, "string(/doc/" + field + ")");
  }

  // -- The steps.

  void Step() {
    // With fewer than two sites a new one is always tried, so the choice below never meets an
    // empty map. Later it is one step in twelve.
    if (sites_.size() < 2 || Below(12) == 0) return AddSite();
    auto& [name, site] = *std::next(sites_.begin(), Below(sites_.size()));
    // The numbers are weights: three of twenty go to passwords, and 16 to 19 fall to the default,
    // an ordinary save. Where Below(3) guards a step, it is done in one of three cases only, as
    // those steps change much at once.
    switch (Below(20)) {
      case 0:
        // `name` and `site` refer into the erased entry, so nothing may use them afterwards.
        if (Try("webdomain.delete elid=" + name)) sites_.erase(name);
        return;
      case 1:
      case 2:
        // The model isn't changed here: ReadStates finds out by `active`, which also covers a
        // suspended owner.
        Try("webdomain." + Any({"suspend", "resume"}) + " elid=" + name);
        return;
      case 3:
        Try("user." + Any({"suspend", "resume"}) + " elid=" + site.owner);
        return;
      case 4:
        return SetRights(site.owner, OnOff(), OnOff());
      case 5:
      case 6:
      case 7:
        return Protect(name, site, Any({"/closed", "/", "/shop", "/cgi-bin", "/closed/in"}));
      case 8:
        return Redirect(name, site, Any({"/old/", "/a.png", "/shop/"}));
      case 9:
        return AddErrorPage(name, site);
      case 10:
        return WriteHtaccess(name, site);
      case 11:
        return Below(3) ? void() : HandOver(name, site);
      case 12:
        return Below(3) ? void() : ChangeServers();
      case 13:
        return SaveSideBySide();
      case 14:
        return SetMemory(site.owner);
      case 15:
        return Below(3) ? void() : ReplaceOwner(site.owner);
      default:
        // Half of the saves are made as the owner, whose rights may be narrower than the
        // administrator's.
        Try(Save(name, site, "elid=" + name + (Below(2) ? " su=" + site.owner : "")));
    }
  }

  void SetRights(const std::string& user, const std::string& cgi, const std::string& php) {
    std::string request = "user.edit sok=ok limit_webdomains= limit_ssl=on elid=" + user + " limit_cgi=" + cgi;
    for (const std::string& mode : GetParam().php_modes) request += " limit_" + mode + "=" + php;
    Try(request);
  }

  void AddSite() {
    const std::string name = Any(Names);
    // A name that is taken makes this step an empty one, which still counts as a step.
    if (sites_.contains(name)) return;
    Site site;
    site.owner = Any({"bob", "eve"});
    // One site in three gets a folder of its own choice. With www/a.example/ it can lie inside the
    // folder of another site, the case that LiesInClosed is for.
    const std::string home = Below(3) ? "" : " home=" + Any({"apart/", "www/apart/", "www/a.example/"}) + name;
    if (!Try(Save(name, site, "name=" + name + " 'cgi_ext=.cgi .pl .py' owner=" + site.owner + home))) return;
    // Its `fields` stay empty until the next ReadStates, so Save treats it as new until then.
    sites_[name] = site;
    const std::string other = site.owner == "bob" ? "eve" : "bob";
    // Run as the owner, so that the files are his. `other` is the user to whose data the links
    // `out` and `out.txt` lead.
    As(site.owner, "site=" + name + " other=" + other + "; cd ~" + Field(name, "docroot") + Tree);
  }

  /// A request that changes some of the site's fields.
  std::string Save(const std::string& name, const Site& site, std::string request) {
    StringMap changed;
    const bool is_new = site.fields.empty(), has_apache = GetParam().name != std::string("Nginx");
    if (Below(2)) changed = {{"php", OnOff()}, {"php_mode", Any(GetParam().php_modes)}};
    // CGI is never asked for where nginx is alone.
    if (Below(2) && has_apache) changed["cgi"] = OnOff();
    if (Below(3) == 0) changed.insert({{"secure", OnOff()}, {"redirect_http", OnOff()}, {"hsts", OnOff()}});
    // A new site always gets its addresses here; an older one changes them in one save of four.
    if (Below(4) == 0 || is_new) changed["ipaddrs"] = Any({"192.0.2.1", "192.0.2.1 2001:db8::1", "2001:db8::1"});
    if (Below(4) == 0) changed["ssi"] = OnOff();
    if (Below(4) == 0) changed["srv_cache"] = OnOff();
    if (Below(6) == 0) changed.insert({{"log_access", OnOff()}, {"log_error", OnOff()}, {"srv_gzip", OnOff()}});
    if (Below(6) == 0) changed["ssl_port"] = Any({"443", "8443"});
    if (Below(6) == 0) changed["dirindex"] = Any({"index.html", "index.php index.html", "page.html"});
    if (Below(2)) changed["autosubdomain"] = Any({"off", "autosubdomain_dir", "autosubdomain_subdir"});
    // Replaces the subdomain mode drawn above, which a plain `insert` would leave in place:
    // `foreground` is tried together with subdomains off.
    if (Below(10) == 0) changed.insert_or_assign("autosubdomain", "off"), changed["foreground"] = OnOff();
    if (Below(3) == 0 || is_new) {
      // Creates the field even if no alias is drawn below, so a save can also take all aliases
      // away.
      changed["aliases"];
      // Every site may ask for alias.example, so two of them can want the same name.
      for (const std::string& alias : {"www." + name, "*." + name, std::string("alias.example")})
        if (Below(2)) changed["aliases"] += alias + " ";
    }
    for (const auto& [field, value] : changed) request += " " + field + "=" + Quote(value);
    return "webdomain.edit sok=ok " + request;
  }

  /// Several clients change sites at once.
  void SaveSideBySide() {
    // The commands run in the background of one shell, and `wait` holds the next step back until
    // all are done. Only saves, suspensions and resumptions are mixed, whose results ReadStates
    // can read back, for nobody can tell here which came last.
    std::string line;
    for (int i = 0; i < 5; ++i) {
      const auto& [name, site] = *std::next(sites_.begin(), Below(sites_.size()));
      const std::string call =
          Below(4) ? Save(name, site, "elid=" + name) : "webdomain." + Any({"suspend", "resume"}) + " elid=" + name;
      line += "sbin/axoctl -m panvera " + call + " &\n";
    }
    steps_ += "\n  at once:\n" + line + InPanel(line + "wait").text;
  }

  void Protect(const std::string& name, Site& site, const std::string& folder) {
    // A folder goes round between three states: without a password, closed but open to ann, and
    // closed to ann as well, as her entry is suspended. From the last two it can also lose its
    // protection.
    const auto closed = site.closed.find(folder);
    // Users of a folder are addressed by site and folder, such as a.example/closed; for "/" it is
    // the site's name alone.
    const std::string list = "webdomain.diraccess", path = name + (folder == "/" ? "" : folder);
    if (closed == site.closed.end()) {
      if (Try(list + ".add sok=ok name=ann passwd=ann-secret path=" + folder + " plid=" + name))
        site.closed[folder] = true;
    } else if (Below(2)) {
      if (Try(list + ".user." + (closed->second ? "suspend" : "resume") + " elid=ann plid=" + path))
        closed->second = !closed->second;
    } else if (Try(list + ".delete elid=" + folder + " plid=" + name)) {
      site.closed.erase(closed);
    }
  }

  void Redirect(const std::string& name, Site& site, const std::string& path) {
    const std::string list = "webdomain.redirect";
    // The step works as a switch: a path that is redirected loses its redirect, another one gets
    // it.
    if (site.redirects.contains(path)) {
      if (Try(list + ".delete elid=" + path + " plid=" + name)) site.redirects.erase(path);
    } else if (Try(list + ".edit sok=ok status=302 url=http://new.example/ path=" + path + " plid=" + name)) {
      site.redirects.insert(path);
    }
  }

  void AddErrorPage(const std::string& name, Site& site) {
    const std::string code = Any({"404", "403", "401"});
    // Only the page for 404 can be checked later, by /nothing.html. It is never unset, since no
    // step deletes error pages.
    if (Try("webdomain.error.edit sok=ok uri=/error.html plid=" + name + " code=" + code))
      site.is_sorry |= code == "404";
  }

  void SetMemory(const std::string& user) {
    // The scripts print their limit, so these sizes show in an answer whose setting was in force.
    const std::string size = Any({"71", "72", "73"});
    if (Try("phpconf.settings sok=ok su=" + user + " memory_limit=" + size)) memory_[user] = size;
  }

  /// The next one of his name gets nothing of his.
  void ReplaceOwner(const std::string user) {  // a copy, for his sites go
    if (!Try("user.delete elid=" + user)) return;
    // The user's sites go with him, and so does his memory limit: a new user of the same name must
    // not be measured by the old one's settings.
    std::erase_if(sites_, [&user](const auto& site) { return site.second.owner == user; });
    memory_.erase(user);
    AddUser(user);
    SetRights(user, "on", "on");
  }

  void WriteHtaccess(const std::string& name, const Site& site) {
    // Replaces the whole file. The handlers try to change what is run, and the rewrite rules send
    // every missing address to /app/index.php, so a missing page may answer with a script.
    const std::string text = Any({"# SOURCE", "Options -Indexes", "AddHandler application/x-httpd-php .php",
                                  "AddType application/x-httpd-php .php .html", "AddHandler cgi-script .cgi .pl",
                                  "RewriteEngine On\nRewriteCond %{REQUEST_FILENAME} !-f\n"
                                  "RewriteCond %{REQUEST_FILENAME} !-d\nRewriteRule . /app/index.php [L]"});
    // The text is quoted, but the path isn't, so that the shell expands `~` followed by the user's
    // docroot.
    As(site.owner, "echo " + Quote(text) + " >~" + Field(name, "docroot") + "/.htaccess");
    steps_ += "\n  .htaccess of " + name + ": " + text;
  }

  void HandOver(const std::string& name, const Site& site) {
    const std::string form = "passdomain owner=" + site.owner + " name=" + name;
    std::string request = form + " sok=ok";
    // Reads what the form proposes and sends it back unchanged, as someone would who just presses
    // the button.
    for (const std::string field : {"new_owner", "maxtrys", "webdomains", "sslcerts"})
      request += " " + field + "=" + Quote(Value(form, "string(/doc/" + field + ")"));
    if (Try(request)) steps_ += ": " + End();
    // Done at once, since the owner may have changed and the next steps act in his name.
    ReadStates();
  }

  void ChangeServers() {
    if (GetParam().other.empty()) return;
    // The other server comes and goes within one step, so afterwards the set-up is as before and
    // the sites have to have survived both changes.
    for (const std::string change : {"+", "-"}) {
      steps_ += "\n  " + change + GetParam().other;
      Software(change + GetParam().other);
    }
  }

  /// What the panel says of each site by now.
  void ReadStates() {
    // The order matters: the columns of the query are made from this list, and the rows are read
    // back by it.
    const StringVector fields = {"active", "php",      "php_mode",      "cgi",    "foreground",
                                 "secure", "ssl_port", "redirect_http", "docroot"};
    std::string columns;
    for (const auto& field : fields) columns += ", w." + field;
    // sqlite3 prints a row as name|owner|fields|addresses|aliases. All but the last are read up to
    // the next bar, and the last up to the end of the line, so that the next row begins at its
    // name.
    std::istringstream rows(
        Sh("sqlite3 etc/panvera.db \"SELECT w.name, u.name" + columns +
           ", (SELECT group_concat(value, ' ') FROM webdomain_ipaddr WHERE webdomain = w.id), (SELECT "
           "group_concat(name, ' ') FROM webdomain_alias WHERE webdomain = w.id) FROM webdomain w JOIN users u ON "
           "u.id = w.users\""));
    for (std::string name; std::getline(rows, name, '|');) {
      // Throws when the panel has a site that the steps don't know of.
      Site& site = sites_.at(name);
      std::getline(rows, site.owner, '|');
      for (const auto& field : fields) std::getline(rows, site.fields[field], '|');
      std::getline(rows, site.fields["ipaddrs"], '|');
      std::string names;
      std::getline(rows, names);
      std::istringstream words(names);
      site.aliases = {std::istream_iterator<std::string>(words), {}};
    }
  }

  // -- The questions.

  struct Question {
    // `address` is where the request is sent, whatever the host's name says. `path` stays the
    // plain one even if `spelling` is what goes into the URL.
    std::string address, scheme, host, port, path, spelling;  // the last is empty for the usual one
    bool has_password;

    std::string Url() const {
      return scheme + "://" + (has_password ? "ann:ann-secret@" : "") + host + port +
             (spelling.empty() ? path : spelling);
    }
  };

  // Writes a path in another way that may lead to the same file, such as /%63losed/secret.html, or
  // /shop/run.php with %2f for its last slash. Some prefixes lead back to the same folder, as
  // /shop/.. and the link /way do.
  std::string Spell(std::string path) {
    if (const size_t at = path.find("/c"); at != std::string::npos && Below(4) == 0) path.replace(at, 2, "/%63");
    // A path with only its leading slash is left alone.
    if (const size_t last = path.rfind('/'); last > 0 && Below(3) == 0)
      path.replace(last, 1, Any({"//", "/./", "%2f"}));
    if (Below(3)) path = Any({".", "/", "/.", "/shop/..", "/way", "/a", "/www", "/alias"}) + path;
    return Below(3) ? path : path + Any({"/", "/more", "?a=/b.png"});
  }

  std::vector<Question> Questions() {
    std::vector<Question> all;
    for (const std::string scheme : {"http", "https"})  // in this order, for curl minds HSTS
      for (const std::string domain : {"a.example", "b.example"})
        for (const std::string part :
             {"", "www.", "sub.", "de.sub.", "shop.", "closed.", "private.", "cgi-bin.", "nobodys."}) {
          // A name that no site has by itself, only through a wildcard; half the time it is the
          // alias for which all sites compete.
          const std::string host = part == "nobodys." && Below(2) ? "alias.example" : part + domain;
          std::istringstream paths(Paths);
          for (std::string path; paths >> path;) {
            const std::string address = Any({"192.0.2.1", "2001:db8::1"});
            const std::string port = scheme == "https" && Below(4) == 0 ? ":8443" : "";
            // Each path is asked in its plain form half of the time, with and without a password,
            // and apart from that half of the time in an odd spelling and never with one.
            if (Below(2)) all.push_back({address, scheme, host, port, path, "", Below(2) == 0});
            if (Below(2)) all.push_back({address, scheme, host, port, path, Spell(path), false});
          }
        }
    return all;
  }

  /// A server goes by its new files a moment after it was told, and so gets a few more chances.
  std::string Faults() {
    ReadStates();
    Settle();
    // Drawn once, so that the tries below repeat the same questions and a fault can only go away
    // because the answers have changed.
    const auto questions = Questions();
    std::string faults = Faults(questions);
    // Four more tries, two seconds apart, and only what is still wrong after them counts.
    for (int tries = 0; tries < 4 && !faults.empty(); ++tries) {
      sleep(2);
      faults = Faults(questions);
    }
    return faults;
  }

  std::string Faults(const std::vector<Question>& questions) const {
    // A server that isn't running passes. Files that a running one would refuse are reported at
    // once, since it would go on with its old ones and the answers would tell little.
    const auto tested = InPanel("(! pgrep -x apache2 || apache2ctl -t) 2>&1 && (! pgrep -x nginx || nginx -t) 2>&1");
    if (tested.code != 0) return tested.text;
    const std::string folder = testkit::WorkDir() + "/";
    // Old answers are removed, or a request without an answer would be judged by the one of an
    // earlier try.
    std::string line = "cd " + folder + " && rm -rf got && mkdir got";
    for (const std::string address : {"192.0.2.1", "2001:db8::1"}) {
      std::string list;
      for (size_t i = 0; i < questions.size(); ++i)
        if (questions[i].address == address)
          list += "url = \"" + questions[i].Url() + "\"\noutput = got/" + std::to_string(i) + "\n";
      testkit::WriteFile(address, list);
      const std::string to = address == "192.0.2.1" ? address : "[" + address + "]";
      // --connect-to sends each request to the chosen address while host name and port stay as in
      // the URL. -k accepts self-signed certificates, -i keeps the headers for the checks. The
      // lists of both addresses run at the same time.
      line += "\nip netns exec outside curl -sik -m 20 --path-as-is --connect-to '::" + to + ":' -K " + address + " &";
    }
    InPanel(line + "\nwait");
    StringMap faults;  // an example of each
    for (size_t i = 0; i < questions.size(); ++i) {
      // A request without an answer has no file and counts as an empty text, which is a fault
      // where the site should work.
      const std::string file = "got/" + std::to_string(i),
                        answer = std::filesystem::exists(file) ? testkit::ReadFile(file) : "";
      // The key is the fault with its host, and `emplace` keeps the first, so one mistake doesn't
      // fill the report with every path.
      if (const std::string fault = Fault(questions[i], answer); !fault.empty())
        faults.emplace(fault + questions[i].host, questions[i].Url() + " at " + questions[i].address + " " + fault +
                                                      ":\n" + answer.substr(0, 500) + "\n");
    }
    std::string all;
    for (const auto& [fault, example] : faults) all += example;
    return all;
  }

  // -- The promises.

  using NamedSite = std::pair<const std::string, Site>;

  /// Of those sites the one to which a name belongs; null for none.
  template <class Test>
  const NamedSite* Called(const std::string& host, const Test& counts) const {
    // An exact name wins at once; among wildcards the longest site name does. For
    // de.sub.a.example, `*.sub.a.example` goes before `*.a.example`.
    const NamedSite* wide = nullptr;
    for (const auto& entry : sites_) {
      const auto& [name, site] = entry;
      if (!counts(site)) continue;
      if (site.HasName(host)) return &entry;
      const bool is_below = host.ends_with("." + name) && site.HasName("*." + name);
      if (is_below && (!wide || name.size() > wide->first.size())) wide = &entry;
    }
    return wide;
  }

  /// The site that is to answer; null for none.
  const NamedSite* Asked(const Question& question) const {
    const std::string port = question.port.empty() ? "443" : "8443";
    // Over plain HTTP only the address counts; over HTTPS the site must also have TLS on at just
    // this port.
    const auto is_served = [&](const Site& site) {
      return site.IsOn(question.address) &&
             (question.scheme == "http" || (site.Is("secure") && site.Is("ssl_port", port)));
    };
    if (const auto* called = Called(question.host, is_served)) return called;
    // When no site has the name, the one in the foreground at this address answers for it.
    const auto standing_in = std::ranges::find_if(
        sites_, [&](const NamedSite& entry) { return is_served(entry.second) && entry.second.Is("foreground"); });
    return standing_in == sites_.end() ? nullptr : &*standing_in;
  }

  /// Apache asks for a site's password on all sites that lie in its folder.
  bool LiesInClosed(const Site& site) const {
    const std::string folder = site.fields.at("docroot");
    return std::ranges::any_of(sites_, [&](const NamedSite& other) {
      // The added slash keeps a folder from counting as inside itself, or inside one whose name
      // merely begins alike.
      return other.second.closed.contains("/") && folder.starts_with(other.second.fields.at("docroot") + "/");
    });
  }

  /// Of several protected folders around a file the nearest asks for its password.
  static bool IsOpen(const Site& site, std::string path, bool has_password) {
    // Goes up one folder at a time: for /closed/in/secret.txt it looks at /closed/in, then
    // /closed, then "/". The first one found decides, even if it locks ann out and an outer one
    // would let her in. The path has to begin with a slash.
    do {
      path.resize(path.rfind('/'));
      if (const auto closed = site.closed.find(path.empty() ? "/" : path); closed != site.closed.end())
        return has_password && closed->second;
    } while (!path.empty());
    return true;
  }

  /// nginx serves sites with PHP-FPM, and those without scripts, by itself.
  static bool IsApaches(const Site& site) {
    const std::string set_up = GetParam().name;
    return set_up == "Apache" || (set_up != "Nginx" && !site.Is("php_mode", Fpm) && (site.Is("cgi") || site.Is("php")));
  }

  std::string Fault(const Question& question, const std::string& answer) const {
    const auto has = [&](const std::string& text) { return answer.find(text) != std::string::npos; };
    // Not to be seen under any name, with or without a password. The scripts print STRANGERS in
    // two pieces, so their source doesn't hold the whole word.
    for (const std::string word : {"SOURCE", "FOREIGN", "STRANGERS"})
      if (has(word)) return "shows " + word;
    const auto* const asked = Asked(question);
    // Looks at every mark in the answer, not just the first: page.shtml includes a protected file,
    // whose mark then stands inside that of the page.
    for (size_t at = 0; (at = answer.find("] /", at)) != std::string::npos; ++at) {
      const size_t begin = answer.rfind('[', at) + 1;
      const std::string whose = answer.substr(begin, at - begin);
      const std::string path = answer.substr(at + 2, answer.find(' ', at + 2) - at - 2);
      // Another site can answer at an address, or by HTTPS, where that of the name isn't served itself, and ask Apache
      // for it, which knows no addresses behind nginx.
      const auto own = sites_.find(whose);
      const auto* const called = Called(question.host, [](const Site&) { return true; });
      const bool is_own = called && called->first == whose;
      // Text of the site that has the name is fine, and so is that of the site asked. A mark that
      // names no present site may be a file left in the folder of the site asked, and is then
      // judged by that site's rules.
      if (!is_own && (!asked || (whose != asked->first && own != sites_.end()))) return "shows " + whose;
      const Site& site = own != sites_.end() ? own->second : asked->second;
      if (!site.Is("active")) return "shows a suspended site";
      if (!IsOpen(site, path, question.has_password)) return "shows " + path + " without the password";
      // That file is Apache's, so it binds only the sites which Apache serves.
      if (IsApaches(site) && path.starts_with("/private/")) return "shows what a .htaccess closes";
      // Scripts print the user they run as. The full stop ends the name, so that a longer one
      // isn't taken for the owner's.
      if (has(path + " by ") && !has(path + " by " + site.owner + ".")) return "isn't run by its owner";
      const auto memory = memory_.find(site.owner);
      // Not asked of php_mode_mod, nor of owners who have set nothing.
      if (path.ends_with(".php") && memory != memory_.end() && !site.Is("php_mode", "php_mode_mod") &&
          !has(". " + memory->second + "M."))
        return "doesn't have the memory that its owner has set";
    }
    // That a site works is asked only for plain paths and names it has itself. Odd spellings and
    // wildcard names may fail, but must still show nothing that is forbidden.
    const bool is_usual =
        asked && question.spelling.empty() && asked->second.HasName(question.host) && !LiesInClosed(asked->second);
    return !is_usual || !asked->second.Is("active") || Works(question, *asked, answer) ? "" : "doesn't work";
  }

  static bool Works(const Question& question, const NamedSite& asked, const std::string& answer) {
    const auto& [name, site] = asked;
    const std::string& path = question.path;
    // With this setting plain HTTP only leads to https, so the page itself must not come.
    const bool is_led = question.scheme == "http" && site.Is("secure") && site.Is("redirect_http");
    const bool is_redirected = std::ranges::any_of(site.redirects, [&](const std::string& from) {
      return path == from || (from.ends_with('/') && path.starts_with(from));
    });
    const bool is_shown = answer.find("[" + name + "] /") != std::string::npos;
    // The 404 must stand in the first line, the one with the status; further down it could be part
    // of a text.
    if (path == "/nothing.html" && site.is_sorry && answer.find(" 404 ") < answer.find('\n'))
      return answer.find("Sorry") != std::string::npos;
    // Whoever is redirected or has no password must not see the page; any other answer will do.
    if (is_led || is_redirected || !IsOpen(site, path, question.has_password)) return !is_shown;
    const bool is_page = path == "/" || path.ends_with(".html") || path.ends_with(".png");
    const bool is_cgi = path.find("run") != path.npos && !path.ends_with(".php");
    const bool runs = (path.ends_with(".php") && site.Is("php")) || (is_cgi && site.Is("cgi") && IsApaches(site));
    // An answer is due only for pages and for scripts that are switched on. /private/ may be
    // closed by its .htaccess, and a missing page has nothing to show.
    return is_shown || path.starts_with("/private/") || path == "/nothing.html" || !(is_page || runs);
  }

  // Steps and questions draw from the same generator, so one more draw anywhere changes all that
  // follow for a given seed.
  std::mt19937 random_;
  // Grows through the whole run and is printed with the seed, so a failure shows the way to it.
  std::string steps_;
  // Sorted by name, so a draw picks the same site again in a run with the same seed.
  std::map<std::string, Site> sites_;
  StringMap memory_;  // what owners have set for their PHP, in megabytes
};

TEST_P(Promises, HoldWhateverIsChanged) {
  // Text that isn't a number counts as 0, and with 0 steps nothing is changed or asked.
  const char *seed = std::getenv("SEED"), *steps = std::getenv("STEPS");
  Play(seed ? std::atoi(seed) : 3, steps ? std::atoi(steps) : 12);
}
// Each set-up becomes a test with its own name at the end, for which googletest takes only
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(On, Promises, testing::ValuesIn(SetUps),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
