// A panel in which users keep notes. It shows what a module consists of: a way to log in, tables, a list with its form,
// a filter, an operation on many rows, a list below another one, a wizard and a check of a field. Their pages are
// trial.xml.
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvoapi/stddb.h>
#include <tvoapi/tvoapi2.h>
#include <tvoapi/wizard.h>

#include <algorithm>
#include <ctime>

namespace {

using tvo_api::GetDb;
using tvo_api::Session;
using enum axo_access::Level;
using axo_access::AccessUser;

// ---- Who there is

struct Account {
  const char* name;
  const char* password;
  int level;
};
constexpr Account accounts[] = {{"root", "super word", Super},
                                {"ann", "ann's word", Admin},
                                {"bob", "bob's:word", User},
                                {"eve", "eve's word", User},
                                {"games", "the server's own", 2}};

class Accounts : public tvo_api::AuthMethod {
 public:
  Accounts() : AuthMethod("trial", Before, "") {}

  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override {
    for (const auto& account : accounts)
      if (name == account.name) Accept(reply, account);
  }
  void AuthenByPassword(axo_xml::Xml& reply, const std::string& name, const std::string& password) const override {
    if (name == "sloth") axo_proc::Sleep(1000);  // as when another server is asked
    if (name == "snail") axo_proc::Sleep(4000);
    for (int i = 0; name == "stone" && i < 600; ++i) axo_proc::Sleep(100);  // and that one hangs
    for (const auto& account : accounts)
      if (name == account.name && password == account.password) Accept(reply, account);
  }

 private:
  void Accept(axo_xml::Xml& reply, const Account& account) const {
    const auto ok = reply.GetRoot().AppendChild("ok").SetProp("method", name());
    ok.SetProp("name", account.name).SetProp("level", str::Str(account.level));
  }
};

// ---- What they keep

class Note : public axo_db::IdTable {
 public:
  Note()
      : IdTable("note"),
        Owner(this, "owner", 64),
        Text(this, "text", 255),
        Kind(this, "kind", 16),
        Day(this, "day"),
        Folder(this, "folder", 255),
        Active(this, "active") {
    Owner.info().access_write = axo_access::AccessAdmin;  // a form that sends it changes nothing for others
    Active.info().default_value = "on";
  }
  bool CheckAccess(int level, const std::string& name) override { return level >= Admin || Owner == name; }

  axo_db::StringField Owner;
  axo_db::StringField Text;
  axo_db::StringField Kind;
  axo_db::DateField Day;
  axo_db::StringField Folder;  // as the tree of folders names it
  axo_db::BoolField Active;
};

class Remark : public axo_db::IdTable {
 public:
  Remark() : IdTable("remark"), Text(this, "text", 255), Note(this, "note", axo_db::ReferenceType::Cascade) {}
  axo_db::StringField Text;
  axo_db::ReferenceField Note;
};

/// The framework finds, shows and stores the rows. Whose they are is for the module to say: for the whole list here,
/// and for a single row in its table.
class ActionNote : public tvo_api::ExtTableIdListAction<Note> {
 public:
  ActionNote() : ExtTableIdListAction("note", AccessUser, *GetDb()), mark_(this), filter_(this), remarks_(this) {}

  std::string TableList(Session& ses, const std::string& table) const override {
    const std::string own = ses.auth.level() < Admin ? "owner=" + cache().EscapeValue(ses.auth.name()) : std::string();
    return axo_db::AddCondition("SELECT * FROM " + table + " ORDER BY id", own);
  }
  void TableFormTune(Session& ses, const Record&) const override {
    ses.NewSelect("kind");
    for (const char* kind : {"idea", "task"}) ses.AddChildNode("msg", kind);
    ses.BuildTree("folder", "/etc", 1);
    ses.NewNode("word", "stored");
  }
  void TableSet(Session& ses, const Record& note) const override {
    if (note->IsNew() && note->Owner == "") note->Owner = ses.auth.name();
    ses.NewNode("before", ses.OldValue("text"));
  }

 private:
  /// An operation on all selected rows.
  class Mark : public tvo_api::GroupAction {
   public:
    explicit Mark(const ActionNote* list) : GroupAction("mark", AccessUser, list), list_(list) {
      set_one_per_proc(tvo_api::GroupModeOnePerProc);  // one that fails doesn't take back the others
    }
    void ProcessOne(Session& ses, const std::string& elid) const override {
      const Record note = list_->GetCursor();
      if (!list_->FindAndCheck(ses, note, elid)) throw axo_err::Missed("note", elid);
      note->Text += "!";
      note->Post();
    }

   private:
    const ActionNote* list_;
  };

  class Filter : public tvo_api::DbFilterAction {
   public:
    using DbFilterAction::DbFilterAction;
    void FormTune(Session& ses) const override {
      ses.NewSelect("kind");
      for (const char* kind : {"*", "idea", "task"}) ses.AddChildNode("msg", kind);
    }
  };

  /// A list of what belongs to one row of another list: it is reached only through that row.
  class Remarks : public tvo_api::TableIdListAction<Remark> {
   public:
    explicit Remarks(const ActionNote* notes)
        : TableIdListAction("remark", AccessUser, *GetDb(), notes, "note"), notes_(notes) {}

    std::string TableList(Session& ses, const std::string& table) const override {
      RequireNote(ses, ses.Param("elid"));
      return TableIdListAction::TableList(ses, table);
    }
    bool FindAndCheck(Session& ses, const Record& remark, const std::string& elid) const override {
      if (!Find(ses, remark, elid)) return false;
      RequireNote(ses, remark->Note.AsString());
      return true;
    }
    // It also keeps a remark from moving to somebody else's note.
    void TableSet(Session& ses, const Record& remark) const override { RequireNote(ses, remark->Note.AsString()); }

   private:
    void RequireNote(Session& ses, const std::string& id) const {
      const auto note = notes_->GetCursor();
      if (!note->Find(id) || !note->CheckAccess(ses.auth.level(), ses.auth.name())) throw axo_err::Missed("note", id);
    }
    const ActionNote* notes_;
  };

  Mark mark_;
  Filter filter_;
  Remarks remarks_;
};

// ---- A wizard whose second step is the form of the list

struct ChooseKind : tvo_api::Wizard {
  ChooseKind() : Wizard("note.add", "note.add.kind", AccessUser, After, "") {}
  void WizGet(Session& ses) const override {
    ses.NewSelect("kind");
    for (const char* kind : {"idea", "task"}) ses.AddChildNode("msg", kind);
  }
  void WizSet(Session& ses) const override {
    if (ses.Param("kind") != "idea" && ses.Param("kind") != "task") throw axo_err::Value("kind", ses.Param("kind"));
    ses.NewNode("text", "My next " + ses.Param("kind"));
  }
};

// ---- Single functions

struct Echo : tvo_api::ConstAction {
  Echo() : ConstAction("echo", AccessUser) {}
  void Execute(Session& ses) const override { ses.NewNode("text", ses.Param("text")); }
};

/// Takes a file and gives it back.
struct Parcel : tvo_api::ConstAction {
  Parcel() : ConstAction("parcel", AccessUser) {}
  void Execute(Session& ses) const override {
    axo_file::Write("tmp/parcel", ses.conn.file("f"));
    ses.SendFromFile(ses.Param("f"), "tmp/parcel", true);
  }
};

/// What people may look at as a report stands below "report".
struct Count : tvo_api::ReportAction {
  Count() : ReportAction("report.notes", AccessUser) {}
  void ReportExecute(Session& ses) const override {
    ses.NewNode("count", GetDb()->Query("SELECT COUNT(*) FROM note")->Str());
  }
};

/// Gives out a file that lies in somebody else's folder.
struct Lend : tvo_api::ConstAction {
  Lend() : ConstAction("lend", AccessUser) {}
  void Execute(Session& ses) const override {
    ses.SendFromFile("lent", ses.Param("path"), false, axo_file::Info(ses.Param("path")).Inode());
  }
};

struct Nap : tvo_api::ConstAction {
  Nap() : ConstAction("nap", AccessUser) {}
  void Execute(Session& ses) const override { sleep(ses.Has("short") ? 2 : 6); }
};

/// Calls another function many times, and tells how many nanoseconds of the processor a call takes.
struct Calls : tvo_api::ConstAction {
  Calls() : ConstAction("calls", AccessUser) {}
  void Execute(Session& ses) const override {
    const long count = str::Int(ses.Param("count"));
    const long began = Nanoseconds();
    for (long i = 0; i < count; ++i) tvo_api::InternalCall(ses, "echo", "text=x");
    ses.NewNode("each", str::Str((Nanoseconds() - began) / std::max(1l, count)));
  }

 private:
  static long Nanoseconds() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1000000000 + time.tv_nsec;
  }
};

/// A check that the browser asks for while the user types. The panel asks it again for what he sends.
struct CheckNote : tvo_api::CheckValue {
  CheckNote() : CheckValue("note", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return value.find('#') == std::string::npos; }
};

/// For programs of administrators, which take their answers as JSON.
class Total : public tvo_api2::Action {
 public:
  Total() : Action("total", axo_access::AccessAdmin) {}
  void Run(tvo_api2::Session& ses) const override {
    ses.reply["notes"] = GetDb()->Query("SELECT count(*) FROM note")->Int();
    ses.reply["asked_by"] = ses.auth.name();
  }
};

TVO_MODULE(trial, "session") {
  GetDb()->Register<Note>();
  GetDb()->Register<Remark>();
  new Accounts;
  new ActionNote;
  new ChooseKind;
  new tvo_api::ActionForm2Wizard("note.add", "note.edit", tvo_api::Wizard::After, "");
  new Echo;
  new Parcel;
  new Lend;
  new Nap;
  new Count;
  new Calls;
  new CheckNote;
  static const Total total;
}

}  // namespace
