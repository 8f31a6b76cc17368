#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>

#include <stdexcept>

#include "boxfolder.h"
#include "messages.h"
#include "restorers.h"
#include "store.h"

namespace migrate {
namespace {

using axo_file::safe::Folder;

constexpr char Converting[] = ".maildir.part", Converted[] = ".maildir.panvera4";

/// Whether the program does it as that user.
bool RunAs(const std::string& user, const StringVector& argv) {
  axo_proc::Execute program(argv, axo_proc::Execute::OutAndErr);
  program.SetUser(user).SetDir("/").Str();
  return program.Result() == 0;
}

/// Makes maildir folders of a box's mbox files, beside what it has. They are there whole or not at all.
void ConvertMail(const std::string& program, const std::string& user, const std::string& home) {
  const Folder box = BoxFolder(user, home);
  if (!box || !box.Info(Converted).IsMissed()) return;
  box.Remove(Converting, true);
  const std::string source = box.RealName(), target = source + "/" + Converting, probe = target + "/tmp/probe";
  // The converter doesn't notice a full disk or quota. Then there is no room for the probe either.
  const bool done = RunAs(user, {program, "-s", source, "-d", target + "/"}) &&
                    RunAs(user, {"dd", "if=/dev/zero", "of=" + probe, "bs=64k", "count=1"});
  if (!done) {
    box.Remove(Converting, true);
    throw axo_file::Fail("convert", home);
  }
  box.GetFolder(Converting).GetFolder("tmp").Remove("probe", false);
  box.Move(Converting, box, Converted);
}

/// Adds the converted folders to the box. The inbox was a file like the others.
void PlaceMail(const std::string& user, const std::string& home) {
  const Folder box = BoxFolder(user, home);
  if (!box || box.Info(Converted).IsMissed()) return;
  const Folder mail = box.GetFolder(Converted);
  for (const char* inbox : {".mbox", ".inbox"})
    if (!mail.Info(inbox).IsMissed()) mail.Move(inbox, box, ".maildir");
  box.Move(Converted, box, ".maildir");
}

class Restorer {
 public:
  Restorer(const axo_xml::Xml& store, axo_client::Client& panel, Done& done)
      : store_(store), panel_(panel), done_(done), mailDir_(GetStoredPath(store, "MailHomeDir")) {}

  int Run() {
    if (!mailDir_.empty())
      done_.Once("MailHomeDir", [this] {
        panel_.Query("func=pathlist.edit", {{"elid", "MailHomeDir"}, {"value", mailDir_}, {"sok", "ok"}});
      });
    if (Has("emaildomain")) {
      Domains();
      if (Has("email")) {
        Boxes();
        Suspend();
        Responders();
      }
    }
    for (const std::string list : {"whitelist", "blacklist"})
      for (const auto& sender : store_.GetNodes("/doc/data[@type='email' and @name='" + list + "']/elem/name"))
        Call(list + " " + sender.Str(), list + ".edit", {{"sok", "ok"}, {"name", sender.Str()}},
             "Error creating " + list + " '" + sender.Str() + "'");
    if (const auto settings = store_.GetNode("/doc/data[@type='email' and @name='spamassassin']")) {
      StringMap params = LastTexts(settings);
      params.emplace("sok", "ok");
      Call("spamassassin", "spamassassin", params, "Error configuring spamassassin");
    }
    for (const auto& rules : store_.GetNodes("/doc/data[@type='email' and @name='emailfilter']")) Filters(rules);
    return errors_;
  }

 private:
  bool Has(const std::string& name) const { return bool(store_.GetNode("/doc/data[@name='" + name + "']")); }
  axo_xml::XPath Rows(const std::string& name) const {
    return store_.GetNodes("/doc/data[@type='email' and @name='" + name + "']/elem");
  }

  /// Does a step unless an earlier import did it. Returns whether it is done.
  template <class Work>
  bool Try(const std::string& step, const std::string& message, const Work& work) {
    try {
      done_.Once(step, work);
      return true;
    } catch (const axo_err::Error& error) {
      if (error.type() == "missed" && error.object() == "function") {
        if (missing_.insert(error.value()).second)
          OutLogError("Panvera 5 has no function '%s' here: what belongs to it is left out", error.value().c_str());
        return false;
      }
      ++errors_;
      OutLogError("%s\n%s\n", message.c_str(), error.what());
      return false;
    }
  }
  bool Call(const std::string& step, const std::string& function, const StringMap& params, const std::string& message) {
    return Try(step, message, [&] { panel_.Query("func=" + function, params); });
  }

  void Domains() {
    for (const auto& row : Rows("emaildomain")) {
      StringMap params = LastTexts(row);
      const std::string name = params["name"], owner = params["owner"];
      owners_[name] = owner;
      params["nolocalcreate"] = "on";
      params["sok"] = "ok";
      Try("emaildomain " + name, "Error creating email domain '" + name + "' owned by '" + owner + "'",
          [&] { MakeDomain(params); });
    }
  }

  /// A domain is worth more than the address from which its letters leave.
  void MakeDomain(StringMap& params) {
    try {
      panel_.Query("func=emaildomain.edit", params);
    } catch (const axo_err::Error& error) {
      if (error.type() != "value" || error.object() != "ipsrc" || !params.erase("ipsrc")) throw;
      panel_.Query("func=emaildomain.edit", params);
      OutLogError("The letters of '%s' leave from the server's usual address\n%s", params["name"].c_str(),
                  error.what());
    }
  }

  void Boxes() {
    std::string converter;
    if (!HasStoredOption(store_, "MailDir")) {
      converter = axo_file::GetFullPath("mb2md");
      if (converter.empty()) throw std::runtime_error("Mailbox converter mb2md executable not found");
    }
    const auto rows = Rows("email");
    Progress progress("mailboxes", rows.size());
    for (const auto& row : rows) {
      progress.Step();
      StringMap params = LastTexts(row);
      const std::string address = params["name"] + "@" + params["domainname"];
      const std::string home = params["emailhome"];
      const bool disabled = params.erase("disabled") > 0;
      params.erase("emailhome");
      params.erase("hash");
      params["nolocalcreate"] = "on";
      params["sok"] = "ok";
      const std::string owner = owners_[params["domainname"]], folder = home.empty() ? BoxPath(address) : home;
      const bool given = Try("folder " + address, "Error giving the mail of '" + address + "' to '" + owner + "'",
                             [&] { GiveBox(owner, folder); });
      if (given && !converter.empty() && !home.empty()) Convert(converter, address, owner, home);
      if (Call("email " + address, "email.edit", params, "Error creating email box '" + address + "'") && disabled)
        disabled_.push_back(address);
    }
  }

  void Convert(const std::string& converter, const std::string& address, const std::string& owner,
               const std::string& home) {
    try {
      done_.Once("converted " + address, [&] { ConvertMail(converter, owner, home); });
      done_.Once("placed " + address, [&] { PlaceMail(owner, home); });
    } catch (const axo_err::Error&) {
      OutLogError("Failed to convert email box '%s' from 'mailbox' to 'maildir' format", address.c_str());
    }
  }

  /// One refused box would keep all others open: only those that exist are named.
  void Suspend() {
    std::erase_if(disabled_, [this](const std::string& address) { return done_.Has("suspended " + address); });
    if (disabled_.empty()) return;
    const std::string boxes = str::Join(disabled_, ", ");
    try {
      panel_.Query("func=email.suspend", {{"elid", boxes}, {"sok", "ok"}});
      for (const auto& address : disabled_) done_.Once("suspended " + address, [] {});
    } catch (const axo_err::Error& error) {
      ++errors_;
      OutLogError("Error disabling email boxes '%s'\n%s\n", boxes.c_str(), error.what());
    }
  }

  void Responders() {
    for (const auto& row : Rows("vacation")) {
      StringMap params = LastTexts(row);
      params.emplace("sok", "ok");
      params.emplace("arenable", "on");  // the old panel had a reply only where it was on
      const std::string address = params["elid"];
      Call("responder " + address, "email.responder", params, "Error creating email responder for '" + address + "'");
    }
  }

  std::string BoxPath(std::string address) const {
    const std::string name = str::GetWord(address, '@');
    return axo_file::ConcatPath(mailDir_, str::puny::TryEncode(address).value_or(address), name);
  }

  void Filters(const axo_xml::XmlNode& rules) {
    const std::string address = rules.GetProp("box");
    for (auto row = rules.FirstChild(); row; row = row.Next()) {
      if (row.Name() != "elem") continue;
      const std::string name = row.Text("name");
      if (!done_.Has("filter " + address + " " + name) && !Compiles(address, name)) {
        OutLogError("Email '%s' filter rule '%s' is not converted.", address.c_str(), name.c_str());
        continue;
      }
      Call("filter " + address + " " + name, "injection", LastTexts(row),
           "Error restoring email filter '" + name + "'");
    }
  }

  /// One script that the mail server refuses would switch off all rules of the box: such a one is no longer included.
  bool Compiles(const std::string& address, const std::string& script) {
    static const std::string compiler = axo_file::GetFullPath("sievec");
    const std::string owner = owners_[str::CRGetWord(address, '@')];
    if (compiler.empty() || owner.empty()) return true;
    try {
      const Folder box = BoxFolder(owner, BoxPath(address));
      if (!box) return true;
      // The server's own configuration names keys that the owner can't read.
      if (RunAs(owner, {compiler, "-c", "/dev/null", box.RealName() + "/.sieve/" + script + ".sieve"})) return true;
      const auto main = box.GetFile(".dovecot.sieve");
      if (main) main.Write(str::Replace(main.Read(), "include :personal \"" + script + "\";\n", ""));
    } catch (const axo_err::Error& error) {
      OutLogError("%s", error.what());
    }
    return false;
  }

  const axo_xml::Xml& store_;
  axo_client::Client& panel_;
  Done& done_;
  const std::string mailDir_;
  StringMap owners_;  // of the domains
  StringVector disabled_;
  StringSet missing_;  // functions that the panel doesn't have
  int errors_ = 0;
};

}  // namespace

int EmailRestore(const axo_xml::Xml& store, axo_client::Client& panel, Done& done) {
  return Restorer(store, panel, done).Run();
}

}  // namespace migrate
