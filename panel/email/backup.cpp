// What the older backup asks with "backup.list", and has restored by "restore.TYPE": domains, and boxes with their
// letters.
#include <core/backup/old_part.h>
#include <email/private.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_group.h>

namespace tvopriv_email {
namespace {

using axo_xml::XmlNode;

// These are more than labels: they also name the list functions, the forms ("email.edit") and the
// restoring actions, so a change here must fit all of them.
const std::string DomainType = "emaildomain", BoxType = "email";

/// The fields of a rule's clauses, as "addsorter" takes them.
const struct {
  // `list` is the function that lists a rule's clauses. AddRules reads `fields` from its rows and
  // saves them with a number, as in "what_1".
  const char* list;
  StringVector fields;
} Clauses[] = {{"email.sorter.cond", {"what", "header", "match", "text", "compare", "size"}},
               {"email.sorter.action", {"deed", "folder", "address"}}};

struct Item {
  std::string type, name, owner;
};

void Depend(const XmlNode& backup, const std::string& type, const std::string& name, const char* inside = "on") {
  backup.AppendChild("depend").SetProp("type", type).SetProp("name", name).SetProp("inside", inside);
}

XmlNode AddPart(Session& ses, const Item& item, const std::string& part) {
  const XmlNode backup = ses.NewNode("elem").AppendChild("backup");
  backup.AppendChild("type", item.type);
  backup.AppendChild("name", item.name);
  backup.AppendChild("partname", part);
  backup.AppendChild("owner", item.owner);
  Depend(backup, "user", item.owner);
  if (item.type != BoxType) return backup;
  Depend(backup, DomainType, str::CRGetWord(item.name, '@'));
  backup.AppendChild("box", item.name);  // the forms have names of their own
  return backup;
}

/// Saves what a form holds, with the box's password as its hash.
XmlNode AddData(const Session& ses, const XmlNode& backup, const std::string& form, StringMap params) {
  // Makes the box form add the stored password, which it otherwise leaves out.
  params["backup2"] = "on";
  // The data lies beside "backup" in the same "elem", not inside it. It is returned so that
  // callers can read or extend it.
  const XmlNode data = backup.Parent().AppendChild("data");
  // Only direct children without elements of their own are values; lists of choices and the like
  // stay out. The three names left out tell where the form was opened, and a restore passes its
  // own "elid".
  for (const auto& value : tvo_api::Fetch(ses, form, params).GetNodes("/doc/*[not(*)]"))
    if (value.Name() != "elid" && value.Name() != "plid" && value.Name() != "pos") data.AppendChild(value);
  return data;
}

void AddRules(Session& ses, const Item& box) {
  const auto rules = tvo_api::Fetch(ses, "email.sorter", {{"elid", box.name}});
  int number = 0;
  for (const auto& id : rules.GetNodes("/doc/elem/id")) {
    const XmlNode backup = AddPart(ses, box, "sorter" + str::Str(++number));
    const XmlNode data = AddData(ses, backup, "email.sorter.edit", {{"plid", box.name}, {"elid", id.Str()}});
    // A rule with a script is saved as its form gives it, without asking for clauses.
    if (data.FindNode("script")) continue;
    for (const auto& [list, fields] : Clauses) {
      const auto clauses = tvo_api::Fetch(ses, list, {{"plid", box.name}, {"elid", id.Str()}});
      int clause = 0;
      for (const auto& row : clauses.GetNodes("/doc/elem")) {
        // Counts every row, even one that lacks some fields, so that "what_2" and "text_2" always
        // belong to the same clause.
        ++clause;
        for (const auto& field : fields)
          if (const auto value = row.FindNode(field)) data.AppendChild(field + "_" + str::Str(clause), value.Str());
      }
    }
  }
}

/// Empty when other things could lie there: they go with the owner's files.
std::string LettersOf(const std::string& address) {
  const Box box = tvo_db::GetCache()->Get<tvo_db::EmailTable>();
  // The lookup has to come first: it fills `box`, which the other two then read.
  return email::FindByEmailName(address, box) && HasOwnFolder(box) ? box->Path.AsString() : "";
}

struct EventBackup : tvo_api::Event {
  EventBackup() : Event("backup.list", "email.backup.list", After, "") {}

  void AfterExecute(Session& ses) const override {
    for (const auto& type : {DomainType, BoxType}) {
      ses.NewNode("module").SetProp("name", type).SetProp("showowner", "on").AppendChild("type").SetProp("name", type);
      const auto rows = tvo_api::InternalCall(type);
      for (const auto& row : rows.GetNodes("/doc/elem")) {
        // The text of a box's "name" is just the part before "@"; "orig" has the full address that
        // the forms need.
        const Item item{type, row.FindNode("name").GetProp("orig"), row.Text("owner")};
        // Narrows the list to one owner only if "filter" is on and "username" is given; otherwise
        // everything is listed.
        if (!ses.Checked("filter") || !ses.Has("username") || item.owner == ses.Param("username"))
          backup2::ListUnlessGone(ses, [&] { Add(ses, item); });
      }
    }
  }

 private:
  static void Add(Session& ses, const Item& item) {
    const XmlNode backup = AddPart(ses, item, "metadata");
    if (const std::string letters = LettersOf(item.name); axo_file::Exists(letters))
      backup.AppendChild("path", letters);
    // Without "alldata" the caller gets just names, dependencies and paths, and no form is opened.
    if (!ses.Checked("alldata")) return;
    const XmlNode data = AddData(ses, backup, item.type + ".edit", {{"elid", item.name}});
    if (data.Text("secure") == "on") Depend(backup, "sslcert", item.owner + "%#%" + data.Text("ssl_name"), "off");
    if (item.type != BoxType) return;
    // Responder and rules are parts of their own, as each is restored through another form.
    // ActionRestore tells them apart by these part names.
    AddData(ses, AddPart(ses, item, "responder"), "email.responder", {{"elid", item.name}});
    AddRules(ses, item);
  }
};

class ActionRestore : public tvo_api::Action {
 public:
  explicit ActionRestore(const std::string& type) : Action("restore." + type, axo_access::AccessSuper), type_(type) {}

  void Execute(Session& ses) const override {
    // A box's address comes in "box", where AddPart has put it, because "name" may be the form's
    // field.
    const std::string name = ses.Param(type_ == BoxType ? "box" : "name"), part = ses.Param("partname");
    backup2::OldPart saved(ses);
    const std::string domain = str::CRGetWord(name, '@');
    // Only the beginning is compared, since AddRules numbers the parts: "sorter1", "sorter2".
    if (part.starts_with("sorter")) {
      saved.Restore(ses, "email.sorter", "", {{"elid", name}}, "addsorter");
    } else if (part == "responder") {
      saved.Restore(ses, type_, name, {{"elid", domain}}, "email.responder");
    } else {
      // The box form takes the domain from this field when it makes a new box.
      if (type_ == BoxType) saved.fields["domainname"] = domain;
      saved.Restore(ses, type_, name, {{"elid", type_ == BoxType ? domain : ""}});
      // Asked only after the restore: a box that had been deleted has a row, and with it a path,
      // only now.
      ses.NewNode("path", LettersOf(name));
    }
  }

 private:
  const std::string type_;
};

}  // namespace

void MakeBackup() {
  new EventBackup;
  for (const auto& type : {DomainType, BoxType}) new ActionRestore(type);
}

}  // namespace tvopriv_email
