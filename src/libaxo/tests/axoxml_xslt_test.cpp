/*
 * Checks the functions that the library adds to XSLT by running stylesheets whose whole output is
 * the value of one XPath expression. Sheet wraps the expression into a template, and Transform
 * applies it to a document where the element a holds the argument, so expressions reach it as //a.
 * The output is plain text and can be compared directly. Further cases cover failures and
 * stylesheets that are read from files.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoxml_xslt.h>

#include <sstream>

namespace {

// The value goes unescaped into an attribute in double quotes, so literals in it need single
// quotes and a less-than sign has to be written as an entity.
std::string Sheet(const std::string& value) {
  return "<xsl:stylesheet version='1.0' xmlns:xsl='http://www.w3.org/1999/XSL/Transform' xmlns:p='" +
         std::string(axo_xml::XsltNamespace) +
         "'><xsl:output method='text' encoding='UTF-8'/><xsl:template match='/'><xsl:value-of select=\"" + value +
         "\"/></xsl:template></xsl:stylesheet>";
}

std::string Transform(const std::string& value, const std::string& argument = "") {
  std::istringstream sheet(Sheet(value));
  axo_xml::Xml xml;
  xml.GetRoot().AppendChild("a", argument);
  std::ostringstream out;
  axo_xml::Xslt(sheet).Transform(xml, out);
  return out.str();
}

}  // namespace

TEST(Xslt, SpellsAmounts) {
  // What follows the first point is copied, not computed: "1.2.3" gives 2.3, and "15" leaves
  // nothing between two blanks. The currency also decides the gender, so 21 ends in "одна" before
  // грн. and in "один" before руб. Without a currency the amount is in roubles, and "NULL" leaves
  // the bare number.
  const struct {
    const char *amount, *currency, *words;
  } cases[] = {
      {"1234.50", nullptr, "одна тысяча двести тридцать четыре руб. 50 коп."},
      {"21.00", "UAH", "двадцать одна грн. 00 коп."},
      {"21.00", nullptr, "двадцать один руб. 00 коп."},
      {"2000.00", nullptr, "две тысячи руб. 00 коп."},
      {"5000.00", nullptr, "пять тысяч руб. 00 коп."},
      {"11000.00", nullptr, "одиннадцать тысяч руб. 00 коп."},
      {"2000000.00", nullptr, "два миллиона руб. 00 коп."},
      {"12000000.00", nullptr, "двенадцать миллионов руб. 00 коп."},
      {"1000001.00", "RUB", "один миллион один руб. 00 коп."},
      {"000000000000000000007", "NULL", "семь"},
      {"300000000000100", "NULL", "триста триллионов сто"},
      {"-5.5", "UAH", "мінус пять грн. 5 коп."},
      {"-15.00", nullptr, "минус пятнадцать руб. 00 коп."},
      {"-0.5", nullptr, "ноль руб. 5 коп."},
      {".5", nullptr, "ноль руб. 5 коп."},
      {"1.2.3", nullptr, "один руб. 2.3 коп."},
      {"15", nullptr, "пятнадцать руб.  коп."},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Transform(c.currency ? "p:strsum(//a, '" + std::string(c.currency) + "')" : "p:strsum(//a)", c.amount),
              c.words);
}

TEST(Xslt, OffersItsFunctions) {
  EXPECT_EQ(Transform("p:fixquote(//a)", "a\n'\"\\\t"), R"(a\n\'\"\\\t)");
  // The two pairs in "aaaab" become one a each, giving "aab". Replaced text is not searched again,
  // or "ab" would come out.
  EXPECT_EQ(Transform("p:replace(//a, 'aa', 'a')", "aaaab"), "aab");
  // An empty search text would match at each position, so it changes nothing.
  EXPECT_EQ(Transform("p:replace(//a, '', 'x')", "ab"), "ab");
  EXPECT_EQ(Transform("p:escapeurl(//a)", "a -é"), "a%20%2D%C3%A9");
  // The time of day does not get through: %H gives 12, not 23.
  EXPECT_EQ(Transform("p:dateformat(//a, '%d.%m.%Y %H')", "2024-02-29 23:59:59"), "29.02.2024 12");
  // An empty date gives empty text, whereas one that cannot be read throws.
  EXPECT_EQ(Transform("p:dateformat(//a, '%Y')"), "");
  // Both calls stand in one expression, and each has to draw a number of its own.
  EXPECT_EQ(Transform("p:random(1) &gt;= 0 and p:random(1) != p:random(1)"), "true");
}

TEST(Xslt, ReportsWhatGoesWrong) {
  EXPECT_EQ(testkit::Caught([] { Transform("p:dateformat(//a, '%Y')", "today"); }), "date strptime");
  EXPECT_EQ(testkit::Caught([] { Transform("p:fixquote()"); }), "xml transform");
  EXPECT_EQ(testkit::Caught([] { Transform("p:strsum(//a)", "1,5"); }), "xml transform");
  // These 16 digits go beyond the trillions, while the 15 digits of 300000000000100 can still be
  // spelled.
  EXPECT_EQ(testkit::Caught([] { Transform("p:strsum(//a)", "1000000000000000"); }), "xml transform");
  testkit::WriteFile("bad.xsl", "<doc/>");
  testkit::WriteFile("empty.xsl", "");
  EXPECT_EQ(testkit::Caught([] { axo_xml::Xslt("bad.xsl"); }), "xml stylesheet_file");
  EXPECT_EQ(testkit::Caught([] { axo_xml::Xslt("empty.xsl"); }), "xml stylesheet_file");
  std::ostringstream out;
  // Without a stylesheet Transform fails as an assertion, not as an XML error.
  EXPECT_THROW(axo_xml::Xslt().Transform(axo_xml::Xml(), out), axo_err::AssertError);
}

TEST(Xslt, FindsIncludesBesideTheStylesheet) {
  testkit::WriteFile("sheets/part.xsl", Sheet("'included'"));
  testkit::WriteFile("sheets/main.xsl",
                     "<xsl:stylesheet version='1.0' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'>"
                     "<xsl:include href='part.xsl'/></xsl:stylesheet>");
  std::ostringstream out;
  // The href of the include counts from the folder of main.xsl, not from the working directory.
  axo_xml::Xslt("sheets/main.xsl").Transform(axo_xml::Xml(), out);
  EXPECT_EQ(out.str(), "included");
}
