#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>

#include <cstdint>

#include "boxfolder.h"
#include "mailpasswords.h"
#include "messages.h"
#include "procmail.h"
#include "stages.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

/// Finds the program that reads the old passwords, and installs it where there are any to read.
std::string DumpProgram(const OldPanel& old) {
  if (const auto path = old.paths.find("db4"); path != old.paths.end() && axo_file::Exists(path->second))
    return path->second;
  std::string program = axo_file::GetFullPath("db_dump");
  if (program.empty() && axo_file::Exists("/etc/sasldb2")) {
    OutMsg("\tinstalling package 'db-util'...");
    axo_proc::Execute({"sbin/pkginstall.sh", "db-util"}, axo_proc::Execute::OutAndErr).Str();
    program = axo_file::GetFullPath("db_dump");
    if (program.empty()) OutLogError("The passwords of email boxes can't be read: db_dump could not be installed");
  }
  return program;
}

std::string DefaultAction(const std::string& word) {
  static const StringMap words = {
      {"nouser", "error"}, {"toemail", "redir_email"}, {"todomain", "redir_domain"}, {"devnull", "ignore"}};
  const auto found = words.find(word);
  return found == words.end() ? word : found->second;
}

void StoreEmaildomain(const axo_xml::XmlNode& row, const std::string& domain) {
  const auto settings = CallFunc("emaildomain.edit", {{"elid", domain}});
  for (auto field = settings.GetRoot().FirstChild(); field; field = field.Next()) {
    if (!field.IsNode()) continue;
    const std::string name = field.Name();
    if (name == "dtype") {
      row.AppendChild("defaction", DefaultAction(field.Str()));
    } else if (Holds(name, "ip")) {
      row.AppendChild("ipsrc", field.Str());
    } else if (name == "mbox" || name == "domain") {
      row.AppendChild("redirval", field.Str());
    } else if (name != "elid") {
      row.AppendChild(field);
    }
  }
}

void StoreEmailBox(const axo_xml::XmlNode& row, const std::string& address, std::string password, bool disabled) {
  static const StringSet dropped = {
      "name",        "domain",      "mailrate", "spamass_u_l", "required_score", "rewrite_subject",
      "report_safe", "spam_action", "hash",     "elid",        "passwd"};
  std::string domain = address;
  row.AppendChild("name", str::GetWord(domain, '@'));
  row.AppendChild("domainname", domain);
  const auto settings = CallFunc("email.edit", {{"elid", address}, {"needhash", "yes"}});
  for (auto field = settings.GetRoot().FirstChild(); field; field = field.Next()) {
    if (!field.IsNode()) continue;
    const std::string name = field.Name();
    if (name == "quota") {
      row.AppendChild("maxsize", field.Str());
    } else if (name == "rmlocal") {
      row.AppendChild("dontsave", field.Str());
    } else if (!dropped.contains(name)) {
      row.AppendChild(field);
    }
  }
  if (password.empty()) {  // Exim and Dovecot keep hashes, in files of their own
    password = settings.GetRoot().Text("passwd");
    if (password.starts_with('$')) password.insert(0, "{CRYPT}");  // this version's mail servers want the scheme named
  }
  if (password.empty()) {
    OutLogError("No password imported for email box '%s', creating random password.", address.c_str());
    password = str::hex::Encode(str::Random(6));
  }
  row.AppendChild("passwd", password);
  row.AppendChild("disablepasswordcheck", "yes");
  if (disabled) row.AppendChild("disabled");
}

/// A group is a box here that only forwards.
void StoreGroup(const axo_xml::XmlNode& row, const axo_xml::XmlNode& group) {
  std::string domain = group.Text("name");
  row.AppendChild("name", str::GetWord(domain, '@'));
  row.AppendChild("domainname", domain);
  row.AppendChild("forward", str::Replace(group.Text("members"), ",", " "));
  row.AppendChild("dontsave", "on");
  row.AppendChild("passwd", str::hex::Encode(str::Random(6)));
}

/// There a name may be both such a box and an alias of others. Here it is the box.
void FreeAliases(const axo_xml::XmlNode& rows) {
  const auto each = [&](const auto& work) {
    for (auto row = rows.FirstChild(); row; row = row.Next()) work(row);
  };
  StringSet forwarding;
  each([&](const axo_xml::XmlNode& row) {
    if (LastText(row, "dontsave") == "on") forwarding.insert(row.Text("name") + "@" + row.Text("domainname"));
  });
  each([&](const axo_xml::XmlNode& row) {
    const auto aliases = row.FindNode("aliases");
    if (!aliases) return;
    auto names = str::Split<StringVector>(aliases.Str(), " ");
    std::erase_if(names, [&](const auto& name) { return forwarding.contains(name + "@" + row.Text("domainname")); });
    aliases.SetContent(str::Join(names, " "));
  });
}

void StoreVacation(const std::string& address, const axo_xml::XmlNode& row) {
  const auto reply = CallFunc("email.vacation", {{"elid", address}});
  for (auto field = reply.GetRoot().FirstChild(); field; field = field.Next())
    if (field.IsNode()) row.AppendChild(field);
}

void StoreEmailList(const std::string& name, const axo_xml::Xml& store) {
  const auto senders = CallFunc(name).GetNodes("/doc/elem/sender");
  if (!senders) return;
  const auto rows = AddData(store, "email", name);
  for (const auto& sender : senders) {
    const auto row = rows.AppendChild("elem");
    std::string value = sender.Str();
    if (value.size() >= 3 && value.starts_with("*@")) {
      value.erase(0, 2);
    } else if (value.size() >= 6 && value.starts_with("IPv6:")) {
      value.erase(0, 5);
    }
    if (test::Email(value) || test::Domain(value) || test::Ip(value)) row.AppendChild("name", value);
  }
}

std::string SqlText(const std::string& text) {
  return "'" + str::badchars::Escape(text, "'", '\'') + "'";
}

/// The rules by which boxes sort their mail.
class Filters {
 public:
  explicit Filters(const axo_xml::Xml& store) : store_(store), mailDir_(GetStoredPath(store, "MailHomeDir")) {
    for (const auto& row : store.GetNodes("/doc/data[@type='email' and @name='emaildomain']/elem"))
      owners_[row.Text("name")] = row.Text("owner");
  }

  void StoreEmailSorter(const std::string& address) const {
    const auto rules = CallFunc("email.sorter", {{"elid", address}}).GetNodes("/doc/elem");
    if (!rules) {
      AXO_DEBUG(logger, "no sorter for '%s'", address.c_str());
      return;
    }
    std::string domain = address;
    const std::string name = str::GetWord(domain, '@'), user = Owner(domain);
    std::string path = address;
    try {
      domain = str::puny::Encode(domain);
      path = axo_file::ConcatPath(mailDir_, domain, name);
      AXO_DEBUG(logger, "email '%s' maildir path '%s'", address.c_str(), path.c_str());
      const auto mail = BoxFolder(user, path);
      StringMap scripts;
      if (mail && migrate4::ConvertProcmailToSieve(mail, scripts))
        return Include(rules, scripts, mail, address, domain);
      AXO_LOG(logger, WARNING, "Failed to convert .procmailrc in '%s'", path.c_str());
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Failed to convert .procmailrc in '%s': %s", path.c_str(), error.what());
    }
    OutLogError("The filter rules of email '%s' are not converted.", address.c_str());
  }

 private:
  std::string Owner(const std::string& domain) const {
    const auto owner = owners_.find(domain);
    return owner == owners_.end() ? "" : owner->second;
  }

  void Include(const axo_xml::XPath& rules, const StringMap& scripts, const axo_file::safe::Folder& mail,
               const std::string& address, const std::string& domain) const {
    const auto rows = AddData(store_, "email", "emailfilter").SetProp("box", address);
    const std::string box =
        "SELECT email.id FROM email JOIN emaildomain AS edom ON edom.id = email.domain WHERE edom.name = " +
        SqlText(domain) + " AND email.name=" + SqlText(str::CGetWord(address, '@'));
    std::string main = "require [\"include\"];\n";
    for (const auto& rule : rules) {
      const std::string name = rule.Text("name");
      const auto script = scripts.find(name);
      if (script == scripts.end()) {
        OutLogError("Email '%s' filter rule '%s' is not converted.", address.c_str(), name.c_str());
        continue;
      }
      AXO_LOG(logger, INFO, "email '%s' rule '%s' placed '%s'", address.c_str(), name.c_str(), script->second.c_str());
      const auto row = rows.AppendChild("elem");
      row.AppendChild("elid", "emailfilter");
      row.AppendChild("name", script->second);
      row.AppendChild("reference_field_email", box);
      row.AppendChild("allany", "allof");
      row.AppendChild("active", "on");
      row.AppendChild("tag", str::Str(str::Random<std::int32_t>()));
      main += "include :personal \"" + script->second + "\";\n";
    }
    if (mail.Info(".dovecot.sieve").IsLink()) mail.Remove(".dovecot.sieve", false);
    auto file = mail.GetFile(".dovecot.sieve");
    if (!file) file = mail.MkFile(".dovecot.sieve", mail.Info().GetAttrs());
    file.Write(main);
  }

  const axo_xml::Xml& store_;
  const std::string mailDir_;
  StringMap owners_;  // of the domains
};

void EmailDomains(const axo_xml::Xml& store) {
  const auto domains =
      CallFunc("emaildomain").GetNodes("/doc/elem/owner[string-length() > 0 and not(*)]/preceding-sibling::name");
  if (!domains) return;
  const auto rows = AddData(store, "email", "emaildomain");
  for (const auto& domain : domains) StoreEmaildomain(rows.AppendChild("elem"), domain.Str());
}

void EmailBoxes(const axo_xml::Xml& store, const OldPanel& old) {
  StringMap passwords;
  CacheEmailPasswords(passwords, DumpProgram(old));
  const auto boxes = CallFunc("email").GetNodes("/doc/elem");
  const auto groups = (old.Offers("emailgroup") ? CallFunc("emailgroup") : axo_xml::Xml()).GetNodes("/doc/elem");
  if (!boxes && !groups) return;
  const auto rows = AddData(store, "email", "email");
  const Filters filters(store);
  axo_xml::XmlNode vacations;
  Progress progress("mailboxes", boxes.size());
  for (const auto& box : boxes) {
    progress.Step();
    const std::string address = box.Text("name");
    const auto password = passwords.find(address);
    StoreEmailBox(rows.AppendChild("elem"), address, password == passwords.end() ? "" : password->second,
                  bool(box.FindNode("disabled")));
    if (box.FindNode("vacation")) {
      if (!vacations) vacations = AddData(store, "email", "vacation");
      StoreVacation(address, vacations.AppendChild("elem"));
    }
    filters.StoreEmailSorter(address);
  }
  for (const auto& group : groups) StoreGroup(rows.AppendChild("elem"), group);
  FreeAliases(rows);
}

}  // namespace

void EmailStore(const axo_xml::Xml& store, const OldPanel& old) {
  if (old.Offers("emaildomain")) EmailDomains(store);
  if (old.Offers("email")) EmailBoxes(store, old);
  for (const char* list : {"whitelist", "blacklist"})
    if (old.Offers(list)) StoreEmailList(list, store);
  if (!old.Offers("spamassassin")) return;
  const auto settings = AddData(store, "email", "spamassassin");
  for (const auto& setting : CallFunc("spamassassin").GetNodes("/doc/*"))
    if (setting.Name() != "elid") settings.AppendChild(setting);
}

}  // namespace migrate
