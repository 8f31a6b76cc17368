#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <unistd.h>
#include <webgated/config.h>
#include <webgated/events.h>
#include <webgated/http.h>

#include <sstream>

#include "kit/caught.h"
#include "kit/testkit.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testkit::Caught;

namespace {

struct CommandLine {
  explicit CommandLine(std::vector<const char*> arguments) {
    arguments.insert(arguments.begin(), "sbin/webgated");
    ParseArgs(static_cast<int>(arguments.size()), arguments.data(), options, bindings);
  }
  StringMap options;
  BindingList bindings;
};

/// The bindings of a text, and what is said about it.
std::pair<BindingList, std::string> Read(const std::string& text, const StringMap& options = {}) {
  BindingList bindings;
  std::istringstream in(text);
  testing::internal::CaptureStderr();
  ParseConfig(options, in, bindings, "listen");
  return {bindings, testing::internal::GetCapturedStderr()};
}

std::string Listening(const BindingList& bindings) {
  std::ostringstream out;
  out << bindings;
  return out.str();
}

}  // namespace

TEST(CommandLine, NamesAddressesAndOnePort) {
  const CommandLine line({"10.0.0.9", "8443", "-r", "10.0.0.10", "::1", "10.0.0.9", "--timeout", "5"});
  EXPECT_EQ(Listening(line.bindings), "listening: 10.0.0.10:8443\nlistening: 10.0.0.9:8443\nlistening: [::1]:8443\n");
  EXPECT_TRUE(line.bindings[0].redirect && !line.bindings[0].nochunked && line.bindings[0].timeout == 5);
  EXPECT_EQ(CommandLine({}).options, (StringMap{{"cgi", "cgi"}, {"port", "1500"}, {"timeout", "600"}}));
  const struct {
    std::vector<const char*> arguments;
    const char* error;
  } cases[] = {{{"8080", "9090"}, "Port number already set to 8080"},
               {{"--port", "8080", "9090"}, "Port number already set to 8080"},
               {{"65535"}, "Bad port number '65535'"},
               {{"--bogus"}, "Unknown param '--bogus'"}};
  for (const auto& c : cases) EXPECT_THAT(Caught([&] { CommandLine{c.arguments}; }), HasSubstr(c.error));
}

TEST(Config, IsReadAsFarAsItMakesSense) {
  const auto [bindings, said] = Read(
      "listen{ip * port 65534 cert a#comment\n cert b\n bogus x y\n allow_origin o1 allow_origin o2 }\n"
      "other {\n}\n"
      "listen x\n"
      "listen { ip ::1 sslauth_require static_path } }\n"
      "listen { port 1");
  EXPECT_EQ(Listening(bindings), "listening: 0.0.0.0:65534\nlistening: [::1]:1500\n");
  EXPECT_EQ(bindings[0].cert, "b");
  EXPECT_THAT(bindings[0].allow_origin, ElementsAre("o1", "o2"));
  EXPECT_TRUE(bindings[1].sslauth_require && bindings[1].redirect && bindings[1].static_path == "}");
  EXPECT_EQ(said,
            "Unexpected token 'bogus'. Line Ignored\n"
            "Unexpected token 'other'. 'listen' expected. Line ignored\n"
            "Unexpected token '}'. 'listen' expected. Line ignored\n"
            "Unexpected token 'x'. '{' expected. Line ignored\n"
            "Unexpected end of config file. Last listen can be ignored\n");
  for (const std::string bad : {"ip here", "port 0", "port 65535", "port x"}) {
    BindingList none;
    std::istringstream in("listen { " + bad + " }");
    EXPECT_THAT(Caught([&] { ParseConfig({}, in, none, "listen"); }), StartsWith("Bad ")) << bad;
  }
}

TEST(Config, IsHandedToTheNextProcess) {
  axo_file::MkDir("etc");
  axo_file::RemoveFile("etc/manager.crt");
  axo_file::MkLink("/of/a/removed/program.pem", "etc/manager.crt");
  CreateDefaultCert();
  dup2(1, 77);
  const std::string text =
      "listen {\n\tport\t1501\n\tfd\t77\n\tip\t::1\n\tcert\tetc/manager.crt\n\tcertkey\tetc/manager.key\n\tcacert\tc\n"
      "\tcgi\tg\n\tstatus\ts\n\tsslauth_require\n\tredirect\n\tnochunked\n\tallow_origin\to\n\tstatic_path\tp\n"
      "\tssl_cipher\tNORMAL\n\tallow_ip mancgi 10.0.0.0/8\n\tdeny_ip api2 ::/0\n"
      "\tsni {\n\t\tdomain_cert\tetc/manager.crt\n\t\tdomain_key\tetc/manager.key\n\t\tdomains\t*.a.test "
      "a.test\n\t}\n}\n";
  auto [bindings, said] = Read(text);
  EXPECT_EQ(said, "");
  ASSERT_EQ(bindings.size(), 1u);
  EXPECT_EQ(ConfigText(bindings[0], bindings[0].fd), text);
  EXPECT_EQ(bindings[0].sni.size(), 3u);  // and the binding's own certificate for all other names
  // A certificate that can't be used leaves the others alone.
  EXPECT_EQ(Read("listen { sni { domain_cert none\n domain_key none\n domains x.test\n } }").first[0].sni.size(), 0u);
}

/// The system's clock, which can be set back here.
static time_t set_back = 0;
extern "C" int gettimeofday(timeval* now, void*) noexcept {
  *now = {time(nullptr) - set_back, 0};
  return 0;
}

TEST(Events, WaitNoLongerWhenTheClockIsSetBack) {
  Events events;
  const long long before = Events::CurrentTime();
  set_back = 3600;
  events.Clear();
  EXPECT_GE(Events::CurrentTime(), before);
  set_back = 0;
}

TEST(Events, KeepTime) {
  EXPECT_EQ(Events::Convert({5, 1}), 5001);
  EXPECT_EQ(Events::Convert({5, 0}), 5000);
  Events events;
  EXPECT_TRUE(events.empty());
  events.AddDummy();
  EXPECT_FALSE(events.empty());
  for (const int delta : {0, 20, 100, 15000}) {
    const long long time = Events::SameTime(delta), now = Events::CurrentTime();
    EXPECT_TRUE(time % 100 == 0 && time >= now && time <= now + std::max(delta, 100)) << delta;
  }
  // A wait ends with the earliest of the times, or with a descriptor.
  events.Clear();
  const long long began = Events::CurrentTime();
  events.SetTimeout(began + 200);
  events.SetTimeout(began + 900);
  EXPECT_TRUE(events.Wait());
  EXPECT_GE(Events::CurrentTime(), began + 200);
  EXPECT_LT(Events::CurrentTime(), began + 900);
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  events.Clear();
  events.Expect(ends[0], Events::In);
  events.Expect(ends[1], Events::Out);
  EXPECT_TRUE(events.Wait() && events.HasOut(ends[1]) && !events.HasIn(ends[0]));
  EXPECT_ANY_THROW(events.Expect(Events::kCapacity, Events::In));
}
