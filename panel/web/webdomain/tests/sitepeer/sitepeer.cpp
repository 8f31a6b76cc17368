#include <tvoapi/action.h>

namespace {

using tvo_api::Session;

/// Calls the function "call" as the panel itself, with the parameters "query".
struct Caller : tvo_api::Action {
  Caller() : Action("sitepeer.call", axo_access::AccessSuper) {}
  void Execute(Session& ses) const override { ses.xml = tvo_api::InternalCall(ses.Param("call"), ses.Param("query")); }
};

/// The last of those who read a site's files. It finds what the request says: "found.nginx_filled=on".
struct Reader : tvo_api::Event {
  Reader() : Event("webdomain.edit", "sitepeer", After, "webdomain.edit.fill_db_to_ses#800") {}
  void BeforeExecute(Session& ses) const override {
    if (!ses.IHas("dbvalue_filled")) return;
    StringVector names;
    ses.GetParams(names);
    for (const auto& name : names)
      if (name.starts_with("found.")) ses.SetIParam(name.substr(6), ses.Param(name));
  }
};

/// Stands in for a function on which the sites' module hooks.
struct Idle : tvo_api::Action {
  explicit Idle(const std::string& name) : Action(name, axo_access::AccessUser) {}
  void Execute(Session& ses) const override { ses.Ok(); }
};

TVO_MODULE(sitepeer, "webdomain axo:last") {
  new Caller;
  new Reader;
  for (const char* name : {"setusercgi", "backup.list", "backups.restore"})
    if (!tvo_api::HasAction(name)) new Idle(name);
}

}  // namespace
