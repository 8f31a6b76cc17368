#include "checks.h"

#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <iostream>

#include "calls.h"
#include "ids.h"
#include "macros.h"
#include "objects.h"
#include "print.h"

namespace apiprobe {
namespace {

std::string Mismatch(const std::string& expected, const std::string& found) {
  return " expected '" + expected + "' got '" + found + "'";
}

// A task that has succeeded leaves the panel's list, and a line in a log.
std::string TaskStatus(const std::string& manager, const std::string& id) {
  const std::string status = Text(Ask(manager, "func=longtask&out=xml"), "//elem[id=" + Quoted(id) + "]/status");
  const bool done =
      status.empty() && axo_file::ReadE("var/longtask.success").find("." + id + "\n") != std::string::npos;
  return done ? "ok" : status;
}

/// One check, through all its tries.
class Check {
 public:
  Check(const XmlNode& request, const XmlNode& check, const Xml& first_reply, const std::string& manager,
        unsigned long& errors)
      : request_(request), check_(check), first_reply_(first_reply), manager_(manager), errors_(errors) {}

  /// A check that waits reads the reply anew, and the next one goes on with that.
  void Run(Xml& reply, int& number) {
    const std::string wait = Prop("wait"), macro = Prop("macros_value");
    expected_ = macro.empty() ? check_.Str() : GetPresetMacrosValue(request_, macro, manager_);
    for (tries_ = wait.empty() ? 1 : static_cast<int>(str::Int(wait)); tries_ > 0; first_try_ = false) {
      // The body of a call that changes something is sent only once.
      if (tries_ != 1) reply = IsModifying(request_) ? simple_req.Query(request_, "") : Play(request_, manager_);
      if (first_try_) std::cout << request_.GetProp("id") << "." << ++number;
      Evaluate(reply);
      if (--tries_ > 1) axo_proc::Sleep(1000);
    }
  }

 private:
  enum Weight { Counted, Uncounted };

  std::string Prop(const char* name) const { return check_.GetProp(name); }
  void Heading(const std::string& text) const {
    if (first_try_) std::cout << text;
  }
  void Expect(bool holds, const std::string& failure, Weight weight = Counted) {
    if (holds) {
      print->Ok("");
      tries_ = 0;
    } else if (tries_ == 1) {
      print->Err(failure);
      errors_ += weight == Counted;
    }
  }

  void Evaluate(const Xml& reply) {
    const std::string kind = Prop("class");
    if (kind == "error") return Error(reply);
    if (kind == "warning") return Warning(reply);
    if (kind == "longtask") return LongTask();
    if (kind != "check") return;
    if (reply.GetNode("/doc/metadata[@dashboard='yes']")) return Dashboard(reply);
    if (Prop("colname").empty()) return Field(reply);
    return Prop("fieldname").empty() ? Column(reply) : FieldList(reply);
  }

  void Dashboard(const Xml& reply) {
    Heading("\t\tCheck dashboard field " + Prop("fieldname"));
    const std::string value = Text(reply, "/doc/elem/" + Prop("fieldname"));
    Expect(value == expected_, Mismatch(expected_, value));
  }

  void Field(const Xml& reply) {
    const std::string name = Prop("fieldname"), valid = Prop("valid");
    Heading("\t\tCheck value for field " + name);
    std::string value = Text(reply, "/doc/" + name);
    if (value.empty() && valid != "empty") value = Text(reply, "/doc/messages/msg[@name=" + Quoted(name) + "]");
    if (valid.empty()) Expect(value == expected_, Mismatch(expected_, value));
    if (valid == "not_empty") Expect(!value.empty(), " expected '" + expected_ + "' is empty");
    if (valid == "contain")
      Expect(expected_.find(value) != std::string::npos, " value '" + expected_ + "' not contain '" + value + "'");
    if (valid == "empty") Expect(value.empty(), " value '" + expected_ + "' is not empty '" + value + "'");
  }

  void FieldList(const Xml& reply) {
    Heading("\t\tCheck value for fieldlist " + Prop("fieldname"));
    const std::string row = "/elem[" + Prop("colname") + "=" + Quoted(expected_) + "]";
    Expect(bool(reply.GetNode("/doc/list[@name=" + Quoted(Prop("fieldname")) + "]" + row)),
           " (value '" + expected_ + "' not found)");
  }

  /// The predicate that selects the row.
  std::string Row(const XmlNode& metadata) const {
    const std::string keyname = metadata.GetProp("keyname"), key = metadata.GetProp("key"), macro = Prop("macros_str");
    std::string value = Prop(keyname.empty() ? "elid" : "keyname");
    if (keyname.empty() && key == "id") value = tree_manager.GetObjectElid(request_.GetProp("action"), value);
    if (!macro.empty()) {
      const bool composite = Prop("composite") == "yes";
      value = composite && macro == "elid" ? FindLastCreatedObject(first_reply_)
                                           : GetPresetMacrosValue(request_, macro, manager_);
      if (composite) value = str::Replace(Prop("cvalue"), "(" + macro + ")", value);
    }
    return (keyname.empty() ? key : keyname) + "=" + Quoted(value);
  }

  void Column(const Xml& reply) {
    const std::string column = Prop("colname"), valid = Prop("valid"), action = request_.GetProp("action");
    Heading("\t\tCheck value for column " + column);
    const auto metadata = reply.GetNode("/doc/metadata");
    if (!metadata)
      return Expect(false, print->line_break + "\t\tmetadata for action " + action + " not found", Uncounted);
    const std::string row = Row(metadata);
    if (Prop("coltype") == "indicator") return CheckIndicator(reply, check_, row, tries_, errors_);

    std::string expected = expected_;
    const bool named = Prop("prop") == "yes";
    if (named) str::GetWord(expected, '=');
    const auto listed = [&](const Xml& list) {
      return bool(list.GetNode("/doc/elem[" + column + "=" + Quoted(expected) + "]"));
    };
    const auto cell = reply.GetNode("/doc/elem[" + row + "]/" + (named ? str::CGetWord(check_.Str(), '=') : column));
    if (!cell) {
      return Expect(valid == "has_list" && listed(first_reply_),
                    print->line_break + "\t\tstring with key: " + row + " not found", Uncounted);
    }
    if (column == metadata.GetProp("key")) expected = tree_manager.GetObjectElid(action, expected);
    const std::string value = cell.Str(), original = cell.GetProp("orig");
    const auto holds = [&](const auto& test) { return test(value) || test(original); };
    if (valid.empty()) {
      // A cell without `orig` has no second value, not an empty one.
      Expect(value == expected || (!original.empty() && original == expected), Mismatch(expected, value));
    }
    if (valid == "not_empty")
      Expect(holds([](const auto& text) { return !text.empty(); }), " expected '" + expected + "is empty");
    if (valid == "contain")
      Expect(holds([&](const auto& text) { return expected.find(text) != std::string::npos; }),
             " value '" + expected + "' not contain '" + value + "'");
    if (valid == "has_list") Expect(listed(reply), " value '" + expected + "' not found from list");
  }

  static std::string Difference(const std::string& what, const std::string& expected, const std::string& found) {
    if (expected == found) return {};
    return print->line_break + "different " + what + " value (old " + expected + " new " + found + ")";
  }

  void Error(const Xml& reply) {
    Heading("\t\tCheck error ");
    const auto error = reply.GetNode("/doc/error");
    const std::string failure = !error ? "func does not throw error "
                                       : Difference("error type", Prop("errtype"), error.GetProp("type")) +
                                             Difference("error object", Prop("object"), error.GetProp("object"));
    Expect(failure.empty(), failure);
  }

  void Warning(const Xml& reply) {
    Heading("\t\tCheck warning ");
    const auto error = reply.GetNode("/doc/warning/error");
    const std::string failure =
        !error ? "func does not have warning "
               : Difference("warning error type", Prop("errtype"), error.GetProp("type")) +
                     Difference("error warning elid", Prop("elid"), error.Parent().GetProp("elid"));
    Expect(failure.empty(), failure, Uncounted);
  }

  void LongTask() const {
    Heading("\t\t Wait longtask with id: " + check_.Str());
    std::string status;
    for (int polls = 0; polls < 100 && status != "ok" && status != "err"; ++polls) {
      try {
        status = TaskStatus(manager_, check_.Str());
      } catch (...) {  // the task may be restarting the panel
      }
      axo_proc::Sleep(3000);
    }
    if (status == "ok") print->Ok("");
    if (status == "err") print->Err("");
    if (status == "run") print->Err("Wait longtask timeout");
  }

  const XmlNode request_, check_;
  const Xml first_reply_;
  const std::string manager_;
  unsigned long& errors_;
  std::string expected_;
  int tries_ = 1;
  bool first_try_ = true;
};

}  // namespace

void RunChecks(const XmlNode& request, const axo_xml::XPath& checks, const Xml& reply, const std::string& manager,
               unsigned long& errors) {
  Xml latest = reply;
  int number = 0;
  for (const auto& check : checks) Check(request, check, reply, manager, errors).Run(latest, number);
}

void CheckIndicator(const Xml& reply, const XmlNode& check, const std::string& predicate, int& tries,
                    unsigned long& errors) {
  const auto holds = [&](const std::string& part, const std::string& expected) {
    const std::string cell = check.GetProp("colname") + "_" + part;
    const std::string found = Text(reply, "/doc/elem[" + predicate + "]/" + cell);
    std::cout << "\t\tCheck value for indicator " << part << " " << cell;
    if (found == expected) {
      print->Ok("");
    } else if (tries == 1) {
      print->Err(Mismatch(expected, found));
      ++errors;
    }
    return found == expected;
  };
  std::string total = str::Replace(check.Str(), " ", "");
  std::cout << print->line_break;
  const bool used = holds("used", str::GetWord(total, '/'));
  if (holds("total", total) && used) tries = 0;
}

}  // namespace apiprobe
