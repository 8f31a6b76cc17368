#pragma once
#include "kit/panel.h"

/// A driver on its real server. Steps are those of dbdriver.cpp, with ";" between them; they are one request.
class DriverTest : public testkit::PanelTest {
 protected:
  static void Prepare(const std::string& type) {
    type_ = type;
    if (!Host({.installed = "mariadb-server postgresql"})) return;
    Software("+" + type);
    const auto set = InPanel("printf '%s\\n' \"it's \\\\secret\" | etc/features/panvera-pkg-" + type + ".sh password");
    ASSERT_EQ(set.code, 0) << set.text;
    AddUser("bob");
    AddModule("dbdriver");
    Restart();
  }

  static std::string Do(const std::string& steps) {
    const std::string answer = Call("-o xml " + Request(steps)).text;
    if (answer.find("<answer") == std::string::npos) throw std::runtime_error(steps + ": " + answer);
    return answer;
  }
  /// The error of steps that have to fail.
  static std::string Refused(const std::string& steps) {
    const auto result = Call("-o xml " + Request(steps));
    EXPECT_THAT(result.text, testing::HasSubstr("<error")) << steps;
    return result.text;
  }

  /// What a restore does to the server.
  static std::string Restore(const std::string& db, const std::string& file, const std::string& users) {
    const std::string temporary = db + " tmp_0123456789ab";
    return "rename " + db + " aside; create " + db + "; user tmp_0123456789ab pw; grant " + temporary +
           " all -; load " + temporary + " " + Home + file + "; dropuser " + temporary + ";" + users + "; drop aside";
  }
  static void Put(const std::string& file, const std::string& text) {
    ASSERT_EQ(InPanel("printf %s " + testkit::Quote(text) + " >" + Home + file).code, 0);
  }

  static inline const std::string Home = "/var/www/bob/data/";
  static inline const std::string Outside = "ip netns exec outside ";

 private:
  static std::string Request(const std::string& steps) {
    return "dbdriver type=" + type_ + " steps=" + testkit::Quote(steps);
  }
  static inline std::string type_;
};
