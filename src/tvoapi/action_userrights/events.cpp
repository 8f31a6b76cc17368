/*
 * Enforces the rights to single fields and keeps memberships and settings files in step with
 * deleted and renamed users. EventUserRights works on both sides of an action: before it,
 * forbidden values in a request are replaced by those the form holds; after it, the answer is
 * tuned so that such fields are hidden or read-only. Renaming moves the user's data to the new
 * name, while deletion is noted as unfinished and done at commit, so that it can be taken up again
 * if it fails. MakeEvents sets all this up.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/action.h>
#include <tvoapi/action_userrights/events.h>
#include <tvoapi/connection.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/unfinished_later.h>
#include <tvoapi/userconf_file.h>
#include <tvoapi/userrights.h>
#include <tvoapi/userrights/store.h>
#include <tvoapi/wizard.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace tvo_api::userrights {
namespace {

/// What the caller may do with the fields of a function, and whoever acts as him.
class Fields {
 public:
  Fields(const Session& ses, const std::string& func) { Add(ses, func); }
  /// What is known already stays.
  void Add(const Session& ses, const std::string& func) {
    // For a caller with all rights no list is made. Both methods below then find nothing that
    // limits him: the mask stays All and AllowsAll is true.
    if (HasAllRights(ses.auth)) return;
    size_t count = 0;
    for (auto user = ses.auth.data().get(); user && user->level < 31; user = user->parent.get()) {
      // Each user in the chain keeps his own list. A later call walks the same chain, so the list
      // at a given position belongs to the same user and is only extended.
      if (count == lists_.size()) lists_.emplace_back();
      GetFieldAccess(user->name, user->level, func, lists_[count++]);
    }
  }

  // A right holds only if everybody in the chain has it: with read and write for the caller but
  // only read for his parent, read is left. A field without a rule takes the general access of
  // that user's list.
  int operator[](const std::string& field) const {
    int access = All;
    for (const auto& list : lists_) {
      const auto known = list.fields.find(field);
      access &= known == list.fields.end() ? list.access : known->second;
    }
    return access;
  }
  bool AllowsAll() const {
    return std::all_of(lists_.begin(), lists_.end(), [](const FieldAccessList& list) {
      // Compared under the mask, because an access value can carry flags besides the rights in
      // All.
      return (list.access & All) == All && std::all_of(list.fields.begin(), list.fields.end(),
                                                       [](const auto& field) { return (field.second & All) == All; });
    });
  }

 private:
  std::vector<FieldAccessList> lists_;
};

/// What a form's field is for the caller. Who may create records fills in all fields of a new one.
enum Use { Hidden, Shown, Editable };
Use UseOf(const Session& ses, int access) {
  // A request without "elid" is about a new record, and the right to create is then enough. With
  // an "elid" that right counts for nothing, and the right to write without the right to read
  // still gives Hidden.
  if (!ses.Has("elid") && access & AccessCreate) return Editable;
  if (!(access & AccessRead)) return Hidden;
  return access & AccessWrite ? Editable : Shown;
}

void Hide(const axo_xml::XmlNode& node) {
  node.SetProp("level", "31");
}

struct EventUserRights : GlobalEvent {
  EventUserRights() : GlobalEvent("userrights", Before, "security") {}

  // The page doesn't offer the forbidden fields, but a request can be made by hand. Those fields keep what they have.
  void BeforeAction(Session& ses) const override {
    // Only requests from outside are corrected; calls made inside the program keep the values they
    // pass.
    if (!HasForm(ses.action.type()) || !IsSentFromOutside(ses)) return;
    const Fields access(ses, ses.action.name());
    if (access.AllowsAll()) return;
    SessionConnection connection(ses);
    // Without "sok" the action answers with its form and present values instead of carrying out
    // the request. Those values are what Restore puts back.
    connection.del_param("sok");
    const auto form = InternalCall(connection, ses.auth, ses.action);
    // The loop below finds the fields through the metadata, so it is added when the answer comes
    // without it.
    if (!form.GetNode("/doc/metadata")) form.GetRoot().AppendChild(GetMetadata(ses.action.name()).GetRoot());
    StringVector emptied;  // fields that the page has hidden lose their values
    str::Split(ses.Param("hfields"), ",", emptied);
    for (const auto& field : form.GetNodes("/doc/metadata/form//field[@name]")) {
      if (UseOf(ses, access[field.GetProp("name")]) == Editable) continue;
      for (auto input = field.FirstChild(); input; input = input.Next()) {
        if (!input.IsNode() || !axo_session::FormInputEnumerator::IsInput(input.Name())) continue;
        Restore(ses, form, input);
        // A restored input must also leave this list, or it would be emptied after all.
        std::erase(emptied, input.GetProp("name"));
      }
    }
    if (ses.Has("hfields")) ses.SetParam("hfields", str::Join(emptied, ","));
  }

  void AfterAction(Session& ses) const override {
    if (ses.auth.level() == 31 || ses.Checked("internal_get_metadata")) return;
    const auto page = ses.xml.GetNode("/doc/metadata[@type]");
    if (!page) return;
    const std::string type = page.GetProp("type");
    if (type == "form") TuneForm(ses);
    if (type == "list") TuneList(ses);
  }

 private:
  static bool HasForm(const std::string& type) { return type == "form" || type == "report"; }

  // Puts back one input as the form has it. An input that the form has no value for is removed
  // from the request, so that a value sent by hand doesn't survive.
  static void Restore(Session& ses, const axo_xml::Xml& form, const axo_xml::XmlNode& input) {
    const std::string name = input.GetProp("name");
    const auto value = name.empty() ? axo_xml::XmlNode() : form.GetRoot().FindNode(name);
    if (value) {
      std::string text = value.Str();
      // A multiple input has one node for each value, and they are joined in the way a request
      // sends them: "a" and "b" become "a, b".
      if (input.GetProp("type") == "multiple")
        for (auto more = value.Next(); more; more = more.Next())
          if (more.Name() == name) str::inpl::Append(text, more.Str(), ", ");
      ses.SetParam(name, text);
    } else if (!name.empty()) {
      ses.DelParam(name);
    }
  }

  static void TuneForm(Session& ses) {
    const Fields access(ses, ses.action.name());
    if (access.AllowsAll()) return;
    const auto tune = [&access](Session& request, const std::string&, axo_xml::XmlNode& input, bool) {
      // Rights are given to the field, while the enumerator hands over the inputs inside it. So
      // the name is taken from the parent, hiding acts on the whole field and "readonly" on the
      // single input.
      const auto field = input.Parent();
      const Use use = UseOf(request, access[field.GetProp("name")]);
      if (use == Hidden) Hide(field);
      if (use == Shown) input.SetProp("readonly", "yes");
      return true;
    };
    axo_session::FormInputEnumerator(ses, tune).Run();
  }

  static void TuneList(Session& ses) {
    Fields access(ses, ses.action.name());
    if (!access.AllowsAll()) {
      // A column disappears only when no right at all is left for it.
      for (const auto& column : ses.xml.GetNodes("/doc/metadata//col[@name]"))
        if (!(access[column.GetProp("name")] & All)) Hide(column);
    }
    // A cell can be edited by who may change that field in its form.
    for (const auto& column : ses.xml.GetNodes("/doc/metadata/coldata/col[@edit and @name]")) {
      const std::string form = column.GetProp("edit");
      // The rights of the form are added to those read for the list, and the column's name is then
      // looked up in both together.
      access.Add(ses, form);
      const bool writable = access[column.GetProp("name")] & AccessWrite;
      // The cell stays editable only if the field is writable, the form exists and the caller may
      // open it. HasAction must stand before GetAction.
      if (!writable || !HasAction(form) || !GetAction(form).Authorize(ses.auth)) column.DropProp("edit");
    }
  }
};

// What a user has chosen and what he may do goes with him. Whoever gets his name later starts anew.

StringVector FilesOf(const std::string& user) {
  const std::string file = user_cf::UserConf::PathOf(user);
  // The order is fixed, because renaming pairs the old and new files by their position.
  return {file, file + ".dashboard.xml"};
}

template <class Change>
void ForMemberships(const std::string& user, Change change) {
  const auto groups = axo_cf::Main().Get<axo_cf::Group>();
  // Find also makes the user the current member, which the change then deletes or edits without
  // naming him again.
  for (groups->First(); !groups->Eof(); groups->Next())
    if (groups->members.Find(user)) change(*groups);
}

void Forget(const std::string& user) {
  for (const auto& file : FilesOf(user)) new axo_job::RemoveFile(file);
  ForMemberships(user, [](axo_cf::Group& group) { group.members.Delete(); });
}

// The note, the job and the handler in MakeEvents must all use this same key, or an unfinished
// deletion would not be found again.
const char Gone[] = "user.groups";

/// Not before he has gone: these files change for everybody at once, and an administrator who keeps calling could do in
/// his last moment what had been forbidden to him.
struct ForgetJob : axo_job::SafeJob {
  explicit ForgetJob(const std::string& name) : user(name) {}
  void onCommit() override {
    try {
      Forget(user);
    } catch (...) {
      // The note stays for a later attempt, and the error still goes on to whoever runs the job.
      KeepUnfinished({Gone});
      throw;
    }
  }
  const std::string user;
};

struct EventUserDelete : Event {
  EventUserDelete() : Event("user.ondelete", "group", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string user = ses.Param("user");
    if (user.empty()) return;
    // Noted before the job exists, so that the cleanup is on record even if the job never gets to
    // run.
    NoteUnfinished(Gone, user);
    new ForgetJob(user);
  }
};

struct EventUserRename : Event {
  EventUserRename() : Event("user.onrename", "group", After, "") {}
  void AfterExecute(Session& ses) const override {
    const std::string user = ses.Param("user"), new_name = ses.Param("newname");
    // With equal names the loop below would remove the very files it is about to move.
    if (user.empty() || new_name.empty() || user == new_name) return;
    ForMemberships(user, [&](axo_cf::Group& group) {
      group.members.name.Set(new_name);
      group.members.Post();
    });
    const auto from = FilesOf(user), to = FilesOf(new_name);
    for (size_t i = 0; i < from.size(); ++i) {
      // Something may be left from an earlier holder of the new name. It has to go before the
      // move, which is why the removal is made first.
      new axo_job::RemoveFile(to[i]);
      new axo_job::MoveFile(from[i], to[i]);
    }
  }
};

}  // namespace

void MakeEvents() {
  new EventUserRights;
  new EventUserDelete;
  OnUnfinished(Gone, [](const std::string& user, StringMap) {
    // The name can be in use when the note is taken up. An existing user must not lose his files
    // and groups, so nothing is done then.
    if (!UserExists(user)) Forget(user);
  });
  new EventUserRename;
}

}  // namespace tvo_api::userrights
