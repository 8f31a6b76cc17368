/*
 * Collects the failures of modules that refused to start in one process-wide map and makes them
 * visible. Module constructors fill it through AddNotLoaded, and NotLoadedInit then reads it once
 * to make a redirect for each failed name and the refusals. A name added after that gets no
 * redirect, while the pages and AssertLoaded look at the map anew on each call. LastGood stands
 * apart from the map: it helps a module to start in spite of an error, with an answer kept on
 * disk.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/notloaded.h>

namespace tvo_api {
namespace {

axo_log::Module logger("auxiliary", "panvera");

class NotLoadedAction : public ConstAction {
 public:
  NotLoadedAction() : ConstAction("notloaded", axo_access::AccessAdmin) {}

  std::string type() const override { return "list"; }
  void Execute(Session& ses) const override {
    for (const auto& [name, failures] : GetNotLoadedMap()) {
      ses.NewElem();
      ses.AddChildNode("name", name);
    }
  }
};

class NotLoadedShowAction : public FormAction {
 public:
  NotLoadedShowAction() : FormAction("notloaded.show", axo_access::AccessAdmin) {}

  // `elid` is a key of the map. If "webdomain" failed because of "apachectl", the form shows the
  // message "webdomain_details" and a page "apachectl" with the message "apachectl_details". A
  // name without a message of its own is shown as it is.
  void Get(Session& ses, const std::string& elid) const override {
    const Messages modules(ses.conn.lang(), "panvera_modules_nominative", true);
    ses.NewNode("modulename", modules.Has(elid) ? modules.Msg(elid) : elid);
    const auto found = GetNotLoadedMap().find(elid);
    // The name may have no entry, as in a link from before a restart that helped. The form then
    // says so and gets no failure pages.
    if (found == GetNotLoadedMap().end()) {
      ses.NewNode("moduleinfo", "no_details");
      ses.NewNode("allok", "yes");
      return;
    }
    ses.NewNode("allok", "");
    ses.NewNode("moduleinfo", elid + "_details");
    const std::string hint = Messages(ses.conn.lang(), name(), true).Msg("hint_descr");
    for (const auto& failure : found->second) Describe(ses, failure, hint);
  }

  // Only a new start makes the modules again.
  void Set(Session& ses, const std::string&) const override {
    ses.ProgressAddSteps(1);
    ses.ProgressAddRestart(1, "restart");
    Submit(ses, "exit");
    RefreshDesktop("");
  }

 private:
  static void Describe(Session& ses, const NotLoadedDesc& failure, const std::string& hint) {
    auto page = ses.NewPage(failure.component, "");
    page.NewField("textdata", failure.component + "_details").SetType("msg").SetFullWidth().SetNoName();
    // A component that said nothing keeps its page with the message alone, without an empty text
    // box.
    if (failure.details.empty()) return;
    page.NewField("textarea", failure.component + "_descr", "", hint)
        .SetFullWidth()
        .SetNoName()
        .SetRows(15)
        .SetReadOnly();
    // The node must bear the same name as the text area above, for that is how the output gets
    // into it.
    ses.NewNode(failure.component + "_descr", failure.details);
  }
};

class NotLoadedRedirect : public ConstAction {
 public:
  explicit NotLoadedRedirect(const std::string& module)
      : ConstAction(module + ".notloaded", axo_access::AccessAdmin), module_(module) {}

  void Execute(Session& ses) const override {
    ses.Ok(Session::OkForm, "func=notloaded.show&elid=" + str::url::Encode(module_));
  }

 private:
  std::string module_;
};

// Runs before the function it is attached to. AssertLoaded gets no parts here, so a single failure
// anywhere is enough to refuse.
struct Refusal : Event {
  explicit Refusal(const std::string& function) : Event(function, "notloaded", Before, "") {}
  void BeforeExecute(Session&) const override { AssertLoaded(); }
};

}  // namespace

std::map<std::string, std::list<NotLoadedDesc>>& GetNotLoadedMap() {
  // Made on the first call, so a constructor in any other source file can add to it, whatever the
  // order in which static objects are made.
  static std::map<std::string, std::list<NotLoadedDesc>> failures;
  return failures;
}

void AddNotLoaded(const std::string& name, const std::string& component, const std::string& details) {
  // The first failure of a name creates its entry. Further ones are appended in the order
  // reported, and equal ones aren't merged.
  GetNotLoadedMap()[name].push_back({component, details});
}

// Stops at the first match in the map's alphabetical order, so the error names one part even if
// several failed.
void AssertLoaded(const StringSet& parts) {
  for (const auto& [name, failures] : GetNotLoadedMap())
    if (parts.empty() || parts.contains(name)) throw axo_err::Error("notloaded", "part").add_message("part", name);
}

std::string LastGood(const std::string& name, const std::function<std::string()>& ask) {
  const std::string folder = "var/lastgood", kept = axo_file::ConcatPath(folder, name);
  std::string answer;
  try {
    answer = ask();
  } catch (const std::exception& error) {
    answer = axo_file::ReadE(kept);
    // An empty kept answer counts as none, and the caller gets the very exception that `ask`
    // threw.
    if (answer.empty()) throw;
    AXO_LOG(logger, ERROR, "What was known before of '%s' still counts: %s", name.c_str(), error.what());
    return answer;
  }
  // Writes only when the answer has changed. An empty answer counts as good too and replaces the
  // kept one, so that a later failure finds nothing to fall back on.
  if (axo_file::ReadE(kept) != answer) {
    axo_file::MkDir(folder);
    axo_file::Replace(kept, answer);
  }
  return answer;
}

void NotLoadedInit() {
  new NotLoadedAction;
  new NotLoadedShowAction;
  // Both pages exist even when everything has started. The redirects and refusals are made only
  // after a failure, so otherwise the four functions below run without this check.
  if (GetNotLoadedMap().empty()) return;
  AddFeature("notloaded");  // brings the list into the menu
  for (const auto& [name, failures] : GetNotLoadedMap()) new NotLoadedRedirect(name);
  for (const char* function : {"user.delete", "user.suspend", "user.resume", "sslcert.delete"}) new Refusal(function);
}

UselessPluginRedirect::UselessPluginRedirect(const std::string& name, const std::string& option)
    : ConstAction(name, axo_access::AccessAdmin), option_(option) {}

bool UselessPluginRedirect::CheckAccess(const Authen&) const {
  return !axo_cf::FindOption(option_);
}

void UselessPluginRedirect::Execute(Session& ses) const {
  ses.Ok(Session::OkList, "func=plugin");
}

}  // namespace tvo_api

namespace tvopriv_helpers {

TVO_MODULE(helpers_finish, "axo:finish") {
  tvo_api::NotLoadedInit();
}

}  // namespace tvopriv_helpers
