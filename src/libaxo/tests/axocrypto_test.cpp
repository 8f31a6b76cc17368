/*
 * Checks keys, signatures, certificates and requests against the openssl and ssh-keygen tools, so
 * that the library isn't measured only by itself. Both sides exchange PEM, PKCS#12 and signature
 * files in the current folder: the library writes one and a tool reads it, or the other way round.
 * Most helpers and tests reuse names such as key.pem and cert.pem, so a file has to be read before
 * the next step overwrites it. Expected failures are compared as the short texts that Caught
 * returns.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axostr.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <ctime>

using namespace axo_crypto;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using testkit::Caught;
using testkit::ReadFile;
using testkit::Shell;
using testkit::WriteFile;

namespace {

// Making an RSA key takes noticeable time, so one is made at the first call and shared by the
// tests that just need some valid key.
const RsaPrivateKey& Pair2048() {
  static const RsaPrivateKey key(2048);
  return key;
}

// Runs a tool that must succeed.
std::string Tool(const std::string& line) {
  const auto output = Shell(line);
  // A failed expectation doesn't stop the test; the output is returned all the same, and later
  // checks may fail because of it.
  EXPECT_EQ(output.code, 0) << line << "\n" << output.text;
  return output.text;
}

// A certificate that the openssl tool makes, with its key in "key.pem".
Cert Made(const std::string& arguments) {
  // The -nodes option leaves the key without a pass phrase, which pem_private::Decode needs.
  Tool("openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem " + arguments + " 2>/dev/null");
  return x509::Decode(ReadFile("cert.pem"));
}

TEST(Rsa, OthersReadOurKeysAndWeTheirs) {
  Init();
  const auto& key = Pair2048();
  EXPECT_EQ(key.size(), 2048u);
  WriteFile("own.pem", pem_private::Encode(key));
  EXPECT_EQ(Tool("openssl rsa -in own.pem -pubout 2>/dev/null"), pem_public::Encode(key));
  // ssh-keygen refuses a private key that others may read, hence the chmod. It ends its line with
  // a newline, which ssh_public::Encode doesn't write.
  EXPECT_EQ(Tool("chmod 600 own.pem; ssh-keygen -y -f own.pem"), ssh_public::Encode(key) + "\n");

  // The tool can write a private key in the older RSA form or in the general PKCS#8 one, and both
  // have to be understood.
  for (const char* command : {"openssl genrsa -traditional 2048", "openssl genrsa 2048"}) {
    Tool(std::string(command) + " >theirs.pem 2>/dev/null");
    const auto theirs = pem_private::Decode(ReadFile("theirs.pem"));
    EXPECT_EQ(pem_public::Encode(theirs), Tool("openssl rsa -in theirs.pem -pubout 2>/dev/null"));
  }
}

TEST(Rsa, RefusesWhatIsNoPlainRsaKey) {
  Tool(
      "openssl ecparam -name prime256v1 -genkey -noout -out ec.pem; openssl ec -in ec.pem -pubout -out ecpub.pem 2>&1");
  Tool("openssl genrsa -aes128 -passout pass:secret -traditional -out locked.pem 2048 2>&1");
  Tool("openssl genrsa -aes128 -passout pass:secret -out locked8.pem 2048 2>&1");
  // A key of another kind and keys locked with a pass phrase, in both forms, give the same decode
  // error.
  for (const char* file : {"ec.pem", "locked.pem", "locked8.pem"}) {
    EXPECT_EQ(Caught([&] { pem_private::Decode(ReadFile(file)); }), "crypto decode") << file;
  }
  // The public decoder gets a key of another kind, a private key where a public one is due, and no
  // text at all.
  for (const std::string& text : {ReadFile("ecpub.pem"), pem_private::Encode(Pair2048()), std::string()}) {
    EXPECT_EQ(Caught([&] { pem_public::Decode(text); }), "crypto decode");
  }
  // A key object made with kEmpty holds no key, and using it must raise an error instead of
  // reaching into nothing.
  const RsaPrivateKey empty(RsaPrivateKey::kEmpty);
  EXPECT_EQ(Caught([&] { empty.size(); }), "get size of dummy key pair");
  EXPECT_EQ(Caught([&] { pem_public::Encode(empty); }), "get rsa of dummy key pair");
}

// The library asks a terminal for pass phrases unless it is told not to, and a server with one would wait for ever.
TEST(Rsa, NeverAsksForAPassPhrase) {
  Tool("openssl genrsa -aes128 -passout pass:secret -traditional -out locked.pem 2048 2>&1");
  int terminal = -1;
  // The child gets a terminal of its own as input, output and controlling terminal, so a prompt
  // would really appear and could be read at this end.
  const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (child == 0) {
    // If the child does wait for a phrase, the signal ends it after ten seconds and the test fails
    // instead of hanging.
    alarm(10);
    // Leaving with _exit keeps the forked copy from running the exit handlers of the test program.
    _exit(Caught([] { pem_private::Decode(ReadFile("locked.pem")); }) == "crypto decode" ? 0 : 1);
  }
  char prompt[100];
  // A prompt would give a positive count. When the child ends without writing, read returns zero
  // or an error.
  EXPECT_LE(read(terminal, prompt, sizeof prompt), 0);
  int status = -1;
  waitpid(child, &status, 0);
  // Zero means both that the child left by itself and that it saw the expected error; death by the
  // alarm gives another status.
  EXPECT_EQ(status, 0);
  close(terminal);
}

TEST(Rsa, EncryptsOneBlock) {
  const auto& key = Pair2048();
  // A key of 2048 bits makes blocks of 256 bytes, and the padding takes at least 11 of them, which
  // leaves 245 for data. One byte more is refused below.
  const std::string longest(245, 'x');
  // The length is given because a zero byte inside the data must survive, and a plain literal
  // would end there.
  for (const std::string& data : {std::string(), std::string("a\0b", 3), longest}) {
    const std::string block = crypt::Crypt(key, data);
    EXPECT_EQ(block.size(), key.sigsize());
    EXPECT_EQ(crypt::Decrypt(key, block), data);
  }
  EXPECT_EQ(Caught([&] { crypt::Crypt(key, longest + "x"); }), "crypto toolong");
  // What is decrypted must be a whole block, so 245 bytes are refused for their size where 256 are
  // due.
  EXPECT_EQ(Caught([&] { crypt::Decrypt(key, longest); }), "crypto datasize");
  EXPECT_EQ(Caught([&] { crypt::Decrypt(RsaPrivateKey(2048), crypt::Crypt(key, "a")); }), "crypto decrypt");
}

TEST(Rsa, SignsAsOthersDo) {
  const auto& key = Pair2048();
  const std::string signature = sign::Calculate(key, "data");
  EXPECT_TRUE(sign::Verify(key, "data", signature));
  EXPECT_FALSE(sign::Verify(key, "date", signature));
  // A signature that can't even be parsed counts as a wrong one and raises no error.
  EXPECT_FALSE(sign::Verify(key, "data", ""));
  EXPECT_FALSE(sign::Verify(RsaPrivateKey(2048), "data", signature));
  WriteFile("pub.pem", pem_public::Encode(key));
  WriteFile("signature", signature);
  WriteFile("data", "data");
  // The tool returns an error code if the signature doesn't fit, and Tool checks that code. This
  // also fixes the digest as SHA-256.
  Tool("openssl dgst -sha256 -verify pub.pem -signature signature data");
}

TEST(Cert, TellsWhatACertificateOfOthersSays) {
  const Cert cert = Made(
      "-days 30 -subj '/C=DE/OU=first/OU=second/CN=a.example' "
      "-addext 'subjectAltName=DNS:a.example,DNS:b.example' -addext 1.2.3.4=DER:0500");
  // The map has room for one value per field, so of the two OU the last one stays, while Subject
  // below shows both in their order.
  EXPECT_THAT(cert.GetSubject(), ElementsAre(Pair("C", "DE"), Pair("CN", "a.example"), Pair("OU", "second")));
  EXPECT_EQ(cert.GetIssuer(), cert.GetSubject());
  EXPECT_EQ(cert.Subject(), "/C=DE/OU=first/OU=second/CN=a.example");
  EXPECT_EQ(cert.GetExtensions().at("subjectAltName"), "DNS:a.example, DNS:b.example");
  // The extension with an unregistered number, added above as raw DER, is left out of the map and
  // doesn't make reading fail.
  EXPECT_FALSE(cert.GetExtensions().contains("1.2.3.4"));
  EXPECT_EQ(x509::Encode(cert), ReadFile("cert.pem"));

  const auto key = pem_private::Decode(ReadFile("key.pem"));
  EXPECT_TRUE(cert.Verify(key));
  // The key from key.pem passes both checks, since the certificate is signed with the very key it
  // contains; a strange key fails both.
  EXPECT_TRUE(cert.VerifyPrivateKey(key));
  EXPECT_FALSE(cert.Verify(Pair2048()));
  EXPECT_FALSE(cert.VerifyPrivateKey(Pair2048()));
  // A key in front of the certificate doesn't matter.
  EXPECT_EQ(x509::Encode(x509::Decode(ReadFile("key.pem") + x509::Encode(cert))), x509::Encode(cert));
  EXPECT_EQ(Caught([] { x509::Decode(ReadFile("key.pem")); }), "crypto decode");
}

TEST(Cert, ShowsItsValidityInLocalTime) {
  setenv("TZ", "Europe/Berlin", 1);
  // The C library has to be told to read TZ again, or the local times below would depend on the
  // machine.
  tzset();
  Tool("openssl req -newkey rsa:2048 -nodes -keyout key.pem -out request.pem -subj /CN=a 2>/dev/null");
  // The smallest configuration that lets the tool act as an authority; its ca command takes
  // explicit start and end dates.
  WriteFile(
      "ca.conf",
      "[ca]\ndatabase=index\nserial=serial\nnew_certs_dir=.\ndefault_md=sha256\npolicy=any\n[any]\nCN=supplied\n");
  WriteFile("serial", "01\n");
  // Years of two digits from 50 on belong to the 1900s and the others to the 2000s, so 50 is 1950
  // and 49 is 2049. Berlin is an hour ahead, which moves the last second of 2049 into 2050, and
  // two hours ahead in July, so noon shows as 14:00.
  const struct {
    const char *start, *end, *shown_start, *shown_end;
  } cases[] = {{"500101000000Z", "491231235959Z", "1950-01-01 01:00:00", "2050-01-01 00:59:59"},
               {"240701120000Z", "20990101120000Z", "2024-07-01 14:00:00", "2099-01-01 13:00:00"}};
  for (const auto& c : cases) {
    // Both rounds use the same subject, which the tool by default refuses to certify twice, so its
    // index is emptied each time.
    WriteFile("index", "");
    Tool(std::string("openssl ca -config ca.conf -name ca -selfsign -keyfile key.pem -in request.pem -batch -notext") +
         " -out cert.pem -startdate " + c.start + " -enddate " + c.end + " 2>&1");
    const Cert cert = x509::Decode(ReadFile("cert.pem"));
    EXPECT_EQ(std::string(cert.GetNotBefore()), c.shown_start);
    EXPECT_EQ(std::string(cert.GetNotAfter()), c.shown_end);
  }
}

TEST(SelfSignCert, SatisfiesOthers) {
  SelfSignCert cert(2048);
  EXPECT_EQ(Caught([&] { x509::Encode(cert); }), "certificate in not signed");
  for (const char* field : {"CN", "ST", "OU", "C", "O", "L", "emailAddress"}) cert.AddToSubject(field, "DE");
  // Adding CN again replaces the "DE" from the loop. The limits are days from now, so -1 is
  // yesterday.
  cert.AddToSubject("CN", "panel.example").SetNotBefore(-1).SetNotAfter(36500);
  cert.AddToExtensions("basicConstraints", "CA:true").AddToExtensions("subjectAltName", "DNS:panel.example").Sign();
  const time_t now = time(nullptr);
  EXPECT_NEAR(long(cert.GetNotBefore()), now - 86400, 5);
  // The L is needed, since 36500 days are 3153600000 seconds, more than an int of 32 bits holds.
  // The five seconds allow for the time between signing and looking at the clock.
  EXPECT_NEAR(long(cert.GetNotAfter()), now + 36500L * 86400, 5);

  WriteFile("self.pem", x509::Encode(cert));
  EXPECT_EQ(Tool("openssl verify -CAfile self.pem -verify_hostname panel.example self.pem"), "self.pem: OK\n");
  const std::string text = Tool("openssl x509 -in self.pem -noout -text -certopt no_pubkey,no_sigdump");
  EXPECT_THAT(text, HasSubstr("Version: 3"));
  // The fields come out sorted by name and not in the order in which they were added.
  EXPECT_THAT(text,
              HasSubstr("Subject: C = DE, CN = panel.example, L = DE, O = DE, OU = DE, ST = DE, emailAddress = DE"));
  EXPECT_TRUE(cert.Verify(cert.key()));
  EXPECT_EQ(Caught([&] { cert.Sign(); }), "try to sign already signed certificate");

  WriteFile("self.p12", pkcs12::Encode(cert, cert.key()));
  EXPECT_THAT(Tool("openssl pkcs12 -in self.p12 -passin pass: -nodes"), HasSubstr("PRIVATE KEY"));
  // Without a key the container holds the certificate alone.
  WriteFile("self.p12", pkcs12::Encode(cert));
  EXPECT_THAT(Tool("openssl pkcs12 -in self.p12 -passin pass: -nodes"), HasSubstr("BEGIN CERTIFICATE"));
}

// Alternative names come from users; some values need a context that the library lacks here, and must not kill us.
TEST(SelfSignCert, RefusesFieldsThatItCannotWrite) {
  const struct {
    const char *name, *value;
  } extensions[] = {{"subjectAltName", "DNS:x,dirName:y"}, {"subjectAltName", "@section"},
                    {"subjectAltName", "email:copy"},      {"subjectKeyIdentifier", "hash"},
                    {"certificatePolicies", "@section"},   {"noSuchExtension", "x"}};
  for (const auto& extension : extensions) {
    Request request(1024);
    request.AddToExtensions(extension.name, extension.value);
    // Adding the extension only stores the text. It is interpreted when the request is encoded,
    // and there the error comes up.
    EXPECT_EQ(Caught([&] { x509::Encode(request); }), "crypto extension") << extension.value;
  }
  SelfSignCert cert(1024);
  // A country has exactly two letters, so this one is refused, but only at signing.
  cert.AddToExtensions("basicConstraints", "CA:true").AddToSubject("C", "Germany");
  EXPECT_EQ(Caught([&] { cert.Sign(); }), "crypto add_subject");
  // A failed Sign must leave the certificate usable: the country is replaced and the second
  // attempt succeeds.
  cert.AddToSubject("C", "DE").Sign();
  WriteFile("again.pem", x509::Encode(cert));
  // The count shows that the extension isn't written twice, although signing was tried twice.
  EXPECT_EQ(Tool("openssl x509 -in again.pem -noout -ext basicConstraints | grep -c CA:TRUE"), "1\n");
}

TEST(Request, OthersReadOursAndWeTheirs) {
  Request request(2048);
  request.AddToSubject("CN", "müller.example").AddToExtensions("subjectAltName", "DNS:a.example,DNS:b.example");
  const std::string text = x509::Encode(request);
  // The first encoding fixes the request: a second one gives the same text, and fields can no
  // longer be added.
  EXPECT_EQ(x509::Encode(request), text);
  EXPECT_EQ(Caught([&] { request.AddToSubject("CN", "x"); }), "add subject for signed certificate");
  WriteFile("request.pem", text);
  EXPECT_THAT(Tool("openssl req -in request.pem -verify -noout -text 2>&1"), HasSubstr("DNS:a.example, DNS:b.example"));

  // The -utf8 option makes the tool read the name as UTF-8, as the library does, so both requests
  // must give the same CN.
  Tool(
      "openssl req -newkey rsa:2048 -nodes -keyout key.pem -out theirs.pem -utf8 -subj /CN=müller.example "
      "-addext subjectAltName=DNS:a.example 2>/dev/null");
  for (const char* file : {"request.pem", "theirs.pem"}) {
    const Request read = x509::DecodeRequest(ReadFile(file));
    EXPECT_EQ(read.GetSubject().at("CN"), "müller.example");
    EXPECT_THAT(read.GetExtensions().at("subjectAltName"), HasSubstr("DNS:a.example"));
    // Reading and writing again must not change a byte, or the signature might no longer fit.
    EXPECT_EQ(x509::Encode(read), ReadFile(file));
  }
  EXPECT_EQ(Caught([] { x509::DecodeRequest("text"); }), "crypto decode");
}

}  // namespace
