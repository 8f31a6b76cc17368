// The pages "perlext" and "pythonext", on which an administrator installs the packages that sites' scripts need.
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <tvoapi/filter.h>
#include <tvoapi/xmlcache.h>
#include <web/logs/extension.h>

namespace extension {
namespace {

using tvo_api::Session;

const char* YesNo(bool yes) {
  return yes ? "yes" : "no";
}

// The split comes before the trim, so "a, b" yields "a" and "b" without the blank. A list that
// comes out empty is refused here, so ModuleExecute has at least one entry to work on.
StringVector Chosen(const Session& ses) {
  auto packages = str::Split<StringVector>(ses.Param("elid"), ",");
  if (packages.empty()) throw axo_err::Exists("elid", "");
  for (auto& package : packages) str::inpl::Trim(package);
  return packages;
}

/// What is known of the work on a package.
struct Work {
  explicit Work(const std::string& package) {
    bool error = false;
    // Either program may have worked on the package, so both are asked and their answers are
    // joined.
    for (const char* program : {Installer, Remover}) {
      const std::string status = axo_task::GetInfo(program, package, Queue)["status"];
      running |= status == "PRE" || status == "RUN";
      error |= status == "ERR";
    }
    // Work that waits or runs outranks a failure: with "ERR" from one program and "RUN" from the
    // other, `running` is true and `failed` is false.
    failed = error && !running;
  }

  // The constructor joins into `running` with |=, which relies on this start value being set
  // before its body runs.
  bool running = false, failed = false;
};

class ActionExtensions : public tvo_api::StdListAction {
 public:
  // "perl" makes the action "perlext", while the bare language is kept for Extension.
  explicit ActionExtensions(const std::string& language)
      : StdListAction(language + "ext", axo_access::AccessAdmin), language_(language) {
    tvo_api::AddFeature(name());
  }

  void List(Session& ses) const override {
    Extension extension(language_);
    bool busy = false;
    for (extension.First(); !extension.Eof(); extension.Next()) {
      const std::string package = extension.GetName();
      const bool installed = extension.GetType() != 0;
      const Work work(package);
      busy |= work.running;
      // The comparison is turned round because it picks what to skip: with install=yes, a package
      // that is not installed gives YesNo(true), "yes", and is left out. An empty "extname" is
      // found at position 0 of each name, so it hides nothing.
      if (Filter::IsSet(ses) &&
          (ses.Param("install") == YesNo(!installed) || package.find(ses.Param("extname")) == std::string::npos))
        continue;
      if (const auto page = ses.xml.GetNode("/doc/metadata"); busy && page) page.SetProp("autoupdate", "30");
      ses.NewElem();
      ses.AddChildNode("name", package);
      ses.AddChildNode("install", YesNo(installed));
      ses.AddChildNode("instnow", YesNo(work.running));
      ses.AddChildNode("warning", YesNo(work.failed));
    }
  }

 private:
  /// Its tasks start when the request has succeeded, so the first error keeps all of them from starting.
  struct Operation : tvo_api::ModuleAction {
    Operation(const std::string& name, const ActionExtensions* list) : ModuleAction(name, list), list(*list) {}

    void ModuleExecute(Session& ses) const override {
      const StringVector packages = Chosen(ses);
      Extension extension(list.language_);
      for (const auto& package : packages) {
        // One Extension serves the whole loop and is set to the next package here, so Enqueue must
        // finish with it before it returns.
        extension.Assert(package);
        Enqueue(extension);
      }
      ses.Ok();
    }

    // The one step in which the operations differ. It is called once for each chosen package,
    // after Assert.
    virtual void Enqueue(Extension& at_package) const = 0;

    const ActionExtensions& list;
  };

  struct ActionInstall : Operation {
    using Operation::Operation;
    void Enqueue(Extension& at_package) const override { at_package.Install(); }
  };

  struct ActionUnInstall : Operation {
    using Operation::Operation;
    void Enqueue(Extension& at_package) const override {
      // The check has to come first: if it throws, UnInstall is not reached and the loop over the
      // remaining packages ends.
      at_package.CheckDepends(at_package.GetName());
      at_package.UnInstall();
    }
  };

  struct Filter : tvo_api::FilterAction {
    using FilterAction::FilterAction;

    void FormTune(Session& ses) const override {
      ses.NewSelect("install");
      // "*" equals neither "yes" nor "no", so the comparison in List skips nothing on its account.
      ses.AddChildNode("val", "*");
      for (const char* answer : {"yes", "no"}) ses.AddChildNode("msg", answer);
    }
  };

  // Members are built in the order of declaration, so the language is there before the operations
  // are given `this`.
  const std::string language_;
  ActionInstall install_{"install", this};
  ActionUnInstall uninstall_{"uninstall", this};
  Filter filter_{this};
};

TVO_MODULE(perlext, "extension") {
  new ActionExtensions("perl");
}

TVO_MODULE(pythonext, "extension") {
  new ActionExtensions("python");
}

}  // namespace
}  // namespace extension
