/*
 * Turns a problem's stored XML document into text in a given language and mails such text.
 * BuildDescriptionStr does the main work: the root's type selects the messages, "msg_desc" serves
 * as template, parameters that name messages are expanded in it, and plain values go in last.
 * Announcement uses that text and falls back to title and id, so a type without a description can
 * still be announced. The lookups by type and id yield empty text when there is no record.
 */
#include <libaxo/axoemail_smtp.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems/store.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

#include <optional>

namespace tvo_api {
namespace {

/// The text of a message, if there is one.
std::optional<std::string> Find(const axo_xml::Xml& texts, const std::string& name) {
  const auto node = texts.GetNode("/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  if (!node) return {};
  return node.Str();
}

// A message may name others in its turn.
void ExpandMessages(std::string& text, const StringMap& messages, const axo_xml::Xml& texts) {
  constexpr int MaxDepth = 10;  // one that names itself must end too
  bool found = true;
  // A message brought in by one pass can hold keys of others, which this pass or a later one
  // replaces. The loop ends with the first pass that finds no key.
  for (int depth = 0; found && depth < MaxDepth; ++depth) {
    found = false;
    for (const auto& [key, name] : messages) {
      if (text.find(key) == std::string::npos) continue;
      found = true;
      // The name "desk_empty" stands for no text. A message that is missing shows up as its name
      // in quotes, so the gap can be seen on the page.
      const std::string message =
          name == "desk_empty" ? "" : Find(texts, name).value_or("'" + name + " (no message found)'");
      str::inpl::Replace(text, key, message);
    }
  }
}

// The key is split at the first blank, so a type can't contain one, while an id can.
ProblemPtr FindProblem(const std::string& type, const std::string& id) {
  const std::string key = GetProblemByElid(type + " " + id);
  return key.empty() ? nullptr : db_problems->Get<table::Problems>(key);
}

}  // namespace

std::string BuildDescriptionStr(const std::string& document, const std::string& lang, ProblemTexts* known,
                                std::string* title) {
  if (document.empty()) return "";
  const axo_xml::XmlString problem(document);
  const std::string type = problem.GetRoot().GetProp("type");

  axo_xml::Xml texts;
  // With texts from the cache, `title` is left as it was. A caller that passes both has to
  // remember the titles itself, as Describer does.
  if (known && known->contains(type)) {
    texts = known->at(type);
  } else {
    texts = GetMessages(lang, "problem_" + type);
    // Read before the general messages are merged in, so a title can come from the type's own
    // messages alone.
    if (title) *title = Find(texts, "title").value_or("");
    MergeXml(texts, GetMessages(lang, "msgerror"));
    if (known) known->emplace(type, texts);
  }

  std::string text = Find(texts, "msg_desc").value_or("");
  if (text.empty()) return "";
  StringMap messages, values;
  // The first parameter of a name wins, as emplace keeps what is there. The constructor of
  // RegisterProblem adds "id" first, so "__id__" stands for the problem's id even if a caller adds
  // another "id".
  for (const auto& param : problem.GetNodes("//param[@name]")) {
    const std::string key = "__" + param.GetProp("name") + "__";
    const std::string kind = param.GetProp("type");
    if (kind == "msg") messages.emplace(key, param.GetProp("msg"));
    if (kind.empty()) values.emplace(key, param.Str());
  }
  // Messages go first because their texts may contain keys of values: "__why__" may become
  // "Service __service__ stopped", which the next step completes. A reported value that looks like
  // a message's key is not expanded as one.
  ExpandMessages(text, messages, texts);
  return str::Replace(text, values);
}

std::string Announcement(const std::string& document, const std::string& lang) {
  const std::string text = BuildDescriptionStr(document, lang);
  if (!text.empty()) return text;
  const axo_xml::XmlString problem(document);
  return ProblemTitle(problem.GetRoot().GetProp("type"), lang) + " " + problem.GetRoot().GetProp("id");
}

std::string ProblemTitle(const std::string& type, const std::string& lang) {
  return Find(GetMessages(lang, "problem_" + type), "title").value_or(type);
}

std::string GetProblemDescription(const std::string& type, const std::string& id, const std::string& lang) {
  const auto problem = FindProblem(type, id);
  return problem ? BuildDescriptionStr(problem->Description, lang) : "";
}

std::string GetProblemInfo(const std::string& type, const std::string& id) {
  const auto problem = FindProblem(type, id);
  if (!problem) return "";
  const auto info = axo_xml::XmlString(problem->Description).GetNode("//info");
  return info ? info.Str() : "";
}

std::string SendNotification(const std::string& text, const std::string& from, const std::string& to) {
  // Both addresses are checked before the return, so the log names both when both are missing.
  if (to.empty()) AXO_LOG(problem_log, WARNING, "%s", "Recepient address is not configured");
  if (from.empty()) AXO_LOG(problem_log, WARNING, "%s", "Sender address is not configured");
  if (to.empty() || from.empty()) return "an address is missing";
  std::string failure;
  try {
    axo_email::Message message;
    message.SetFrom(from).SetTo(to).SetSubject("New Problem").AddTextMsg(text, "text/plain");
    axo_email::SmtpServer server(axo_cf::GetParam("ProblemsSmtpServer"), "", "",
                                 static_cast<int>(str::Int(axo_cf::GetParam("ProblemsSmtpPort"))),
                                 axo_email::SmtpServer::Plain);
    failure = SendBy(server, message);
  } catch (const axo_err::Error& error) {
    failure = error.what();
  }
  // The problem is stored all the same.
  if (!failure.empty()) AXO_LOG(problem_log, WARNING, "The mail about a problem was not sent: %s", failure.c_str());
  // Empty means sent. Post relies on this to decide whether the next report must try the mail
  // again.
  return failure;
}

}  // namespace tvo_api
