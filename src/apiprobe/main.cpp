// sbin/apiprobe FILE|FOLDER...: plays test files against the panel of this installation.
#include <launcher/tvomain.h>
#include <libaxo/axoargs.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include <iostream>
#include <map>

#include "metric.h"
#include "nodes.h"
#include "objects.h"
#include "run.h"

namespace apiprobe {
namespace {

constexpr char Description[] = R"(Veltrano testing tool

Plays test files, or folders of them, against the running panel. A first file, users.xml:

  <doc manager="panvera" username="root">
    <request id="1" action="user.edit" modify="yes">
      <params>
        <param name="REQUEST_METHOD">GET</param>
        <param name="QUERY_STRING">func=user.edit&amp;sok=ok&amp;name=bob&amp;passwd=secret1</param>
        <param name="HTTP_COOKIE">panverases5=any</param>
      </params>
      <answer><doc/></answer>
      <check class="check" fieldname="id" valid="not_empty"/>
    </request>
    <request id="2" type="console" command="id -un bob" mustbe="bob"/>
  </doc>

Requests are played in the order of their ids, and an error fails the file. Variables, and a body in <postdata>, are
URL-encoded. The cookie gets the session of "username"; "su" and "chlevel" change it. <answer> holds the reply to
out=devel on the server where the file was made, by which ids and choices are translated; it may be an empty <doc/>.

  <check class="check" fieldname="FIELD">VALUE</check>               valid="not_empty" or "empty" in place of a value
  <check class="check" colname="COLUMN" elid="KEY">VALUE</check>     keyname="NAME" in a list that has a keyname
  <check class="error" errtype="TYPE" object="OBJECT"/>              the call has to be refused so
  <check class="longtask">ID</check>                                 waits until that task has succeeded

With wait="N" a check or a command gets N tries, a second apart. With --junit, what the requests with modify="yes" have
made is deleted at the end of each file, however it ends. Without it that stays, noted in var/delete_objects, and the
next run with --junit deletes it: remove that file to keep it.)";

void ReadOptions(axo_args::Args& args, int argc, char** argv) {
  args.AddOption("html", 'H', "html style new line character");
  args.AddOption("from", 'f', "do test calls starting from call with specified id")
      .SetDefault("0")
      .SetValidator(test::Numeric);
  args.AddOption("to", 't', "do test call until call with specified id").SetDefault("0").SetValidator(test::Numeric);
  args.AddOption("stoperror", 'e', "do test will be stopped when an error occurs");
  args.AddOption("macros", 'm', "macros data").SetParam().SetMultiple();
  args.AddOption("junit", 'j', "junit style output");
  args.AddOption("outfile", 'o', "output filename").SetDefault("apiprobeout.xml");
  args.AddOption("depend", 'r', "run as depend");
  args.AddOption("depend-del", 'd', "delete depend test objects");
  args.AddOption("branch", 'b', "branch name").SetParam();
  args.AddOption("merge", 'u', "merge branch in master");
  args.AddOption("trace", 'i', "show trace info");
  if (!args.Parse(argc, argv) && !args->Has("depend-del")) args.Usage("Name a test file or a folder");

  from = static_cast<int>(str::Int(args["from"]));
  to = static_cast<int>(str::Int(args["to"]));
  error_stop_flag = args->Has("stoperror");
  macros_values = args->Param("macros");
  junit_out = args->Has("junit");
  out_filename = args["outfile"];
  as_depend = args->Has("depend");
  branch = args->Param("branch");
  merge = args->Has("merge");
  show_trace = args->Has("trace");
}

std::unique_ptr<PrintResult> ChoosePrinter(bool html) {
  if (html) return std::make_unique<PrintHtml>();
  if (junit_out) return std::make_unique<PrintJunit>();
  return std::make_unique<PrintConsole>();
}

/// That of the file, or of a folder's first one.
std::string ManagerOf(std::string path) {
  if (axo_file::Info(path, false).IsDir()) {
    axo_file::Dir dir(path);
    path.clear();
    while (path.empty() && dir.Read())
      if (dir.HasExt(".xml") || dir.Info(false).IsFile()) path = dir.FullName();
  }
  return path.empty() ? std::string() : axo_xml::XmlFile(path).GetRoot().GetProp("manager");
}

void ProcessFolder(const std::string& path) {
  std::cout << "Run all tests" << print->line_break;
  std::map<long, std::string> numbered;
  StringList others;
  for (axo_file::Dir dir(path, axo_file::IgnoreMissed); dir.Read();) {
    if (dir.Info(false).IsDir()) {
      ProcessFolder(dir.FullName());
      continue;
    }
    const axo_xml::XmlFile test(dir.FullName());
    if (Text(test, "/doc/info/environment") == "on") continue;
    const std::string number = Text(test, "/doc/info/number");
    (number.empty() ? others.emplace_back() : numbered[str::Int(number)]) = dir.FullName();
  }
  for (const auto& [number, file] : numbered) ProcessTest(file, false);
  for (const auto& file : others) ProcessTest(file, false);
}

void PlayAll(const StringVector& paths) {
  for (const auto& argument : paths) {
    const std::string path = GetArgPath(argument);
    axo_file::Info(path, false).IsDir() ? ProcessFolder(path) : ProcessTest(path, false);
  }
}

void Synchronize() {
  if (axo_proc::Execute({"sbin/axoctl", "-m", metric.manager, "test.synchronize"}, 0).Result())
    std::cout << "Error synchronize after merge" << print->line_break;
}

/// Leaves the installation as the run has found it.
void TakeDown(const std::string& manager) {
  for (; !ExecutedEnvTests.empty(); ExecutedEnvTests.pop_back()) {
    std::cout << "Delete environment" << print->line_break;
    ProcessTest(DependTestPath(metric.manager, ExecutedEnvTests.back()), true);
  }
  SetEnableNode(manager, true);
}

void PrintSummary() {
  const size_t available = metric.CalculateAllActionsCount(), tested = metric.tested_actions.size();
  const auto failed = static_cast<int>(print->failed_tests.size());
  const std::string& end = print->line_break;
  const std::string rule = std::string(29, '=') + end;
  std::cout << rule << "All available actions: " << available << end << "Tested actions: " << tested << end
            << "Test coverage: " << (available ? tested * 100 / available : 0) << " %" << end
            << "Total time: " << str::Str(metric.total_time / 1000.0, 3) << " sec" << end << rule
            << "Total: " << print->test_total << ". Success: " << print->test_total - failed << ". Failed: " << failed
            << end;
  if (failed) std::cout << "Failed test list:" << end;
  for (const auto& name : print->failed_tests) std::cout << name << end;
}

int Run(int argc, char** argv) {
  axo_args::Args args(Description);
  ReadOptions(args, argc, argv);
  const auto printer = ChoosePrinter(args->Has("html"));
  metric.printer = print = printer.get();
  std::cout << std::unitbuf;  // a line is begun before the wait for its result
  if (args->Has("depend-del") && axo_file::Exists(DeletionFile)) {
    ProcessTest(DeletionFile, false);
    axo_file::RemoveFile(DeletionFile);
  }

  const std::string manager = args->Args().empty() ? "" : ManagerOf(GetArgPath(args->Args().back()));
  CheckVersions(manager);
  try {
    SetEnableNode(manager, false);
    PlayAll(args->Args());
    if (junit_out) print->SaveJUnitXml();
    if (merge) Synchronize();
  } catch (...) {
    TakeDown(manager);
    throw;
  }
  TakeDown(manager);
  PrintSummary();
  return print->failed_tests.empty() ? 0 : 1;
}

}  // namespace
}  // namespace apiprobe

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("apiprobe", axo_log::INFO);
  return apiprobe::Run(argc, argv);
}
