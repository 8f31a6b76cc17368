#include <libaxo/axofile.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/objbusy.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/limit.h>

namespace {

using tvo_api::Session;

/// The file var/NAME holds what the user has.
class Counted : public tvo_limit::Limit {
 public:
  Counted(const std::string& name, bool resource) : Limit(name, 0x10000), file_("var/" + name) {
    if (resource) SetIsResource();
  }
  std::string GetUsed(const tvo_limit::UserCursor&) const override { return axo_file::ReadE(file_); }

 private:
  std::string file_;
};

struct Databases : tvo_api::StdListAction {
  Databases() : StdListAction("db", axo_access::AccessUser) {}
  void List(Session& ses) const override {
    for (const char* size : {"1.5", "2.75"}) {
      ses.NewElem();
      ses.AddChildNode("size", size);
    }
  }
};

/// Says what it was asked in var/calls.
class Witness : public tvo_api::Action {
 public:
  Witness(const std::string& name, const StringMap& answer) : Action(name, axo_access::AccessUser), answer_(answer) {}
  void Execute(Session& ses) const override {
    axo_file::Append("var/calls", name() + " " + ses.auth.name() + " sok=" + ses.Param("sok") +
                                      " plid=" + ses.Param("plid") + " elid=" + ses.Param("elid") +
                                      " id=" + ses.Param("id") + "\n");
    for (const auto& [name, text] : answer_) ses.NewNode(name, text);
  }

 private:
  StringMap answer_;
};

/// Uses the address 192.0.2.7.
struct Busy : objbusy::BusyEvent {
  Busy() : BusyEvent("neighbours.busy") {}
  void FillOccupyTypes(Session&, objbusy::BusyObjectType, const std::string&) const override {}
  void FillOccupyObjects(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override {
    if (type == objbusy::ipaddr && name == "192.0.2.7")
      AddOccupyObject(ses, {"webdomain", "1", "shop.example", "", ""});
  }
};

struct Tick : tvo_api::Action {
  Tick() : Action("tick", axo_access::AccessSystem) {}
  void Execute(Session& ses) const override { axo_file::Append("var/ticks", ses.Param("text")); }
};

/// Its part of the wizard for new users.
struct FtpAccount : tvo_api::Event {
  FtpAccount() : Event("user.add.addinfo", "user.add.info.ftp", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (ses.IParam("useradd_action") == "wizdone") axo_file::Append("var/calls", "ftp " + ses.Param("name") + "\n");
  }
};

TVO_MODULE(neighbours, "tvolimit objbusy periodic") {
  new Tick;
  periodic::RegisterAction("tick", "text=x", "TickMinutes");
  new Counted("db", false);
  new Counted("memory", true);
  new Databases;
  new Witness("backup.list", {});
  if (!tvo_api::HasAction("backup2.item.info")) new Witness("backup2.item.info", {});
  new Busy;
  tvo_api::AddFeature("ftp");
  new FtpAccount;
}

}  // namespace
