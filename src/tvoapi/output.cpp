#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axothread.h>
#include <tvoapi/auth.h>
#include <tvoapi/output.h>

#include <map>

namespace tvo_api {
namespace {

axo_log::Module logger("output", "core");

struct Formats {
  axo_thread::SafeLock lock;
  std::map<std::string, const OutputFormat*> known;
};

Formats& All() {
  static auto all = new Formats;
  return *all;
}

}  // namespace

OutputFormat::OutputFormat(const std::string& name) : name_(name) {
  AXO_LOG(logger, INFO, "Register output format '%s'", name.c_str());
  {
    axo_thread::SafeSection section(All().lock);
    if (!All().known.try_emplace(name, this).second) throw axo_err::Exists("format", name);
  }
  guard_ = ModuleGuard(this);
}

OutputFormat::~OutputFormat() {
  AXO_LOG(logger, INFO, "Drop output format '%s'", name_.c_str());
  axo_thread::SafeSection section(All().lock);
  All().known.erase(name_);
}

const OutputFormat& GetFormat(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s name = '%s'", "GetFormat", name.c_str());
  axo_thread::SafeSection section(All().lock);
  const auto format = All().known.find(name);
  if (format == All().known.end()) throw axo_err::Missed("format", name);
  return *format->second;
}

namespace {

// Names of the inputs in a part of a form.
void FindInputs(const axo_xml::XmlNode& node, StringSet& names) {
  for (auto child = node.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    if (axo_session::FormInputEnumerator::IsInput(child.Name())) names.insert(child.GetProp("name"));
    FindInputs(child, names);
  }
}

}  // namespace

void HideFrom(const Authen& reader, const axo_xml::Xml& reply) {
  const axo_access::AccessMask mask = 1u << (reader.level() & 31);
  StringSet inputs, columns;
  for (const auto& part : reply.GetNodes("/doc/metadata//*[@level]")) {
    if (axo_access::GetAccessByName(part.GetProp("level")) & mask) continue;
    if (part.Name() == "col") columns.insert(part.GetProp("name"));
    FindInputs(part, inputs);
    part.Unlink();
  }
  if (inputs.empty() && columns.empty()) return;
  columns.erase(reply.GetNode("/doc/metadata").GetProp("key"));
  for (const auto& value : reply.GetNodes("/doc/*"))
    if (inputs.contains(value.Name()) || (value.Name() == "slist" && inputs.contains(value.GetProp("name"))))
      value.Unlink();
  if (columns.empty()) return;
  for (const auto& value : reply.GetNodes("/doc/elem/*"))
    if (columns.contains(value.Name())) value.Unlink();
}

}  // namespace tvo_api
