/*
 * Starts a front server with different certificate settings and looks at it from outside, with
 * openssl s_client for handshakes and curl or raw requests for HTTP. Certificates are made on the
 * spot in the current directory and reach the front by file name in its configuration. So they
 * have to exist before the Front is constructed. Where a request must reach a backend, a Core
 * under the name panvera answers it, and its answer shows what the front passed on.
 */
#include "front.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::Shell;

namespace {

/// A certificate for that name, signed by itself or by another one.
void Certify(const std::string& name, const std::string& signer = {}) {
  // Without a signer the certificate is self-signed. Otherwise the signer's .crt and .key must
  // already lie in the current directory, so the signer has to be made first.
  const std::string by = signer.empty() ? "" : " -CA " + signer + ".crt -CAkey " + signer + ".key";
  const auto made = Shell("openssl req -x509 -newkey rsa:2048 -nodes -days 30 -subj '/O=Test/CN=" + name +
                          "' -keyout " + name + ".key -out " + name + ".crt" + by);
  EXPECT_EQ(made.code, 0) << made.text;
}

// The file names come from the name alone, so a block can also point to files that were never
// made.
std::string Sni(const std::string& name, const std::string& domains) {
  return "sni {\n domain_cert " + name + ".crt\n domain_key " + name + ".key\n domains " + domains + "\n}\n";
}

/// What a handshake shows.
std::string Handshake(const std::string& arguments) {
  // The empty input ends s_client once the handshake is over, and the timeout bounds a server that
  // doesn't answer.
  return Shell("timeout 20 openssl s_client -connect " + Front::Ip() + ":1500 " + arguments + " </dev/null").text;
}

}  // namespace

TEST(Tls, SpeaksCurrentProtocolsOnly) {
  const Front front;
  for (const char* version : {"-tls1_2", "-tls1_3"})
    EXPECT_THAT(Handshake(version), AllOf(HasSubstr("Server public key is 2048 bit"), HasSubstr("Cipher is ")));
  // Security level 0 makes the client itself willing to use these, so that the refusal comes from
  // the server and not from the local library.
  for (const char* old : {"-tls1_1 -cipher ALL:@SECLEVEL=0", "-tls1 -cipher ALL:@SECLEVEL=0",
                          "-tls1_2 -cipher SHA1:@SECLEVEL=0", "-tls1_2 -cipher kRSA:@SECLEVEL=0"})
    EXPECT_THAT(Handshake(old), HasSubstr("Cipher is (NONE)")) << old;
}

TEST(Tls, ShowsTheCertificateOfTheName) {
  for (const char* name : {"own", "one.test", "wild"}) Certify(name);
  // Nothing was made for "missing". The front has to start all the same, and gone.test then gets
  // the general certificate.
  const Front front("cert own.crt\n certkey own.key\n" + Sni("one.test", "one.test") +
                    Sni("wild", "*.one.test x.test") + Sni("missing", "gone.test"));
  // A wildcard covers one label: a.one.test falls under *.one.test, but b.a.one.test doesn't and
  // gets "own". The exact entry for one.test goes before the wildcard.
  const struct {
    const char *name, *shown;
  } cases[] = {{"one.test", "one.test"}, {"a.one.test", "wild"}, {"x.test", "wild"},
               {"b.a.one.test", "own"},  {"gone.test", "own"},   {"", "own"}};
  for (const auto& c : cases) {
    const std::string name = *c.name ? std::string("-servername ") + c.name : "-noservername";
    EXPECT_THAT(Handshake(name), HasSubstr(std::string("subject=O = Test, CN = ") + c.shown + "\n")) << c.name;
  }
}

TEST(Tls, OpensWithACertificateThatCanNotBeUsed) {
  for (const char* name : {"bought", "chain"}) Certify(name);
  testkit::WriteFile("etc/manager.key", testkit::ReadFile("bought.key"));
  // The key belongs to the second certificate here, while a server shows the first one with its
  // key, so the pair doesn't fit.
  const std::string wrong = testkit::ReadFile("chain.crt") + testkit::ReadFile("bought.crt");
  testkit::WriteFile("etc/manager.crt", wrong);
  const Front front;
  EXPECT_THAT(Handshake(""), AllOf(HasSubstr("Server public key is 2048 bit"), Not(HasSubstr("O = Test"))));
  EXPECT_EQ(testkit::ReadFile("etc/manager.crt"), wrong);  // it is the administrator's
}

TEST(Tls, AsksClientsForTheirCertificate) {
  // Sends the SSL_ variables of the request back as the body, so that the tests below can read
  // what the front found out about the client.
  const Core core("panvera", [](const Core::Request& request) {
    std::string text = "\n";
    for (const auto& [name, value] : request.env)
      if (name.starts_with("SSL_")) text += name + "=" + value + "\n";
    return text;
  });
  for (const char* name : {"own", "authority", "stranger"}) Certify(name);
  Certify("client", "authority");
  const auto with = [](const std::string& name) {
    return Front::Curl("-i --cert " + name + ".crt --key " + name + ".key", "/panvera").text;
  };
  const std::string block = "cert own.crt\n certkey own.key\n cacert authority.crt\n";
  {
    const Front front(block);
    EXPECT_THAT(with("client"),
                AllOf(HasSubstr("SSL_CLIENT_VERIFY=SUCCESS\n"), HasSubstr("SSL_CLIENT_S_DN=/O=Test/CN=client\n"),
                      HasSubstr("SSL_CLIENT_I_DN=/O=Test/CN=authority\n"), HasSubstr("SSL_CLIENT_V_REMAIN=30\n"),
                      HasSubstr("SSL_SERVER_S_DN=/O=Test/CN=own\n"), HasSubstr("SSL_SERVER_CACERT=authority.crt\n")));
    // Without sslauth_require a foreign certificate doesn't stop the request. The backend only
    // learns that the check failed.
    EXPECT_THAT(with("stranger"), AllOf(StartsWith("HTTP/1.1 200 "), HasSubstr("SSL_CLIENT_VERIFY=FAILED\n")));
  }
  const Front front(block + "sslauth_require");
  EXPECT_THAT(with("client"), StartsWith("HTTP/1.1 200 "));
  // One client shows a certificate of the wrong authority, the other shows none. No SSL_ text in
  // the answer means that the backend's output didn't get through.
  for (const auto& refused : {with("stranger"), Front::Curl("-i", "/panvera").text})
    EXPECT_THAT(refused, AllOf(StartsWith("HTTP/1.1 500 "), Not(HasSubstr("SSL_"))));
  // Over plain HTTP nobody could show one.
  EXPECT_THAT(Front::Get("/pan%20vera%0d%0aX: y?a=b"),
              AllOf(StartsWith("HTTP/1.1 301 "), HasSubstr("\r\nLocation: https://panel.test/pan%20vera%0D%0AX:")));
  // Monitors ask so.
  EXPECT_THAT(Front::Raw("HEAD /panvera HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n"),
              StartsWith("HTTP/1.1 301 "));
}

TEST(Tls, SendsSmallAnswersAtOnce) {
  const Core core("panvera", [](const Core::Request&) { return "\nhere"; });
  const Front front;
  testkit::WriteFile("skins/a.css", "here");
  for (const char* path : {"/manimg/a.css", "/panvera"}) {
    const auto began = std::chrono::steady_clock::now();
    // Curl turns [1-30] into thirty requests and prints their bodies one after the other, which
    // gives "here" thirty times.
    EXPECT_EQ(Front::Curl("", std::string(path) + "?[1-30]").text, str::Replace(std::string(30, '.'), ".", "here"));
    // Linux holds a partial packet under TCP_CORK for up to 200 ms. Thirty such waits would take 6
    // seconds, twice the limit.
    EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(3)) << path;
  }
}
