#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>
#include <signal.h>
#include <tvoapi/action.h>
#include <tvodb/tvodb.h>
#include <unistd.h>
#include <web/php/config.h>
#include <web/php/php.h>

namespace {

/// Sets the directive `name` to `value` (URL-encoded) in all modes, for `user` or the server; then tells what holds.
struct Directive : tvo_api::Action {
  Directive() : Action("directive", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session& ses) const override {
    const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
    const auto config = user->Name.Lookup(ses.Param("user")) ? php::GetUserPHPConfig(php::Native, user)
                                                             : php::GetRootPHPConfig(php::Native);
    const std::string name = ses.Param("name");
    if (ses.Has("value")) {
      StringSet modes;
      config->GetModes(modes);
      php::ParamValues values;
      for (const auto& mode : modes) values[mode].SetValue(str::url::Decode(ses.Param("value")));
      config->SetParam(name, values);
    }
    if (ses.Has("drop")) config->DropParam(name);
    if (ses.Has("value") || ses.Has("drop")) config->Post();
    if (ses.Has("die")) raise(SIGKILL);
    if (ses.Has("fail")) throw axo_err::Error("asked_to_fail");
    for (const auto& [mode, value] : config->GetParam(name).values)
      ses.NewNode(mode, value.value + " " + php::ToSesValue(value.state));
  }
};

/// While there is a file /tmp/die, the next request of that function is killed when its databases are committed.
struct EventDie : tvo_api::Event {
  explicit EventDie(const char* func) : Event(func, "die", Before, "") {}

  struct Death : axo_job::SafeJob {
    void onCommit() override { raise(SIGKILL); }
  };
  void BeforeExecute(tvo_api::Session&) const override {
    if (unlink("/tmp/die") == 0) new Death;
  }
};

TVO_MODULE(php_setter, "axo:last") {
  new Directive;
  for (const char* func : {"webdomain.edit", "webdomain.redirect.edit"}) new EventDie(func);
}

}  // namespace
