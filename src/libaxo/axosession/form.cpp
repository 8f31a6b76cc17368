#include <libaxo/axosession.h>
#include <libaxo/axostr.h>

namespace axo_session {

namespace {

axo_xml::XmlNode Form(axo_xml::Xml& reply, const char* problem) {
  auto form = reply.GetNode("/doc/metadata/form");
  axo_err::Assert(form, problem);
  return form;
}

// The message list of the reply that a form description belongs to.
axo_xml::XmlNode Messages(axo_xml::XmlNode node) {
  for (; node; node = node.Parent(1)) {
    const auto name = node.Name();
    if (name == "messages") break;
    if (name == "doc") return node.FindNode("messages");
  }
  return node;
}

void AddMessage(axo_xml::XmlNode& messages, const std::string& name, const std::string& text) {
  if (messages && !text.empty()) messages.AppendChild("msg", text).SetProp("name", name);
}

bool IsControl(const std::string& type) {
  static const StringSet types = {"select", "textarea", "htmldata", "textdata", "desc", "slider", "link"};
  return types.contains(type);
}

}  // namespace

BaseSession::Page BaseSession::NewPage(const std::string& name, const std::string& title) {
  if (auto page = xml.GetNode("/doc/metadata/form/page[@name=" + axo_xml::EscapePropValue(name) + "]"))
    return Page(page);
  auto page = Form(xml, "try to create page no for form action").AppendChild("page").SetProp("name", name);
  auto messages = xml.GetNode("/doc/messages");
  AddMessage(messages, name, title);
  return Page(page);
}

BaseSession::Field BaseSession::NewField(const std::string& type, const std::string& name, const std::string& title,
                                         const std::string& hint) {
  return Field(Form(xml, "try to create field no for form action"), type, name, title, hint);
}

BaseSession::Page::Page(const axo_xml::XmlNode& page) : page_(page) {}

BaseSession::Field BaseSession::Page::NewField(const std::string& type, const std::string& name,
                                               const std::string& title, const std::string& hint) {
  return Field(page_, type, name, title, hint);
}

BaseSession::Field::Field(const axo_xml::XmlNode& parent, const std::string& type, const std::string& name,
                          const std::string& title, const std::string& hint)
    : field_(parent.AppendChild("field")) {
  field_.SetProp("name", type == "textdata" ? "msg_" + name : name);
  field_.SetProp("customfield", "yes");  // made by code, not by the form's description
  control_ = field_.AppendChild(IsControl(type) ? type : "input");
  if (!IsControl(type)) control_.SetProp("type", type);
  control_.SetProp("name", name);
  if (type == "checkbox") field_.AppendChild("desc").SetProp("name", name + "_data");

  if (title.empty() && hint.empty()) return;
  auto messages = Messages(parent);
  AddMessage(messages, name, title);
  AddMessage(messages, "hint_" + name, hint);
}

BaseSession::Field::Field(const axo_xml::XmlNode& field, const axo_xml::XmlNode& control)
    : field_(field), control_(control) {}

axo_xml::XmlNode BaseSession::Field::GetNode() const {
  return control_;
}

BaseSession::Field& BaseSession::Field::Prop(const char* name, const std::string& value) {
  control_.SetProp(name, value);
  return *this;
}

BaseSession::Field& BaseSession::Field::SetSetValues() {
  return Prop("setvalues", "yes");
}
BaseSession::Field& BaseSession::Field::SetRows(uint64_t rows) {
  return Prop("rows", str::Str(rows));
}
BaseSession::Field& BaseSession::Field::SetMaxLength(uint64_t length) {
  return Prop("maxlength", str::Str(length));
}
BaseSession::Field& BaseSession::Field::SetReadOnly() {
  return Prop("readonly", "yes");
}
BaseSession::Field& BaseSession::Field::SetType(const std::string& type) {
  return Prop("type", type);
}
BaseSession::Field& BaseSession::Field::SetConvert(const std::string& converter) {
  return Prop("convert", converter);
}
BaseSession::Field& BaseSession::Field::SetDepend(const std::string& field) {
  return Prop("depend", field);
}
BaseSession::Field& BaseSession::Field::SetTarget(const std::string& target) {
  return Prop("target", target);
}
BaseSession::Field& BaseSession::Field::SetRequired() {
  return Prop("required", "yes");
}

BaseSession::Field& BaseSession::Field::SetCheck(const std::string& checker, const std::string& args) {
  Prop("check", checker);
  return args.empty() ? *this : Prop("checkargs", args);
}

BaseSession::Field& BaseSession::Field::SetCheckpasswd(const std::string& value) {
  return control_.GetProp("type") == "password" ? Prop("checkpasswd", value) : *this;
}

BaseSession::Field& BaseSession::Field::SetFullWidth() {
  field_.SetProp("fullwidth", "yes");
  return *this;
}

BaseSession::Field& BaseSession::Field::SetNoName() {
  field_.SetProp("noname", "yes");
  return *this;
}

BaseSession::Field& BaseSession::Field::NewIf(const std::string& value, const std::string& hide, bool shadow) {
  auto condition = control_.AppendChild("if").SetProp("value", value).SetProp("hide", hide);
  if (shadow) condition.SetProp("shadow", "yes");
  return *this;
}

BaseSession::Field& BaseSession::Field::NewElse(const std::string& hide, bool shadow) {
  auto condition = control_.AppendChild("else").SetProp("hide", hide);
  if (shadow) condition.SetProp("shadow", "yes");
  return *this;
}

BaseSession::Banner BaseSession::NewBanner(const std::string& id, int level) {
  return Banner(NewNode("banner").SetProp("id", id).SetProp("status", str::Str(level)));
}

BaseSession::Banner::Banner(const axo_xml::XmlNode& banner) : banner_(banner) {}

BaseSession::Banner& BaseSession::Banner::SetLink(const std::string& info, LinkType type, const std::string& elid) {
  static const char* const types[] = {"help", "url", "func", "formfunc"};
  banner_.SetProp("info", info);
  if (static_cast<size_t>(type) < std::size(types)) banner_.SetProp("infotype", types[type]);
  if (type == FormFunc && !elid.empty()) banner_.SetProp("infoelid", elid);
  return *this;
}

BaseSession::Banner& BaseSession::Banner::SetMessage(const std::string& msg) {
  banner_.AppendChild("param").SetProp("name", msg).SetProp("type", "msg");
  return *this;
}

BaseSession::Banner& BaseSession::Banner::SetParam(const std::string& name, const std::string& value) {
  banner_.AppendChild("param", value).SetProp("name", name);
  if (auto msg = banner_.FindNode("msg")) msg.SetContent(str::Replace(msg.Str(), "__" + name + "__", value));
  return *this;
}

}  // namespace axo_session
