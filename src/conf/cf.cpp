#include <conf/cf.h>
#include <conf/document.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <istream>
#include <streambuf>
#include <tuple>

using axo_token::Token;
using conf::None;

namespace {

// Lets the tokenizer read a text where it is.
struct TextBuffer : std::streambuf {
  explicit TextBuffer(const std::string& text) {
    char* const start = const_cast<char*>(text.data());
    setg(start, start, start + text.size());
  }
  size_t Seen() const { return gptr() - eback() + (gptr() == egptr()); }
};

bool IsGap(const Token& token) {
  return token.type & 1;
}
bool IsBlank(char c) {
  return c == ' ' || c == '\t';
}
bool IsSpace(char c) {
  return IsBlank(c) || c == '\r' || c == '\n';
}

// A comment in the last line needs its end too.
std::string WithLineEnd(std::string text) {
  if (!text.ends_with('\n')) text.push_back('\n');
  return text;
}

// Where the line of a position starts, if only blanks stand between; else the position.
size_t LineStart(const std::string& text, size_t position) {
  size_t start = position;
  while (start > 0 && IsBlank(text[start - 1])) --start;
  return start == 0 || text[start - 1] == '\n' ? start : position;
}

}  // namespace

struct Cf::Data {
  Data(const conf::Format& format, std::string content)
      : format(format),
        size(content.size()),
        text(WithLineEnd(std::move(content))),
        memory(text),
        stream(&memory),
        input(stream) {}

  const Token& Peek() { return input.NextToken(*format.rules); }
  size_t Position() { return std::min(Peek().pos, size); }
  // Words of a line are read up to the character that ends it, and the empty token behind that is only passed by who
  // goes on to the next line.
  bool IsLineEnd() { return IsNextLine() || (Peek().text == "\n" && !IsJoined(Peek().pos)); }
  bool IsNextLine() {
    return Peek().type == Token::ttEnd || (Peek().type == Token::ttLineEnd && !IsJoined(Peek().pos - 1));
  }
  // Behind a backslash a line may go on, or a word in quotes.
  bool IsFreshLine() {
    const Token& next = Peek();
    return next.type == Token::ttLineEnd && next.pos <= size && (next.pos < 2 || text[next.pos - 2] != '\\');
  }
  bool IsJoined(size_t line_end) const { return format.joined_lines && line_end > 0 && text[line_end - 1] == '\\'; }
  bool IsQuote(const Token& token) const {
    return IsGap(token) && token.text.size() == 1 && format.quotes.find(token.text[0]) != std::string::npos;
  }

  std::string Text(size_t begin, size_t end) const {
    const std::string part = text.substr(begin, end - begin);
    return format.joined_lines ? str::Replace(part, {{"\\\n", ""}}) : part;
  }

  // Whether a word comes, in this line or anywhere, and the other one not before it.
  bool IsAhead(const std::string& word, bool in_line, const std::string& unless = {}) {
    input.AddMarker();
    bool found = false, stopped = false;
    while (!found && !stopped && Peek().type != Token::ttEnd && !(in_line && IsLineEnd())) {
      found = !IsGap(Peek()) && Peek().text == word;
      stopped = !IsGap(Peek()) && Peek().text == unless;
      input.GetToken();
    }
    input.BackToMarker();
    return found;
  }

  bool IsLastInLine() {
    input.AddMarker();
    while (!IsLineEnd() && IsGap(Peek())) input.GetToken();
    const bool last = IsLineEnd();
    input.BackToMarker();
    return last;
  }

  void StartRead() {
    if (marked) input.DropMarker();
    input.AddMarker();
    marked = true;
  }
  void Clear() {
    current = {};
    current.begin = current.end = Peek().pos;
  }
  // A value that isn't there: a blank may have to come between it and the word before. "a=" goes on as it is written.
  conf::Value EmptyAt(size_t place) {
    const char last = place ? text[place - 1] : ' ';
    const bool mark = format.marks.find(last) != std::string::npos;
    const bool joins = mark ? place > 1 && IsBlank(text[place - 2]) : !IsBlank(last) && last != '\n';
    return {"", place, place, None, None, false, joins ? " " : ""};
  }
  void TakeWord(bool quoted) {
    const Token& word = Peek();
    current.text = word.text;
    current.begin = word.pos;
    current.end = word.pos + word.text.size();
    current.quoted = quoted;
    current.before.clear();
    input.GetToken();
    if (quoted && IsQuote(Peek())) input.GetToken();
  }

  const conf::Format& format;
  const size_t size;  // without a line end that it lacks
  const std::string text;
  TextBuffer memory;
  std::istream stream;
  axo_token::TokenizerBuffer input;

  conf::Value current;
  bool marked = false;  // there is a read that BackToken can take back
  size_t reads = 0;

  const ConfDataSet* set = nullptr;  // the one that reads its record now
  conf::Record* record = nullptr;
  conf::Record::Content* content = nullptr;
  bool ends_here = false;
};

const std::string& Cf::token() const {
  return data_.current.text;
}

bool Cf::Is(const std::string& name) const {
  return token() == name || (data_.format.any_case && str::Lower(token()) == str::Lower(name));
}

bool Cf::AtLineStart() const {
  const size_t start = data_.current.begin - data_.current.quoted;
  return start == 0 || data_.text[start - 1] == '\n';
}

bool Cf::Next() {
  ++data_.reads;
  data_.StartRead();
  for (bool quoted = false; data_.Peek().type != Token::ttEnd; data_.input.GetToken()) {
    if (!IsGap(data_.Peek())) {
      data_.TakeWord(quoted);
      return true;
    }
    quoted = data_.IsQuote(data_.Peek());
  }
  BackToken();  // comments at the end are nobody's
  return false;
}

bool Cf::NextInLine() {
  ++data_.reads;
  data_.StartRead();
  for (bool quoted = false; !data_.IsLineEnd(); data_.input.GetToken()) {
    if (!IsGap(data_.Peek())) {
      data_.TakeWord(quoted);
      return true;
    }
    quoted = data_.IsQuote(data_.Peek());
  }
  BackToken();  // a value that isn't there would stand before the comment
  data_.current = data_.EmptyAt(data_.Position());
  return false;
}

bool Cf::Rest(const std::string& end) {
  if (!end.empty() && !data_.IsAhead(end, true)) return false;
  ++data_.reads;
  data_.StartRead();
  const size_t start = data_.Peek().pos;
  conf::Value value;
  bool quote_first = false, quote_last = false, is_over = false;
  for (bool found = false; !found && !data_.IsLineEnd(); data_.input.GetToken()) {
    const Token& next = data_.Peek();
    const bool quote = data_.IsQuote(next);
    if (IsGap(next) && !quote) {
      // A comment with a line end inside. Scripts read some files by their lines, and would take one in there for a
      // setting: no value goes on behind it, and so none can bring it.
      is_over |= value.IsHere() && next.text.find('\n') < next.text.size() - 1;
      continue;
    }
    found = !end.empty() && !quote && next.text == end;
    if (found || is_over) continue;
    if (!value.IsHere()) {
      value.begin = next.pos;
      quote_first = quote;
    }
    value.end = next.pos + next.text.size();
    quote_last = quote;
  }
  if (!value.IsHere()) {
    value = data_.EmptyAt(start);
  } else if (quote_first && quote_last && value.end - value.begin > 1) {
    ++value.begin;
    --value.end;
    value.quoted = true;
  }
  value.text = data_.Text(value.begin, value.end);
  data_.current = value;
  return true;
}

bool Cf::Line(const std::string& end) {
  const size_t word = data_.current.begin - data_.current.quoted;
  BackToken();
  while (data_.Peek().pos < word || data_.Peek().type == Token::ttLineEnd) data_.input.GetToken();
  if (Rest(end)) return true;
  Next();
  return false;
}

bool Cf::Until(const std::string& word, const std::string& unless) {
  if (!data_.IsAhead(word, false, unless)) return false;
  ++data_.reads;
  data_.StartRead();
  const std::string& text = data_.text;
  size_t begin = data_.Peek().pos, last = begin;
  for (; IsGap(data_.Peek()) || data_.Peek().text != word; data_.input.GetToken()) {
    const Token& next = data_.Peek();
    if (!IsGap(next) || data_.IsQuote(next)) last = next.pos + next.text.size();
  }
  // A comment before a mark is one; before a word it belongs to the text that ends there.
  size_t end = data_.format.marks.find(word) == std::string::npos ? data_.Peek().pos : last;
  data_.input.GetToken();
  while (end > begin && IsSpace(text[end - 1])) --end;
  while (begin < end && IsSpace(text[begin])) ++begin;
  data_.current = begin == end ? data_.EmptyAt(begin) : conf::Value{data_.Text(begin, end), begin, end};
  return true;
}

void Cf::SkipLine() {
  while (!data_.IsNextLine()) data_.input.GetToken();
}

void Cf::BackToken() {
  axo_err::Assert(data_.marked, "give back a word twice");
  data_.input.BackToMarker();
  data_.marked = false;
  data_.Clear();
}

void Cf::CacheField(const dd::Field& field) {
  auto& values = data_.content->values;
  values.resize(data_.set->fields().size());
  values[field.index()] = data_.current;
}

void Cf::CacheField(const dd::Field& field, size_t from, size_t length) {
  CacheField(field);
  conf::Value& value = data_.content->values[field.index()];
  value.text.assign(data_.current.text, from, length);
  value.begin += from;
  value.end = value.begin + value.text.size();
  value.quoted = false;
}

void Cf::CacheMissing(const dd::Field& field, const std::string& before) {
  CacheField(field);
  conf::Value& value = data_.content->values[field.index()];
  const size_t end = value.end + value.quoted;
  value = {"", end, end, None, None, false, before};
}

bool Cf::CacheLine(const std::string& end) {
  const auto& fields = data_.set->fields();
  const auto field = std::find_if(fields.begin(), fields.end(), [this](auto* known) { return Is(known->name()); });
  if (field == fields.end()) return false;
  const size_t word = data_.current.begin;
  if (end.empty()) {
    Rest();
  } else if (!Until(end)) {
    return false;
  }
  CacheField(**field);
  conf::Value& value = data_.content->values[(*field)->index()];
  std::tie(value.line, value.line_end) = TakeSpan(word, !end.empty());
  return true;
}

void Cf::SetInsertPos() {
  data_.record->insert = std::min(LineStart(data_.text, data_.current.begin), data_.size);
}

void Cf::EndHere() {
  data_.ends_here = true;
}

// From a word to what was read last: whole lines where nothing else stands in them. Else it may end within one; what
// begins there leaves the line's end to the others.
std::pair<size_t, size_t> Cf::TakeSpan(size_t word, bool in_line) {
  const size_t begin = LineStart(data_.text, word);
  const bool whole = begin == 0 || data_.text[begin - 1] == '\n';
  const bool part = in_line && !(whole && data_.IsLastInLine());
  if (!part) SkipLine();
  const size_t end = data_.Position();
  const bool line_end = end > begin && data_.text[end - 1] == '\n';
  return {part ? word : begin, end - (line_end && (part || !whole))};
}

bool Cf::ParseSlaves() {
  const auto& slaves = data_.set->slaves_;
  data_.content->slaves.resize(slaves.size());
  for (size_t i = 0; i < slaves.size(); ++i) {
    if (Offer(*slaves[i], data_.content->slaves[i])) return true;
  }
  return false;
}

// Lets a set read a record at the current word. Otherwise the reader stands there again.
bool Cf::Offer(const ConfDataSet& set, std::vector<conf::Record>& records) {
  conf::Record record;
  conf::Record::Content content;
  const size_t word = data_.current.begin - data_.current.quoted;
  const auto outer = std::tuple(data_.set, data_.record, data_.content, data_.ends_here, data_.reads);
  data_.set = &set;
  data_.record = &record;
  data_.content = &content;
  data_.ends_here = false;
  data_.input.CloneMarker();

  const bool taken = set.Parse(*this);
  if (taken) {
    std::tie(record.begin, record.end) = TakeSpan(word, data_.ends_here);
    if (record.insert == None) record.insert = record.end;
    content.values.resize(set.fields().size());
    for (conf::Value& value : content.values) {
      for (size_t* place : {&value.begin, &value.end, &value.line, &value.line_end})
        if (*place != None) *place -= record.begin;
    }
    content.slaves.resize(set.slaves_.size());
    const auto whole = std::make_shared<conf::Record::Content>(std::move(content));
    record.content = whole;
    if (!whole->values.empty()) whole->key = set.KeyVal(RecordPtr(record));
    records.push_back(std::move(record));
    if (data_.marked) data_.input.DropMarker();
    data_.input.DropMarker();
    data_.marked = false;
  } else if (data_.reads == std::get<4>(outer)) {
    data_.input.DropMarker();
  } else {
    if (data_.marked) data_.input.BackToMarker();
    data_.input.BackToMarker();
    data_.marked = false;
    Next();
  }
  std::tie(data_.set, data_.record, data_.content, data_.ends_here, std::ignore) = outer;
  return taken;
}

namespace conf {

// Reads on from the last stop, to the end or to a stop that is enough.
void Document::Read(const std::function<bool(const Stop&)>& enough) {
  const Stop from = stops_.back();
  Cf::Data data(*format, text.substr(from.position));
  Cf cf(data);
  const auto& [open, close] = format->sections;
  for (size_t depth = from.depth; cf.Next();) {
    bool taken = false;
    for (size_t i = 0; i < records.size() && !taken; ++i) {
      taken = cf.Offer(*format->kinds[i].parser, records[i]);
      if (!taken) continue;
      records[i].back().in_section = depth > 0;
      Move(records[i].back(), from.position);
    }
    if (!taken) {
      if (!close.empty() && cf.token().starts_with(close)) {
        depth -= depth > 0;
      } else if (!open.empty() && cf.token().starts_with(open)) {
        ++depth;
      }
      cf.SkipLine();
    }
    if (!data.IsFreshLine()) continue;
    stops_.push_back({from.position + data.Position(), std::max(from.seen, from.position + data.memory.Seen()), depth});
    if (enough(stops_.back())) return;
  }
}

std::optional<Record> Document::ReadRecord(const Format& format, const ConfDataSet& set, const std::string& text) {
  Cf::Data data(format, text);
  Cf cf(data);
  Records found;
  if (!cf.Next() || !cf.Offer(set, found) || cf.Next()) return {};
  return found[0];
}

}  // namespace conf
