// What the panel's forms give, they take again. A backup knows no tables: it walks the menu, the lists, the lists below
// their rows and the forms, and a restore sends the forms back. So does this trial, with a customer who has everything.
//
// A new list or form is found by itself. If nobody has such an object yet, it needs a row in customer.h.
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "customer.h"
#include "person.h"

namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;
using trials::Key;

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

/// The fields by function. Those of a database's first user are also the database's, for they are made together.
void Collect(const Objects& all, std::multimap<std::string, StringMap>& answers) {
  for (const Kept& kept : all) {
    auto& fields = answers.emplace(kept.func, kept.fields)->second;
    if (kept.func == "db.edit" && !kept.below.empty())
      fields.insert(kept.below.front().fields.begin(), kept.below.front().fields.end());
    Collect(kept.below, answers);
  }
}

/// Calls the panel as a backup does: for the customer, with a request for each step.
class Roundtrip : public trials::CustomerTest {
 protected:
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

  /// A form that never gives a field back would be the same before and after.
  static void ExpectWhatWasSent(const Objects& all) {
    std::multimap<std::string, StringMap> answers;
    Collect(all, answers);
    for (const auto& [func, fields] : trials::Customer) {
      StringMap sent = AddressFields(fields);
      for (const char* elsewhere : {"plid", "elid", "user", "dnssec"}) sent.erase(elsewhere);
      std::erase_if(sent, [](const auto& field) { return field.second == "amy-secret"; });  // forms have its hash
      StringVector lost;
      const auto [first, last] = answers.equal_range(func);
      for (auto answer = first; answer != last; ++answer) {
        StringVector differs;
        for (const auto& [name, value] : sent)
          if (const auto given = answer->second.find(name); given == answer->second.end() || given->second != value)
            differs.push_back(name + "=" + (given == answer->second.end() ? "" : given->second));
        if (answer == first || differs.size() < lost.size()) lost = differs;
      }
      if (!lost.empty()) ADD_FAILURE() << func << " " << fields << " gives " << str::Join(lost, ", ");
    }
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

  /// Calls the form of each object without its fields.
  void Touch(const Objects& all, const std::string& elid = "", const std::string& plid = "") const {
    for (const Kept& kept : all) {
      const std::string parent =
          kept.list.empty() ? plid : Text(Ask(kept.list, {{"elid", elid}, {"plid", plid}}), "/doc/plid");
      StringMap params = {{"sok", "ok"}, {"su", kept.func == "user.edit" ? "" : "amy"}};
      params.insert({{"elid", kept.elid}, {"plid", parent}});
      if (kept.func.ends_with(".edit") || (kept.list.empty() && !kept.func.starts_with("dnssec.")))
        if (const Xml answer = Request(true, kept.func, params); answer.GetNode("/doc/error"))
          ADD_FAILURE() << kept.func << " " << kept.elid << " without its fields: " << answer.Str();
      Touch(kept.below, kept.elid, parent);
    }
  }

  static void SaveInOlderBackup() {
    if (InPanel("id amy").code != 0) MakeCustomer();
    if (InPanel("ls /srv/first").code == 0) return;
    Sh("echo 'Option EnableOldBackup' >>etc/panvera.conf");
    Restart();
    Call("backup.storages.edit", "type=local&name=first&path=/srv/first");
    Call("backup.plan.edit", "id=night&name=Nightly&module_user=on&backup_type=full&archiver=tgz&storage=1&dlimit=9");
    Sh("sbin/backuprun -m panvera --plan night backup");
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
      for (const auto& button : list.GetNodes("//toolbtn[@type='list']"))
        ExpectTellsOnly(func, button.GetProp("func"), key, parent);
      all.push_back(kept);
    }
  }

  /// What can be changed below a row has to be saved with it.
  void ExpectTellsOnly(const std::string& list, const std::string& func, const std::string& elid,
                       const std::string& plid) {
    if (Passed.contains(func) || types_[func] != "list" || !told_.insert(func).second) return;
    const Xml answer = Ask(func, {{"elid", elid}, {"plid", plid}, {"p_disable", "on"}});
    if (answer.GetNode("//toolbtn[@func='" + func + ".edit']"))
      ADD_FAILURE() << func << " is in no backup: its button in " << list << " has to be an \"editlist\"";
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
  StringSet told_;                            // lists that only tell something
};

TEST_F(Roundtrip, FormsTakeWhatTheyGive) {
  MakeCustomer();
  // A row's key and what people read of it differ here.
  Call("domain.edit", "su=amy&name=münchen.example&ip=192.0.2.1");
  Call("webdomain.edit", "su=amy&name=münchen.example&ipaddrs=192.0.2.1");
  Call("emaildomain.edit", "su=amy&name=münchen.example");
  const Objects before = Save();
  ExpectWhatWasSent(before);
  Restore(before);
  ExpectSame("sent again", before, Save());
  Touch(before);
  ExpectSame("called without fields", before, Save());

  Call("user.delete", "elid=amy");
  Restore(before);
  ExpectSame("restored", before, Save());

  ExpectHerPasswords();
}

TEST_F(Roundtrip, OlderBackupsBringAllBackToo) {
  SaveInOlderBackup();
  const Objects before = Save();
  Call("user.delete", "elid=amy");
  Sh("sbin/backuprun -m panvera --backup $(ls /srv/first | sed -n s/^backup_//p) --behavior skip_existant "
     "--data user-amy-- restore");
  EXPECT_THAT(Must("problems"), testing::HasSubstr("restore_success"));
  for (const Kept& kept : before)
    if (kept.func == "usrparam") Restore({kept});  // how she likes the panel is in none of them
  ExpectSame("restored", before, Save());
}

// The last one: "Delete" is pressed too.
TEST_F(Roundtrip, ButtonsLeadToPagesAndBack) {
  SaveInOlderBackup();
  Call("backup2.settings", "enabled=on&storage_type=stype_local&path_local=/srv/backups");
  Sh("sbin/backup2 --user amy --date 2026-01-04");
  for (const char* user : {"amy", "root"}) {
    trials::Person person(user);
    person.untouched = {"reboot_confirm OK", "feature.delete", "session.delete", "admin.delete", "admin.suspend"};
    person.ways = {{"letsencrypt.generate", "sslcert"}};
    person.WalkMenu();
    EXPECT_THAT(person.troubles, testing::IsEmpty()) << user;
    EXPECT_GT(person.presses, 300) << user;
  }
}

}  // namespace
