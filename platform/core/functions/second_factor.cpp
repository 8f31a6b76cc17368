#include <libaxo/axoclient.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <qrencode.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stddb.h>
#include <tvoapi/totp.h>

#include <memory>

#include "passing.h"

// A login's second factor: a code of the user's own device.
namespace core {
namespace {

using tvo_api::Session;
using tvo_api::totp::TotpTable;

// Codes that were tried, by user: who has his password could log in anew for each few of the million codes.
Passing<int> tries(300);
constexpr int AllowedTries = 5;

// Secrets on their way to a device, by login: nobody else sees them, and no page or link can bring one that others
// know.
Passing<std::string> offers(3600);

std::string Offer(const Session& ses) {
  return ses.auth.has_id() ? ses.auth.id() : ses.auth.real("name") + "/" + ses.auth.name();
}

std::string OfferedSecret(const Session& ses) {
  return offers.With(Offer(ses), [](std::string& secret) {
    if (secret.empty()) secret = tvo_api::totp::Encode(str::Random(40));
    return secret;
  });
}

// The row stays locked until the request ends: of two requests with one code the second is too late.
bool Lock(TotpTable& row, const std::string& user) {
  return row.DbFindForUpdate("user=?", user);
}

// Takes the code that the caller typed, once, and stores the row.
void UseCode(const Session& ses, TotpTable& row) {
  const std::string user = row.User.AsString();
  // Counted before it is looked at, as others may try at the same time.
  if (tries.With(user, [](int& count) { return ++count; }) > AllowedTries)
    throw axo_err::Error("auth", "manycodes", "").add_param("input", "code");
  // Apps show it with a blank in its middle.
  const int step = tvo_api::totp::FindStep(row.Secret.AsString(), str::Replace(ses.Param("code"), " ", ""));
  if (!step) throw axo_err::Value("code", "");
  if (step <= row.LastStep) throw axo_err::Error("used", "code", "");
  row.LastStep = step;
  row.Post();
  tries.Take(user);
}

// Whether somebody above the user helps him, who may have lost his device: an administrator who has logged in as him,
// or root on the command line.
bool IsHelped(const Session& ses) {
  const auto& who = ses.auth;
  if (!who.data()->parent) return ses.conn.isAdmin();
  const long helper = str::Int(who.real("level"));
  return who.real("name") != who.name() && (helper > who.level() || helper >= axo_access::Super);
}

/// Asks for the code that completes a login.
class ActionTotpConfirm : public tvo_api::FormAction {
 public:
  ActionTotpConfirm() : FormAction("totp.confirm", axo_access::AccessRegistered) {}
  bool IsModify(const Session&) const override { return false; }

  void Set(Session& ses, const std::string&) const override {
    tvo_api::Authen who(ses.auth);
    const auto row = tvo_api::GetDb()->Get<TotpTable>();
    if (!Lock(*row, who.name())) throw axo_err::Missed("totp", who.name());
    UseCode(ses, *row);
    who.set_ext("totp_status", "off");
    ses.Ok(Session::OkTop);
  }
};

// A QR code as the outline of its dark squares, each of the size 1. The reader needs four light ones around it.
void AddPicture(Session& ses, const std::string& name, const std::string& text) {
  const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(QRcode_encodeString8bit(text.c_str(), 0, QR_ECLEVEL_M),
                                                             QRcode_free);
  if (!code) return;  // a name of hundreds of characters; the secret can be typed
  std::string outline;
  const auto dark = [&code](int x, int y) { return x < code->width && code->data[y * code->width + x] & 1; };
  for (int y = 0; y < code->width; ++y)
    for (int x = 0, end; x < code->width; x = end + 1) {
      for (end = x; dark(end, y);) ++end;
      if (end > x) outline += str::Format("M%d %dh%dv1h-%dz", x + 4, y + 4, end - x, end - x);
    }
  ses.NewNode(name, outline).SetProp("size", str::Str(code->width + 8));
}

/// Switches the caller's own second factor on, once a code of his device is right, or off. Who helps him needs none for
/// that.
class ActionTotp : public tvo_api::FormAction {
 public:
  ActionTotp() : FormAction("totp", axo_access::AccessRegistered) {}

  void Get(Session& ses, const std::string&) const override {
    const std::string user = ses.auth.name();
    const bool on = tvo_api::GetDb()->Get<TotpTable>()->FindByUser(user);
    ses.NewNode("enabled", str::OnOff(on));
    if (const auto form = ses.xml.GetNode("/doc/metadata/form")) form.SetProp("submit", on ? "switch_off" : "switch_on");
    ses.xml.RemoveNodes("/doc/metadata/form//field" +
                        std::string(on ? "[@name='secret' or @name='qr']" : "[@name='off']"));
    if (on && IsHelped(ses)) {
      ses.xml.RemoveNodes("/doc/metadata/form//field[@name='code']");
      ses.NewNode("is_on", "is_on_helped");
    }
    if (on) return;
    const std::string secret = OfferedSecret(ses);
    const std::string address = "otpauth://totp/Panvera:" + str::url::Encode(user + "@" + axo_net::GetHostName()) +
                                "?issuer=Panvera&secret=" + str::url::Encode(secret);
    ses.NewNode("secret", secret);
    ses.NewNode("otpauth", address);
    AddPicture(ses, "qr", address);
  }

  void Set(Session& ses, const std::string&) const override {
    const auto row = tvo_api::GetDb()->Get<TotpTable>();
    const bool on = Lock(*row, ses.auth.name());
    if (!on) {
      row->New();
      row->User = ses.auth.name();
      row->Login = ses.auth.name();
      row->Secret = OfferedSecret(ses);
    }
    if (!on || !IsHelped(ses)) UseCode(ses, *row);
    on ? row->Delete() : tvo_api::LeaveMeAlone(ses.auth);  // with his password alone somebody may be in already
    offers.Take(Offer(ses));
  }
};

// The next one of that name has another device.
struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.ondelete", "totp", After, "") {}
  void AfterExecute(Session& ses) const override {
    const auto row = tvo_api::GetDb()->Get<TotpTable>();
    if (Lock(*row, ses.Param("user"))) row->Delete();
  }
};

struct EventUserRename : tvo_api::Event {
  EventUserRename() : Event("user.onrename", "totp", After, "") {}
  void AfterExecute(Session& ses) const override {
    const auto row = tvo_api::GetDb()->Get<TotpTable>();
    if (!Lock(*row, ses.Param("user"))) return;
    row->User = ses.Param("newname");
    row->Post();
  }
};

TVO_MODULE(core_totp, "session") {
  for (const char* secret : {"code", "secret", "otpauth", "qr"}) axo_client::ParamHide(secret);
  new ActionTotpConfirm;
  new ActionTotp;
  new EventUserDelete;
  new EventUserRename;
}

}  // namespace
}  // namespace core
