#include <core/backup/metadata/kinds.h>
#include <core/ssl/cert.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>
#include <scheduler/scheduler.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/places.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <vector>

// Objects that go back through another function than their form, or with more or less than its fields.
namespace tvopriv_action_metadata {
namespace {

using axo_xml::XmlNode;

/// What becomes of a field that the form has or lacks.
struct Change {
  enum How { FromForm, FromRow, Constant, Dropped, Emptied } how;
  const char* param;
  const char* source = "";  // a node of the form's answer or a column of the row, or the constant itself
};

struct Detour {
  std::string taker;  // takes the object back; the form, when empty
  std::vector<Change> changes;
};

const std::map<std::string, Detour> Detours = {
    {"emaildomain", {"", {{Change::FromForm, "dkim_key", "dkim_key"}}}},  // the world knows its other half
    {"ftp.user", {"", {{Change::FromForm, "hash", "hash"}}}},
    {"sslcert.csr", {"sslcert.csr.restore", {{Change::FromRow, "name", "name"}}}},
    {"sslcert",
     {"sslcert.setcrt",
      {{Change::FromForm, "crtname", "name"},
       {Change::FromForm, "crt", "crt_text"},
       {Change::FromForm, "key", "key_text"},
       {Change::FromForm, "cacrt", "bundle_text"},
       {Change::Constant, "crttype", "existing"}}}},
    {"usrparam", {"", {{Change::Emptied, "page_actions"}}}},
    // These versions are the owner's or the server's.
    {"webdomain",
     {"",
      {{Change::FromRow, "home", "docroot"},
       {Change::Dropped, "php_apache_version"},
       {Change::Dropped, "php_fpm_version"}}}},
};

class DetourSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    const Detour& detour = Detours.at(func);
    if (!detour.taker.empty()) elem.SetProp("name", detour.taker);
    for (const auto& change : detour.changes) Apply(change, elem);
    return elem;
  }

 private:
  void Apply(const Change& change, const XmlNode& elem) const {
    const auto present = GetElemParam(elem, change.param);
    switch (change.how) {
      case Change::FromForm:
        AddParam(elem, change.param, Text(form, std::string("/doc/") + change.source));
        break;
      case Change::FromRow:
        if (const std::string value = Column(change.source); !value.empty()) AddParam(elem, change.param, value);
        break;
      case Change::Constant:
        AddParam(elem, change.param, change.source);
        break;
      case Change::Dropped:
        DropParam(elem, change.param);
        break;
      case Change::Emptied:
        if (present) present.SetContent("");
    }
  }
};

/// A certificate that the panel got for free keeps what renews it in an object of its own.
class SslCertSaver : public DetourSaver {
 public:
  using DetourSaver::DetourSaver;

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const XmlNode elem = DetourSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    const XmlNode columns = row ? row.Parent() : XmlNode();
    if (!columns || !(columns.FindNode("letsencrypt_verifying") || columns.FindNode("letsencrypt"))) return elem;
    const XmlNode issued =
        elem.Parent().AppendChild("elem").SetProp("name", "letsencrypt.backup.set").SetProp("elid", elid);
    const auto failure = Attempt([&] {
      const std::string name = str::CRGetWord(elid, "%#%");
      const auto reply = query.Read("letsencrypt.backup.get", {{"cert_name", name}, {"elid", name}});
      for (const auto& field : reply.GetNodes("/doc/backup/*")) AddParam(issued, field.Name(), field.Str());
    });
    if (failure.GetNode("/doc/error")) issued.Unlink();  // the note of what is missing is enough
    return elem;
  }
};

/// What an administrator has written into a site's files is an object of its own, below the site.
class SiteSaver : public DetourSaver {
 public:
  using DetourSaver::DetourSaver;

  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const XmlNode site = DetourSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    const auto reply = Query().Call("webdomain.plain", {{"elid", elid}, {"own_lines", "on"}});
    XmlNode files;
    for (const char* file : {"nginx_data", "apache_data"}) {
      const std::string text = Text(reply, std::string("/doc/") + file);
      if (text.empty()) continue;
      if (!files) files = site.AppendChild("elem").SetProp("name", "webdomain.plain").SetProp("elid", elid);
      AddParam(files, file, text);
    }
    if (!files) return site;
    AddParam(files, "owner", query.user);
    AddParam(files, "home", tvo_db::UserByName(query.user)->Home);
    AddParam(files, "ipaddrs", ParamText(site, "ipaddrs"));
    return site;
  }
};

/// It comes back only where an administrator has started the restore, out of a document that the panel has written and
/// nobody could change since: with these lines others would become root.
class SiteFilesRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string&, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    if (!query.for_admin || !query.ours) return false;
    if (!query.sealed) {
      AddError(report, elid, func, "backup2_webdomain_unsealed");
      return false;
    }
    StringMap places = {{ParamText(elem, "home"), tvo_db::UserByName(query.user)->Home},
                        {"/" + ParamText(elem, "owner") + ".sock", "/" + query.user + ".sock"}};
    const auto now = str::Split<StringVector>(ParamText(elem.Parent(), "ipaddrs"), " ");
    for (const std::string& address : str::Listed(ParamText(elem, "ipaddrs")))
      for (const std::string& other : now)
        if (!std::ranges::count(now, address) && test::Const<test::Ip4>(address) == test::Const<test::Ip4>(other))
          places.emplace(address, other);

    StringMap params = {{"elid", elid}, {"sok", "ok"}};
    for (const char* file : {"nginx_data", "apache_data"})
      if (const std::string text = ParamText(elem, file); !text.empty()) params[file] = MovePlaces(text, places);
    const auto reply = Query().Call(func, params);
    if (reply.GetNode("/doc/error[@object='plainconfigtest']")) {
      AddError(report, elid, func, "backup2_webdomain_lines");
      return false;
    }
    report.SaveMetadataReport(reply, elid, func);
    return !reply.GetNode("/doc/error");
  }
};

/// His own jobs. Those that count the visitors of his sites come with the sites.
class SchedulerSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const std::string folder = axo_cf::GetPath("analyzer.d");  // empty without sites
    if (!folder.empty() && Column("command").starts_with(folder + "/")) return node.AppendChild("elem").Unlink();
    const XmlNode job = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    // A suspended user's jobs are all off, and wake with him but for those that he had switched off himself.
    if (!tvo_db::UserByName(query.user)->Active && Text(form, "/doc/stays_off") != "on") {
      job.DropProp("active");
      if (const XmlNode active = GetElemParam(job, "active")) active.SetContent("on");
    }
    return job;
  }
};

/// A form that belongs to a row, or to the user himself: it has no list.
class FormSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    BaseSaver::SaveForm(elid, plid, node, func, true);
  }
};

class CloudflareSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    BaseSaver::SaveForm(elid, plid, node, "cloudflare.userdata", true).SetProp("name", "cloudflare.usersettings");
  }
};

/// Boxes are saved with their domain, not once more from the menu.
class EmailSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;

  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    if (node.Name() == "elem") BaseSaver::SaveList(elid, plid, node);
  }
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    const XmlNode elem = BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit);
    AddParam(elem, "name", Text(form, "/doc/name"));
    AddParam(elem, "domainname", str::CRGetWord(elid, '@'));
    return elem;
  }
};

/// What a repository offers isn't the user's.
class RecipeSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  XmlNode SaveForm(const std::string& elid, const std::string& plid, XmlNode node, const std::string& edit_func,
                   bool has_edit) override {
    return Column("repo") == "#local" ? BaseSaver::SaveForm(elid, plid, node, edit_func, has_edit) : XmlNode();
  }
};

/// The scanner's lists stand below its reports, which themselves aren't saved.
class VirusdieSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    const XmlNode list = node.AppendChild("list").SetProp("name", func);
    for (const char* part : {"virusdie.usersettings", "virusdie.userexcludes"})
      Attempt([&] { GetEditAction(query, part)->SaveList(elid, plid, list); });
  }
};

/// Some settings are the administrator's: what he has set for this user is an object of its own.
class VirusdieSettingsSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    BaseSaver::SaveForm(elid, plid, node, func, true).SetProp("su", query.user);
    const auto given = Query().Call(func, {{"elid", query.user}});
    const XmlNode elem = node.AppendChild("elem").SetProp("name", func);
    AddParam(elem, "elid", query.user);
    for (const std::string field : {"autocure", "autodelete", "maxreports"})
      AddParam(elem, field, Text(given, "/doc/" + field));
  }
};

class VirusdieExcludesSaver : public BaseSaver {
 public:
  using BaseSaver::BaseSaver;
  void SaveList(const std::string& elid, const std::string& plid, XmlNode node) override {
    BaseSaver::SaveList(elid, plid, node.Parent());
  }
};

/// An exclusion is known by its path: its number belongs to another one here.
class VirusdieExcludesRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string&, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    const std::string path = ParamText(elem, "filename");
    const auto present = query.Call("virusdie.userexcludes", {{"plid", plid}});
    if (present.GetNode("/doc/elem[filename=" + axo_xml::EscapePropValue(path) + "]")) return true;
    return BaseRestorer::RestoreElem(path, plid, elem, false, report);
  }
};

/// Fields that a restore sets, if the object has them.
const struct {
  const char *func, *param, *value;
} Settled[] = {
    {"domain.edit", "dnssec", "off"},  // the zone's keys come back with its own
    {"usrparam", "page_actions", ""},
};

class SettledRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    for (const auto& field : Settled)
      if (const auto param = GetElemParam(elem, field.param); param && func == field.func)
        param.SetContent(field.value);
    return BaseRestorer::RestoreElem(elid, plid, elem, exists, report);
  }
};

/// One that is there stays as it is, but for one that the panel has signed itself, as it does for each new site:
/// browsers warn of that, and the one that they trust would be lost without a word.
class BaseSslRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    if (!exists) return BaseRestorer::RestoreElem(elid, plid, elem, false, report);
    const std::string own = "/doc/elem[type='ssl_selfsigned' and name=" + axo_xml::EscapePropValue(elid) + "]";
    if (func != "sslcert.setcrt" || IsSelfSigned(ParamText(elem, "crt")) || !query.Call("sslcert").GetNode(own))
      return false;
    StringMap texts = {{"elid", query.user + sslcert::Separator + elid}};
    for (const char* field : {"crt", "key", "cacrt"}) texts[field] = ParamText(elem, field);
    report.SaveMetadataReport(Query().Call("sslcert.hardreplace", texts), elid, func);
    return false;
  }

 private:
  static bool IsSelfSigned(const std::string& text) try {
    const auto cert = axo_crypto::x509::Decode(text);
    return cert.GetSubject() == cert.GetIssuer();
  } catch (const axo_err::Error&) {
    return true;  // it is no certificate, and replaces nothing
  }
};

/// A job that is here stays on or off. One that has got another time since is changed back: it would run at both.
class JobsRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  void RestoreList(const std::string& elid, const std::string& plid, XmlNode list,
                   backup2::BackupReport& report) override {
    using axo_scheduler::WithoutSilence;
    StringSet saved;
    for (auto job = list.FirstChild(); job; job = job.Next()) saved.insert(job.GetProp("elid"));
    const auto present = query.Call(func);
    std::multimap<std::string, std::string> moved;  // their keys by their commands
    for (const auto& job : present.GetNodes("/doc/elem"))
      if (const std::string key = job.Text("key"); !saved.contains(key))
        moved.emplace(WithoutSilence(job.Text("command")), key);
    for (auto job = list.FirstChild(); job; job = job.Next()) {
      if (!RestoreObjectExist(present, job.GetProp("elid"))) {
        const auto same = moved.extract(WithoutSilence(ParamText(job, "command")));
        if (!same) continue;
        job.SetProp("elid", same.mapped());
      }
      DropParam(job, "active");
      job.DropProp("active");
    }
    BaseRestorer::RestoreList(elid, plid, list, report);
  }
};

class FtpUserRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    if (ParamText(elem, "name").empty()) {
      AddError(report, elid, elem.GetProp("name"), "no_prefix_policy");
      return false;
    }
    const bool exists = RestoreObjectExist(query.Call("ftp.user"), elid);
    return BaseRestorer::RestoreElem(elid, plid, elem, exists, report);
  }
};

/// The link to his account there, through whichever of the two forms this server has.
class CloudflareRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    if (func != "cloudflare.usersettings") return false;
    const auto form = [&]() -> std::string {
      for (const char* name : {"cloudflare.usersettings", "cloudflare.userdata"})
        if (!query.Call(name).GetNode("/doc/error")) return name;
      return {};
    }();
    if (form.empty()) return false;
    for (auto field = elem.FirstChild(); field; field = field.Next())
      if (field.IsNode() && field.Str().empty()) return false;
    elem.SetProp("name", form);
    return BaseRestorer::RestoreElem(elid, plid, elem, false, report);
  }
  void RestoreList(const std::string&, const std::string&, XmlNode, backup2::BackupReport&) override {}
};

class VirusdieSettingsRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool,
                   backup2::BackupReport& report) override {
    const std::string su = elem.GetProp("su");
    if ((su.empty() ? ParamText(elem, "elid") : su) != query.user) return false;
    if (su.empty() && !query.for_admin) return false;      // these are what the administrator has set for him
    if (elem.GetProp("norestore") == "yes") return false;  // without a call the next one would take its "su"
    if (su.empty()) KeepGiven(elem);
    query.params["su"] = su;
    return BaseRestorer::RestoreElem(elid, plid, elem, false, report);
  }

 private:
  /// This call runs as the panel itself, and the document may be the customer's.
  void KeepGiven(const XmlNode& elem) const {
    StringMap given = {{"elid", query.user}};
    for (const char* field : {"autocure", "autodelete", "maxreports"}) given[field] = ParamText(elem, field);
    while (const auto child = elem.FirstChild()) child.Unlink();
    Map2Node(given, elem);
  }
};

/// A mail domain whose certificate isn't here goes on without one. Another panel's doesn't name any.
class EmailDomainRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;
  bool RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                   backup2::BackupReport& report) override {
    if (exists && HasGoodCertificate(query, func, elid, "ssl_name"))
      for (const char* field : {"secure", "secure_alias", "ssl_name"}) DropParam(elem, field);
    // The world knows the other half of the key that it has had here since, also where its DNS is elsewhere.
    if (exists && query.ours && Text(query.Call(func, {{"elid", elid}}), "/doc/dkim") == "on")
      for (const char* field : {"dkim", "dkim_selector", "dkim_keylen", "dkim_key"}) DropParam(elem, field);
    const auto secure = GetElemParam(elem, "secure");
    if (secure && secure.Str() == "on") {
      if (!Offers(query.Call(func, {{"name", elid}}), "ssl_name", ParamText(elem, "ssl_name"))) {
        // One that is here keeps what it has by now.
        for (const char* field : {"secure", "secure_alias", "ssl_name"}) DropParam(elem, field);
        if (!exists) AddError(report, elid, elem.GetProp("name"), "backup2_emaildomain_ssl");
      } else if (const std::string alias = ParamText(elem, "secure_alias");
                 alias.empty() || tvo_api::IsServersName(alias)) {
        // The server itself has that name by now, and the domain would be refused with its boxes.
        DropParam(elem, "secure_alias");
        AddParam(elem, "secure_alias", tvo_api::MailProgramsName(elid));
      }
    }
    const bool made = BaseRestorer::RestoreElem(elid, plid, elem, exists, report);
    if (made && !exists && bare_) AddError(report, elid, elem.GetProp("name"), "backup2_emaildomain_ssl");
    if (made && !exists && !secure) Secure(str::puny::TryEncode(elid).value_or(elid), ParamText(elem, "secure_alias"));
    return made;
  }

 protected:
  /// Somebody else can have its mail's name by now. That must not cost the boxes either.
  axo_xml::Xml Send(const std::string& name, const axo_xml::Xml&) override {
    StringMap bare = query.params;
    const auto reply = query.Call(name);
    if (!reply.GetNode("/doc/error") || bare["secure"] != "on") return reply;
    for (const char* field : {"secure", "secure_alias", "ssl_name"}) bare.erase(field);
    bare_ = true;
    return query.Call(name, bare);
  }

 private:
  /// Gives it one that covers a name by which mail programs know its server, `known` if that is given. A refusal must
  /// not cost the domain and its boxes, so this comes after them.
  void Secure(const std::string& domain, const std::string& known) {
    for (const std::string& alias : {known.empty() ? "mail." + domain : known, domain}) {
      const auto certs = query.Call("sslcert.domain.getlist", {{"slist_name", "ssl_name"}, {"domain_name", alias}});
      for (const auto& cert : certs.GetNodes("/doc/slist/val")) {
        const std::string name = cert.GetProp("key");
        const auto texts = query.Call("sslcert.edit", {{"elid", name}});
        if (!sslcert::ServersAccept(Text(texts, "/doc/crt_text") + "\n" + Text(texts, "/doc/bundle_text"))) continue;
        const auto reply = query.Call(
            func, {{"elid", domain}, {"sok", "ok"}, {"secure", "on"}, {"secure_alias", alias}, {"ssl_name", name}});
        if (!reply.GetNode("/doc/error")) return;
      }
    }
  }

  bool bare_ = false;  // it came without its certificate
};

/// No server takes a password back that costs it too much to check, but the box and its letters must not stay away, nor
/// who may open a protected folder.
class LoginRestorer : public BaseRestorer {
 public:
  using BaseRestorer::BaseRestorer;

 protected:
  axo_xml::Xml Send(const std::string& name, const axo_xml::Xml& saved) override {
    const StringMap sent = query.params;
    const auto reply = query.Call(name);
    const bool costly = reply.GetNode("/doc/error[@type='emailbox'][@object='costly']") ||
                        reply.GetNode("/doc/error[@type='value'][@object='passwd']");
    if (!costly) return reply;
    query.params = sent;
    for (const char* field : {"passwd", "confirm", "pwhash", "hash"}) query.params.erase(field);
    if (sent.contains("elid")) return query.Call(name);  // it is here, and keeps the one that it has
    query.params["passwd"] = query.params["confirm"] = tvo_db::GenPasswd(20);
    saved.GetRoot().AppendChild("param").SetProp("name", "passwd").SetProp("generated", "yes");
    return query.Call(name);
  }
};

}  // namespace

void AddObjects(Kinds& kinds) {
  for (const auto& [list, detour] : Detours) kinds.savers[list] = Make<DetourSaver, DummySaver>;
  kinds.savers["sslcert"] = Make<SslCertSaver, DummySaver>;
  kinds.savers["webdomain"] = Make<SiteSaver, DummySaver>;
  for (const char* form : {"email.responder", "scheduler.prop"}) kinds.savers[form] = Make<FormSaver, DummySaver>;
  kinds.savers["email"] = Make<EmailSaver, DummySaver>;
  kinds.savers["scheduler"] = Make<SchedulerSaver, DummySaver>;
  kinds.savers["recipeaxo"] = Make<RecipeSaver, DummySaver>;
  kinds.savers["cloudflare"] = Make<CloudflareSaver, DummySaver>;
  kinds.savers["virusdie.userreports"] = Make<VirusdieSaver, DummySaver>;
  kinds.savers["virusdie.usersettings"] = Make<VirusdieSettingsSaver, DummySaver>;
  kinds.savers["virusdie.userexcludes"] = Make<VirusdieExcludesSaver, DummySaver>;

  for (const auto& field : Settled) kinds.restorers[field.func] = Make<SettledRestorer, DummyRestorer>;
  for (const char* taker : {"sslcert.setcrt", "sslcert.csr.restore"})
    kinds.restorers[taker] = Make<BaseSslRestorer, DummyRestorer>;
  kinds.restorers["webdomain.plain"] = Make<SiteFilesRestorer, DummyRestorer>;
  kinds.restorers["scheduler"] = Make<JobsRestorer, DummyRestorer>;
  kinds.restorers["ftp.user.edit"] = Make<FtpUserRestorer, DummyRestorer>;
  kinds.restorers["cloudflare"] = Make<CloudflareRestorer, DummyRestorer>;
  kinds.restorers["virusdie.usersettings"] = Make<VirusdieSettingsRestorer, DummyRestorer>;
  kinds.restorers["virusdie.userexcludes.edit"] = Make<VirusdieExcludesRestorer, DummyRestorer>;
  kinds.restorers["emaildomain.edit"] = Make<EmailDomainRestorer, DummyRestorer>;
  for (const char* login : {"email.edit", "webdomain.diraccess.user.edit"})
    kinds.restorers[login] = Make<LoginRestorer, DummyRestorer>;
}

}  // namespace tvopriv_action_metadata
