/*
 * Exercises UTF-8 counting, case folding, domain names in Punycode, conversion between character
 * sets and UTF-16 strings. Failures are compared as one text made by ErrorOf from the error's
 * type, object and value. The converter keeps state between calls, so its tests also cover
 * characters split over several pieces and its use after an error.
 */
#include <kit/testkit.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>

#include <filesystem>

namespace {

// Catches axo_err::Error only; any other exception leaves the function and fails the test.
std::string ErrorOf(const std::function<void()>& step) {
  try {
    step();
  } catch (const axo_err::Error& error) {
    return error.type() + "/" + error.object() + "/" + error.value();
  }
  return "none";
}

TEST(Utf8, CountsCharacters) {
  EXPECT_EQ(str::utf8::len("aé€"), 3u);
  EXPECT_EQ(str::utf8::at("aé€", 2), "€");
  EXPECT_THROW(str::utf8::at("aé€", 3), std::out_of_range);
  EXPECT_EQ(str::utf8::len("a\xe2\x82"), 2u) << "a character cut off at the end";

  const std::string text = "é€";
  // Starts behind the last byte, so each step back has to find where a character of several bytes
  // begins.
  str::utf8::iterator place(text.data() + text.size());
  EXPECT_EQ((--place).code(), 0x20ACu);
  EXPECT_EQ((--place).code(), 0xE9u);
}

TEST(Utf8, FoldsCaseInAnyAlphabet) {
  // The folding table is looked up below the working directory, so it has to be copied there
  // before the first call.
  std::filesystem::create_directories("skins/common");
  std::filesystem::copy_file(testkit::PanelDir() + "/skins/common/CaseFolding.txt", "skins/common/CaseFolding.txt");
  EXPECT_EQ(str::utf8::toCasefold("ÀB ẞ ЯΣ"), "àb ß яσ");
  // A character of four bytes is refused, and the error shows its bytes in hex.
  EXPECT_EQ(ErrorOf([] { str::utf8::toCasefold("a😀"); }), "str/utf8/f09f9880");
}

TEST(Puny, ConvertsNamesBothWays) {
  EXPECT_EQ(str::puny::Encode(".пример.рф"), ".xn--e1afmkfd.xn--p1ai");
  EXPECT_EQ(str::puny::Decode("xn--e1afmkfd"), "пример");
  EXPECT_EQ(str::puny::Encode("*"), "*");
  EXPECT_EQ(str::puny::Encode(".φούρνος.gr"), ".xn--yxadbght4c.gr");
  // U+200C counts between these Persian letters and changes the encoded name; behind the Latin
  // "shop" below it is dropped.
  EXPECT_EQ(str::puny::Encode("نامه\u200cای.ir"), "xn--mgba3gch31f060k.ir");
  EXPECT_EQ(str::puny::Encode("shop\u200c.de"), "shop.de");
  EXPECT_EQ(str::puny::Decode("xn--yxadbght4c.gr"), "xn--yxadbght4c.gr");
  // "a。b" as one label.
  EXPECT_EQ(str::puny::Encode(str::puny::Decode("xn--ab-r13a.zz")), "xn--ab-r13a.zz");
  EXPECT_EQ(ErrorOf([] { str::puny::Encode("\xff"); }), "str/punyencode/\xff");
  std::string endless;
  while (endless.size() < 1 << 20) endless += "a.";
  // TryEncode reports failure by its result where Encode throws.
  EXPECT_FALSE(str::puny::TryEncode(endless));
}

TEST(Conv, JoinsCharactersCutBetweenPieces) {
  str::Conv conv("UTF-8", "WINDOWS-1251");
  // The first of the two bytes of "я" gives no output yet; the second completes it as 0xff in
  // WINDOWS-1251.
  EXPECT_EQ(conv.ConvertChunk("\xd1"), "");
  EXPECT_EQ(conv.ConvertChunk("\x8f"), "\xff");
  conv.ConvertFinish();

  // Every place to cut, in a text longer than the converter's own output area.
  std::string text;
  // Characters of one, two and three bytes, so the pieces cut them at different places. In UTF-16
  // each takes 2 bytes: 300 * 3 * 2 = 1800.
  for (int i = 0; i < 300; ++i) text += "aя€";
  const std::string whole = str::Conv("UTF-8", "UTF-16LE").Convert(text);
  ASSERT_EQ(whole.size(), 1800u);
  str::Conv pieces("UTF-8", "UTF-16LE");
  for (size_t size : {1, 2, 5, 7, 1023}) {
    std::string result;
    for (size_t i = 0; i < text.size(); i += size) result += pieces.ConvertChunk(text.substr(i, size));
    pieces.ConvertFinish();
    EXPECT_EQ(result, whole) << size;
  }
}

TEST(Conv, RefusesWhatMeansNothing) {
  EXPECT_EQ(ErrorOf([] { str::Conv("UTF-8", "WINDOWS-1251").Convert("a\xe2\x82"); }), "conv/badseq/e282");
  EXPECT_EQ(ErrorOf([] {
              // The literal is split because "\xffb" would be read as one longer hex escape.
              str::Conv("UTF-8", "WINDOWS-1251")
                  .Convert(
                      "a\xff"
                      "b");
            }),
            "conv/badseq/ff62");
  EXPECT_EQ(ErrorOf([] { str::Conv("UTF-8", "no such set"); }), "conv/iconv_open/22");

  str::Conv conv("UTF-8", "UTF-16LE");
  conv.ConvertChunk("\xe2");
  // The byte held back from the call before is part of the reported sequence. Clear then drops it,
  // and the converter can be used again.
  EXPECT_EQ(ErrorOf([&] { conv.ConvertChunk("ab"); }), "conv/badseq/e26162");
  conv.Clear();
  EXPECT_EQ(conv.Convert("a"), std::string("a\0", 2));
}

TEST(U16String, HoldsCodeUnits) {
  const str::u16string text("€😀");
  // 😀 is U+1F600 and needs two units: 0xF600 remains after taking off 0x10000, its upper ten bits
  // give 0xD83D and its lower ten 0xDE00.
  EXPECT_EQ(str::u16string::Units(text), str::u16string::Units({0x20AC, 0xD83D, 0xDE00}));
  EXPECT_EQ(std::string(text), "€😀");
  EXPECT_THROW(str::u16string(static_cast<const char*>(nullptr)), std::logic_error);
}

}  // namespace
