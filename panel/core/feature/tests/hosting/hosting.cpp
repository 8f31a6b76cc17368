/*
 * Plays the part of the hosting modules in the tests of software changes. Its actions and
 * listeners append what they were asked to var/calls, where the tests read it, and its lists show
 * the lines of files that the tests write.
 */
#include <core/feature/catalog/catalog.h>
#include <core/feature/catalog/in_use.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>

namespace {

using tvo_api::Session;

StringVector Lines(const std::string& file) {
  return str::Split<StringVector>(axo_file::ReadE(file), "\n");
}

// The tests compare these lines word for word, so a new call of Tell changes what they have to
// expect.
void Tell(const std::string& what) {
  axo_file::Append("var/calls", what + "\n");
}

/// Its rows are the lines of var/NAME.
struct Rows : tvo_api::ListAction {
  explicit Rows(const std::string& name) : ListAction(name, axo_access::AccessAdmin) {}
  void List(Session& ses) const override {
    for (const auto& line : Lines("var/" + name())) {
      ses.NewElem();
      ses.AddChildNode("name", line);
    }
  }
};

/// Tells of each call, and of the web servers that its core was started with.
struct Witness : tvo_api::Action {
  explicit Witness(const std::string& name) : Action(name, axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    // Gives for example "webreconfigure.initialize [trial_back] on"; without "shutdown" nothing
    // follows the bracket.
    Tell(str::Append(name() + " [" + servers + "]", ses.Param("shutdown"), " "));
  }
  // Read once, when the action is created, so the value shows which core answered: new settings
  // appear only after a restart.
  const std::string servers = axo_cf::GetParam("WebModules");
};

// The name goes to the file that the list db.server reads, so the new server appears there; the
// password is told for comparison.
struct AddServer : tvo_api::Action {
  AddServer() : Action("db.server.edit", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    axo_file::Append("var/db.server", ses.Param("name") + "\n");
    Tell(name() + " " + ses.Param("type") + " " + ses.Param("username") + "@" + ses.Param("host") + " " +
         ses.Param("password"));
  }
};

struct Listener : tvo_api::Event {
  explicit Listener(const std::string& action) : Event(action, "trial", After, ""), action(action) {}
  // Runs after the action, so a line here means that the action itself has been carried out.
  void AfterExecute(Session& ses) const override { Tell(action + " " + ses.Param("elid")); }
  const std::string action;
};

/// What the module of PHP versions asks.
struct Small : tvo_api::ConstAction {
  Small() : ConstAction("small", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override {
    tvo_features::PackageList packages;
    tvo_features::GetFeatureGroupPackagesList(tvo_features::GetFeaturesXml(), "small", packages);
    for (const auto& package : packages)
      ses.NewNode(package.name, str::Format("%s %d %d", package.sysname.c_str(), package.primary,
                                            tvo_features::GetPackageInfo(package.name).state));
  }
};

TVO_MODULE(feature_hosting, "") {
  // Has to precede the Witness objects, which read the parameter while they are constructed.
  axo_cf::AddParam("WebModules", "");
  new Rows("webdomain");
  new Rows("db.server");
  new AddServer;
  new Small;
  for (const char* name : {"webreconfigure.initialize", "webreconfigure.restore"}) new Witness(name);
  if (axo_cf::FindOption("TrialFtp")) new Witness("ftp.reconfigure");
  for (const char* name : {"feature.check", "feature.suspend.one"}) new Listener(name);
  // The function reads the file when it is called, so a test can change which sites are in use
  // without a restart.
  tvo_features::KeepWhileInUse({"back", "front"}, [] { return Lines("var/webdomain"); });
}

}  // namespace
