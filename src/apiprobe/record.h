#pragma once
#include <libaxo/axoxml.h>

#include <string>
#include <vector>

/// A test file's `request` as the call that it makes: the variables in `params` and the body in `postdata`, each
/// URL-encoded as a whole. A parameter is only ever replaced, never added, and its value goes in as it is.
namespace apiprobe {

using axo_xml::Xml;
using axo_xml::XmlNode;

// Empty for what isn't there.
std::string Text(const XmlNode& node);
std::string Text(const Xml& xml, const std::string& xpath);
/// The node that these names lead to.
XmlNode Below(XmlNode node, std::initializer_list<const char*> names);
std::vector<XmlNode> Elements(const XmlNode& parent);
/// A copy, as the root of a document of its own.
Xml Apart(const XmlNode& node);
inline const auto& Quoted = axo_xml::EscapePropValue;
/// "user.edit" of "user.edit.one"; empty for a name without a dot.
std::string WithoutLastWord(std::string name);

/// The reply that the call got when it was recorded. Throws when the request has none.
XmlNode Recorded(const XmlNode& request);
/// The `id` of a reply, or else its `elid`.
std::string IdOf(const XmlNode& reply);
bool IsModifying(const XmlNode& request);
bool IsDeletion(const XmlNode& request);

/// The first child with that `name`.
XmlNode FindChildByProp(const XmlNode& node, const std::string& value);
/// The decoded value of a variable of the call.
std::string Variable(const XmlNode& request, const std::string& name);

/// The last value of that name in "a=1&b=2".
std::string GetValueFromQuery(const std::string& query, const std::string& name);
std::string UpdateQuery(const std::string& query, const std::string& name, const std::string& value);
/// A field's value in a multipart body whose boundaries have nine dashes, trimmed.
std::string GetMultipartValue(const std::string& body, const std::string& name);
std::string UpdateMultipartRequest(const std::string& body, const std::string& value, const std::string& name);
bool IsEmptyElid(const std::string& body);

/// A stored query or body with another `elid`; `length` becomes that of the decoded text.
std::string UpdateElid(const std::string& stored, const std::string& elid, std::string& length);
/// An empty id leaves the request alone.
void ModifyRequest(const XmlNode& params, const std::string& elid);
/// The first request that this was ever asked for, as a GET without a body.
const XmlNode& CreateAuthRequest(const XmlNode& request);

/// The decoded parameters of a request: its query, or its body when it has no query.
class Parameters {
 public:
  /// Stored files rely on some rewrites decoding twice: values then lose their own encoding.
  enum Decoding { Once, Twice };
  explicit Parameters(const XmlNode& request, Decoding decoding = Once);

  bool IsBody() const { return body_; }
  bool IsMultipart() const;
  std::string GetPair(const std::string& name) const { return GetValueFromQuery(text, name); }
  void SetPair(const std::string& name, const std::string& value) { text = UpdateQuery(text, name, value); }
  /// The same in whichever form the text has.
  std::string Get(const std::string& name) const;
  void Set(const std::string& name, const std::string& value);

  /// Writes the text back, and a body's length.
  void Store() const;
  /// The same with this in place of the encoded text.
  void StoreAs(const std::string& stored) const;

  std::string text;

 private:
  XmlNode request_;
  bool body_ = false;
};

}  // namespace apiprobe
