/*
 * Gives the tests a fresh installation and short ways to run the program and read what it left
 * behind. SetUp rebuilds the folders and the old panel; Run, Collect, Import and Asked start the
 * program, the last three with a faked new panel on Socket. State passes between runs through
 * files under the working folder, so one test can run several commands in a row and see each build
 * on the last.
 */
#pragma once
#include <kit/fakepanel.h>
#include <kit/system.h>
#include <libaxo/axostr_codec.h>
#include <sys/stat.h>

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

constexpr char Socket[] = "tmp/panvera.adm.sock";
constexpr char Store[] = "var/panvera4data/meta.xml";

/// An installation with nothing but the program, beside a stand-in for the old panel. Panels are faked.
class MigrateTest : public testkit::SystemTest {
 protected:
  void SetUp() override {
    SystemTest::SetUp();
    // A skip in the base class doesn't end this function by itself, and the steps below delete
    // folders of the system.
    if (IsSkipped()) return;
    namespace fs = std::filesystem;
    for (const char* folder : {"bin", "sbin", "var", "tmp", "etc"}) {
      fs::remove_all(folder);
      fs::create_directory(folder);
    }
    if (!fs::exists("lib")) fs::create_directory_symlink(testkit::PanelDir() + "/lib", "lib");
    fs::copy(testkit::PanelDir() + "/bin/launcher", "bin/launcher");
    fs::create_symlink("../bin/launcher", "sbin/migrate_panvera4");
    Script("pkginfo.sh", "exit 1");
    Script("feature", "exit 1");
    // Writes the package and the value of MIGRATION first and fails afterwards, so a failed
    // installation is recorded too. Without a file 'broken' each package succeeds.
    Script("pkginstall.sh", "echo $1 $MIGRATION >>installed; test $1 != \"$(cat broken 2>/dev/null)\"");
    fs::remove("installed");
    Must("rm -rf /usr/local/panvera /root/.my.cnf; bash " + testkit::SourceDir() +
         "/panel/userimport/migrate_panvera4/tests/oldpanel.sh");
  }

  static void Script(const std::string& name, const std::string& line) {
    testkit::WriteFile("sbin/" + name, "#!/bin/sh\n" + line + "\n");
    chmod(("sbin/" + name).c_str(), 0755);
  }

  // Expects success but doesn't stop the test; the output is returned either way.
  static std::string Must(const std::string& line) {
    const auto output = system().Run(line);
    EXPECT_EQ(output.code, 0) << line << "\n" << output.text;
    return output.text;
  }

  static testkit::Output Run(const std::string& arguments) {
    return system().Run("sbin/migrate_panvera4 " + arguments);
  }
  // Reading empties the record, so each use shows the calls made since the one before. It fails
  // when there were none, because cat finds no file.
  static std::string Calls() { return Must("cat /usr/local/panvera/calls; rm /usr/local/panvera/calls"); }
  static std::string Stored() { return Flat(testkit::ReadFile(Store)); }
  static void Collect(const std::string& options = "") {
    testkit::FakePanel panel(Socket, {"<doc><ok/></doc>"});
    const auto run = Run("collect" + options);
    ASSERT_EQ(run.code, 0) << run.text;
  }
  static std::string Errors() {
    return std::filesystem::exists("var/migrate_errors.log") ? testkit::ReadFile("var/migrate_errors.log") : "";
  }

  /// A document without its indentation.
  static std::string Flat(std::string text) {
    // Removes each line break with the blanks and breaks after it: "<a>\n  <b>" becomes "<a><b>".
    // After the last line nothing is found, and the erase then runs to the end of the text.
    for (size_t at; (at = text.find("\n")) != std::string::npos;)
      text.erase(at, text.find_first_not_of(" \n", at) - at);
    return text;
  }

  /// The function and its parameters.
  static std::string Call(const std::string& request) {
    // The text is cut before it is decoded, so an encoded & inside a value can't end it early.
    const auto at = request.find("func=") + 5;
    return str::url::Decode(request.substr(at, request.find("&out=xml", at) - at));
  }

  /// Runs an import and returns what it asked: each function with the parameters that tell the calls apart.
  static std::string Asked(const std::string& refused, const std::function<std::string(const std::string&)>& answer) {
    std::string asked;
    testkit::FakePanel panel(Socket, [&](const std::string& request) -> std::string {
      const std::string call = Call(request);
      asked += call + "\n";
      // The call has been noted already, so refused ones are in the result as well. A refusal goes
      // ahead of the test's own answers.
      if (!refused.empty() && call.find(refused) != std::string::npos)
        return "<doc><error type='value' object='name'/></doc>";
      if (call.starts_with("optionlist")) return "<doc><elem><EnableOldBackup>on</EnableOldBackup></elem></doc>";
      return answer(call);
    });
    const auto run = Run("import");
    EXPECT_EQ(run.code, 0) << run.text;
    return asked;
  }

  static void Import(std::vector<std::string> answers, std::vector<std::string>& requests) {
    // An import begins by asking for an option. That answer is added here and the request is
    // removed below, so tests list only what follows.
    answers.insert(answers.begin(), "<doc><elem><EnableOldBackup>on</EnableOldBackup></elem></doc>");
    testkit::FakePanel panel(Socket, answers);
    const auto run = Run("import");
    EXPECT_EQ(run.code, 0) << run.text;
    requests = panel.Requests();
    requests.erase(requests.begin());
  }
};
