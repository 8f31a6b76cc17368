// What other modules and the backup ask of certificates.
#include <core/backup/old_part.h>
#include <core/ssl/action_cert.h>
#include <core/ssl/subject.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace tvopriv_action_cert {
namespace {

using axo_xml::XmlNode;
using sslcert::logger;
using sslcert::Required;
using sslcert::SSLCertParam;
using tvo_api::Session;

// Runs after "backup.list" and adds an entry for each certificate in the "sslcert" list.
// ListForBackup builds the common part, and the lambda adds only the names.
struct EventBackup : tvo_api::Event {
  EventBackup() : Event("backup.list", "sslcert", After, "") {}
  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    ListForBackup(ses, "sslcert", "sslcert",
                  [](const XmlNode& backup, const std::string& owner, const std::string& name) {
                    // The owner goes in front because two owners may each have a certificate of
                    // the same name. ActionRestore cuts him off again.
                    backup.AppendChild("name", str::Append(owner, name, sslcert::Separator));
                    backup.AppendChild("display_name", name);
                  });
  }
};

/// Takes what "sslcert.dump" gave.
struct ActionRestore : tvo_api::Action {
  // Rebuilds the fields of the "sslcert.setcrt" form from a dumped part and sends them there, so a
  // restored certificate takes the same way as one entered by hand.
  ActionRestore() : Action("restore.sslcert", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    backup2::OldPart part(ses);
    part.fields["crttype"] = "existing";
    // The backup's name is owner, separator and certificate name; only the last piece is the name
    // to store.
    part.fields["crtname"] = str::CRGetWord(ses.Param("name"), sslcert::Separator);
    // Certificate and key must both be there, while the chain below may be missing and is then
    // sent empty.
    for (const char* text : {"crt", "key"}) part.fields[text] = str::url::Decode(Required(ses, text));
    part.fields["cacrt"] = str::url::Decode(ses.Param("cacrt"));
    part.Send("sslcert.setcrt");
  }
};

/// Certificates go with their owner. They can't be made again, so the log tells which they were.
struct EventSSLRemove : tvo_api::Event {
  EventSSLRemove() : Event("user.delete.one", "sslcert.sslremove", After, "") {}

  void AfterExecute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // A user who can still be looked up after the event keeps his certificates; only when the
    // lookup finds nobody does the loop below run.
    const std::string owner = ses.Param("elid");
    // The deletion passes over a name that is no hosting user's.
    if (!sslcert::IsOwnerName(owner) || tvo_db::GetCache()->Get<tvo_db::User>()->Name.Lookup(owner)) return;
    AXO_LOG(logger, INFO, "%s", Summary().c_str());
    AXO_LOG(logger, INFO, "Certificate for user %s deleted", owner.c_str());
    const auto list = sslcert::GetSslCertList()->GetUserCertList(owner);
    // The list keeps one current position, on which the loop, GetCertParam and Delete all work, so
    // the lock is held for the whole walk.
    axo_thread::SafeSection section(list->lock());
    // Delete erases the current entry and moves the position to the one after it. A Next here as
    // well would skip every second certificate.
    for (list->First(); !list->Eof(); list->Delete()) {
      const SSLCertParam cert = list->GetCertParam();
      AXO_LOG(logger, INFO, "Certificate : Name - %s, AltName - %s, Domain - %s, PathCrt - %s", cert.name.c_str(),
              cert.altname.c_str(), cert.domain.c_str(), cert.Path("ssl_crt").c_str());
    }
  }

  static std::string Summary() {
    std::string text = "\nParamter:\tValue";
    const auto info = tvo_api::InternalCall("sysinfo");
    for (const auto& row : info.GetNodes("/doc/elem[name='mem' or name='avg' or name='swap' or name='disk'][value]"))
      text += "\n" + row.Text("name") + ":\t\t" + row.Text("value");
    // A file server that is gone keeps df waiting.
    return text + "\n" + axo_proc::Execute({"df", "-i"}, axo_proc::Execute::OutPipe).SetTimeout(5).Str();
  }
};

// Puts a new certificate, key and chain into the files of an existing one, whose name stays. With
// an empty "cacrt" the old chain files are removed.
struct SSLCertHardReplace : tvo_api::Action {
  SSLCertHardReplace() : Action("sslcert.hardreplace", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    LockOwner(ses);
    const Chosen chosen(ses);
    // Makes the named certificate the current one, which HardReplace and GetCertParam then work
    // on.
    chosen.list->Assert(chosen.name);
    const std::string crt = Required(ses, "crt");
    chosen.list->HardReplace(crt, Required(ses, "key"), ses.Param("cacrt"));
    // HardReplace has reloaded the list and found the name again, so this record describes the new
    // certificate and not the old one.
    const SSLCertParam cert = chosen.list->GetCertParam();
    AnnounceChange(ses, chosen.owner, cert);
    ses.NewNode("new_type", sslcert::CrtTypeToStr(cert.type));
    ses.NewNode("valid_after", cert.dafter.AsDate());
    ses.NewNode("cert_info", cert.Names());
    ses.Ok();
  }
};

/// The caller's certificates that cover one of a site's names, as choices for its form.
struct ActionGetSSLListForDomain : tvo_api::ConstAction {
  ActionGetSSLListForDomain() : ConstAction("sslcert.domain.getlist", 1u << axo_access::User) {}

  void Execute(Session& ses) const override {
    const std::string select = Required(ses, "slist_name"), domains = ses.Param("domain_name");
    if (domains.empty()) return;
    const auto certs = tvo_api::InternalCall(ses, "sslcert", "su=" + str::url::Encode(ses.auth.name()));
    StringSet wanted;
    for (const std::string& name : str::Words(domains)) wanted.emplace(name.rbegin(), name.rend());
    const std::string first = str::CGetWord(domains), readable = str::puny::TryDecode(first).value_or(first);

    ses.NewSelect(select);
    bool taken = false;  // the name that a new certificate would get
    for (const auto& row : certs.GetNodes("/doc/elem[type]")) {
      const std::string name = row.Text("name"), info = row.Text("info");
      // Requests count here too, although the next condition doesn't offer them: their name is
      // just as much in use.
      taken |= name == first || name == readable;
      if (row.Text("type") != "request" && Covers(name, info, wanted))
        ses.AddChildNode("val", name + " (" + info + ")").SetProp("key", name);
    }
    if (!taken) ses.AddChildNode("msg", "selfsigned");
    AXO_DEBUG(logger, "ssllist = %s", axo_client::MaskedText(ses.xml).c_str());
    ses.Ok();
  }

  /// The wanted names are written backwards: those below a wildcard's domain stand together.
  static bool Covers(const std::string& cert, const std::string& info, const StringSet& wanted) {
    AXO_DEBUG(logger, "Check '%s'", info.c_str());
    for (const std::string& word : str::Words(str::Lower(info))) {
      const bool wildcard = word.starts_with("*.");
      // The flag serves as the number of characters to drop: "*.example.com" becomes
      // ".example.com", backwards "moc.elpmaxe.". Its final dot keeps the wildcard from matching
      // plain "example.com".
      const std::string name = word.substr(wildcard), backwards(name.rbegin(), name.rend());
      // The first name not below the reversed one is enough to look at: if any wanted name begins
      // with it, this one does, and an equal one would stand here as well.
      const auto found = wanted.lower_bound(backwards);
      if (found == wanted.end() || !(wildcard ? found->starts_with(backwards) : *found == backwards)) continue;
      AXO_LOG(logger, EXTINFO, "Certificate %s name '%s' match '%s'", wildcard ? "wildcard" : "domain", name.c_str(),
              cert.c_str());
      return true;
    }
    return false;
  }
};

}  // namespace

// Adds the module's description and then one "elem" per listed object to the backup list. The
// caller's describe writes the names, since only it knows how its type is identified.
void ListForBackup(Session& ses, const std::string& type, const std::string& list, DescribeBackup describe) {
  const auto module = ses.NewNode("module").SetProp("name", type).SetProp("showowner", "on");
  module.AppendChild("type").SetProp("name", type).SetProp("prepfunc", list + ".dump");
  // Without both the flag and a user name, objects of all owners in the list are given.
  const bool filter = ses.Checked("filter") && ses.Has("username");
  const auto rows = tvo_api::InternalCall(list);
  for (const auto& name : rows.GetNodes("/doc/elem/name")) {
    // The query selects the "name" nodes, so the owner is read from the row around each.
    const std::string owner = name.Parent().Text("owner");
    if (filter && owner != ses.Param("username")) continue;
    const auto backup = ses.NewNode("elem").AppendChild("backup");
    backup.AppendChild("type", type);
    describe(backup, owner, name.Str());
    backup.AppendChild("owner", owner);
    backup.AppendChild("cannotedit");
    backup.AppendChild("depend").SetProp("type", "user").SetProp("name", owner).SetProp("inside", "on");
  }
}

void MakeEvents() {
  new EventSSLRemove;
  new EventBackup;
  new SSLCertHardReplace;
  // The transfer in cert_pass.cpp calls this on commit, with both owners and the copy's name,
  // before it deletes the original.
  new tvo_api::EventEntry("sslcert.chown");
  new ActionGetSSLListForDomain;
  new ActionRestore;
}

}  // namespace tvopriv_action_cert
