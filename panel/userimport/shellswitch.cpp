#include "shellswitch.h"

#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr_codec.h>
#include <userimport/transport/bin_params.h>

namespace userimport_bin {

using str::url::Encode;

namespace {

axo_log::Module logger("userimport", "panvera");

// A form's answer also tells what isn't to be sent back: who asks, what the page looks like, and his state, which may
// change meanwhile.
const StringSet NoFields = {"active", "func", "auth", "authinfo", "su", "out", "lang", "sok", "hfields", "elid", "id"};

const char Given[] = "shell_given";  // in the parameters

}  // namespace

RemoteShellSwitch::RemoteShellSwitch(const StringMap& params, const char* flag, const std::string& file)
    : flag_(flag),
      params_(params),
      file_(file),
      active_(Param(params, Given) == "on"),
      username_(Param(params, "username")),
      url_(Param(params, "url")),
      source_(params) {
  Turn(true);
}

RemoteShellSwitch::~RemoteShellSwitch() {
  if (!active_) return;
  try {
    Turn(false);
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, ERROR, "User '%s' keeps shell access on '%s': %s", username_.c_str(), url_.c_str(), e.what());
  }
}

/// The whole form as it is now, without the flag: a limit that isn't sent would be taken from the user. False when he
/// has shell access.
bool RemoteShellSwitch::BuildQuery(std::string& query) {
  const auto form = source_.Query(SourcePanel::Admin, "func=user.edit&elid=" + Encode(username_));
  bool is_off = true;
  for (auto field = form.GetRoot().FirstChild(); field; field = field.Next()) {
    const std::string name = field.Name();
    const auto inside = field.FirstChild();
    if (!field.IsNode() || NoFields.contains(name) || (inside && inside.IsNode())) continue;
    // What he hasn't got the form shows with the value that it would begin with.
    const auto is_granted = form.GetRoot().FindNode(name + "_enabled");
    if (is_granted && is_granted.Str().empty() && name != flag_) continue;
    if (name == flag_)
      is_off = field.Str() != "on";
    else
      query += "&" + Encode(name) + "=" + Encode(field.Str());
  }
  return is_off;
}

void RemoteShellSwitch::Turn(bool on) {
  std::string query =
      std::string("func=user.edit&sok=ok&") + flag_ + (on ? "=on" : "=off") + "&elid=" + Encode(username_);
  if (!BuildQuery(query) && on) return;
  if (on) {
    StringMap noted = params_;
    noted[Given] = "on";
    userimport::BinParams(file_, "").Set(noted);
  }
  AXO_LOG(logger, NOTE, "Turning %s shell access for user '%s' on '%s'", on ? "on" : "off", username_.c_str(),
          url_.c_str());
  source_.Query(SourcePanel::Admin, query);
  active_ = on;
}

}  // namespace userimport_bin
