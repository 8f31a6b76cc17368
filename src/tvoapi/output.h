#pragma once
#include <tvoapi/module.h>

#include <iosfwd>
#include <string>

namespace axo_xml {
class Xml;
}

namespace tvo_api {

class Authen;
class BaseConnection;

/// A form in which replies are written, asked for with the parameter "out". Formats are made in a module's constructor.
class OutputFormat {
 public:
  /// Throws axo_err::Exists when the name is taken.
  explicit OutputFormat(const std::string& name);
  virtual ~OutputFormat();
  OutputFormat(const OutputFormat&) = delete;
  OutputFormat& operator=(const OutputFormat&) = delete;

  /// Whether a person sees the reply: only then it gets texts for people, and a limit of rows.
  virtual bool IsHtml() const { return false; }
  /// Whether the reply needs the page's messages.
  virtual bool WantMessages() const { return true; }
  /// The reply's type, for the header "Content-Type".
  virtual std::string ContentType() const = 0;
  virtual void Write(std::ostream& out, const BaseConnection& connection, const Authen& who,
                     const axo_xml::Xml& reply) const = 0;
  /// Where a browser goes instead of reading this reply; empty when it is to be read.
  virtual std::string Location(const BaseConnection&, const Authen&, const axo_xml::Xml&) const { return {}; }

  std::string name() const { return name_; }

 private:
  std::string name_;
  ModuleGuard guard_;
};

/// Throws axo_err::Missed.
const OutputFormat& GetFormat(const std::string& name);

/// Takes out of a reply what its page keeps from the reader by an attribute "level": fields, columns and buttons, with
/// the values that belong to them. A list's key stays, for rows are named by it.
void HideFrom(const Authen& reader, const axo_xml::Xml& reply);

}  // namespace tvo_api
