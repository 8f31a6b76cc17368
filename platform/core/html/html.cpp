#include <libaxo/axoaccess_site.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axothread.h>
#include <libaxo/axoxml_xslt.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/convert.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

#include "../gate.h"
#include "../page.h"

#include <algorithm>
#include <map>
#include <utility>

namespace core {
namespace {

axo_log::Module logger("html", "core");

using axo_xml::Xml;
using axo_xml::XmlNode;
using tvo_api::Authen;
using tvo_api::BaseConnection;

/// The request of a form that was refused, as if the form were only to be shown; or a request for the bare login form.
class Again : public BaseConnection {
 public:
  enum What { Form, Login };
  Again(const BaseConnection& request, What what, const std::string& error = {}) : request_(request), what_(what) {
    Init();
    if (!error.empty()) set_param("internal_error", error);  // a wizard returns to the step that refused
  }
  std::string env(const std::string& name) const override { return request_.env(name); }
  std::string param(const std::string& name) const override {
    if (BaseConnection::has_param(name)) return BaseConnection::param(name);
    return Hides(name) ? "" : request_.param(name);
  }
  bool has_param(const std::string& name) const override {
    return BaseConnection::has_param(name) || (!Hides(name) && request_.has_param(name));
  }
  void GetParams(StringVector& names) const override {
    request_.GetParams(names);
    std::erase_if(names, [this](const std::string& name) { return Hides(name); });
  }
  std::string lang() const override { return request_.lang(); }
  std::string theme() const override { return request_.theme(); }
  const tvo_api::OutputFormat& format() const override { return tvo_api::GetFormat("devel"); }
  bool isInternal() const override { return what_ == Login; }

 protected:
  void RealInit() override {}

 private:
  bool Hides(const std::string& name) const {
    return what_ == Login || name == "sok" || name == "sback" || name == "snext";
  }
  const BaseConnection& request_;
  const What what_;
};

// The list to which a page belongs: "user" for "user.edit".
std::string ListOf(std::string func) {
  while (!func.empty()) {
    if (tvo_api::HasAction(func) && tvo_api::GetAction(func).type() == "list") return func;
    const auto dot = func.rfind('.');
    func.resize(dot == std::string::npos ? 0 : dot);
  }
  return {};
}

// The same for a person: one that he may open.
std::string ListOf(const std::string& func, const Authen& who) {
  std::string list = ListOf(func);
  while (!list.empty() && !tvo_api::GetAction(list).Authorize(who)) {
    const auto dot = list.rfind('.');
    list = dot == std::string::npos ? "" : ListOf(list.substr(0, dot));
  }
  return list;
}

bool IsQuery(const std::string& text) {
  return text.starts_with("func=") && text.find_first_not_of(
                                          "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"
                                          "%&=._~+-") == std::string::npos;
}

// Opens a list again. "plid" is the way to it: the elements that were opened, with "/" between them; or, where
// the list's description says plid="whole", one element, in whose name there may be a "/".
std::string ListAddress(const std::string& func, std::string plid) {
  std::string address = "?func=" + str::url::Encode(func);
  const bool whole =
      plid.find('/') != std::string::npos && tvo_api::GetMetadata(func).GetNode("/metadata[@plid='whole']");
  const std::string elid = whole ? std::exchange(plid, {}) : str::RGetWord(plid, '/');
  if (!elid.empty()) address += "&elid=" + str::url::Encode(elid);
  if (!plid.empty()) address += "&plid=" + str::url::Encode(plid);
  return address;
}

bool InMenu(const Xml& menu, const std::string& func) {
  return !!menu.GetNode("//mainmenu/node/node[@name=" + axo_xml::EscapePropValue(func) + "]");
}

/// The list from whose page somebody came here, as he had it open. Only the browser knows that: a list's buttons lead
/// to functions with other names too, and its own parameters are known to nobody else. A form keeps it until it is
/// sent.
struct Origin {
  std::string func, address;

  Origin(const BaseConnection& connection, const Authen& who) {
    std::string query = connection.env("HTTP_REFERER");
    str::GetWord(query, '?');
    if (connection.has_param(Kept)) query = connection.param(Kept);
    StringMap fields;
    while (!query.empty()) {
      std::string value = str::GetWord(query, '&');
      const std::string name = str::GetWord(value, '=');
      fields[name] = str::url::Decode(value);
    }
    const std::string list = fields["func"];
    if (list.empty() || list == "globalindex" || ListOf(list, who) != list) return;
    func = list;
    address = "?func=" + str::url::Encode(list);
    for (const char* name : {"elid", "plid", "path"})
      if (fields.contains(name)) address += std::string("&") + name + "=" + str::url::Encode(fields[name]);
  }

  static constexpr char Kept[] = "came_from";
};

/// Where somebody goes who is done with a page, or doesn't want it. Empty where nothing is above it.
std::string WayBack(const BaseConnection& connection, const Authen& who, const Xml& menu, const std::string& func) {
  const std::string list = ListOf(func, who);
  const Origin origin(connection, who);
  // A page of the menu was opened from there, whatever was seen before.
  if (!origin.func.empty() && origin.func != func &&
      (origin.func == list || (!str::EndsWith(func, ".filter") && !InMenu(menu, func))))
    return origin.address;
  return list.empty() ? "" : ListAddress(list, connection.param("plid"));
}

/// Draws replies as pages, with the stylesheets of the user's theme.
class HtmlFormat : public tvo_api::OutputFormat {
 public:
  HtmlFormat() : OutputFormat("html") {}
  bool IsHtml() const override { return true; }
  std::string ContentType() const override { return "text/html; charset=UTF-8"; }

  // After a change the browser opens a page that may be loaded again. What there is to say waits for it in the session.
  std::string Location(const BaseConnection& connection, const Authen& who, const Xml& reply) const override {
    // The operation needs an answer first: a form asks for it, about the same elements.
    if (const auto error = reply.GetNode("/doc/error[@type='extraconfirm']");
        error && tvo_api::HasAction(error.GetProp("object")))
      return "?func=" + str::url::Encode(error.GetProp("object")) +
             "&elid=" + str::url::Encode(connection.param("elid")) +
             "&plid=" + str::url::Encode(connection.param("plid"));
    const auto ok = reply.GetNode("/doc/ok");
    const bool posted = connection.env("REQUEST_METHOD") == "POST", bare = HasNothingToShow(reply);
    if ((!ok && !(posted && bare) && !ReturnsToList(connection, who, reply)) || reply.GetNode("/doc/content"))
      return {};
    const std::string type = ok ? ok.GetProp("type") : "", text = ok ? ok.Str() : "";
    if (type == "url" || type == "blank") return text;
    if (text.starts_with("func=")) return "?" + text;  // with its parameters
    if (!posted && !bare && type != "top") return {};
    if (const std::string wanted = connection.param("wanted"); connection.param("func") == "auth" && IsQuery(wanted))
      return "?" + wanted;
    const std::string sender = connection.param("func");
    const Xml menu = type == "top" ? Xml() : UserMenu(connection, who);
    std::string address;
    if ((type == "form" || type == "list") && !text.empty())
      address = ListAddress(text, "");
    else if (type != "top")
      address = WayBack(connection, who, menu, sender);
    // Settings that stand in the menu are shown as they are now.
    if (address.empty() && type != "top" && InMenu(menu, sender)) address = ListAddress(sender, "");
    const bool saved = !address.empty() && !connection.param("sok").empty() && !str::EndsWith(sender, ".filter");
    if (who.has_id()) KeepNotes(connection, who, reply, saved);
    return address.empty() ? "?" : address;
  }

  void Write(std::ostream& out, const BaseConnection& connection, const Authen& who, const Xml& reply) const override {
    Xml page = reply;
    if (reply.GetNode("/doc/error")) page = ShowAgain(connection, who, reply);
    Furnish(connection, who, page);
    AXO_DEBUG(logger, "%s", "Draw a page");
    Stylesheet(connection.theme()).Transform(page, out);
  }

 private:
  static constexpr int MostNotes = 10;  // of an operation on thousands, or of what became of them

  // Then the function has done its work, and its own page would be empty.
  static bool HasNothingToShow(const Xml& reply) {
    return !reply.GetNode("/doc/*[not(self::ok or self::banner or self::cookies or self::tparams)]");
  }

  // The elements of a list are still there when an operation on them was refused.
  static bool ReturnsToList(const BaseConnection& connection, const Authen& who, const Xml& reply) {
    const auto error = reply.GetNode("/doc/error");
    const std::string func = connection.param("func");
    if (!error || !who.has_id() || !tvo_api::HasAction(func)) return false;
    if (error.GetProp("type").starts_with("notconfigured")) return false;  // that page leads on
    const std::string type = tvo_api::GetAction(func).type();
    return type == "group" || (type != "form" && type != "list" && connection.env("REQUEST_METHOD") == "POST" &&
                               !Origin(connection, who).func.empty());
  }

  static void KeepNotes(const BaseConnection& connection, const Authen& who, const Xml& reply, bool saved) {
    // The next page doesn't know the texts of this one.
    const tvo_api::Messages own(connection.lang(), connection.param("func"), true);
    Xml kept;
    int notes = 0, reasons = 0;
    for (const auto& note : reply.GetNodes("/doc/banner")) {
      if (++notes > MostNotes) continue;
      const auto copy = kept.GetRoot().AppendChild(note);
      if (const std::string text = own.Msg(note.GetProp("id")); !text.empty()) NameBanner(copy, text);
    }
    for (const auto& reason : reply.GetNodes("/doc/error/msg[last()] | /doc/warning/error/msg[last()]")) {
      if (++reasons > MostNotes) continue;
      const std::string elid = reason.Parent(2).GetProp("elid");
      kept.GetRoot()
          .AppendChild("banner")
          .SetProp("status", "1")
          .SetProp("text", str::Append(elid, reason.Str(), ": "));
    }
    if (const int left = std::max(notes - MostNotes, 0) + std::max(reasons - MostNotes, 0))
      kept.GetRoot().AppendChild("banner").SetProp("status", "1").SetProp("text", "… + " + str::Str(left));
    if (saved && !kept.GetRoot().FirstChild()) kept.GetRoot().AppendChild("banner").SetProp("id", "saved");
    if (kept.GetRoot().FirstChild()) Authen(who).set_ext("flash", kept.Str());
  }

  // A refused form comes back with what was typed, and with the reason.
  static Xml ShowAgain(const BaseConnection& connection, const Authen& who, const Xml& reply) {
    const auto error = reply.GetNode("/doc/error");
    const std::string type = error.GetProp("type");
    if (who.level() <= 1 &&
        (connection.param("func") == "auth" || type == "access" || error.GetProp("object") == "badip"))
      return LogIn(connection, who, reply);
    // Whoever has too much at work already gets no form made either.
    if (connection.param("sok").empty() || (type == "unavailable" && error.GetProp("object") == "busy")) return reply;
    try {
      // It may be the gate that has refused, or has led him to another form. What another site's page has sent must not
      // wait here for the user's "OK" either.
      const std::string func = Admit(connection, who);
      if (!tvo_api::HasAction(func) || tvo_api::GetAction(func).type() != "form") return reply;
      const Xml form =
          tvo_api::InternalCall(Again(connection, Again::Form, reply.Str()), who, tvo_api::GetAction(func));
      if (!form.GetNode("/doc/metadata")) return reply;
      const bool wizard = !form.GetNode("/doc/metadata/form").GetProp("wizard").empty();
      for (const auto& input : form.GetNodes("/doc/metadata/form//*[@name]")) {
        const std::string name = input.GetProp("name");
        if (!connection.has_param(name) || !axo_session::FormInputEnumerator::IsInput(input.Name())) continue;
        // A password isn't sent back, and must not get lost unnoticed either. In a wizard it travels with the page.
        if (input.GetProp("type") == "password" && !wizard) {
          AskAgain(form, input, connection.param(name));
          continue;
        }
        if (input.GetProp("type") == "multiple")
          form.RemoveNodes("/doc/*[name()=" + axo_xml::EscapePropValue(name) + "]");
        auto value = form.GetRoot().FindNode(name);
        if (!value) value = form.GetRoot().AppendChild(name);
        value.SetContent(connection.param(name));
      }
      tvo_api::HideFrom(who, form);
      NameField(connection, form, form.GetRoot().AppendChild(error));
      return form;
    } catch (const axo_err::Error& refusal) {
      AXO_LOG(logger, WARNING, "A form can't be shown again: %s", refusal.what());
      return reply;
    }
  }

  // What is stored mustn't take the place of what was typed either.
  static void AskAgain(const Xml& form, const XmlNode& input, const std::string& typed) {
    const std::string name = input.GetProp("name");
    const auto stored = form.GetRoot().FindNode(name);
    if (input.GetProp("filled") == "yes" && stored && stored.Str() == typed) return;
    form.RemoveNodes("/doc/*[name()=" + axo_xml::EscapePropValue(name) + "]");
    if (!typed.empty()) input.SetProp("required", "yes");
  }

  // Who isn't logged in gets the form for it, and then the page that he wanted.
  static Xml LogIn(const BaseConnection& connection, const Authen& who, const Xml& reply) {
    const Xml form = tvo_api::InternalCall(Again(connection, Again::Login), who, tvo_api::GetAction("auth"));
    const auto root = form.GetRoot();
    if (const std::string func = connection.param("func"); func != "auth") {
      if (connection.env("REQUEST_METHOD") == "GET") {
        root.SetNotEmptyProp("wanted", connection.env("QUERY_STRING"));
        return form;
      }
      // Somebody was logged in when he opened the page from which this comes.
      root.AppendChild("banner")
          .SetProp("status", "1")
          .SetProp("text", tvo_api::Messages(connection.lang(), "msgerror", true).Msg("msg_error_auth_badid"));
      if (const std::string list = ListOf(func); !list.empty())
        root.SetProp("wanted", ListAddress(list, connection.param("plid")).substr(1));
      return form;
    }
    root.SetNotEmptyProp("wanted", connection.param("wanted"));
    root.AppendChild("username", connection.param("username"));
    const auto error = root.AppendChild(reply.GetNode("/doc/error"));
    if (error.GetProp("object") == "badpassword") error.SetProp("object", "password");
    return form;
  }

  // Some errors name the kind of thing, and not the field. Meant is the one in their parameter "input"; or else the one
  // with the refused value, as all of its text or as one of its words; or else one that holds more than it takes.
  static void NameField(const BaseConnection& connection, const Xml& form, const XmlNode& error) {
    const auto inputs = form.GetNodes("/doc/metadata/form//field/*[@name]");
    const std::string object = error.GetProp("object");
    const auto param = [&](const std::string& name) {
      const auto node = form.GetNode("/doc/error/param[@name='" + name + "']");
      return node ? node.Str() : std::string();
    };
    const std::string value = param("value");
    std::string told, named, whole, word, overfull;
    for (const auto& input : inputs) {
      const std::string name = input.GetProp("name");
      if (name == object) named = name;
      if (name == param("input")) told = name;
      const std::string sent = connection.param(name);
      if (const size_t most = str::Int(input.GetProp("maxlength")); most && str::utf8::len(sent) > most)
        overfull = name;
      if (value.empty()) continue;
      if (whole.empty() && sent == value) whole = name;
      if (word.empty() && input.GetProp("type") == "text" && (' ' + sent + ' ').find(' ' + value + ' ') != sent.npos)
        word = name;
    }
    for (const auto& meant : {told, named, whole, word, overfull})
      if (!meant.empty()) {
        error.SetProp("object", meant);
        return;
      }
  }

  // Everything around the reply: menu, words, notices.
  static void Furnish(const BaseConnection& connection, const Authen& who, const Xml& page) {
    const auto root = page.GetRoot();
    const std::string func = root.GetProp("func");
    ArrangeList(connection, who, page);  // first: all that follows would pass by the rows of the other pages
    const std::string list = ListOf(func, who);
    root.SetProp("list", list).SetProp("lang", connection.lang());
    // Browsers keep the files that pages need. After an update they have to get the new ones.
    static const std::string made = str::Str(
        std::max(axo_file::Info("skins/orion/style.css").Time(), axo_file::Info("skins/orion/panel.js").Time()));
    root.SetProp("made", made);
    const bool inside = who.level() > 1 && who.real("totp_status") != "on";
    if (inside) {
      // The click or key that he began there may end here: at first this page takes none.
      if (axo_access::IsForeignSite([&](const char* name) { return connection.env(name); }, true))
        root.SetProp("led", "yes");
      if (!root.FindNode("mainmenu")) root.AppendChild(UserMenu(connection, who).GetRoot());
      const std::string back = WayBack(connection, who, page, func == "confirm" ? connection.param("func") : func);
      root.SetNotEmptyProp("return", back.empty() && !InMenu(page, func) ? "?" : back);
      // Each page has the search box then, not only the first.
      if (tvo_api::GetAction("globalindex").Authorize(who)) root.SetProp("globalindex", "yes");
      root.AppendChild("caller").SetProp("name", who.name()).SetProp("real", who.real("name"));
      if (const std::string flash = who.ext("flash"); !flash.empty()) {
        for (const auto& note : axo_xml::XmlString(flash).GetNodes("/doc/banner")) root.AppendChild(note);
        Authen(who).set_ext("flash", "");
      }
    }
    tvo_api::Messages words(connection.lang(), "menu", false);
    words.Load("common");
    StringSet seen;
    words.MsgByPrefix("", root.AppendChild("menuwords"), seen);
    NameBanners(connection, page);
    NameChoices(page, connection.lang());
    // What was typed into a refused form stays as it is.
    for (const auto& input : page.GetNodes("/doc[not(error)]/metadata/form//field/*[@convert]"))
      if (const auto value = root.FindNode(input.GetProp("name")))
        value.SetContent(tvo_api::GetConverter(input.GetProp("convert"), connection.lang())->Decode(value.Str()));
    const auto params = root.AppendChild("tparams");
    for (const std::string name : {"elid", "plid"})
      if (connection.has_param(name)) params.AppendChild(name, connection.param(name));
    LeadBack(connection, page);
  }

  static void LeadBack(const BaseConnection& connection, const Xml& page) {
    // The list above has sent the way to itself with the element that was opened.
    std::string path = connection.param("plid");
    if (!connection.has_param("elid") || path.empty()) {
      const auto way = page.GetRoot().FindNode("plid");
      path = way ? way.Str() : std::string();
      str::RGetWord(path, '/');
    }
    // Where none is named, "problems.log" leads to "problems".
    const std::string func = page.GetRoot().GetProp("func");
    const auto dot = func.rfind('.');
    const std::string above = dot == std::string::npos ? "" : ListOf(func.substr(0, dot));
    for (const auto& button : page.GetNodes("/doc/metadata/toolbar//toolbtn[@type='back']")) {
      const std::string named = button.GetProp("func"), list = named.empty() ? above : named;
      if (!list.empty()) button.SetProp("href", ListAddress(list, path));
    }
  }

  static void NameBanner(const XmlNode& banner, std::string text) {
    for (auto param = banner.FirstChild(); param; param = param.Next())
      if (param.Name() == "param") str::inpl::Replace(text, "__" + param.GetProp("name") + "__", param.Str());
    banner.SetProp("text", text);
  }

  static void NameBanners(const BaseConnection& connection, const Xml& page) {
    const tvo_api::Messages alerts(connection.lang(), "alert", true);
    std::map<std::string, std::pair<int, XmlNode>> same;  // how often, and the last that is shown
    for (const auto& banner : page.GetNodes("/doc/banner[not(@text)]")) {
      const std::string id = banner.GetProp("id");
      auto& [count, last] = same[id];
      if (++count > MostNotes) {
        banner.Unlink();
        continue;
      }
      last = banner;
      const auto own = page.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(id) + "]");
      const std::string text = own ? own.Str() : alerts.Msg(id);
      NameBanner(banner, text.empty() ? id : text);
    }
    for (const auto& [id, notes] : same)
      if (const int left = notes.first - MostNotes; left > 0)
        notes.second.SetProp("text", notes.second.GetProp("text") + " … + " + str::Str(left));
  }

  static const axo_xml::Xslt& Stylesheet(const std::string& theme) {
    static auto lock = new axo_thread::SafeLock;
    static auto known = new std::map<std::string, axo_xml::Xslt>;
    std::string path = "skins/" + theme + "/page.xsl";
    if (theme.empty() || !axo_file::Exists(path)) path = "skins/orion/page.xsl";
    axo_thread::SafeSection section(*lock);
    return known->try_emplace(path, path).first->second;
  }
};

/// Asks before something is changed by a link.
class ActionConfirm : public tvo_api::ConstAction {
 public:
  ActionConfirm() : ConstAction("confirm", axo_access::AccessAll) {}
  void Execute(tvo_api::Session& ses) const override {
    const std::string func = ses.Param("func");
    const auto dot = func.rfind('.');
    const std::string page = ListOf(func);
    const tvo_api::Messages words(ses.conn.lang(), page.empty() && tvo_api::HasAction(func) ? func : page, true);
    const std::string operation = func.substr(dot == std::string::npos ? 0 : dot + 1);
    const std::string text = words.Msg("msg_confirm_" + operation), button = words.Msg("short_" + operation);
    const auto confirm = ses.NewNode("confirm");
    confirm.SetProp("text", !text.empty() ? text : !button.empty() ? button + "?" : func);
    confirm.SetProp("operation", operation).SetNotEmptyProp("button", button);
    const std::string list = ses.Param("elid");
    for (size_t place = 0; place < list.size();) confirm.AppendChild("elid", axo_session::GetElid(list, place));
    // The link may be a stranger's: nothing goes along that the question doesn't show.
    for (const char* name : {"func", "elid", "plid", "sok"})
      if (ses.Has(name)) confirm.AppendChild("param", ses.Param(name)).SetProp("name", name);
  }
};

TVO_MODULE(core_html, "") {
  new HtmlFormat;
  new ActionConfirm;
}

}  // namespace
}  // namespace core
