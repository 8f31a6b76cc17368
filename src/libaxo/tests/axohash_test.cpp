/*
 * Compares digests with those of the system's command-line tools, so that the expected values
 * don't come from the library itself. The same data goes through Hash in pieces, through Hmac and
 * through the stream functions. It also checks that copies of a Hash share one state and that an
 * unknown type is refused.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axohash.h>
#include <libaxo/axostr_codec.h>

#include <sstream>

using axo_hash::Hash;

namespace {

std::string Judge(const std::string& tool, const std::string& path) {
  // The tools print the digest, a blank and the file name, so the first field is cut out and its
  // line end dropped.
  return testkit::Shell(tool + " " + path + " | cut -d' ' -f1 | tr -d '\\n'").text;
}

}  // namespace

TEST(Hash, AgreesWithTheSystemsTools) {
  const std::string data(4097, 'x');
  testkit::WriteFile("data", data);
  const struct {
    axo_hash::HashType type;
    const char* tool;
  } cases[] = {{axo_hash::htMd5, "md5sum"},
               {axo_hash::htSha1, "sha1sum"},
               {axo_hash::htSha256, "sha256sum"},
               {axo_hash::htSha512, "sha512sum"}};
  for (const auto& c : cases) {
    // The 4097 bytes are fed as 1 and 4096, so the second piece doesn't start at a block's edge.
    EXPECT_EQ(str::hex::Encode(Hash(c.type).Update(data.data(), 1).Update(data.substr(1))), Judge(c.tool, "data"));
  }

  EXPECT_EQ(str::hex::Encode(axo_hash::Hmac(axo_hash::htSha256, "key", data)),
            testkit::Shell("openssl dgst -sha256 -hmac key data | grep -o '[^ ]*$' | tr -d '\\n'").text);

  std::istringstream one(data), both(data);
  EXPECT_EQ(str::hex::Encode(axo_hash::md5stream(one)), Judge("md5sum", "data"));
  std::string md5, sha256;
  axo_hash::md5sha256stream(both, md5, sha256);
  EXPECT_EQ(str::hex::Encode(md5), Judge("md5sum", "data"));
  EXPECT_EQ(str::hex::Encode(sha256), Judge("sha256sum", "data"));
}

TEST(Hash, EndsForAllCopiesAtOnce) {
  Hash hash(axo_hash::htSha256);
  Hash copy = hash;
  copy.Update("a");
  // The "a" went in through the copy, yet it counts here, and ending one ends both.
  const std::string digest = hash.Str();
  EXPECT_EQ(copy.Str(), digest);
  EXPECT_EQ(testkit::Caught([&] { copy.Update("b"); }), "yry to update hash after finalizing");
}

TEST(Hash, RefusesAnUnknownType) {
  EXPECT_EQ(testkit::Caught([] { Hash(axo_hash::HashType(3 + 1)); }), "hash hashtype");
}
