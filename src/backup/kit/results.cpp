#include <backup/kit/results.h>
#include <libaxo/axostr.h>
#include <tvoapi/xmlcache.h>

namespace backup_pages {

using backup_engine::backup_system::Data;
using tvo_api::Session;

namespace {

std::string Text(const Session& ses, const std::string& section, const std::string& name) {
  const auto texts = tvo_api::GetMessages(ses.conn.lang(), section);
  const auto text = texts.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  return text ? text.Str() : "";
}

/// Files' names and what programs say can be a customer's words, with lines of their own. Without a mark before each he
/// would tell root what to do, as if the panel did.
std::string Quoted(const std::string& words) {
  return words.empty() ? words : "> " + str::Replace(words, "\n", "\n> ");
}

}  // namespace

std::string DatatypeMsg(const Session& ses, const std::string& type) {
  return Text(ses, "datatypes", "type_" + type);
}

std::string MakeErrorDescription(const Session& ses, const Data& item) {
  return DatatypeMsg(ses, item.type()) + " " + item.name() + ":\n" + Quoted(item.get("error"));
}

std::string MakeWarningDescription(const Session& ses, const std::string& kind, const Data& item) {
  if (item.warnings().empty()) return {};
  std::string all = DatatypeMsg(ses, item.type()) + " " + item.name() + ":";
  for (const auto& [name, details] : item.warnings()) {
    const std::string text = Text(ses, kind + "_warnings", name);
    str::inpl::Append(all, text.empty() ? name : text, "\n");
    str::inpl::Append(all, Quoted(details), "\n");
  }
  return all;
}

}  // namespace backup_pages
