#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <map>
#include <string>

namespace apiprobe {

/// Ends the line of each step with its mark, and keeps the score.
class PrintResult {
 public:
  PrintResult() { PrintResult::Init(); }
  virtual ~PrintResult() = default;

  virtual void Init();
  /// Also fails the current test file.
  virtual void Err(const std::string& text);
  virtual void Ok(const std::string& text);
  virtual void AddToXml() {}
  virtual void SaveJUnitXml() {}
  virtual void PutTime(int /*milliseconds*/) {}

  int test_total = 0;
  std::string line_break, ok_color, err_color, info_color, reset_color;
  StringSet failed_tests;
};

class PrintConsole : public PrintResult {};

class PrintHtml : public PrintConsole {
 public:
  PrintHtml() { PrintHtml::Init(); }
  void Init() override;
};

/// Also writes a report. The file "user.edit.xml" is the case "edit" of the suite "user".
class PrintJunit : public PrintResult {
 public:
  void Err(const std::string& text) override;
  void AddToXml() override;
  void SaveJUnitXml() override;
  void PutTime(int milliseconds) override;

 private:
  StringMap step_errors;
  std::map<std::string, int> test_times;
  axo_xml::Xml junit_xml;
};

inline PrintResult* print = nullptr;

}  // namespace apiprobe
