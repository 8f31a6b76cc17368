// The pages that a package's description asks for: its licence and its settings.
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <web/aps/package.h>

namespace aps_common {
namespace {

using axo_xml::XmlNode;

// Builds the wizard's pages from a package's description. FormTune adds what one service asks for:
// Settings walks through its groups and has AddField make a control for each setting, with its
// label, check and first value. License shows the licence as text or as a link, and adds a box to
// tick if the package demands consent. Texts are picked by GetL10n in the session's language.
// Field names begin with the escaped service name, by which the installation later finds the
// values again.
constexpr int64_t MaxLicenseSize = 1 << 20;

std::string EscapeHtml(const std::string& text) {
  return str::Replace(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}, {"'", "&#39;"}});
}

std::string ReadLicense(const std::string& package, const std::string& name) {
  const auto file = axo_file::safe::GetFile(axo_file::safe::Folder(package), name);
  // A file of exactly 1048576 bytes is still read; one byte more is refused.
  if (!file || file.Info().Size() > MaxLicenseSize) throw axo_file::Fail("open", name);
  std::string text = file.Read();
  size_t length = 0;
  int sequence = 0, expected = 0;
  // Works in place and leaves in length how much of the text remains; without the resize below,
  // the old tail would stay behind it.
  axo_xml::RemoveBadChars(text.data(), text.size(), length, sequence, expected);
  text.resize(length);
  return text;
}

void AddLicenseLink(Session::Page& page, const XmlNode& text) {
  const std::string url = str::Trim(text.Text("url")), scheme = str::Lower(str::CGetWord(url, "://"));
  // Without a name the address itself is what the user reads.
  const std::string words = text.FindNode("name") ? text.Text("name") : url;
  if (scheme != "http" && scheme != "https") {  // any other may be a script
    page.NewField("textdata", "text", words).SetFullWidth().SetType("msg");
    return;
  }
  // Both values come from the package and are escaped, or a quote in the address could end the
  // attribute and add others.
  const std::string link =
      "<a href=\"" + EscapeHtml(url) + "\" onclick=\"return !window.open(this.href)\">" + EscapeHtml(words) + "</a>";
  // Skins that take no markup from a text make the link of the two attributes.
  page.NewField("textdata", "text", link)
      .SetFullWidth()
      .SetType("msg")
      .GetNode()
      .SetProp("href", url)
      .SetProp("words", words);
}

// The ids become the options' values, and the labels go into the messages under the same ids. A
// choice without a name gets no message.
void AddChoices(Session& ses, const std::string& field, const XmlNode& setting) {
  ses.NewSelect(field);
  for (const auto& choice : Children(setting, "choice")) {
    ses.AddChildNode("msg", choice.GetProp("id"));
    if (const auto label = AppStd1::GetL10n(ses, choice, "name"))
      AddMessage(ses.xml, choice.GetProp("id"), label.Str());
  }
}

// Types not named here, such as integer, float, email and domain-name, get a plain text field;
// AddField gives them their checks.
const char* Control(const std::string& type) {
  return type == "enum" ? "select" : type == "boolean" ? "checkbox" : type == "password" ? "password" : "text";
}

/// What the field opens with, unless the user has filled it in before.
void Preset(Session& ses, const std::string& field, const XmlNode& setting) {
  // A value from the request or already in the document wins over the package's default.
  if (ses.Has(field) || ses.xml.GetRoot().FindNode(field)) return;
  const std::string type = setting.GetProp("type"), value = setting.GetProp("default-value");
  if (type == "email" || type == "domain-name") {
    // These two types open with what the session knows about the user, and the package's default
    // isn't looked at.
    ses.NewNode(field, ses.IParam(type == "email" ? "email_name" : "domain_name"));
  } else if (!value.empty()) {
    // A box counts as ticked when its value is "on", while the package writes "true".
    ses.NewNode(field, type == "boolean" && value == "true" ? "on" : value);
  }
}

}  // namespace

// Takes the first text that has no language or whose first two letters are the session's, so
// "en-US" serves "en". If none fits, the first text is better than nothing; without any text the
// node is empty, which callers can test.
XmlNode AppStd1::GetL10n(const Session& ses, const XmlNode& element, const std::string& name) {
  const auto texts = Children(element, name);
  for (const auto& text : texts) {
    const std::string lang = text.GetProp(text.GetProp("lang").empty() ? "xml:lang" : "lang");
    if (lang.empty() || lang.substr(0, 2) == ses.conn.lang()) return text;
  }
  return texts.empty() ? XmlNode() : texts.front();
}

void AppStd1::FormTune(Session& ses, const std::string& service) const {
  if (const auto settings = GetServicePart("settings", service)) Settings(ses, settings, service);
  if (const auto requirements = GetServicePart("requirements", service)) Requirements(ses, requirements, service);
}

void AppStd1::Settings(Session& ses, const XmlNode& settings, const std::string& service) const {
  auto page = ses.NewPage("settings", "");
  GroupSettings(ses, page, settings, service);
}

// Nested groups are flattened: their settings land on the same page in the order of the
// description, and a group's own title isn't shown.
void AppStd1::GroupSettings(Session& ses, Session::Page& page, const XmlNode& group, const std::string& service) const {
  for (const auto& child : Children(group)) {
    if (child.Name() == "group") GroupSettings(ses, page, child, service);
    if (child.Name() == "setting") AddField(ses, service, page, child);
  }
}

Session::Field AppStd1::AddField(Session& ses, const std::string& service, Session::Page& page,
                                 const XmlNode& setting) const {
  // AddSettings finds the values by the escaped service name and an underscore, so this scheme
  // can't change in one place alone.
  const std::string name = EscapeApsField(service + "_" + setting.GetProp("id")), type = setting.GetProp("type");
  if (type == "enum") AddChoices(ses, name, setting);
  auto field = page.NewField(Control(type), name, GetL10n(ses, setting, "name").Str(),
                             GetL10n(ses, setting, "description").Str());
  if (type == "email" || type == "domain-name") {
    field.SetCheck(type == "email" ? "email" : "domain");
  } else if (type == "string" && !setting.GetProp("max-length").empty()) {
    field.SetMaxLength(str::Int(setting.GetProp("max-length")));
  } else if (type == "integer" || type == "float") {
    // A minimum of 1 and a maximum of 10 give "1,10", and a minimum alone gives "1,". A lone comma
    // means no bounds, so the check gets an empty string.
    const std::string bounds = setting.GetProp("min") + "," + setting.GetProp("max");
    field.SetCheck(type == "integer" ? "int" : "float", bounds == "," ? "" : bounds);
  } else if (type == "password") {
    axo_client::ParamHide(name);  // the log can't tell by a name that the package has chosen
    // The name given here has to be that of the second field made below, since the two entries are
    // compared.
    field.SetRequired().SetCheckpasswd(name + "_confirm");
    page.NewField("password", name + "_confirm", Message(ses.xml, "confirm"), Message(ses.xml, "hint_confirm"))
        .SetRequired();
  } else if (type == "boolean") {
    field.GetNode().Next().Unlink();  // the words beside the box: a setting has only its label
  }
  Preset(ses, name, setting);
  return field;
}

void AppStd1::License(Session& ses, const XmlNode& license, const std::string& service) const {
  auto page = ses.NewPage("license", "");
  const auto text = GetL10n(ses, license, "text");
  // A licence with both a file and an address is shown from the file.
  if (const auto file = Descend(text, {"file"})) {
    page.NewField("textarea", "text").SetRows(20).SetReadOnly().SetFullWidth().SetNoName();
    // The file's name is taken relative to the folder that holds the package's description.
    ses.NewNode("text").AppendCData(ReadLicense(axo_file::SplitPath(GetMetaPath()).first, str::Trim(file.Str())));
  } else if (Descend(text, {"url"})) {
    AddLicenseLink(page, text);
  }
  // Only the exact word "true" demands consent; a missing attribute leaves the page without a box.
  if (license.GetProp("must-accept") != "true") return;
  const std::string box = EscapeApsField(service) + "_must_accept";
  page.NewField("checkbox", box).SetFullWidth().SetNoName();
  for (const auto& name : {box, box + "_data"}) AddMessage(ses.xml, name, Message(ses.xml, "must_accept_data"));
}

}  // namespace aps_common
