/*
 * Checks a tokenizer that splits a stream by a configurable set of rules. Rules builds the set,
 * Reader joins it with a text, and Read turns each outcome into a string that shows what was
 * skipped, the token itself and the delimiter after it. Joined together, these pieces give back
 * the text that was read, so a lost or doubled character shows up. Later tests cover looking
 * ahead, marks, positions and reading several words as one.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axotoken.h>

#include <chrono>
#include <sstream>

using namespace axo_token;

namespace {

std::shared_ptr<Params> Rules(std::initializer_list<Rule*> rules) {
  auto params = std::make_shared<Params>();
  // The order of the list is kept and matters: where two rules match the same character, the later
  // one wins.
  for (Rule* rule : rules) params->Add(rule);
  return params;
}

// Those of the front server's configuration.
std::shared_ptr<Params> Blocks() {
  // Braces are words by themselves, even with no space around them, while blanks and line ends
  // only separate. A comment runs from the hash through its line end.
  return Rules(
      {new Comment("#", "\n", true), new CharToken("{}", Token::ttText), new CharToken(" \n\t", Token::ttDelimiter)});
}

struct Reader {
  Reader(std::shared_ptr<Params> rules, const std::string& text) : stream(text), tokens(rules, stream) {}

  // The end of the text and a special character arrive as exceptions. They become "end" and
  // "special ..." so that all outcomes can be compared as strings.
  std::string Read() {
    try {
      tokens.GetToken(false);
      return Now();
    } catch (const EEof&) {
      return "end";
    } catch (const ESpec&) {
      return "special " + tokens.token();
    }
  }
  std::string Now() const { return "[" + tokens.skipped() + "|" + tokens.token() + "|" + tokens.delimiter() + "]"; }
  // All that is left, read word by word.
  std::string Rest() {
    std::string all;
    // A special token does not stop the loop, only the end of the text does.
    for (std::string one = Read(); one != "end"; one = Read()) all += one;
    return all;
  }

  // Must stay above tokens: members are built in the order of their declaration, and the tokenizer
  // is given this stream in its constructor.
  std::istringstream stream;
  Tokenizer tokens;
};

TEST(Tokenizer, ReadsWordsWithWhatStandsAroundThem) {
  const auto sign = Rules({new CharToken("=", Token::ttDelimiter), new CharToken("=", Token::ttSpecial)});
  const auto quotes = Rules({new CharToken(" ", Token::ttDelimiter), new Quotes('"', true, true, false)});
  const auto whole = Rules({new CharToken(" \n", Token::ttDelimiter), new Quotes('\'', false, false, true)});
  const auto c_comments = Rules({new CharToken(" ", Token::ttDelimiter), new Comment("/", "*****/", false)});
  const struct {
    const char* what;
    std::shared_ptr<Params> rules;
    std::string text, tokens;
  } cases[] = {
      {"a brace is a word", Blocks(), "listen{", "[|listen|][|{|]"},
      {"comments are skipped", Blocks(), "a b # note\nc", "[|a| ][|b| ][# note\n|c|]"},
      {"an open comment is none", Blocks(), "#abc", "[|#abc|]"},
      {"text may end lines", Rules({new CharToken(" ", 1)}), "key value\nnext", "[|key| ][|value\n|][|next|]"},
      {"the later rule wins", sign, "a=b", "[|a|]special =[|b|]"},
      {"quotes are delimiters", quotes, R"(x "a \" b" y)", R"([|x| ]["|a \" b|"][ |y|])"},
      {"an empty word", quotes, R"(x "")", R"([|x| ][""||])"},
      {"a quote open at the line's end is text", quotes, "\"a\nb\"", "[|\"a\n|][|b\"|]"},
      {"also behind a backslash", quotes, "\"a\\\nb\"", "[|\"a\\\n|][|b\"|]"},
      {"quotes belong to the word", whole, "'a\nb' c", "[|'a\nb'| ][|c|]"},
      {"an end marker split between two reads", c_comments, "/" + std::string(60, 'x') + "*****/ b",
       "[/" + std::string(60, 'x') + "|*****/| ][|b|]"},
  };
  for (const auto& c : cases) EXPECT_EQ(Reader(c.rules, c.text).Rest(), c.tokens) << c.what;
}

TEST(Tokenizer, KnowsWhereATokenStands) {
  Reader reader(Blocks(), "a\n  bc\n");
  reader.Read();
  reader.Read();
  // "bc" follows "a", a line end and two spaces, which puts it at offset 4. At the end the
  // position is the text's length, 7.
  EXPECT_EQ(reader.tokens.pos(), 4u);
  EXPECT_EQ(reader.tokens.line_offset(), 2u);
  EXPECT_EQ(reader.Read(), "end");
  EXPECT_EQ(reader.tokens.pos(), 7u);
}

// Readers look one token ahead and push it back, whatever was waiting.
TEST(Tokenizer, GivesATokenPushedBackAgain) {
  Reader reader(Blocks(), "listen{ # x\n port 80 }");
  for (std::string token; (token = reader.Read()) != "end";) {
    reader.tokens.BackToken();
    EXPECT_EQ(reader.Read(), token);
    // Eof has to look past the current token, so in the next round something is already waiting
    // when BackToken is called. It may be true only behind the closing brace, the last word.
    EXPECT_EQ(reader.tokens.Eof(false), token == "[|}|]") << token;
  }
  // Even after the end was reached one token can be pushed back, but there is room for one only.
  reader.tokens.BackToken();
  EXPECT_EQ(testkit::Caught([&] { reader.tokens.BackToken(); }), "Try to do BackToken second time");
}

TEST(Tokenizer, ReturnsToAMark) {
  Reader reader(Blocks(), "a b{c d");
  reader.Read();
  reader.Read();
  // The mark includes the token read last: after Back, reading resumes with "b" and not with the
  // brace behind it.
  reader.tokens.Mark();
  EXPECT_EQ(reader.Rest(), "[|{|][|c| ][|d|]");
  reader.tokens.Back();
  EXPECT_EQ(reader.Rest(), "[|b|][|{|][|c| ][|d|]");
}

TEST(Tokenizer, SkipsWhatStandsBeforeTheEndOnlyThere) {
  Reader reader(Blocks(), "  a # b\n ");
  // Looking for the end must not use up the blanks in front: the next Read still shows both spaces
  // as skipped.
  EXPECT_FALSE(reader.tokens.Eof(false));
  EXPECT_EQ(reader.Read(), "[  |a| ]");
  // With true, the comment and blanks that remain count as content. With false they are passed
  // over, and then stand in the skipped part beside an empty token.
  EXPECT_FALSE(reader.tokens.Eof(true));
  EXPECT_TRUE(reader.tokens.Eof(false));
  EXPECT_EQ(reader.Now(), "[# b\n ||]");
  EXPECT_EQ(reader.Read(), "end");
}

TEST(Tokenizer, ReadsUpToAToken) {
  const std::string text = "  one two  \nnext";
  // Leading blanks go to the skipped part. Trimming moves trailing blanks from the token to the
  // delimiter, and add_end puts the end marker into the token. If the marker does not occur, the
  // piece runs to the end of the text.
  const struct {
    const char* until;
    bool add_end, trim;
    const char* found;
  } cases[] = {{"\n", false, true, "[  |one two|  \n]"},
               {"\n", false, false, "[  |one two  |\n]"},
               {"\n", true, false, "[  |one two  \n|]"},
               {"", false, true, "[  |one two|  \n]"},
               {"missing", false, true, "[  |one two  \nnext|]"}};
  for (const auto& c : cases) {
    Reader reader(Blocks(), text);
    reader.tokens.GetUntilToken(c.until, c.add_end, c.trim);
    EXPECT_EQ(reader.Now(), c.found);
    EXPECT_EQ(reader.tokens.pos(), 2u);
    // The whole piece goes back, not just its last word, so an ordinary Read then finds "one"
    // alone.
    reader.tokens.BackToken();
    EXPECT_EQ(reader.Read(), "[  |one| ]");
  }
}

TEST(Tokenizer, AddsTokensToTheCurrentOne) {
  Reader reader(Blocks(), " a b  c  \nd");
  reader.Read();
  // The delimiter between the two words becomes part of the joined token, and the position stays
  // at the start of the first.
  reader.tokens.AddToken();
  EXPECT_EQ(reader.Now(), "[ |a b| ]");
  reader.tokens.AddUntilToken("\n", false, true);
  EXPECT_EQ(reader.Now(), "[ |a b  c|  \n]");
  EXPECT_EQ(reader.tokens.pos(), 1u);
}

// A user's file must not hold up the server: quotes that are never closed cost one search, not one each.
TEST(Tokenizer, StaysQuickWithOpenQuotes) {
  std::string text;
  while (text.size() < 1'000'000) text += "\\\"";
  // Each quote in the text follows a backslash, so none closes the first one, and each backslash
  // opens a comment whose end never comes. Searching to the end from each of the 500,000 pairs
  // would take some 250 billion steps.
  const auto rules = Rules({new Quotes('"', true, false, true), new Comment("\\", "never", false)});
  const auto began = std::chrono::steady_clock::now();
  Reader reader(rules, "\"" + text);
  reader.Read();
  // One opening quote and a million characters come back as a single word.
  EXPECT_EQ(reader.tokens.token().size(), 1'000'001u);
  EXPECT_LT(std::chrono::steady_clock::now() - began, std::chrono::seconds(5));
}

}  // namespace
