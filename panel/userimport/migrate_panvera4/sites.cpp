#include "sites.h"

#include <backup_common/kit/arrival.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>

#include <map>

#include "apachesplit.h"
#include "messages.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

using Value = std::optional<std::string>;

template <const char* Text>
Value Always(const std::string&) {
  return Text;
}
constexpr char On[] = "on", Users[] = "users";

Value Charset(const std::string& charset) {
  return charset.empty() ? "off" : charset;
}

Value HasPhp(const std::string& mode) {
  return mode == "phpnone" ? Value() : On;
}

/// "phpcgi" becomes "php_mode_cgi".
Value PhpMode(const std::string& mode) {
  if (mode == "phpnone") return {};
  return "php_mode_" + mode.substr(std::min<size_t>(3, mode.size()));
}

Value AutoSubdomain(const std::string& kind) {
  if (kind == "asdnone") return {};
  return "autosubdomain_" + kind.substr(std::min<size_t>(3, kind.size()));
}

Value HasLog(const std::string& log) {
  return log == "disabled" ? Value() : On;
}

Value RotationPeriod(const std::string& period) {
  return period == "week"     ? "every_week"
         : period == "month"  ? "every_month"
         : period == "bysize" ? "by_size"
                              : "every_day";
}

const Field siteFields[] = {
    {"charset", "charset", Charset},
    {"docroot", "docroot"},
    {"cgi", "cgi"},
    {"analyzer", "analyzer"},
    {"admin", "email"},
    {"index", "dirindex"},
    {"ssl", "secure"},
    {"sslport", "ssl_port"},
    {"cert", "ssl_cert"},
    {"php", "php", HasPhp},
    {"php", "php_mode", PhpMode},
    {"autosubdomain", "autosubdomain", AutoSubdomain},
    {"accesslog", "log_access", HasLog},
    {"errlog", "log_error", HasLog},
    {"rotper", "rotation_period", RotationPeriod},
    {"analper", "analyzer_period", [](const std::string& period) { return Value("every_" + period); }},
    {"owner", "reference", Always<Users>},
    {"owner", "users_name"},
    {"size", "rotation_size"},
    {"arcnum", "rotation_count"},
    {"anallang", "analyzer_lang", [](const std::string& lang) { return lang == "auto" ? Value() : lang; }}};

std::string RedirectStatus(const std::string& code) {
  return code == "temp" ? "302" : code == "permanent" ? "301" : "303";
}

/// Reads all sites, one after the other.
class Collector {
 public:
  explicit Collector(const axo_xml::Xml& store)
      : certificates_(AddData(store, "func", "sslcert.add")),
        sites_(AddData(store, "db", "webdomain")),
        addressRows_(AddData(store, "db", "webdomain_ipaddr")),
        aliasRows_(AddData(store, "db", "webdomain_alias")),
        restore_(AddData(store, "func", "webreconfigure.restore")),
        errorPages_(AddData(store, "func", "webdomain.error.edit")),
        redirects_(AddData(store, "func", "webdomain.redirect.edit")),
        renewals_(AddData(store, "func", "letsencrypt.backup.set")) {}

  void Site(const std::string& listed) {
    const std::string name = str::puny::Encode(listed);
    const auto row = sites_.AppendChild("elem");
    row.AppendChild("dropped_down", "on");
    row.AppendChild("hsts", "off");  // which no site had there: some shops lead visitors back to HTTP
    row.AppendChild("name", name);
    const auto settings = CallFunc("wwwdomain.edit", {{"elid", listed}}).GetRoot();
    TakeFields(settings, row, siteFields);
    for (auto field = settings.FirstChild(); field; field = field.Next()) Note(name, field.Name(), field.Str());
    found_.docRoots.emplace_back(name, row.Text("docroot"));
    Certificate(row);
    ErrorPages(listed, name);
    Redirects(listed, name);
  }

  FoundSites Finish() {
    if (!charsets_.empty()) {
      StringList offered(charsets_.begin(), charsets_.end());
      std::erase_if(offered, [](const std::string& name) { return name == "UTF8" || name == "UTF-8"; });
      offered.push_front("UTF-8");
      axo_file::Write("etc/charset", str::Join(offered, "\n"));
    }
    for (const auto& [site, list] : aliases_)
      for (const auto& alias : str::Split<StringVector>(list, " "))
        BelongingTo(site, aliasRows_, "name", str::puny::Encode(alias));
    for (const auto& [site, list] : addresses_)
      for (const auto& address : str::Split<StringVector>(list, " ")) BelongingTo(site, addressRows_, "value", address);
    restore_.AppendChild("elem").AppendChild("backupdir_apache", migrate4::HostsDir);
    for (auto renewal = renewals_.FirstChild(); renewal; renewal = renewal.Next()) {
      std::string names = renewal.Text("domain_name");
      for (const auto& alias : str::Split<StringVector>(aliases_[names], " "))
        str::inpl::Append(names, str::puny::Encode(alias), " ");
      renewal.AppendChild("aliases", names);
    }

    if (!certificates_.FirstChild()) certificates_.Unlink();
    if (!renewals_.FirstChild()) renewals_.Unlink();
    if (aliases_.empty()) aliasRows_.Unlink();
    if (addresses_.empty()) addressRows_.Unlink();
    if (!sites_.FirstChild())
      for (const auto& data : {sites_, errorPages_, redirects_}) data.Unlink();
    return std::move(found_);
  }

 private:
  void Note(const std::string& site, const std::string& field, const std::string& value) {
    if (field == "alias") aliases_[site] = value;
    if (field == "ip" || field == "ip6") str::inpl::Append(addresses_[site], value, " ");
    if (field == "charset" && !value.empty() && str::Lower(value) != "off") charsets_.insert(str::Upper(value));
    if (field == "owner") found_.owners.insert(value);
  }

  static void BelongingTo(const std::string& site, const axo_xml::XmlNode& rows, const char* field,
                          const std::string& value) {
    const auto row = rows.AppendChild("elem");
    row.AppendChild(field, value);
    row.AppendChild("reference", "webdomain");
    row.AppendChild("webdomain_name", site);
  }

  /// A site whose certificate can't be had gets one that the panel makes.
  void Certificate(const axo_xml::XmlNode& site) {
    const auto used = site.FindNode("ssl_cert") ? site.FindNode("ssl_cert") : site.AppendChild("ssl_cert");
    if (used.Str().empty()) {
      used.SetContent("selfsigned");
      return;
    }
    const std::string owner = site.Text("users_name"), name = used.Str();
    const auto [known, isNew] = hasCertificate_.try_emplace({owner, name}, false);
    if (isNew) {
      const auto old = CallFunc("cert.edit", {{"su", owner}, {"elid", name}, {"needkey", "yes"}}).GetRoot();
      known->second = !old.Text("certtext").empty() && !old.Text("keytext").empty();
      if (known->second) {
        const auto row = certificates_.AppendChild("elem");
        row.AppendChild("crttype", "existing");
        row.AppendChild("username", owner);
        row.AppendChild("crtname", name);
        row.AppendChild("crt", old.Text("certtext"));
        row.AppendChild("key", old.Text("keytext"));
        if (backup2::IsFree(old.Text("certtext"))) Renew(site.Text("name"), owner, name);
      }
    }
    if (known->second) return;
    used.SetContent("selfsigned");
    OutLogError("The certificate '%s' of the web domain '%s' can't be read: the domain gets a self-signed one",
                name.c_str(), site.Text("name").c_str());
  }

  void Renew(const std::string& site, const std::string& owner, const std::string& certificate) {
    const auto row = renewals_.AppendChild("elem");
    row.AppendChild("user_name", owner);
    row.AppendChild("cert_name", certificate);
    row.AppendChild("domain_name", site);
    row.AppendChild("kind", "webdomain");
    for (const char* field : {"verified", "can_renew"}) row.AppendChild(field, "on");
  }

  void ErrorPages(const std::string& listed, const std::string& site) {
    for (const auto& page : CallFunc("errpage", {{"elid", listed}}).GetNodes("/doc/elem")) {
      const auto row = errorPages_.AppendChild("elem");
      row.AppendChild("plid", site);
      row.AppendChild("code", page.Text("name"));
      row.AppendChild("uri", page.Text("url"));
    }
  }

  void Redirects(const std::string& listed, const std::string& site) {
    for (const auto& name : CallFunc("wwwredirect", {{"elid", listed}}).GetNodes("/doc/elem/name")) {
      const auto redirect = CallFunc("wwwredirect.edit", {{"plid", listed}, {"elid", name.Str()}}).GetRoot();
      const auto row = redirects_.AppendChild("elem");
      row.AppendChild("plid", site);
      row.AppendChild("path", redirect.Text("name"));
      row.AppendChild("url", redirect.Text("url"));
      row.AppendChild("status", RedirectStatus(redirect.Text("code")));
    }
  }

  // In the order in which the import makes them: the web servers are set up once the sites have all that is theirs.
  const axo_xml::XmlNode certificates_, sites_, addressRows_, aliasRows_, restore_, errorPages_, redirects_, renewals_;
  StringMap aliases_, addresses_;
  StringSet charsets_;
  std::map<std::pair<std::string, std::string>, bool> hasCertificate_;
  FoundSites found_;
};

}  // namespace

void Sites(const axo_xml::Xml& store) {
  const auto names = CallFunc("wwwdomain").GetNodes("/doc/elem/name");
  Collector collector(store);
  Progress progress("web domains", names.size());
  for (const auto& name : names) {
    collector.Site(name.Str());
    progress.Step();
  }
  ProtectedFolders(store, collector.Finish());
}

void ApacheHosts(const OldPanel& old, const StringSet& options) {
  if (!old.features.contains("apache")) return;
  const auto path = old.paths.find("httpd.conf");
  if (path == old.paths.end() || !axo_file::Exists(path->second)) {
    OutError(
        "Skip processing Apache config because path 'httpd.conf' not found in '/usr/local/panvera/etc/panvera.conf' or "
        "Apache config file does not exists");
    return;
  }
  const std::string copy = axo_file::ConcatPath(StoreDir, axo_file::Name(path->second));
  axo_file::CopyFile(path->second, copy);
  if (options.contains("no-apache-conf")) {
    OutMsg("Skip copying Apache virtual hosts");
    axo_file::Remove(migrate4::HostsDir);
    return;
  }
  try {
    migrate4::SplitApacheConf(copy);
  } catch (const axo_err::Error& error) {
    OutLogError("Error processing apache config, virtual hosts configuration will be recreated.\n%s", error.what());
  }
}

}  // namespace migrate
