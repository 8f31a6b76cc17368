// The panel's settings as lists, for administrators and other programs. A row has one field, called as the setting.
#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig/values.h>
#include <tvoapi/stdconfig_file.h>

#include <algorithm>
#include <cctype>
#include <cstring>

namespace {

using axo_cf::ConfigPrivate;
using tvo_api::Session;

// Holds what the three lists share: choosing rows, hiding secrets and ignoring a hidden value that
// comes back. A derived class says where the settings come from, through All and Value, and how
// one is stored, through Change.
class ActionSettings : public tvo_api::StdListAction {
 public:
  explicit ActionSettings(const std::string& name) : StdListAction(name, axo_access::AccessAdmin) {}

  // With elid, only the settings named there are listed, each through Value, so one that isn't set
  // has a row too. Without it, the rows are those of All().
  void List(Session& ses) const override {
    std::string names = ses.Param("elid");
    if (names.empty()) {
      for (const auto& [name, value] : All()) AddRow(ses, name, value);
    }
    while (!names.empty()) {
      const std::string name = axo_session::GetElid(names);
      AddRow(ses, name, Value(name));
    }
  }

  void Get(Session& ses, const std::string& elid) const override {
    if (!elid.empty()) ses.NewNode("value", Shown(ses, elid, Value(elid)));
  }

  void Set(Session& ses, const std::string& elid) const override {
    if (elid.empty()) throw axo_err::Value("elid", "");
    // A request without a value changes nothing, which is not the same as an empty value: that one
    // reaches Change.
    if (!ses.Has("value")) return;
    // Without this, saving a form unchanged would replace a secret by "*". Whoever sees the real
    // value can still store a single "*", as IsMasked is false for him.
    if (ses.Param("value") == Mask && IsMasked(ses, elid)) return;  // sent back as it was shown
    Change(ses, elid);
  }

 protected:
  virtual StringMap All() const = 0;
  virtual std::string Value(const std::string& name) const = 0;
  virtual void Change(Session& ses, const std::string& name) const = 0;

 private:
  static constexpr char Mask[] = "*";

  // Root's programs on this machine need secrets, a browser doesn't.
  static bool IsMasked(const Session& ses, const std::string& name) {
    return !ses.conn.isAdmin() && !ses.conn.isInternal() && axo_client::ParamIsHidden(name);
  }
  static std::string Shown(const Session& ses, const std::string& name, const std::string& value) {
    // An empty value is shown as empty, so that one can see that a secret isn't set.
    return !value.empty() && IsMasked(ses, name) ? Mask : value;
  }

  static void AddRow(Session& ses, const std::string& name, const std::string& value) {
    // The file may have names that no element of a reply can have.
    const bool good =
        std::all_of(name.begin(), name.end(), [](unsigned char c) { return isalnum(c) || strchr("._-", c); });
    // An element's name begins with a letter or an underscore: "_dir" gets a row, "8bit" gets
    // none. A setting left out here can still be asked for by its name through Get.
    if (!good || name.empty() || !(isalpha(name[0]) || name[0] == '_')) return;
    ses.NewElem();
    ses.AddChildNode(name, Shown(ses, name, value));
  }
};

class ActionParamList : public ActionSettings {
 public:
  ActionParamList() : ActionSettings("paramlist") {}
  StringMap All() const override {
    StringMap all;
    // GetParam is asked for each known name, so the list also has parameters that stand in no
    // file, with their defaults.
    for (const auto& name : axo_cf::TopParams::All()) all[name] = axo_cf::GetParam(name);
    return all;
  }
  std::string Value(const std::string& name) const override { return axo_cf::GetParam(name); }
  void Change(Session& ses, const std::string& name) const override { axo_cf::SetParam(name, ses.Param("value")); }
  void Del(Session&, const std::string& elid) const override {
    // Its next value comes with the changed file.
    const auto params = axo_cf::Main().Get<axo_cf::Params>();
    if (params->Find(elid)) params->Delete();
  }
};

class ActionPathList : public ActionSettings {
 public:
  ActionPathList() : ActionSettings("pathlist") {}
  StringMap All() const override { return ConfigPrivate::Get().All(ConfigPrivate::OfPath); }
  std::string Value(const std::string& name) const override { return axo_cf::GetPath(name); }
  void Change(Session& ses, const std::string& name) const override { axo_cf::SetPath(name, ses.Param("value")); }
  void Del(Session&, const std::string& elid) const override {
    // An empty value removes the line, so the path goes back to its default if it has one.
    if (!elid.empty()) axo_cf::SetPath(elid, "");
  }
};

class ActionOptionList : public ActionSettings {
 public:
  ActionOptionList() : ActionSettings("optionlist") {}
  StringMap All() const override { return ConfigPrivate::Get().All(ConfigPrivate::OfOption); }
  std::string Value(const std::string& name) const override { return str::OnOff(axo_cf::FindOption(name)); }
  // Value gives a text for on or off, and Checked reads the answer as a switch, so it isn't stored
  // as text.
  void Change(Session& ses, const std::string& name) const override { axo_cf::SetOption(name, ses.Checked("value")); }
  void Del(Session&, const std::string& elid) const override {
    // Deleting an option is the same as switching it off, since an option has no line when it is
    // off.
    if (!elid.empty()) axo_cf::SetOption(elid, false);
  }
};

TVO_MODULE(paramlist, "") {
  new ActionParamList;
  new ActionPathList;
  new ActionOptionList;
}

}  // namespace
