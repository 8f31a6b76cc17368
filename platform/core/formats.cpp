#include <json/writer.h>
#include <libaxo/axoxml.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>

#include <memory>
#include <ostream>
#include <utility>

namespace core {
namespace {

using tvo_api::OutputFormat;

/// The reply alone, for programs.
class XmlFormat : public OutputFormat {
 public:
  XmlFormat() : OutputFormat("xml") {}
  bool WantMessages() const override { return false; }
  std::string ContentType() const override { return "text/xml; charset=UTF-8"; }
  void Write(std::ostream& out, const tvo_api::BaseConnection&, const tvo_api::Authen&,
             const axo_xml::Xml& reply) const override {
    reply.RemoveNodes("/*/metadata | /*/messages");
    reply.Save(out);
  }
};

/// The reply with the page's description and texts, for those who make a page of it themselves.
class DevelFormat : public OutputFormat {
 public:
  DevelFormat() : OutputFormat("devel") {}
  std::string ContentType() const override { return "text/xml; charset=UTF-8"; }
  void Write(std::ostream& out, const tvo_api::BaseConnection& connection, const tvo_api::Authen&,
             const axo_xml::Xml& reply) const override {
    // Which element the page is about.
    auto params = reply.GetRoot().FindNode("tparams");
    if (!params) params = reply.GetRoot().AppendChild("tparams");
    for (const std::string name : {"elid", "plid"})
      if (!connection.param(name).empty()) params.AppendChild(name, connection.param(name));
    reply.Save(out);
  }
};

/// The same as JSON: attributes begin with "$", text stands under "$", elements that repeat are a list. Rows and
/// choices are lists even when there is one or, of rows, none. A reply that is JSON already stays as it is.
class JsonFormat : public OutputFormat {
 public:
  JsonFormat() : OutputFormat("json") {}
  bool WantMessages() const override { return false; }
  std::string ContentType() const override { return "application/json; charset=UTF-8"; }
  void Write(std::ostream& out, const tvo_api::BaseConnection&, const tvo_api::Authen&,
             const axo_xml::Xml& reply) const override {
    if (const auto json = reply.GetNode("/doc[@func='api2']/json")) {
      out << json.Str();
      return;
    }
    const bool list = !!reply.GetNode("/doc/metadata[@type='list']");
    reply.RemoveNodes("/*/metadata | /*/messages");
    Json::Value document;
    Json::Value& root = document[reply.GetRoot().Name()] = Value(reply.GetRoot());
    if (list && !root.isMember("elem")) root["elem"] = Json::arrayValue;
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    // As they are, the bytes of a single name in another encoding would make the whole answer unreadable.
    builder["emitUTF8"] = false;
    std::unique_ptr<Json::StreamWriter>(builder.newStreamWriter())->write(document, &out);
  }

 private:
  static Json::Value Value(const axo_xml::XmlNode& node) {
    Json::Value value(Json::objectValue);
    StringList attributes;
    node.AllProps(attributes);
    for (const auto& name : attributes) value["$" + name] = node.GetProp(name);
    const bool choices = node.Name() == "slist";
    bool elements = false;
    for (auto child = node.FirstChild(); child; child = child.Next()) {
      if (!child.IsNode()) continue;
      elements = true;
      Add(value[child.Name()], Value(child), choices || child.Name() == "elem" || child.Name() == "slist");
    }
    if (!elements)
      if (const std::string text = node.Str(); !text.empty()) value["$"] = text;
    return value;
  }

  static void Add(Json::Value& place, Json::Value value, bool list) {
    if (place.isNull() && !list) {
      place = std::move(value);
      return;
    }
    if (!place.isArray()) {
      Json::Value all(Json::arrayValue);
      if (!place.isNull()) all.append(std::move(place));
      place = std::move(all);
    }
    place.append(std::move(value));
  }
};

TVO_MODULE(core_formats, "") {
  new XmlFormat;
  new DevelFormat;
  new JsonFormat;
}

}  // namespace
}  // namespace core
