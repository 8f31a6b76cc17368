/*
 * Runs the text encodings in both directions and feeds their decoders damaged input. Base64 and
 * URL decoding return what they can still read, while hex decoding throws str::Fail with the
 * reason in its object and value. Escape and Unescape are tested as a pair.
 */
#include <kit/testkit.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

namespace {

TEST(Base64, ReadsWhatItWrites) {
  // The last entry needs its length given, since its first byte is a zero; its text also covers
  // "/" and "+".
  const std::pair<std::string, std::string> cases[] = {
      {"", ""}, {"a", "YQ=="}, {"ab", "YWI="}, {"abc", "YWJj"}, {std::string("\0\xff\xfe\x01", 4), "AP/+AQ=="}};
  for (const auto& [data, text] : cases) {
    EXPECT_EQ(str::base64::Encode(data), text);
    EXPECT_EQ(str::base64::Decode(text), data);
  }
}

// Line breaks are skipped and the first padding ends the text. A last group without its padding is
// dropped whole, so "ZA" adds nothing to "abc".
TEST(Base64, MakesTheBestOfDamagedText) {
  EXPECT_EQ(str::base64::Decode("YW\r\nJj"), "abc");
  EXPECT_EQ(str::base64::Decode("YWI=YWJj"), "ab");
  EXPECT_EQ(str::base64::Decode("YWJjZA"), "abc");
  EXPECT_EQ(str::base64::Decode("Y==="), "");
}

TEST(Url, EscapesAllButLettersAndDigits) {
  EXPECT_EQ(str::url::Encode("a b/ü-9"), "a%20b%2F%C3%BC%2D9");
}

TEST(Url, ReadsEveryEscape) {
  // "%u" takes four hex digits as a code point and writes it as UTF-8. An escape cut off by the
  // end of the text is left out.
  const std::pair<std::string, std::string> cases[] = {{"a+b%2Fc", "a b/c"}, {"%u00e9%u20AC", "é€"}, {"abc%2", "abc"},
                                                       {"x%", "x"},          {"x%u20A", "x"},        {"%C3%bc", "ü"}};
  for (const auto& [text, decoded] : cases) EXPECT_EQ(str::url::Decode(text), decoded) << text;
}

TEST(Hex, RefusesWhatIsNoHex) {
  EXPECT_EQ(str::hex::Encode(std::string("\0\xAB", 2)), "00ab");
  EXPECT_EQ(str::hex::Decode("00AB"), std::string("\0\xAB", 2));
  const std::pair<std::string, std::string> cases[] = {{"abc", "hex_len:3"}, {"0G", "hex:g"}};
  for (const auto& [text, wanted] : cases) {
    try {
      str::hex::Decode(text);
      ADD_FAILURE() << text;
    } catch (const str::Fail& fail) {
      EXPECT_EQ(fail.object() + ":" + fail.value(), wanted);
    }
  }
}

TEST(BadChars, UnescapeTakesBackEscape) {
  // The backslash is in the list of characters to escape as well; otherwise Unescape could not
  // tell a real one from an escape.
  const std::string escaped = str::badchars::Escape("it's a \\", "'\\", '\\');
  EXPECT_EQ(escaped, "it\\'s a \\\\");
  EXPECT_EQ(str::badchars::Unescape(escaped, '\\'), "it's a \\");
}

}  // namespace
