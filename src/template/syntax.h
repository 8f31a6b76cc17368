#pragma once
#include <libaxo/axotypes.h>

#include <list>
#include <string>

namespace axo_template {

/// A linked list, because the view and the groups keep iterators while lines come and go around them.
using LineList = std::list<std::string>;
using LineIterator = LineList::iterator;
using LineGroup = std::list<LineIterator>;

/// A configuration file as its lines, and what a line means to the server that reads it.
class BaseConfig {
 public:
  /// Keeps every line but the empty ones, as it is.
  explicit BaseConfig(const std::string& text);
  virtual ~BaseConfig() = default;
  BaseConfig(const BaseConfig&) = delete;
  BaseConfig& operator=(const BaseConfig&) = delete;

  LineList& GetList() { return lines_; }
  /// The lines that aren't empty, without a final line feed.
  std::string Str() const;

  LineIterator AppendParam(LineIterator pos, const std::string& line) { return lines_.insert(pos, line); }
  LineIterator RemoveParam(LineIterator pos) { return lines_.erase(pos); }
  LineIterator RemoveParam(LineIterator first, LineIterator last) { return lines_.erase(first, last); }
  void ChangeParam(LineIterator pos, const std::string& line);

  virtual bool StartsSection(const std::string& line) const = 0;
  virtual bool EndedSection(const std::string& line) const = 0;
  virtual std::string GetCommentChar() const = 0;
  virtual std::string GetTermChar() const { return {}; }

  /// The directives that tell apart sections with the same start line, and a section's name made of that line and
  /// theirs (by directive).
  virtual void GetIdentParams(StringSet&) const {}
  virtual std::string MakeSectionPath(const std::string& element, const StringMap& ident) const;

  /// Constant directives are found by their name, whatever their value.
  virtual bool IsConstExpression(const std::string& line) const = 0;
  virtual std::string GetKeyFieldConstParam(const std::string& line) const = 0;

  // Grouped directives: all their lines in a section are one setting. New lines go before `pos`. Lines that must go
  // are added to `removed`, and the caller erases them.

  virtual bool IsUniqueParam(const std::string&) const { return false; }
  /// Takes a line of the file into its group and gives `pos`; or erases it, when another line has taken its words,
  /// and gives the next one.
  virtual LineIterator RegisterUniqueParam(const std::string& /*path*/, LineIterator& pos) { return pos; }
  /// Gives the last new line, or `pos` when the group had it all.
  virtual LineIterator AppendUniqueParam(const std::string& /*path*/, LineIterator pos, const std::string& /*line*/) {
    return pos;
  }
  virtual void RemoveUniqueParam(const std::string& /*path*/, const std::string& /*line*/, bool /*all*/,
                                 LineGroup& /*removed*/) {}
  virtual void ChangeUniqueParam(const std::string& /*path*/, LineIterator& /*pos*/, const std::string& /*line*/,
                                 LineGroup& /*removed*/) {}
  /// Drops the groups of a section that is removed or renamed.
  virtual void ForgetUniqueParams(const std::string& /*path*/) {}

 private:
  LineList lines_;
};

}  // namespace axo_template
