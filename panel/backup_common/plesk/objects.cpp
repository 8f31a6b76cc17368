// Mail, databases and jobs.
#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>

#include <algorithm>

#include "plesk.h"

namespace {

using axo_xml::XmlNode;

axo_log::Module logger("main", "panvera");

/// All texts, between blanks.
std::string JoinTexts(const XmlNode& node, const std::string& path) {
  std::string all;
  for (const XmlNode& found : FindAll(node, path)) str::inpl::Append(all, str::Trim(found.Str()), " ");
  return all;
}

/// Cron's numbers for Plesk's names.
std::string Number(const StringVector& names, int first, const std::string& value) {
  // The position in the list plus the first number: "feb" is at 1 and months start at 1, so it
  // gives "2"; "sun" gives "0". A value not in the list, such as "*" or "5", is passed on as it
  // is.
  const auto name = std::ranges::find(names, value);
  return name == names.end() ? value : std::to_string(name - names.begin() + first);
}
const StringVector Days = {"sun", "mon", "tue", "wed", "thu", "fri", "sat"};
const StringVector Months = {"jan", "feb", "mar", "apr", "may", "jun", "jul", "aug", "sep", "oct", "nov", "dec"};

/// Plesk itself fetches pages and runs PHP's scripts. Such a job names nothing else.
std::string AsCommand(const std::string& task) {
  // The first word decides, but the whole task is used: "/x/a.php 1" becomes "php /x/a.php 1". An
  // address goes between single quotes, and a quote inside it becomes %27, so it can't end the
  // quoted text early.
  const std::string first = str::CGetWord(task);
  if (first.starts_with("http://") || first.starts_with("https://"))
    return "curl -fsSL '" + str::Replace(task, "'", "%27") + "' >/dev/null";
  return first.ends_with(".php") ? "php " + task : task;
}

}  // namespace

// Adds the domain, its aliases and its boxes to the metadata. The mail itself is not moved here:
// mail_moves_ just gathers from where to where it has to go.
void PleskConv::ConvertEmail(const XmlNode& site) {
  AXO_LOG(logger, INFO, "Convert emaildomain and email");
  const std::string domain = site.GetProp("name");
  const auto users = FindAll(site, "mailsystem/mailusers/mailuser");
  for (const XmlNode& group : FindAll(site, "maillists/maillist"))
    Missing("email", group.GetProp("name") + "@" + domain);
  std::string catch_all = str::Trim(TextOf(site, "mailsystem/preferences/catch-all"));
  if (!test::Email(catch_all)) catch_all.clear();  // else a word for what becomes of such mail
  if (users.empty() && catch_all.empty()) {
    AXO_LOG(logger, WARNING, "Email domain '%s' not contain emails. Skip", domain.c_str());
    return;
  }
  // A copy, so that the domain added for DKIM doesn't carry over to the sites converted after this
  // one.
  convert::MailPolicies policies = policies_;
  if (Find(site, "mailsystem/preferences/domain-keys")) policies.dkim.insert(domain);
  const std::string ip = TextOf(site, "mailsystem/properties/ip/ip-address");
  const XmlNode boxes = convert::AddMailDomain(List("emaildomain"), domain, ip, policies, catch_all);
  // Plesk tells mail programs this name, and a wildcard's renewal here covers no "mail." before it.
  convert::AddParam(boxes.Parent(), "secure_alias", domain);
  const bool rests = IsSuspended(Find(site, "mailsystem"));
  if (rests) boxes.Parent().SetProp("active", "off");
  // Only the mail: another server has it now. Here, what the site itself sends to its owner would be refused.
  const bool elsewhere = rests && !IsSuspended(site) && !IsSuspended(domain_->node);
  for (const XmlNode& alias : Aliases(site))
    if (alias.GetProp("mail") != "false" && !elsewhere)
      convert::AddMailDomain(List("emaildomain"), alias.GetProp("name"), ip, policies, domain);
  for (const XmlNode& user : users) {
    // The quota is divided by 1048576 and rounded down, so 10485760 gives "10" and 1572864 gives
    // "1"; "-1" becomes an empty text instead of a number.
    const std::string name = user.GetProp("name"), address = name + "@" + domain, quota = user.GetProp("mailbox-quota");
    AXO_LOG(logger, EXTINFO, "Process: '%s'", address.c_str());
    const std::string forward =
        user.GetProp("forwarding-enabled") == "false" ? "" : JoinTexts(user, "preferences/forwarding");
    const XmlNode mailbox = Find(user, "preferences/mailbox");
    // A box stops keeping its mail only when it has somewhere to forward it and its mailbox is
    // expressly disabled. A disabled mailbox without a forward address still keeps what arrives.
    const XmlNode box =
        convert::AddMailbox(boxes, {.name = name,
                                    .domain = domain,
                                    .aliases = JoinTexts(user, "preferences/alias"),
                                    .forward = forward,
                                    .quota = quota == "-1" ? "" : std::to_string(str::Int64(quota) / (1 << 20)),
                                    .note = TextOf(user, "preferences/descriptions/description"),
                                    .keeps = forward.empty() || !mailbox || mailbox.GetProp("enabled") != "false"});
    const XmlNode password = Find(user, "properties/password");
    // A hash is taken over as it is, with the scheme's name in front. Without one, AddPasswdParam
    // deals with the other forms of the password.
    if (const std::string hash = HashOf(password); hash.empty())
      AddPasswdParam(box, "passwd", password);
    else
      convert::AddParam(box, "passwd", "{CRYPT}" + hash);
    if (const XmlNode answer = Find(user, "preferences/autoresponders/autoresponder")) {
      const XmlNode elem = convert::AddElem(box, "email.responder", address);
      convert::AddParam(elem, "arattach", "");
      convert::AddParam(elem, "arbody", str::base64::Decode(TextOf(answer, "text")));
      convert::AddParam(elem, "arenable", answer.GetProp("status"));
      convert::AddParam(elem, "arsubj", str::base64::Decode(answer.GetProp("subject")));
    }
    if (const XmlNode cid = Find(user, "preferences/mailbox/content/cid")) {
      const std::string unpacked = UnpackContent(cid);
      // The box is already in the metadata and stays there, so the address still exists; only its
      // old mail is reported as missing.
      if (unpacked.empty()) {
        Missing("email", address);
        continue;
      }
      // With or without folders around it.
      std::string maildir = unpacked;
      // For the box "bob" unpacked into content3, content3/bob/Maildir is tried first, then
      // content3/Maildir, and else content3 itself is taken. The comparison stops the search after
      // the first hit, for maildir has changed by then.
      for (const std::string& inner : {name + "/Maildir", std::string("Maildir")})
        if (maildir == unpacked && work_.GetFolder(unpacked + "/" + inner)) maildir += "/" + inner;
      // Boxes are called in lower case here.
      mail_moves_.emplace_back(maildir, "data/email/" + domain + "/" + str::Lower(name) + "/.maildir");
    }
  }
  // Takes the whole mail domain out of the metadata again, boxes included, and reports it. Its
  // aliases were not added in the first place, and the moves gathered above stay in the plan.
  if (!elsewhere) return;
  boxes.Parent().Unlink();
  Missing("emaildomain", domain);
}

void PleskConv::ConvertDB(const std::vector<XmlNode>& databases) {
  AXO_LOG(logger, INFO, "Convert database, db users, move dumps");
  for (const XmlNode& database : databases) {
    const std::string name = database.GetProp("name");
    AXO_LOG(logger, EXTINFO, "Process: '%s'", name.c_str());
    // Other types are reported and passed over whole, so neither their dumps nor their users get
    // into the backup.
    if (database.GetProp("type") != "mysql") {
      Missing("db", name);
      continue;
    }
    if (const XmlNode cid = Find(database, "content/cid")) {
      const std::string unpacked = UnpackContent(cid);
      // The one file in it, whatever its name.
      const StringSet files = unpacked.empty() ? StringSet() : convert::Names(work_, unpacked);
      // With no file or with several it isn't clear what to load, so nothing is moved. The
      // database and its users are added all the same.
      if (files.size() == 1) SafeMove(unpacked + "/" + *files.begin(), ".system/db.mysql." + name);
    }
    const XmlNode users = convert::AddDatabase(List("db"), name, database.GetProp("charset"));
    StringSet known;
    for (const auto& found : {FindAll(database, "dbuser"), FindAll(database.Parent(), "dbusers/dbuser"),
                              FindAll(domain_->node, "databases/dbusers/dbuser")})
      for (const XmlNode& user : found) {
        // The database's own users come first, then those listed beside it, then the domain's. The
        // first with a name wins, so a user found again in a wider list is not added twice.
        if (!known.insert(user.GetProp("name")).second) continue;
        const XmlNode given = Find(user, "privileges");
        // Without a list of privileges the user gets all of them. With one, all start as "off" and
        // just those marked as granted are switched on. Names are brought into this form: "Lock
        // Tables" becomes "lock_tables" and then "lock".
        StringMap privileges = convert::AllPrivileges(given ? "off" : "on");
        for (XmlNode privilege = given ? given.FirstChild() : given; privilege; privilege = privilege.Next()) {
          if (!privilege.IsNode()) continue;
          const std::string key = str::Replace(str::Lower(privilege.GetProp("name")), " ", "_");
          privileges[key == "lock_tables" ? "lock" : key] = str::OnOff(privilege.GetProp("granted") == "true");
        }
        const XmlNode elem = convert::AddDatabaseUser(users, user.GetProp("name"), privileges, false);
        // A password found elsewhere for this name goes before what the dump says.
        if (const auto found = passwords_.find(user.GetProp("name")); found != passwords_.end())
          convert::AddParam(elem, "password", found->second);
        else
          AddPasswdParam(elem, "password", Find(user, "password"));
      }
  }
}

std::string PleskConv::OldHome() const {
  return "/var/www/vhosts/" + domain_->node.GetProp("name");
}

void PleskConv::ConvertScheduler() {
  AXO_LOG(logger, INFO, "Convert cron");
  const auto tasks = FindAll(domain_->node, "phosting/preferences/sysuser/scheduled-tasks/scheduled-task");
  // Needs docroots_ filled for the current domain, so this runs after its sites are converted. Two
  // kinds of paths are mapped: those from the old home on, and those that begin with httpdocs.
  // Where both maps have a key, the merge keeps the first one's value.
  StringMap folders = convert::MovedFolders(OldHome(), home_, docroots_);
  folders.merge(convert::MovedBelow("httpdocs", docroots_));
  for (const XmlNode& task : tasks) {
    std::string command = AsCommand(str::Trim(task.GetProp("command")));
    AXO_LOG(logger, EXTINFO, "Process: '%s'", command.c_str());
    convert::UpdateDocrootPath(folders, command);
    // The five fields in cron's order: minute 0, hour 3, any day, "jan" and "sun" give "0 3 * 1
    // 0".
    const std::string time = task.GetProp("minute") + " " + task.GetProp("hour") + " " + task.GetProp("day-of-month") +
                             " " + Number(Months, 1, task.GetProp("month")) + " " +
                             Number(Days, 0, task.GetProp("day-of-week"));
    convert::AddJob(List("scheduler"), time, command, task.GetProp("email"));
  }
}
