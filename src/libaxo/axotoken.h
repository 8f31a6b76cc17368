#pragma once
#include <bitset>
#include <deque>
#include <iosfwd>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

/// Cuts a stream into words by a set of rules: the ground of all readers of configuration files. A reader makes its
/// rules once, opens a Tokenizer for each file and pulls tokens, pushing one back when it has read too far.
namespace axo_token {

/// No word before the end of the input.
struct EEof {};
/// A token that needs the reader's attention, where a word was expected; Tokenizer::token() holds it.
struct ESpec {};

struct Token {
  /// Odd codes are delimiters, which part words and are skipped; those with bit 4 are special: a normal read refuses
  /// them. Rules may use codes of their own.
  enum Type {
    ttDelimiter = 1,
    ttText = 2,
    ttSpecial = 6,
    ttEnd = 13,      // the end of the input
    ttLineEnd = 17,  // empty; follows every token that ends with a line feed
  };

  std::string text;
  size_t pos = 0;  // where it starts in the stream
  int type = ttText;
  size_t line_offset = 0;  // where its line starts
};

class Params;
class Rule;

/// The input side of a tokenizer: what is read but not yet cut, and the tokens that wait or can still be read again.
class TokenizerBuffer {
 public:
  explicit TokenizerBuffer(std::istream& stream) : stream_(stream) {}

  /// What is read and not yet cut. Valid until the next call.
  std::string_view Text() const { return std::string_view(input_).substr(cut_); }
  /// Reads a little more; false at the end of the input.
  bool ReadSome();

  /// Makes the first characters a token.
  void AddToken(size_t length, int type);
  /// Leaves the first character to the next word; true when a token waits now, because a line ended.
  bool SaveChar();
  /// The same for several, none of them a line feed.
  void SaveChars(size_t length);
  /// Makes what was left to it a word.
  void AddSaved();

  /// Whether the first character goes on with a word, or with a line that has words.
  bool InWord() const { return saved_ > 0; }
  bool InText() const { return saved_ > 0 || line_has_words_; }

  /// Whether no token waits to be read.
  bool Empty() const { return current_ == tokens_.size(); }
  /// The token that is read next, found by the rules when none waits.
  const Token& NextToken(const Params& params);
  /// Steps over it; the end stays.
  void GetToken();

  /// Remembers the point of reading, forgets the last one remembered, returns to it, or remembers it twice.
  void AddMarker();
  void DropMarker();
  void BackToMarker();
  void CloneMarker();

  /// A rule may note that it finds nothing in so many characters, and need not look there again: a quote that is never
  /// closed then costs one search of the file instead of one for every quote.
  void GiveUp(const Rule* rule, size_t length);
  bool HasGivenUp(const Rule* rule) const;

 private:
  void EndLine();

  std::istream& stream_;
  std::string input_;
  size_t cut_ = 0;         // characters of input_ that are cut already
  size_t saved_ = 0;       // the last ones of them that no rule wanted
  size_t position_ = 0;    // place of the first uncut one in the stream
  size_t line_start_ = 0;  // place of the current line's start
  bool line_has_words_ = false;

  std::deque<Token> tokens_;                // all that may be read again, and those that wait
  size_t current_ = 0;                      // the one that is read next
  size_t dropped_ = 0;                      // how many are gone from the front
  std::vector<size_t> markers_;             // tokens, counted from the first one of the stream
  std::map<const Rule*, size_t> given_up_;  // up to which place
};

/// Finds one kind of token.
class Rule {
 public:
  virtual ~Rule() = default;
  /// Adds the token that starts at the buffer's first character, if this rule knows it. May read more input.
  virtual void Locate(TokenizerBuffer& buffer) const = 0;

  /// Whether a token of this rule can start with the character.
  bool StartsWith(unsigned char c) const { return first_[c]; }

 protected:
  Rule() { first_.set(); }
  /// Every token starts with one of these characters.
  explicit Rule(std::string_view first) {
    for (unsigned char c : first) first_.set(c);
  }

 private:
  std::bitset<256> first_;
};

/// Each of the characters is a token by itself.
class CharToken : public Rule {
 public:
  CharToken(const std::string& chars, int type) : Rule(chars), type_(type) {}
  void Locate(TokenizerBuffer& buffer) const override;

 private:
  int type_;
};

/// A delimiter from one marker to another; the end marker belongs to it, or is read as the next token. Without an end
/// marker there is no comment.
class Comment : public Rule {
 public:
  Comment(const std::string& begin, const std::string& end, bool include_end);
  void Locate(TokenizerBuffer& buffer) const override;

 private:
  std::string begin_, end_;
  bool include_end_;
};

/// A word in quotes. With escape, a backslash keeps the next character from closing it (nothing is unescaped); with
/// stop_at_eol it ends on its line or is none, unless joined lets a backslash at the line's end lead it on; with whole
/// the quotes belong to the word, otherwise they are delimiters.
class Quotes : public Rule {
 public:
  Quotes(char quote, bool escape, bool stop_at_eol, bool whole, bool joined = false);
  void Locate(TokenizerBuffer& buffer) const override;

 private:
  char quote_;
  bool escape_, stop_at_eol_, whole_, joined_;
};

/// A set of rules, complete before the first tokenizer uses it; then several may share it.
class Params {
 public:
  Params() = default;
  Params(const Params&) = delete;
  Params& operator=(const Params&) = delete;

  /// Takes the rule over. A later rule goes before an earlier one.
  void Add(Rule* rule);
  /// Cuts input until a token waits.
  void Locate(TokenizerBuffer& buffer) const;

 private:
  std::vector<std::unique_ptr<Rule>> rules_;
  std::bitset<256> first_;  // characters with which a token of some rule can start
};

/// Reads a stream token by token. A normal read gives the next word and throws EEof or ESpec when there is none; a raw
/// read gives whatever comes next.
class Tokenizer {
 public:
  Tokenizer(std::shared_ptr<Params> params, std::istream& stream);

  /// Reads the next token and returns its type.
  int GetToken(bool raw);
  /// The next read gives the same again. Once after each read.
  void BackToken();

  /// Remembers where the last read began; Back returns there.
  void Mark();
  void Back();

  /// Reads the next word and adds it, with what lies between, to the current one.
  void AddToken();
  /// Makes the words up to a token with this text the current one, with what lies between them. The end token belongs
  /// to it (add_end) or to the delimiter, as do the delimiters before it (trim). An empty text means the end of the
  /// line.
  void GetUntilToken(const std::string& text, bool add_end, bool trim);
  /// The same, added to the current token.
  void AddUntilToken(const std::string& text, bool add_end, bool trim);

  /// Whether the input is at its end; unless raw, delimiters before the end don't count, and are skipped when it is.
  bool Eof(bool raw);

  std::string token() const { return now_.token; }
  /// The delimiters before the token, and the one after it.
  std::string skipped() const { return now_.skipped; }
  std::string delimiter() const { return now_.delimiter; }
  /// Where the token starts in the stream, and where its line does.
  size_t pos() const { return now_.pos; }
  size_t line_offset() const { return now_.line_offset; }

 private:
  // What the last read found.
  struct Found {
    std::string token, skipped, delimiter;
    size_t pos = 0, line_offset = 0;
  };

  const Token& Next() { return buffer_.NextToken(*params_); }
  void StartRead();
  int ReadWord();
  void Locate(const Token& token);
  void Restart();

  std::shared_ptr<Params> params_;
  TokenizerBuffer buffer_;
  Found now_;
  bool marked_ = false;  // there is a read that BackToken can take back
};

}  // namespace axo_token
