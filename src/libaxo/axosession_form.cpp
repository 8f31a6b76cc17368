#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>

namespace axo_session {

namespace {

axo_log::Module logger("libaxo", "core");

// Whether a condition of an input holds for its value.
bool Holds(const axo_xml::XmlNode& condition, const std::string& value) {
  const auto empty = condition.GetProp("empty");
  if (empty.empty()) return value == condition.GetProp("value");
  return (empty == "no") != value.empty();
}

}  // namespace

void FormInputEnumerator::Run() {
  const auto form = impl_->ses().xml.GetNode("/doc/metadata[@type='form']");
  if (!form || !form.FirstChild()) return;
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  ScanActive(form);
}

bool FormInputEnumerator::IsInput(const std::string& name) {
  static const StringSet names = {"select", "input", "slider", "textarea", "tree", "link"};
  return names.contains(name);
}

bool FormInputEnumerator::ScanActive(const axo_xml::XmlNode& node) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const auto name = child.GetProp("name");
    const bool hidden = hidden_.contains(name);
    if (!IsInput(child.Name())) {
      if (!(hidden ? ScanHidden(child) : ScanActive(child))) return false;
      continue;
    }
    if (!impl_->Run(name, child, hidden)) return false;
    if (!hidden) HideFields(child, impl_->ses().Param(name));
  }
  return true;
}

bool FormInputEnumerator::ScanHidden(const axo_xml::XmlNode& node) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    if (!(IsInput(child.Name()) ? impl_->Run(child.GetProp("name"), child, true) : ScanHidden(child))) return false;
  }
  return true;
}

void FormInputEnumerator::HideFields(const axo_xml::XmlNode& input, const std::string& value) {
  const auto hide = [this](const axo_xml::XmlNode& condition) {
    const auto name = condition.GetProp("hide");
    if (name.empty()) return;
    AXO_DEBUG(logger, "Hide '%s'", name.c_str());
    hidden_.insert(name);
  };
  const auto each = [&input](const char* name, const auto& call) {
    for (auto child = input.FirstChild(); child; child = child.Next())
      if (child.IsNode() && child.Name() == name) call(child);
  };

  bool held = false;
  each("if", [&](const axo_xml::XmlNode& condition) {
    if (!Holds(condition, value)) return;
    held = true;
    hide(condition);
  });
  if (!held) each("else", hide);
}

bool Inputs::operator()(BaseSession&, const std::string& name, axo_xml::XmlNode& node, bool hidden) {
  const bool fixed = !node.GetProp("readonly").empty() || node.Name() == "link";
  if ((!hidden || flags_ & Hidden) && (!fixed || flags_ & ReadOnly)) names_.insert(name);
  return true;
}

XmlFormInputEnumerator::XmlSession::XmlSession(const axo_xml::Xml& document) {
  xml = document;
  for (auto node = xml.GetRoot().FirstChild(); node; node = node.Next()) {
    if (!node.IsNode()) continue;
    const auto text = node.FirstChild();
    if (!text || !text.IsText() || text.Next()) continue;
    str::inpl::Append(values_[node.Name()], text.Str(), ",");
  }
}

std::string XmlFormInputEnumerator::XmlSession::Param(const std::string& name) const {
  auto value = values_.find(name);
  return value == values_.end() ? std::string() : value->second;
}

}  // namespace axo_session
