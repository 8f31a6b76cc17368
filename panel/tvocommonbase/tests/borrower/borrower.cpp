/*
 * A module for the tests that puts helpers of the common library within reach of requests. Its
 * functions return a helper's result as "answer", and the toy lists, filters, wizard block and
 * fixes write what happens to them into var/calls, where a test can read it in order. Loading the
 * module makes the objects with new, and nothing here deletes them.
 */
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/wizard.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/common_functions.h>
#include <tvocommonbase/dbms.h>
#include <tvocommonbase/fileoperations.h>
#include <tvocommonbase/fixbylist.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/notloaded.h>
#include <tvocommonbase/reloader.h>
#include <tvocommonbase/safethread.h>
#include <tvocommonbase/sshmasterkey.h>
#include <tvocommonbase/user_add_event.h>
#include <tvocommonbase/user_events.h>
#include <tvocommonbase/web_actions.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <functional>

namespace {

using tvo_api::Session;

// Takes effect at once and isn't undone when the request fails later, so a line means that the
// code was reached.
void Tell(const std::string& line) {
  axo_file::Append("var/calls", line + "\n");
}

std::shared_ptr<tvo_db::User> UserCalled(const std::string& name) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  user->Name.Lookup(name);
  return user;
}

/// Answers what its body returns. With "fail" the request fails afterwards.
class Function : public tvo_api::Action {
 public:
  using Body = std::function<std::string(Session&)>;
  Function(const std::string& name, Body body) : Action(name, axo_access::AccessUser), body_(std::move(body)) {}
  void Execute(Session& ses) const override {
    ses.NewNode("answer", body_(ses));
    // The body has finished by now, so what it did or put off until the commit has to be taken
    // back.
    if (ses.Checked("fail")) throw axo_err::Conflict("borrower", "");
  }

 private:
  Body body_;
};

// For functions that need only exist, as a target of reloads or as an entry of the menu.
std::string Nothing(Session&) {
  return {};
}

void MakeReloaders() {
  new Function("daemons.reload", Nothing);
  new Function("daemons.change", [](Session& ses) {
    // Fifty calls in one transaction, of which the 26th alone has the parameters from "with". A
    // merged reload must not lose them, though they are neither in the first call nor in the last.
    for (int i = 0; i < 50; ++i) new axo_job::CallOnCommit("daemons.reload", i == 25 ? ses.Param("with") : "");
    return "";
  });
  // The soft command lasts as long as var/slow is there.
  new reloader::Reloader("daemons.reload", "counter.reload", "CounterDelay",
                         "echo soft >>var/calls; while [ -e var/slow ]; do sleep 0.05; done", "echo hard >>var/calls");
  // No pause by default; a test that needs one sets it in the panel's configuration.
  axo_cf::AddParam("CounterDelay", "0");
  new reloader::Reloader("other.reload", "server.reload", "", "systemctl reload nginx", "systemctl restart nginx");
}

/// An element is called as its owner.
struct Things : tvo_api::ListAction {
  struct Happy : tvo_api::HappyFilterAction {
    using HappyFilterAction::HappyFilterAction;
    std::shared_ptr<tvo_db::User> GetOwnerByElid(Session&, const std::string& elid) const override {
      return UserCalled(elid);
    }
  };
  Things() : ListAction("things", axo_access::AccessUser), happy(this) {}
  void List(Session&) const override {}
  Happy happy;
};

void MakeFilters() {
  new Things;
  for (const std::string list : {"picky", "things"}) {
    new tvo_api::EventHappyFilter(list, "owner", "name");
    // The name is captured by copy, because the function is called long after the loop has ended.
    new Function(list + ".filter", [list](Session& ses) {
      // Thrown before Tell, so a refused filter leaves no line in var/calls.
      if (list == "picky" && ses.Has("owner")) throw axo_err::Value("owner", ses.Param("owner"));
      Tell(list + " " + (ses.Checked("drop") ? "drop" : ses.Param("owner")));
      return "";
    });
  }
  // A second event on the same list, with another column. The tests still expect a single "drop"
  // and a single filter for "things".
  new tvo_api::EventHappyFilter("things", "owner", "no_such_column");
}

struct Block : tvo_api::UserAddEvent {
  Block() : UserAddEvent("toy", "#150") {}
  int WizState(Session& ses) const override {
    // The request itself decides whether the block applies, so one test can see both cases.
    return ses.Checked("toys") ? tvo_api::Wizard::Normal : tvo_api::Wizard::Unavailable;
  }
  void WizGet(Session& ses, const std::string&) const override { ses.NewNode("toy", "ball"); }
  // Looks the user up again by name, so the line also shows that the user can be found when the
  // wizard is done.
  void WizDone(Session& ses) const override { Tell("toy for " + UserCalled(ses.Param("name"))->Name.AsString()); }
};

/// As much of the sites as the question before their deletion needs. One that is called "stuck" can't be deleted.
struct Sites : tvo_api::StdListAction {
  Sites()
      : StdListAction("webdomain", axo_access::AccessUser), confirm("delete.confirm", axo_access::AccessUser, this) {
    set_one_per_proc(tvo_api::GroupModeOnePerProc);
    // Only the columns that the tests fill. The module is loaded again at each restart of the
    // panel, hence IF NOT EXISTS.
    tvo_db::GetCache()->Query("CREATE TABLE IF NOT EXISTS webdomain (name, users, docroot)");
  }
  void List(Session&) const override {}
  void Del(Session& ses, const std::string& elid) const override {
    // Comes before Tell: a site that can't be deleted leaves no line.
    if (elid == "stuck") throw axo_err::Conflict("site", elid);
    // Names the caller too, so a test sees on whose behalf the deletion ran.
    Tell(ses.auth.name() + " deletes " + elid + " " + ses.Param("remove_directory"));
  }
  common_web_actions::DomainDelConfirm confirm;
};

struct Databases : tvo_limit::Limit {
  Databases() : Limit("db", 0x10000) {}
  // Nothing is ever used, so what a user may have depends on the limit alone.
  std::string GetUsed(const tvo_limit::UserCursor&) const override { return "0"; }
};

/// A fix fails until var/fixable names it. Cron tries them too, each minute.
struct Repairs : tvo_update::FixByList {
  Repairs() : FixByList("borrower_repairs", "repairs.run", "RepairsPeriod") {}
  std::string Filename() const override { return "var/repairs"; }
  void GetFixlist(StringList& fixes) const override { fixes = {"a", "b", "c"}; }
  bool ProcessFix(const std::string& fix) const override {
    // Looks for the name anywhere in the file, which is enough for names of one letter: "a c"
    // allows "a" and "c" but not "b".
    if (axo_file::ReadE("var/fixable").find(fix) == std::string::npos) throw axo_err::Conflict("fix", fix);
    Tell("fixed " + fix);
    return true;
  }
};

TVO_MODULE(borrower, "tvolimit periodic") {
  (new Repairs)->FillList();
  new Function("masterkey", [](Session& ses) { return str::Trim(tvo_sshmk::Public(ses.Param("url"))); });
  MakeReloaders();
  MakeFilters();
  new Block;
  tvo_api::AddFeature("ftp");  // the wizard has its second step only then
  new Sites;
  new Databases;
  // The menu's entry needs a function behind it; the event below is what takes the entry away from
  // some users.
  new Function("phpmyadmin", Nothing);
  new common_user_database_events::EventRemoveMyAdmin("menu", "event_remove_my_admin", tvo_api::Event::After, "");
  // The angle brackets show whether the text reaches the page unchanged.
  tvo_api::AddNotLoaded("webdomain", "apachectl", "Syntax error on line 7 of <apache2.conf>");

  new Function("mkdirs", [](Session& ses) {
    const auto bob = UserCalled("bob");
    return safe_file::JobCreateOddDirAbs(bob, ses.Param("path"), axo_file::Attrs(0750, bob->Uid, bob->Gid)).RealName();
  });
  new Function("split", [](Session& ses) {
    const auto [folder, name] = safe_file::SplitAbsPath(UserCalled("bob"), ses.Param("path"));
    // A folder that doesn't exist is no error here; it is told as "nowhere".
    return (folder ? folder.RealName() : "nowhere") + " " + name;
  });
  new Function("mycnf", [](Session& ses) {
    // The request has only the path of a file, so quotes and line breaks in a password needn't
    // survive a command line. Reading it back in the same request shows the new value before the
    // commit.
    if (ses.Has("set")) dbms::SetMycnfPassword(axo_file::Read(ses.Param("set")));
    return dbms::GetMycnfPassword();
  });
  new Function("dig", [](Session& ses) { return tvo_api::Dig(ses.Param("name"), "A", ses.Param("servers")); });
  new Function("nameservers", [](Session& ses) { return tvo_api::GetNsForDomain(ses.Param("name")); });
  new Function("addresses", [](Session&) {
    // Begins with an element, to show that addresses are added and the vector isn't overwritten.
    StringVector addresses = {"first"};
    tvo_api::GetIpAddrList(addresses);
    return str::Join(addresses, " ");
  });
  tvo_api::AddFeature("nginx");
  // Only a default, so a test can put another program in its place through the configuration.
  axo_cf::SetPathDefault("nginx", "/usr/sbin/nginx");
  new Function("http2", [](Session&) { return common_web::CheckNginxHttp2() ? "yes" : "no"; });
}

}  // namespace
