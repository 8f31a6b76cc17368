#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

namespace axo_err {
namespace {

axo_log::Module logger("libaxo", "core");

ConflictCallback conflictCallback = DefaultCallback;

std::string FrameText(const axo_backtrace::BtWalk& walk) {
  const auto offset = static_cast<unsigned long long>(walk.Offset());
  return walk.FuncName() + " (" + walk.ModuleName() + " + " + str::Format("0x%llx) [*%p]", offset, walk.FuncAddr());
}

void LogBackTrace(axo_backtrace::BtWalk& walk) {
  static const axo_log::Module backtrace("backtrace", "core");
  constexpr int Depth = 20;
  if (!backtrace.Check(axo_log::INFO)) return;
  for (int step = 1; walk.Next() && step < Depth; ++step) {
    AXO_LOG(backtrace, EXTINFO, "%s", FrameText(walk).c_str());
  }
}

}  // namespace

// --- Error ---

Error::Error(const std::string& type) : type_(type) {
  Build(1);
}

Error::Error(const std::string& type, const std::string& object) : type_(type), object_(object) {
  Build(2);
}

Error::Error(const std::string& type, const std::string& object, const std::string& value)
    : type_(type), object_(object), value_(value) {
  Build(3);
}

Error::Error(const axo_xml::XmlNode& error) : type_(error.GetProp("type")), object_(error.GetProp("object")) {
  const axo_thread::NoFail whole;
  document_.GetRoot().AppendChild(error);
  value_ = document_.GetNode("/*/error/param[@name='value']").Str();
}

Error::Error(const Error& other)
    : std::exception(other),
      type_(other.type_),
      object_(other.object_),
      value_(other.value_),
      description_(Describe(3, value_)),
      document_(other.document_) {}

Error::~Error() = default;

std::string Error::Describe(int words, const std::string& value) const {
  std::string text = "Type: '" + type_ + "'";
  if (words > 1) text += " Object: '" + object_ + "'";
  if (words > 2) text += " Value: '" + value + "'";
  return text;
}

// The document and the line in the log. `words` is how many of type, object and value the maker gave.
void Error::Build(int words) {
  const axo_thread::NoFail whole;
  description_ = Describe(words, value_);
  const auto error = document_.GetRoot().AppendChild("error");
  error.SetProp("type", type_);
  if (words > 1) {
    error.SetProp("object", object_);
    add_message("object", object_);
  }
  if (words > 2) add_param("value", value_);
  LogBackTrace(backtrace_);
  // The one who typed a refused password sees it, the log doesn't.
  const bool secret = axo_client::ParamIsHidden(object_);
  AXO_LOG(logger, ERROR, "Error: %s", secret ? Describe(words, "*").c_str() : description_.c_str());
}

const char* Error::what() const noexcept {
  try {
    const axo_thread::NoFail whole;
    if (const auto message = document_.GetNode("/*/error/msg")) description_ = message.Str();
  } catch (...) {  // no memory: the description has to do
  }
  return description_.c_str();
}

axo_xml::Xml Error::xml() const {
  document_.GetRoot();
  return document_;
}

axo_xml::XmlNode Error::AddParam(const std::string& name, const std::string& text) {
  // The words of a program, or of a stranger, can hold anything.
  std::string clean = text;
  std::size_t length = 0;
  int sequence = 0, expected = 0;
  axo_xml::RemoveBadChars(clean.data(), clean.size(), length, sequence, expected);
  clean.resize(length - (sequence - expected));
  const auto param = document_.GetRoot().FirstChild().AppendChild("param", clean);
  param.SetProp("name", name);
  return param;
}

Error& Error::add_message(const std::string& name, const std::string& text, axo_access::AccessMask mask) {
  const axo_thread::NoFail whole;
  const auto param = AddParam(name, text);
  param.SetProp("type", "msg");
  if (mask != axo_access::AccessAll) param.SetProp("mask", str::Str(mask));
  return *this;
}

Error& Error::add_param(const std::string& name, const std::string& value, axo_access::AccessMask mask) {
  const axo_thread::NoFail whole;
  const auto param = AddParam(name, value);
  if (mask != axo_access::AccessAll) param.SetProp("mask", str::Str(mask));
  return *this;
}

Error& Error::add_param(const std::string& name, long value, axo_access::AccessMask mask) {
  return add_param(name, str::Str(value), mask);
}

Error& Error::set_report() {
  const axo_thread::NoFail whole;
  document_.GetRoot().FirstChild().SetProp("report", "yes");
  return *this;
}

Error& Error::set_help(const std::string& topic) {
  const axo_thread::NoFail whole;
  document_.GetRoot().FirstChild().SetProp("help", topic.empty() ? "error_" + type_ : topic);
  return *this;
}

// --- Its relatives ---

System::System(const std::string& call, int error) : Error("sys", call, str::Str(error)) {}

Value::Value(const std::string& object, const std::string& value) : Error("value", object, value) {
  add_message("desc", "desk_empty");
}

Value::Value(const std::string& object, const std::string& value, const std::string& desc, const std::string& args)
    : Error("value", object, value) {
  add_message("desc", "desc_" + desc);
  add_param("args", args);
}

void OnConflict(const std::string& object, const std::string& value) {
  if (!conflictCallback || conflictCallback(object, value)) throw Conflict(object, value);
}

void SetConflictCallback(ConflictCallback callback) {
  conflictCallback = callback;
}

ConflictCallback GetConflictCallback() {
  return conflictCallback;
}

bool DefaultCallback(const std::string&, const std::string&) {
  return true;
}

// --- Assertions ---

AssertError::AssertError(const char* file, int line, const char* func, const std::string& desc)
    : file_(file), func_(func), desc_(desc), line_(line) {
  const axo_thread::NoFail whole;
  LogBackTrace(backtrace_);
}

void AssertError::Raise(const char* file, int line, const char* func, const std::string& desc) {
  {
    const axo_thread::NoFail whole;
    AXO_LOG(logger, ERROR, "Error in %s:%d %s. %s", file, line, func, desc.c_str());
  }
  throw AssertError(file, line, func, desc);
}

void Fault(const std::string& text, std::source_location at) {
  AssertError::Raise(at.file_name(), static_cast<int>(at.line()), at.function_name(), text);
}

}  // namespace axo_err
