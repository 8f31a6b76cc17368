#include "record.h"

#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace apiprobe {
namespace {

using str::url::Decode;
using str::url::Encode;

bool LooksMultipart(const std::string& text) {
  return text.find("Content-Disposition") != std::string::npos;
}

XmlNode VariableNode(const XmlNode& request, const std::string& name) {
  return FindChildByProp(request.FindNode("params"), name);
}

}  // namespace

std::string Text(const XmlNode& node) {
  return node ? node.Str() : std::string();
}

std::string Text(const Xml& xml, const std::string& xpath) {
  return Text(xml.GetNode(xpath));
}

XmlNode Below(XmlNode node, std::initializer_list<const char*> names) {
  for (const char* name : names)
    if (node) node = node.FindNode(name);
  return node;
}

std::vector<XmlNode> Elements(const XmlNode& parent) {
  std::vector<XmlNode> elements;
  for (auto child = parent.FirstChild(); child; child = child.Next())
    if (child.IsNode()) elements.push_back(child);
  return elements;
}

Xml Apart(const XmlNode& node) {
  Xml document;
  document.SetRoot(node.Clone());
  return document;
}

std::string WithoutLastWord(std::string name) {
  const auto dot = name.rfind('.');
  name.resize(dot == std::string::npos ? 0 : dot);
  return name;
}

XmlNode Recorded(const XmlNode& request) {
  const auto reply = Below(request, {"answer", "doc"});
  if (!reply) throw axo_err::Missed("answer", request.GetProp("id"));
  return reply;
}

std::string IdOf(const XmlNode& reply) {
  const std::string id = Text(reply.FindNode("id"));
  return id.empty() ? Text(reply.FindNode("elid")) : id;
}

bool IsModifying(const XmlNode& request) {
  return request.GetProp("modify") == "yes";
}

bool IsDeletion(const XmlNode& request) {
  return request.GetProp("action").ends_with(".delete");
}

XmlNode FindChildByProp(const XmlNode& node, const std::string& value) {
  for (const auto& child : Elements(node))
    if (child.GetProp("name") == value) return child;
  return {};
}

std::string Variable(const XmlNode& request, const std::string& name) {
  return Decode(Text(VariableNode(request, name)));
}

std::string GetValueFromQuery(const std::string& query, const std::string& name) {
  std::string value;
  for (std::string rest = query; !rest.empty();) {
    std::string piece = str::GetWord(rest, '&');
    if (str::GetWord(piece, '=') == name) value = piece;
  }
  return value;
}

std::string UpdateQuery(const std::string& query, const std::string& name, const std::string& value) {
  if (("&" + query).find("&" + name + "=") == std::string::npos) return query;
  std::string updated;
  for (std::string rest = query; !rest.empty();) {
    std::string piece = str::GetWord(rest, '&');
    const std::string key = str::GetWord(piece, '=');
    str::inpl::Append(updated, key + "=" + (key == name ? value : piece), "&");
  }
  return updated;
}

std::string GetMultipartValue(const std::string& body, const std::string& name) {
  const auto at = body.rfind('"' + name + '"');
  if (at == std::string::npos) return {};
  return str::Trim(str::CGetWord(body.substr(at + name.size() + 2), std::string("---------")));
}

std::string UpdateMultipartRequest(const std::string& body, const std::string& value, const std::string& name) {
  const auto at = body.find('"' + name + '"');
  const auto boundary = body.find("\r\n--", at);
  if (boundary == std::string::npos) return body;
  return body.substr(0, at + name.size() + 2) + "\r\n\r\n" + value + body.substr(boundary);
}

bool IsEmptyElid(const std::string& body) {
  return GetMultipartValue(body, "elid").empty();
}

std::string UpdateElid(const std::string& stored, const std::string& elid, std::string& length) {
  std::string text = Decode(Decode(stored));
  if (!LooksMultipart(text))
    text = UpdateQuery(text, "elid", elid);
  else if (!IsEmptyElid(text))  // a form that makes something new stays one
    text = UpdateMultipartRequest(text, elid, "elid");
  length = std::to_string(text.size());
  return Encode(text);
}

void ModifyRequest(const XmlNode& params, const std::string& elid) {
  if (elid.empty()) return;
  const auto query = FindChildByProp(params, "QUERY_STRING");
  const bool body = Text(query).empty();
  const auto stored = body ? params.Parent().FindNode("postdata") : query;
  std::string length;
  stored.SetContent(UpdateElid(Text(stored), elid, length));
  if (body) FindChildByProp(params, "CONTENT_LENGTH").SetContent(length);
}

const XmlNode& CreateAuthRequest(const XmlNode& request) {
  static const auto& copy = *new XmlNode(request.Clone());  // outlives the XML library's own end
  for (const char* name : {"CONTENT_TYPE", "CONTENT_LENGTH"})
    if (const auto variable = VariableNode(copy, name)) variable.Unlink();
  VariableNode(copy, "REQUEST_METHOD").SetContent("GET");
  return copy;
}

Parameters::Parameters(const XmlNode& request, Decoding decoding)
    : text(Variable(request, "QUERY_STRING")), request_(request), body_(text.empty()) {
  if (body_) text = Decode(Text(request.FindNode("postdata")));
  if (decoding == Twice) text = Decode(text);
}

bool Parameters::IsMultipart() const {
  return LooksMultipart(text);
}

std::string Parameters::Get(const std::string& name) const {
  return IsMultipart() ? GetMultipartValue(text, name) : GetPair(name);
}

void Parameters::Set(const std::string& name, const std::string& value) {
  text = IsMultipart() ? UpdateMultipartRequest(text, value, name) : UpdateQuery(text, name, value);
}

void Parameters::Store() const {
  StoreAs(Encode(text));
}

void Parameters::StoreAs(const std::string& stored) const {
  (body_ ? request_.FindNode("postdata") : VariableNode(request_, "QUERY_STRING")).SetContent(stored);
  if (body_) VariableNode(request_, "CONTENT_LENGTH").SetContent(std::to_string(text.size()));
}

}  // namespace apiprobe
