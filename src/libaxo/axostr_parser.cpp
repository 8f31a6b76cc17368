#include <libaxo/axostr_parser.h>

namespace str {

bool SimpleParser::First() {
  position_ = next_ = 0;
  begin_ = kNone;
  started_ = eof_ = false;
  return Next();
}

bool SimpleParser::Eof() const {
  return eof_;
}

std::string SimpleParser::GetLine() {
  if (eof_) return "";
  position_ = next_;
  // An empty text has one line, which is empty.
  if (started_ && position_ >= text_.size()) {
    eof_ = true;
    return "";
  }
  started_ = true;
  const size_t end = text_.find('\n', position_);
  next_ = end == kNone ? text_.size() : end + 1;
  return text_.substr(position_, end == kNone ? kNone : end - position_);
}

void SimpleParser::SetBegin() {
  begin_ = position_;
}

void SimpleParser::DropBegin() {
  begin_ = kNone;
}

size_t SimpleParser::length(size_t from) const {
  return next_ - from;
}

void SimpleParser::Delete() {
  ReplaceEntry("");
}

void SimpleParser::Save() {
  ReplaceEntry(Str());
}

void SimpleParser::ReplaceEntry(const std::string& with) {
  const size_t start = begin_ == kNone ? position_ : begin_;
  text_.replace(start, length(start), with);
  position_ = start;
  next_ = start + with.size();
}

void SimpleParser::Insert() {
  if (position_ >= text_.size()) {
    // A last line without its end must not run into the new one.
    if (!text_.empty() && text_.back() != '\n') text_ += '\n';
    position_ = text_.size();
  }
  text_.insert(position_, Str());
  position_ = next_ = text_.size();
  eof_ = true;
}

}  // namespace str
