#pragma once
#include <libaxo/axoxml.h>

#include <iosfwd>
#include <memory>
#include <string>

namespace axo_xml {

/// The name space in which stylesheets call our own functions: fixquote, replace, escapeurl, dateformat, random,
/// strsum.
inline constexpr char XsltNamespace[] = "http://panvera/xslt";

/// A compiled stylesheet. Copies share it.
class Xslt {
 public:
  Xslt() = default;
  /// Both throw an error of type "xml" when this is no stylesheet.
  explicit Xslt(const std::string& path);
  explicit Xslt(std::istream& stream);

  /// Writes the transformed document.
  void Transform(const Xml& xml, std::ostream& out) const;

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

}  // namespace axo_xml
