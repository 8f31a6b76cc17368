#include "print.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <iostream>

#include "run.h"

namespace apiprobe {

void PrintResult::Init() {
  line_break = "\n";
  ok_color = "\033[1;32m";
  err_color = "\033[1;31m";
  info_color = "\033[1;36m";
  reset_color = "\033[0m";
}

void PrintResult::Err(const std::string& text) {
  std::cout << text << err_color << " ERR" << reset_color << line_break;
  failed_tests.insert(current_test);
}

void PrintResult::Ok(const std::string& text) {
  std::cout << text << ok_color << " OK" << reset_color << line_break;
}

void PrintHtml::Init() {
  line_break = "<br/>\n";
  ok_color = "<font color='green'>";
  err_color = "<font color='red'>";
  info_color = "<font color='blue'>";
  reset_color = "</font>";
}

void PrintJunit::Err(const std::string& text) {
  PrintResult::Err(text);
  // One colour code in a command's output would make the whole report unreadable.
  std::string line = "step: " + current_step + " " + text;
  size_t length = 0;
  int sequence = 0, expected = 0;
  axo_xml::RemoveBadChars(line.data(), line.size(), length, sequence, expected);
  line.resize(length - static_cast<size_t>(sequence - expected));
  str::inpl::Append(step_errors[current_test], line, "\n");
}

void PrintJunit::PutTime(int milliseconds) {
  test_times[current_test] = milliseconds;
}

void PrintJunit::AddToXml() {
  if (junit_xml.GetRoot().Name() != "testsuites") junit_xml.SetRoot("testsuites");
  const auto root = junit_xml.GetRoot();
  const auto count = [this](const std::string& xpath) { return std::to_string(junit_xml.GetNodes(xpath).size()); };

  std::string name = current_test;
  const std::string suite_name = str::GetWord(name, '.');
  const std::string suite_path = "/testsuites/testsuite[@name=" + axo_xml::EscapePropValue(suite_name) + "]";
  auto suite = junit_xml.GetNode(suite_path);
  if (!suite) suite = root.AppendChild("testsuite").SetProp("name", suite_name);

  const auto test = suite.AppendChild("testcase");
  test.SetProp("name", name).SetProp("status", "run");
  test.SetProp("time", str::Str(test_times[current_test] / 1000.0, 3)).SetProp("classname", suite_name);
  if (const auto failed = step_errors.find(current_test); failed != step_errors.end())
    test.AppendChild("failure").SetProp("message", failed->second).SetProp("type", "").AppendCData(failed->second);

  suite.SetProp("tests", count(suite_path + "/testcase")).SetProp("disabled", "0").SetProp("errors", "0");
  suite.SetProp("failures", count(suite_path + "/testcase/failure"));
  float all = 0;
  for (auto each = root.FirstChild(); each; each = each.Next()) {
    float sum = 0;
    for (auto one = each.FirstChild(); one; one = one.Next()) {
      const auto seconds = static_cast<float>(str::Double(one.GetProp("time")));
      sum += seconds;
      all += seconds;
    }
    each.SetProp("time", str::Str(sum, 3));
  }
  root.SetProp("time", str::Str(all, 3)).SetProp("tests", count("//testcase")).SetProp("disabled", "0");
  root.SetProp("errors", "0").SetProp("name", "AllTests").SetProp("failures", count("//failure"));
}

void PrintJunit::SaveJUnitXml() {
  if (junit_xml.GetRoot().Name() == "doc") {
    current_test = "dummy.empty";
    AddToXml();
  }
  junit_xml.Save(axo_file::ConcatPath(axo_file::GetCurrentDir(), out_filename));
}

}  // namespace apiprobe
