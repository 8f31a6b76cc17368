#pragma once
#include <libaxo/axoaccess.h>
#include <libaxo/axobacktrace.h>
#include <libaxo/axoxml.h>

#include <exception>
#include <source_location>
#include <string>

namespace axo_err {

/// What every failure is thrown as: a type word, what it is about, the offending value, and a document with more
/// parameters that reaches the user. Type and object choose the message that he reads. Making one writes it to the log.
///
///   throw axo_err::Error("quota", "disk", path).add_param("limit", limit);
///
/// Copies share the document. An error belongs to one thread at a time.
class Error : public std::exception {
 public:
  explicit Error(const std::string& type);
  Error(const std::string& type, const std::string& object);
  Error(const std::string& type, const std::string& object, const std::string& value);
  /// An error that came from elsewhere, with all its parameters.
  explicit Error(const axo_xml::XmlNode& error);
  Error(const Error& other);
  Error& operator=(const Error&) = default;
  ~Error() override;

  /// The finished message when the document has one, else the type, object and value in one line.
  const char* what() const noexcept override;

  std::string type() const { return type_; }
  std::string object() const { return object_; }
  std::string value() const { return value_; }
  /// The error's own document: what changes there changes the error.
  axo_xml::Xml xml() const;
  axo_backtrace::BtWalk backtrace() const { return backtrace_; }

  /// A parameter whose text is a key of the message catalogue: the user sees it translated.
  Error& add_message(const std::string& name, const std::string& text,
                     axo_access::AccessMask mask = axo_access::AccessAll);
  /// A parameter that the user sees as it is, if his level is in the mask.
  Error& add_param(const std::string& name, const std::string& value,
                   axo_access::AccessMask mask = axo_access::AccessAll);
  Error& add_param(const std::string& name, long value, axo_access::AccessMask mask = axo_access::AccessAll);
  /// Marks a failure that the maker wants to hear of.
  Error& set_report();
  /// The help topic; an empty one stands for the type's own.
  Error& set_help(const std::string& topic);

 private:
  std::string Describe(int words, const std::string& value) const;
  void Build(int words);
  axo_xml::XmlNode AddParam(const std::string& name, const std::string& text);

  std::string type_;
  std::string object_;
  std::string value_;
  mutable std::string description_;
  mutable axo_xml::Xml document_;
  axo_backtrace::BtWalk backtrace_;
};

/// A system call failed.
class System : public Error {
 public:
  System(const std::string& call, int error);
};

/// A bad value. `desc` names the explanation "desc_..." of the catalogue, `args` what it mentions.
class Value : public Error {
 public:
  Value(const std::string& object, const std::string& value);
  Value(const std::string& object, const std::string& value, const std::string& desc, const std::string& args);
};

class Exists : public Error {
 public:
  Exists(const std::string& object, const std::string& value) : Error("exists", object, value) {}
};

class Missed : public Error {
 public:
  Missed(const std::string& object, const std::string& value) : Error("missed", object, value) {}
};

/// The caller may not do this.
class Access : public Error {
 public:
  Access(const std::string& object, const std::string& value) : Error("access", object, value) {}
};

/// The operation doesn't go together with the current state.
class Conflict : public Error {
 public:
  Conflict(const std::string& object, const std::string& value) : Error("conflict", object, value) {}
};

/// A service can't be reached.
class Unavailable : public Error {
 public:
  Unavailable(const std::string& object, const std::string& value) : Error("unavailable", object, value) {}
};

/// Throws Conflict, unless the program's callback answers false. It is set once, before other threads run.
void OnConflict(const std::string& object, const std::string& value);
using ConflictCallback = bool (*)(const std::string& object, const std::string& value);
void SetConflictCallback(ConflictCallback callback);
ConflictCallback GetConflictCallback();
bool DefaultCallback(const std::string& object, const std::string& value);

/// A fault of the program itself. Not an Error, and not a std::exception, so that no handler takes it for a failure
/// that users cause.
class AssertError {
 public:
  /// `file` and `func` must be texts that stay.
  AssertError(const char* file, int line, const char* func, const std::string& desc);
  [[noreturn]] static void Raise(const char* file, int line, const char* func, const std::string& desc);

  const char* file() const { return file_; }
  const char* func() const { return func_; }
  std::string desc() const { return desc_; }
  int line() const { return line_; }
  axo_backtrace::BtWalk backtrace() const { return backtrace_; }

 private:
  const char* file_;
  const char* func_;
  std::string desc_;
  int line_;
  axo_backtrace::BtWalk backtrace_;
};

/// Raises an AssertError that names the calling line.
[[noreturn]] void Fault(const std::string& text, std::source_location at = std::source_location::current());

/// The same unless the condition holds: axo_err::Assert(record_ != nullptr, "get name of dummy node").
template <class Condition>
void Assert(const Condition& holds, const char* text, std::source_location at = std::source_location::current()) {
  if (!holds) [[unlikely]]
    Fault(text, at);
}

}  // namespace axo_err
