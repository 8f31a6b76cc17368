#include <libaxo/axoerr.h>
#include <libaxo/axotoken.h>

#include <algorithm>
#include <istream>

namespace axo_token {
namespace {

bool IsDelimiter(int type) {
  return type & 1;
}
bool IsSpecial(int type) {
  return type & 4;
}

}  // namespace

// Input.

bool TokenizerBuffer::ReadSome() {
  // What is cut goes when it is the larger part, so that each character moves once at most.
  const size_t done = cut_ - saved_;
  if (done > input_.size() / 2) {
    input_.erase(0, done);
    cut_ = saved_;
  }
  char chunk[64];
  stream_.read(chunk, sizeof chunk);
  input_.append(chunk, stream_.gcount());
  return stream_.gcount() > 0;
}

void TokenizerBuffer::AddToken(size_t length, int type) {
  AddSaved();
  tokens_.push_back({input_.substr(cut_, length), position_, type, line_start_});
  if (!IsDelimiter(type)) line_has_words_ = true;
  cut_ += length;
  position_ += length;
  if (length && input_[cut_ - 1] == '\n') EndLine();
}

void TokenizerBuffer::AddSaved() {
  if (!saved_) return;
  tokens_.push_back({input_.substr(cut_ - saved_, saved_), position_ - saved_, Token::ttText, line_start_});
  line_has_words_ = true;
  saved_ = 0;
}

bool TokenizerBuffer::SaveChar() {
  SaveChars(1);
  if (input_[cut_ - 1] == '\n') {
    AddSaved();
    EndLine();
  }
  return !Empty();
}

void TokenizerBuffer::SaveChars(size_t length) {
  saved_ += length;
  cut_ += length;
  position_ += length;
}

void TokenizerBuffer::EndLine() {
  tokens_.push_back({"", position_, Token::ttLineEnd, line_start_});
  line_start_ = position_;
  line_has_words_ = false;
}

void TokenizerBuffer::GiveUp(const Rule* rule, size_t length) {
  given_up_[rule] = position_ + length;
}

bool TokenizerBuffer::HasGivenUp(const Rule* rule) const {
  const auto place = given_up_.find(rule);
  return place != given_up_.end() && position_ < place->second;
}

// Tokens.

const Token& TokenizerBuffer::NextToken(const Params& params) {
  if (Empty()) params.Locate(*this);
  return tokens_[current_];
}

void TokenizerBuffer::GetToken() {
  if (tokens_[current_].type != Token::ttEnd) ++current_;
}

void TokenizerBuffer::AddMarker() {
  markers_.push_back(dropped_ + current_);
}

void TokenizerBuffer::DropMarker() {
  axo_err::Assert(!markers_.empty(), "Try to drop unset marker");
  markers_.pop_back();
  if (!markers_.empty()) return;
  tokens_.erase(tokens_.begin(), tokens_.begin() + static_cast<long>(current_));
  dropped_ += current_;
  current_ = 0;
}

void TokenizerBuffer::BackToMarker() {
  axo_err::Assert(!markers_.empty(), "Try to back to unset marker");
  current_ = markers_.back() - dropped_;
  markers_.pop_back();
}

void TokenizerBuffer::CloneMarker() {
  axo_err::Assert(!markers_.empty(), "Try to back to unset marker");
  markers_.push_back(markers_.back());
}

// Rules.

void CharToken::Locate(TokenizerBuffer& buffer) const {
  buffer.AddToken(1, type_);
}

Comment::Comment(const std::string& begin, const std::string& end, bool include_end)
    : Rule(begin.substr(0, 1)), begin_(begin), end_(end), include_end_(include_end) {}

void Comment::Locate(TokenizerBuffer& buffer) const {
  while (buffer.Text().size() < begin_.size()) {
    if (!buffer.ReadSome()) return;
  }
  if (!buffer.Text().starts_with(begin_) || buffer.HasGivenUp(this)) return;
  size_t searched = begin_.size(), found;
  while ((found = buffer.Text().find(end_, searched)) == std::string_view::npos) {
    // The marker may have begun in what was read last.
    const size_t size = buffer.Text().size();
    if (size >= searched + end_.size()) searched = size - end_.size() + 1;
    if (!buffer.ReadSome()) return buffer.GiveUp(this, size);
  }
  buffer.AddToken(found + (include_end_ ? end_.size() : 0), Token::ttDelimiter);
}

Quotes::Quotes(char quote, bool escape, bool stop_at_eol, bool whole, bool joined)
    : Rule({&quote, 1}), quote_(quote), escape_(escape), stop_at_eol_(stop_at_eol), whole_(whole), joined_(joined) {}

void Quotes::Locate(TokenizerBuffer& buffer) const {
  if (buffer.HasGivenUp(this)) return;
  std::string_view text = buffer.Text();
  size_t end = 1;
  for (bool escaped = false;; ++end) {
    while (end >= text.size()) {
      if (!buffer.ReadSome()) return buffer.GiveUp(this, text.size());
      text = buffer.Text();
    }
    if (text[end] == quote_ && !escaped) break;
    if (text[end] == '\n' && stop_at_eol_ && !(escaped && joined_)) return buffer.GiveUp(this, end);
    escaped = text[end] == '\\' && escape_ && !escaped;
  }
  if (whole_) return buffer.AddToken(end + 1, Token::ttText);
  buffer.AddToken(1, Token::ttDelimiter);
  buffer.AddToken(end - 1, Token::ttText);
  buffer.AddToken(1, Token::ttDelimiter);
}

void Params::Add(Rule* rule) {
  rules_.emplace(rules_.begin(), rule);
  for (int c = 0; c < 256; ++c) {
    if (rule->StartsWith(static_cast<unsigned char>(c))) first_.set(c);
  }
}

void Params::Locate(TokenizerBuffer& buffer) const {
  while (buffer.Empty()) {
    if (buffer.Text().empty() && !buffer.ReadSome()) return buffer.AddToken(0, Token::ttEnd);
    // Most characters start no token and are taken in one go.
    const std::string_view text = buffer.Text();
    const auto stop = std::find_if(text.begin(), text.end(), [&](unsigned char c) { return c == '\n' || first_[c]; });
    const bool whole = stop == text.end();
    const auto c = whole ? '\0' : static_cast<unsigned char>(*stop);
    buffer.SaveChars(stop - text.begin());
    if (whole) continue;
    for (const auto& rule : rules_) {
      if (rule->StartsWith(c)) rule->Locate(buffer);
      if (!buffer.Empty()) return;
    }
    buffer.SaveChar();
  }
}

// Reading.

Tokenizer::Tokenizer(std::shared_ptr<Params> params, std::istream& stream)
    : params_(std::move(params)), buffer_(stream) {}

void Tokenizer::StartRead() {
  if (marked_) buffer_.DropMarker();
  buffer_.AddMarker();
  marked_ = true;
}

void Tokenizer::Locate(const Token& token) {
  now_.pos = token.pos;
  now_.line_offset = token.line_offset;
}

// Finds the next word with the delimiters before it and the one after it, and returns its type.
int Tokenizer::ReadWord() {
  now_.token.clear();
  now_.skipped.clear();
  now_.delimiter.clear();
  int type = Token::ttEnd;
  for (;;) {
    const Token& next = Next();
    if (next.type == Token::ttEnd) {
      if (type != Token::ttEnd) return type;
      Locate(next);
      throw EEof();
    }
    if (!now_.token.empty()) {
      if (IsDelimiter(next.type) && next.type != Token::ttLineEnd) {
        now_.delimiter = next.text;
        buffer_.GetToken();
      }
      return type;
    }
    if (IsDelimiter(next.type)) {
      now_.skipped += next.text;
    } else {
      now_.token = next.text;
      type = next.type;
      Locate(next);
    }
    buffer_.GetToken();
  }
}

int Tokenizer::GetToken(bool raw) {
  StartRead();
  if (!raw) {
    const int type = ReadWord();
    if (IsSpecial(type)) throw ESpec();
    return type;
  }
  const Token& next = Next();
  now_ = {next.text, "", "", next.pos, next.line_offset};
  const int type = next.type;
  buffer_.GetToken();
  return type;
}

void Tokenizer::Restart() {
  buffer_.BackToMarker();
  now_ = {};
  Locate(Next());
}

void Tokenizer::BackToken() {
  axo_err::Assert(marked_, "Try to do BackToken second time");
  marked_ = false;
  Restart();
}

void Tokenizer::Mark() {
  buffer_.CloneMarker();
}

void Tokenizer::Back() {
  if (marked_) buffer_.BackToMarker();
  marked_ = false;
  Restart();
}

void Tokenizer::AddToken() {
  const Found old = now_;
  if (IsSpecial(ReadWord())) throw ESpec();
  now_ = {old.token + old.delimiter + now_.skipped + now_.token, old.skipped, now_.delimiter, old.pos, old.line_offset};
}

void Tokenizer::GetUntilToken(const std::string& text, bool add_end, bool trim) {
  StartRead();
  std::string lead, words, pending, end;
  size_t end_pos = 0;
  Locate(Next());
  for (;;) {
    const Token& next = Next();
    const bool last = next.type == Token::ttEnd || next.text == text;
    if (last) {
      end = next.text;
      end_pos = next.pos;
    } else if (IsDelimiter(next.type)) {
      (words.empty() ? lead : pending) += next.text;
    } else {
      if (words.empty()) Locate(next);
      words += pending + next.text;
      pending.clear();
    }
    buffer_.GetToken();
    if (last) break;
  }
  now_.skipped = lead;
  now_.token = words;
  now_.delimiter = end;
  if (add_end) {
    now_.token += pending + end;
    now_.delimiter.clear();
  } else if (trim) {
    now_.delimiter = pending + end;
  } else {
    now_.token += pending;
  }
  if (now_.token.empty()) now_.pos = end_pos;
}

void Tokenizer::AddUntilToken(const std::string& text, bool add_end, bool trim) {
  const Found old = now_;
  if (old.token == text) {
    if (add_end) return;
    now_.delimiter = old.token + old.delimiter;
    now_.token.clear();
    return;
  }
  GetUntilToken(text, add_end, trim);
  const std::string between = old.delimiter + now_.skipped;
  if (trim && !add_end && now_.token.empty()) {
    now_.delimiter = between + now_.delimiter;
    now_.token = old.token;
  } else {
    now_.token = old.token + between + now_.token;
  }
  now_.skipped = old.skipped;
  now_.pos = old.pos;
  now_.line_offset = old.line_offset;
}

bool Tokenizer::Eof(bool raw) {
  if (raw) return Next().type == Token::ttEnd;
  buffer_.AddMarker();
  std::string skipped;
  while (IsDelimiter(Next().type)) {
    const Token& next = Next();
    if (next.type == Token::ttEnd) {
      now_ = {"", skipped, "", next.pos, next.line_offset};
      buffer_.DropMarker();
      return true;
    }
    skipped += next.text;
    buffer_.GetToken();
  }
  buffer_.BackToMarker();
  return false;
}

}  // namespace axo_token
