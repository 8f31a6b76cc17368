// A product whose users have virtual machines: folders in /var/lib/vm, all of them bob's. Each has a disk, and settings
// that the product prepares for a backup in the way that the file "var/dump" says: "path", "data", "later" or "error".
// With "later" it takes its time for a restore too.
#include <backup/init.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/auth_method.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache.h>

namespace {

using tvo_api::Session;
using enum axo_access::Level;

const std::string Machines = "/var/lib/vm";

struct Accounts : tvo_api::AuthMethod {
  Accounts() : AuthMethod("cavorto", Before, "") {}

  // Root gets Super and ann Admin. For another name the level is 0 and the reply stays as it came.
  void AuthenByName(axo_xml::Xml& reply, const std::string& name) const override {
    const int level = name == "root" ? Super : name == "ann" ? Admin : 0;
    if (!level) return;
    const auto ok = reply.GetRoot().AppendChild("ok").SetProp("method", this->name());
    ok.SetProp("name", name).SetProp("level", str::Str(long(level)));
  }
  void AuthenByPassword(axo_xml::Xml&, const std::string&, const std::string&) const override {}
};

// Read anew at each call, so a test can change the way between a backup and its restore while the
// server runs. Trim takes off the line end that echo leaves, which would spoil the comparisons.
std::string Way() {
  return str::Trim(axo_file::ReadE("var/dump"));
}

void RunProgram(const StringVector& argv) {
  axo_proc::Execute program(argv, axo_proc::Execute::OutAndErr);
  const std::string words = program.Str();
  if (program.Result() != 0) throw axo_err::Error("program", argv.front(), words);
}

/// What a product does in its own time: it reports by a function of the panel.
void Later(const std::string& func, const std::string& param, const std::string& value) {
  // The line goes through a shell, so the value is escaped; func and param come as literals from
  // the callers below.
  const std::string call = "sbin/axoctl -m cavorto " + func + " " + param + "=" + axo_proc::Escape(value);
  // The subshell runs in the background, so sh ends at once and the action can reply before the
  // second is over. Its streams lead to a file, for a reader of the program's output would
  // otherwise wait until it closes them. A failure of the late call therefore shows in var/later
  // and throws nothing.
  RunProgram({"sh", "-c", "(sleep 1; " + call + ") >>var/later 2>&1 </dev/null &"});
}

struct Offer : tvo_api::Event {
  Offer() : Event("backup.list", "cavorto.backup.list", After, "") {}

  void AfterExecute(Session& ses) const override {
    AddModule(ses, "user");
    AddModule(ses, "vm").SetProp("owner", "user");
    AddModule(ses, "files");
    if (axo_file::Exists("/home/bob")) AddItem(ses, "user", "bob").AppendChild("path", "/home/bob");
    StringSet machines;
    for (axo_file::Dir dir(Machines, axo_file::IgnoreMissed); dir.Read();) machines.insert(dir.name());
    for (const auto& name : machines) {
      // The disk part has its path ready, the machine's whole folder. The settings part names a
      // function instead, vm.dump, which is the action Dump.
      AddPart(ses, name, "disk").AppendChild("path", axo_file::ConcatPath(Machines, name));
      AddPart(ses, name, "settings").AppendChild("prepfunc", "vm.dump");
    }
    AddItem(ses, "files", "").AppendChild("path", "/");
  }

 private:
  static axo_xml::XmlNode AddModule(const Session& ses, const std::string& name) {
    const auto module = ses.xml.GetRoot().AppendChild("module").SetProp("name", name);
    module.AppendChild("type").SetProp("name", name).SetProp("filter_files", "on");
    return module;
  }

  static axo_xml::XmlNode AddItem(Session& ses, const std::string& type, const std::string& name) {
    const auto backup = ses.NewElem().AppendChild("backup");
    backup.AppendChild("type", type);
    if (!name.empty()) backup.AppendChild("name", name);
    return backup;
  }

  static axo_xml::XmlNode AddPart(Session& ses, const std::string& name, const std::string& part) {
    const auto backup = AddItem(ses, "vm", name);
    backup.AppendChild("owner", "bob");
    backup.AppendChild("partname", part);
    backup.AppendChild("custom_system", "Debian");
    backup.AppendChild("depend").SetProp("type", "user").SetProp("name", "bob");
    return backup;
  }
};

struct Dump : tvo_api::Action {
  Dump() : Action("vm.dump", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    const std::string way = Way(), folder = ses.Param("backuptmpdir");
    if (way == "error") throw axo_err::Error("machine", "busy", ses.Param("name"));
    const std::string settings = axo_file::ReadE(axo_file::ConcatPath(Machines, ses.Param("name"), "memory"));
    // The text itself is the reply here, and nothing is written to the folder. Restore looks for a
    // parameter of the same name, memory.
    if (way == "data") {
      ses.NewNode("data").AppendChild("memory", settings);
      return;
    }
    axo_file::Write(axo_file::ConcatPath(folder, "memory"), settings);
    // The reply names no folder yet; backup.continue follows a second later, with the key that
    // this call was given.
    if (way == "later") return Later("backup.continue", "backupkey", ses.Param("backupkey"));
    ses.NewNode("path", folder);
  }
};

struct Restore : tvo_api::Action {
  explicit Restore(const std::string& type) : Action("restore." + type, axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    // restore.vm for m1 writes to /var/lib/vm/m1, restore.user for bob to /home/bob.
    const std::string folder = axo_file::ConcatPath(name() == "restore.vm" ? Machines : "/home", ses.Param("name"));
    axo_file::MkDir(folder);
    if (const std::string memory = ses.Param("memory"); !memory.empty()) {
      axo_file::Write(axo_file::ConcatPath(folder, "memory"), memory);
    } else {
      // With "/." cp takes what is in the folder, hidden files too, and not the folder itself; -a
      // keeps owners and modes.
      RunProgram({"cp", "-a", "--sparse=auto", ses.Param("backup_files") + "/.", folder});
    }
    // The files are in place by now. Only the settings part with "later" answers "wait" and
    // reports its success afterwards by the restorekey; the disk part is done on return.
    if (Way() != "later" || ses.Param("partname") != "settings") return;
    ses.NewNode("wait");
    Later("restore.success", "restorekey", ses.Param("restorekey"));
  }
};

TVO_MODULE(cavorto, "session") {
  new Accounts;
  tvo_api::AddFeature("panverabackup");
  axo_backup::Init({});
  new Offer;
  new Dump;
  new Restore("user");
  new Restore("vm");
}

}  // namespace
