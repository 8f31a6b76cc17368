/*
 * Puts Cgi in the place it has under a front server: the request comes in environment variables, a
 * body on descriptor 0, and a fake panel on a socket gives prepared answers and keeps what it was
 * sent. Request sets the variables and makes the Cgi; Post adds a thread that writes the body in
 * pieces. Variables, descriptor 0 and working directory belong to the whole process, so a new
 * request replaces the surroundings of the one before. Tests that mount or create users run a
 * second time in a system of their own, where changes to users and rights do no harm to the host.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axouser.h>
#include <sys/stat.h>
#include <tvocgi/tvocgi.h>

#include "kit/caught.h"
#include "kit/fakepanel.h"
#include "kit/system.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;
using tvo_cgi::Cgi;

namespace {

Cgi Request(const StringMap& environment) {
  // Cleared first, or a length or cookie of the request before would show up in this one.
  for (const char* name : {"REQUEST_METHOD", "QUERY_STRING", "CONTENT_LENGTH", "CONTENT_TYPE", "HTTP_COOKIE", "TMP"})
    unsetenv(name);
  for (const auto& [name, value] : environment) axo_env::SetEnv(name, value);
  // The constructor enters the folder above "cgi", that is WorkDir(), so relative paths such as
  // "tmp/up" lie there.
  return Cgi(testkit::WorkDir() + "/cgi/program", "panvera");
}

/// A request whose body arrives in pieces of that size.
class Post {
 public:
  Post(const std::string& body, size_t piece, const std::string& type = "multipart/form-data; boundary=XX") {
    int ends[2];
    // A SEQPACKET socket keeps the limits between sends, so one read can't get two pieces joined.
    // With a stream the piece size would test nothing.
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);
    // After an earlier Post has closed descriptor 0, the new socket may get that very number. Then
    // there is nothing to copy, and closing it would take the body away.
    if (ends[0]) dup2(ends[0], 0), close(ends[0]);
    // The thread has its own copy of the body, as the caller's string may be gone before all is
    // sent. MSG_NOSIGNAL turns a reader who left early into an error that ends the loop, where
    // SIGPIPE would end the test program.
    writer_ = std::thread([body, piece, end = ResHandle(ends[1])] {
      for (size_t at = 0; at < body.size(); at += piece)
        if (send(end, body.data() + at, std::min(piece, body.size() - at), MSG_NOSIGNAL) < 0) return;
    });
    // The query string is there to be passed over: no test of a body expects "ignored" among the
    // parameters.
    cgi = std::make_unique<Cgi>(Request({{"REQUEST_METHOD", "POST"},
                                         {"QUERY_STRING", "ignored=1"},
                                         {"CONTENT_LENGTH", std::to_string(body.size())},
                                         {"CONTENT_TYPE", type}}));
    cgi->SetTmpDir("tmp/up");
  }
  ~Post() {
    // Closing comes before joining: when the reader stopped early, the writer may be blocked in
    // send and would never return while this end is open.
    close(0);
    writer_.join();
  }
  Cgi* operator->() const { return cgi.get(); }

  std::unique_ptr<Cgi> cgi;

 private:
  std::thread writer_;
};

// The last line end belongs to the boundary that follows, not to the content. Callers add the
// closing "--XX--" themselves.
std::string Part(const std::string& disposition, const std::string& content) {
  return "--XX\r\nContent-Disposition: " + disposition + "\r\nContent-Type: x/y\r\n\r\n" + content + "\r\n";
}

StringList Params(const Cgi& cgi) {
  StringList names, result;
  cgi.GetParams(names);
  for (const auto& name : names) result.push_back(name + "=" + cgi.Param(name));
  return result;
}

/// Runs the test again in a system of its own; true in there.
bool InOwnSystem(const std::string& filter) {
  // The inner run finds the variable and goes on with the test's body. The outer one gets false in
  // both other cases, after a skip or after checking the inner run's exit code, and must return at
  // once.
  if (getenv("TEST_INSIDE")) return true;
  if (const auto obstacle = testkit::System::Obstacle(); !obstacle.empty()) {
    // GTEST_SKIP returns without a value, which a function that returns bool doesn't allow; hence
    // the lambda.
    [&obstacle] { GTEST_SKIP() << obstacle; }();
    return false;
  }
  // Resolved here, because inside the command "/proc/self" would mean another process.
  const std::string self = testkit::Quote(axo_file::RealPath("/proc/self/exe"));
  const auto inside = testkit::System().Run("TEST_INSIDE=1 " + self + " --gtest_filter=" + filter);
  EXPECT_EQ(inside.code, 0) << inside.text;
  return false;
}

}  // namespace

TEST(Query, GivesParametersAndCookies) {
  const auto get =
      Request({{"REQUEST_METHOD", "GET"}, {"QUERY_STRING", "a=1&a=2&&b=%41+c&=x&d"}, {"HTTP_COOKIE", "a=1; b=2;; c"}});
  // Two values of "a" are joined with ", ", the empty piece in "&&" is passed over, "%41+c"
  // becomes "A c", "=x" is dropped for want of a name, and "d" counts with an empty value.
  EXPECT_THAT(Params(get), ElementsAre("a=1, 2", "b=A c", "d="));
  EXPECT_EQ(get.Cookie("b") + get.Cookie("c") + get.Cookie("d"), "2");
  // Making the Cgi succeeds even with PUT; the method is looked at when the first parameter is
  // wanted.
  EXPECT_EQ(Caught([] { Request({{"REQUEST_METHOD", "PUT"}}).Param("a"); }), "bad request method 'PUT'");
  const auto large = Request({{"REQUEST_METHOD", "POST"}, {"CONTENT_LENGTH", "1025"}});
  EXPECT_EQ(Caught([&] { large.CheckContentLength(1024); }), "Post data too large. Max allowed length is 1KB");
  EXPECT_EQ(Caught([&] { large.CheckContentLength(1025); }), "nothing");
}

TEST(Body, IsReadWhereverItIsCut) {
  // Near misses of the boundary "\r\n--XX": one letter short, wrong case, a doubled "\r", a bare
  // "\n" before it. All of it is content and has to reach the file byte for byte.
  const std::string tricky = "\r\n--X\r\n--Xx\r\r\n\r\n--\n--XX\r";
  const std::string body =
      "preamble\r\n" + Part("form-data; name=\"v\"", "line1\r\nline2") + Part("attachment; name=\"no\"", "--X") +
      Part("form-data; name=\"none\"; filename=\"\"", "") +
      Part("form-data; filename=\"a;b.txt\"; name=\"f\"", tricky) + Part("form-data; name=\"v\"", "z") +
      Part("form-data; name=\"s[]\"", "1") + Part("form-data; name=\"s[]\"", "2") +
      Part("form-data; name=\"filename\"", "") + Part("form-data; name=\"g\"; filename=\"g\"", "") + "--XX--";
  // Small pieces cut the boundaries at many places, while 60000 brings the whole body at once. The
  // second round puts a part after the closing boundary, which must not count.
  for (const auto& [rest, pieces] : {std::pair<std::string, std::vector<size_t>>{"", {1, 2, 3, 7, 64, 60000}},
                                     {"\r\nepilogue\r\n" + Part("form-data; name=\"late\"", "x"), {5, 60000}}}) {
    for (const size_t piece : pieces) {
      const Post post(body + rest, piece);
      // The attachment and the field with an empty file name leave no trace, "s[]" loses its
      // brackets and joins with ",", and the two "v" are joined by a line end, with "\r\n" turned
      // into "\n".
      EXPECT_THAT(Params(*post.cgi), ElementsAre("f=a;b.txt", "filename=", "g=g", "s=1,2", "v=line1\nline2\nz"))
          << piece;
      StringList files;
      post->GetFileNames(files);
      // "g" is an uploaded file though it has no content; it adds nothing to the size below.
      EXPECT_THAT(files, ElementsAre("f", "g"));
      EXPECT_THAT(post->File("f"), testing::MatchesRegex("tmp/up/tvotemp\\.......")) << piece;
      EXPECT_EQ(ReadFile(post->File("f")), tricky) << piece;
      EXPECT_EQ(post->GetFileSize(), static_cast<long long>(tricky.size()));
    }
    EXPECT_EQ(testkit::Shell("ls tmp/up").text, "");  // they go with the request
  }
}

TEST(Body, MayBeOfAnotherKind) {
  for (const char* type : {"application/x-www-form-urlencoded", "multipart/form-data", "x; boundary=YY"})
    EXPECT_THAT(Params(*Post("a=1&a=%32+3&x%20y=z&=q&b", 4, type).cgi), ElementsAre("a=2 3", "b=", "x%20y=z")) << type;
  EXPECT_THAT(Params(*Post(Part("form-data; name=\"v\"", "1"), 9, "x; boundary=\"XX\"; y").cgi), ElementsAre("v=1"));
}

TEST(Body, HasLimits) {
  const auto value = [](size_t size) { return Part("form-data; name=\"v\"", std::string(size, 'x')) + "--XX--\r\n"; };
  // 262144 bytes are still allowed and one more is refused. A part's header that doesn't end meets
  // the same limit.
  EXPECT_EQ(Post(value(262144), 50000)->Param("v").size(), 262144u);
  const std::string error = "Element value size must be less than 262144";
  EXPECT_EQ(Caught([&] { Post(value(262145), 50000)->Param("v"); }), error);
  EXPECT_EQ(Caught([&] { Post("--XX\r\n" + std::string(300000, 'h'), 50000)->Param("v"); }), error);
  // Nine megabytes in lines of eight bytes, so that the limit for the whole text is met and not
  // the one above, which a single long line reaches.
  std::string lines;
  while (lines.size() < 9 << 20) lines += "xxxxxxx\n";
  const std::string form = Part("form-data; name=\"v\"", lines);
  for (const char* type : {"multipart/form-data; boundary=XX", "multipart/form-data; boundary=YY", "text/plain"})
    EXPECT_EQ(Caught([&] { Post(form, 60000, type)->Param("v"); }), "The form has too much text") << type;
  const std::string endless = "multipart/form-data; boundary=" + std::string(100000, '-');
  EXPECT_EQ(Caught([&] { Post(form, 60000, endless)->Param("v"); }), "The form's boundary is too long");

  // The client goes before he has sent everything.
  const Post cut("a=1&b=2", 3);
  // This works because the length is read with the parameters and not when the Cgi is made: 7
  // bytes come, 100 are promised.
  axo_env::SetEnv("CONTENT_LENGTH", "100");
  EXPECT_EQ(Caught([&] { cut->Param("a"); }), "Error reading STDIN");
}

TEST(Body, NeedsRoomForItsFiles) {
  if (!InOwnSystem("Body.NeedsRoom*")) return;
  testkit::Shell("mkdir -p tmp/up; mount -t tmpfs -o size=100k tmpfs tmp/up");
  const std::string value = Part("form-data; name=\"v\"", std::string(150000, 'x'));
  const std::string file = Part("form-data; name=\"f\"; filename=\"f\"", "x");
  // Text takes no room in the folder: 150000 bytes pass although it holds 100k.
  EXPECT_EQ(Post(value + "--XX--", 5000)->Param("v").size(), 150000u);
  const Post large(file + value + file + "--XX--", 5000);
  EXPECT_EQ(Caught([&] { large->Param("v"); }), "error writing temporary file");
  // The request is still alive here, so the failed reading itself must have left nothing behind.
  EXPECT_EQ(testkit::Shell("ls tmp/up").text, "");
}

TEST(Caller, IsAskedOfThePanel) {
  const std::string user = "Content-Type: text/xml\n\n<?xml version='1.0'?><doc><user name='bob' level='16'/></doc>";
  // The answers are used up in this order, one for a call: two for Authorize, "x" for the query,
  // three for the failures. A further call to the panel in between would shift them.
  testkit::FakePanel panel("tmp/panvera.sock", {user, user, "x", "<doc><error type='access'/></doc>",
                                                "<doc><error type='missed'/></doc>", "<doc/>"});
  const StringMap get = {{"REQUEST_METHOD", "GET"}};
  auto with = get;
  with.insert({{"HTTP_COOKIE", "panveralang5=a:b:c; panverases5=key"}, {"REMOTE_ADDR", "192.0.2.1"}});
  const auto cookie = Request(with);
  EXPECT_EQ(Caught([&] { cookie.auth(); }), "not authorized");
  cookie.Authorize(Cgi::AuthInfo::Any);
  const auto& caller = cookie.auth();
  // Name "bob", theme "a:b", language "c" and level 16, written together.
  EXPECT_EQ(caller.name + caller.theme + caller.lang + std::to_string(caller.level), "boba:bc16");

  with = get;
  // Decoded, the key is "k&su=root". It must arrive at the panel as one value and not as a
  // parameter "su".
  with["QUERY_STRING"] = "auth=k%26su=root&sfrom=s";
  const auto param = Request(with);
  param.Authorize(Cgi::AuthInfo::Any);
  EXPECT_EQ(param.Query({{"func", "f"}, {"elid", "a b"}, {"out", "json"}}), "x");
  for (const char* error :
       {"You do not authorized for this operation", "unknown authorization error", "bad answer from 'panvera'"})
    EXPECT_EQ(Caught([&] { Request(get).Authorize(Cgi::AuthInfo::Cookie); }), error);

  const auto& sent = panel.Requests();
  EXPECT_THAT(sent[0], HasSubstr("\nQUERY_STRING=func=whoami&out=xml\nREMOTE_ADDR=192.0.2.1\nREQUEST_METHOD=GET\n"));
  EXPECT_THAT(sent[0], HasSubstr("HTTP_COOKIE=panveralang5=a:b:c; panverases5=key\n"));
  EXPECT_THAT(sent[1], HasSubstr("QUERY_STRING=func=whoami&out=xml&auth=k%26su%3Droot&sfrom=s\n"));
  EXPECT_THAT(sent[2], HasSubstr("QUERY_STRING=elid=a%20b&func=f&out=json&auth=k%26su%3Droot&sfrom=s\n"));
}

TEST(Su, MakesTheProcessTheUsers) {
  if (!InOwnSystem("Su.*")) return;
  testkit::Shell("chmod 755 .; groupadd club; useradd -m -G club bob; useradd -m eve; mkdir -p /home/bob/sub/dir");
  // Eve's folder is open to everybody, so bob could enter it by rights; the refusal expected for
  // "out" comes from the check that the folder lies in his home.
  testkit::Shell("ln -s /home/eve /home/bob/out; ln -s sub /home/bob/in; chmod 777 /home/eve");
  // What root would do if he took these files for the system's.
  testkit::Shell("mkdir /home/bob/etc; printf 'bob:x:0:0::/:\\n' >/home/bob/etc/passwd");
  testkit::Shell("printf 'root:x:0:bob\\nshadow:x:42:bob\\n' >/home/bob/etc/group; chown -R bob /home/bob");

  const uid_t uid = axo_user::Uid("bob");
  const gid_t gid = axo_user::Gid("bob");
  const std::string file = Part("form-data; name=\"f\"; filename=\"x\"", "content") + "--XX--";
  const struct {
    const char* folder;
    bool chroot, pam;
    // Either the folder in which the process ends up, or the message of the failure. With chroot
    // the path is the one seen from inside the home.
    std::string expected;
  } cases[] = {{"", false, true, "/home/bob"},
               {"//sub/dir", false, false, "/home/bob/sub/dir"},
               {"in", false, false, "/home/bob/sub"},
               {"/", false, false, "/home/bob"},
               {"out", false, false, "it is not your folder"},
               {"../eve", false, false, "it is not your folder"},
               {"/none", false, false, "no such directory 'none'"},
               {"", true, true, "/"},
               {"/sub/dir", true, false, "/sub/dir"}};
  for (const auto& c : cases) {
    int result[2];
    ASSERT_EQ(pipe(result), 0);
    // Su can't be undone, so a case gets a process of its own. The Post is made after the fork, as
    // its thread would not exist in the child.
    const pid_t pid = fork();
    if (!pid) {
      const Post post(file, 1000);
      post->Param("f");
      std::string text = Caught([&] { post->Su("bob", c.folder, c.chroot, c.pam); });
      if (text == "nothing") {
        gid_t groups[10];
        const int count = getgroups(10, groups);
        struct stat info {};
        // Two groups are right, his own and "club"; those from the forged file in his home would
        // add to them. setuid(0) has to fail, or the way back to root would be open.
        const bool good = getuid() == uid && geteuid() == uid && getgid() == gid && count == 2 && setuid(0) &&
                          ReadFile(post->File("f")) == "content" && !stat(post->File("f").c_str(), &info) &&
                          info.st_uid == uid && (info.st_mode & 07777) == 0644;
        text = good ? axo_file::GetCurrentDir() : str::Format("uid %d gid %d groups %d", getuid(), getgid(), count);
      }
      [[maybe_unused]] const auto written = write(result[1], text.data(), text.size());
      // Leaves without going on with the loop or running the test program's exit handlers.
      _exit(0);
    }
    // While the parent held this end open, read would wait forever for a child that died without a
    // word.
    close(result[1]);
    char text[1000] = {};
    EXPECT_GE(read(result[0], text, sizeof(text) - 1), 0);
    close(result[0]);
    EXPECT_EQ(text, c.expected) << c.folder << c.chroot;
  }
}
