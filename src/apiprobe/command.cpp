#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <iostream>

#include "calls.h"
#include "macros.h"
#include "print.h"
#include "run.h"

namespace apiprobe {
namespace {

bool Has(const std::string& text, const std::string& piece) {
  return text.find(piece) != std::string::npos;
}

/// False when the command doesn't name the macro.
bool Fill(std::string& command, const std::string& macro, const std::string& value) {
  if (!Has(command, "(" + macro + ")")) return false;
  str::inpl::Replace(command, "(" + macro + ")", value);
  return true;
}

/// With one path and one node's address at most.
std::string Filled(const XmlNode& request, const std::string& manager) {
  std::string command = request.GetProp("command");
  const std::string node = NodeOf(request, manager);
  for (const auto& row : Ask(node.empty() ? manager : node, "func=pathlist&out=xml").GetNodes("//elem/*[1]"))
    if (Fill(command, "mpre_path_" + row.Name(), row.Str())) break;
  for (const std::string macro : {"mpre_HostIP", "mpre_CurrentDate"})
    if (Has(command, macro)) Fill(command, macro, GetPresetMacrosValue(request, macro, manager));
  if (node.empty()) return command;
  try {
    for (const auto& row : Ask(manager, "func=node&out=xml").GetNodes("//elem"))
      if (Fill(command, "mpre_nodeip_" + Text(row.FindNode("name")), Text(row.FindNode("mainip")))) break;
  } catch (...) {
    std::cerr << "cant get node ip params for command" << print->line_break;
  }
  return command;
}

StringList Lines(const std::string& text) {
  return str::Split<StringList>(text, "\n");
}

bool HasAll(const std::string& output, const std::string& lines, bool any_order) {
  size_t begin = 0;
  for (const auto& line : Lines(lines)) {
    const auto at = output.find(line, begin);
    if (at == std::string::npos) return false;
    if (!any_order) begin = at + line.size();
  }
  return true;
}

/// Returns how many tries are left afterwards. Only the last one reports failures.
int Try(const XmlNode& request, const std::string& command, int tries, bool first) {
  using axo_proc::Execute;
  Execute shell(command, Execute::OutPipe | Execute::ErrPipe);
  shell.SetEnv("PATH", "/bin:/sbin:/usr/bin:/usr/sbin:/usr/local/bin:/usr/local/sbin");
  shell.SetEnv("LANG", "en_EN.UTF-8").SetEnv("LC_ALL", "C");
  const std::string output = shell.Str();
  const int status = shell.Result();
  if (status == 0 || request.GetProp("error") == "yes") {
    if (first) print->Ok("");
  } else if (tries == 1) {
    print->Err(print->line_break + "\t\tCode: " + std::to_string(status) + ". Msg: " + output);
  }
  if (show_trace) std::cout << "\t\tCOMMAND OUTPUT: " << output << print->line_break;

  if (const std::string wanted = request.GetProp("mustbe"); !wanted.empty()) {
    if (HasAll(output, wanted, request.GetProp("randorder") == "yes")) {
      print->Ok("\t\tContained values: " + wanted + " found from result");
      tries = 0;
    } else if (tries == 1) {
      print->Err("\t\tContained values: " + wanted + " not found from result");
    }
  }
  const std::string forbidden = request.GetProp("notbe");
  if (forbidden.empty()) return tries - 1;
  if (std::ranges::none_of(Lines(forbidden), [&](const auto& line) { return Has(output, line); })) {
    print->Ok("\t\tNot contained values: " + forbidden + " not found from result");
    return 0;
  }
  if (tries == 1) print->Err("\t\tNot contained values: " + forbidden + " found from result");
  return tries - 1;
}

}  // namespace

void RunCommand(const XmlNode& request, const std::string& manager, const axo_date::AccurateDateTime& start) {
  const std::string command = Filled(request, manager), wait = request.GetProp("wait");
  std::cout << request.GetProp("id") << "\t" << axo_date::Diff(start, axo_date::AccurateDateTime())
            << "\tRUN COMMAND: " << command;
  bool first = true;
  for (int tries = wait.empty() ? 1 : static_cast<int>(str::Int(wait)); tries > 0; first = false) {
    tries = Try(request, command, tries, first);
    if (tries > 1) axo_proc::Sleep(1000);
  }
}

}  // namespace apiprobe
