#pragma once
#include <conf/dataset.h>

#include <string>

/// What a record class reads its text with: the file, cut into words by the rules of its kind.
///
/// The reader stands at a word, or at a longer value that was taken as one. A record ends with the line of the word at
/// which Parse leaves it.
///
///   bool Iface::Parse(Cf& cf) const {
///     if (cf.token() != "iface" || !cf.NextInLine()) return false;
///     cf.CacheField(name);
///     cf.SkipLine();
///     while (cf.Next()) {
///       if (IsHeader(cf.token())) {
///         cf.BackToken();
///         break;
///       }
///       if (!cf.ParseSlaves() && !cf.CacheLine()) cf.SkipLine();
///     }
///     return true;
///   }
class Cf {
 public:
  const std::string& token() const;
  /// Whether it is this name, as the file writes names.
  bool Is(const std::string& name) const;
  /// Whether its line begins with it, without a blank.
  bool AtLineStart() const;

  /// Steps to the next word, over comments and line ends. False at the end of the file.
  bool Next();
  /// The same within the line. Without one the current value is empty, at the place where it can be filled in.
  bool NextInLine();
  /// Takes all that is left of the line, without the blanks, comments and quotes around it; with an end, what comes
  /// before that word. False, and nothing is read, when the end isn't in this line.
  bool Rest(const std::string& end = {});
  /// The same with the current word.
  bool Line(const std::string& end = {});
  /// Takes all up to that word, over line ends, without the blanks around it. False, and nothing is read, when it never
  /// comes or the other word comes first.
  bool Until(const std::string& end, const std::string& unless = {});
  void SkipLine();
  /// Gives back what was read last, once after each read. The next read begins there again.
  void BackToken();

  /// Makes the current value that of a field; or a part of it.
  void CacheField(const dd::Field& field);
  void CacheField(const dd::Field& field, size_t from, size_t length);
  /// A field that isn't there. When it is set, it is put behind the current value, with the text before it.
  void CacheMissing(const dd::Field& field, const std::string& before);
  /// A field with lines of its own: the current word is its name, the rest of the line its value, or all up to the word
  /// `end`, behind which the line may go on. False when no field is called so, and then nothing is read.
  bool CacheLine(const std::string& end = {});
  /// Offers the current word to the sets inside this one. When one takes it, its last line is read to the end, unless
  /// the record ended before.
  bool ParseSlaves();

  /// New lines of this record go before the line of the current word. Without it they follow its last one.
  void SetInsertPos();
  /// The record ends with what was read last, and not with the line.
  void EndHere();

 private:
  friend struct conf::Document;
  struct Data;
  explicit Cf(Data& data) : data_(data) {}
  bool Offer(const ConfDataSet& set, std::vector<conf::Record>& records);
  std::pair<size_t, size_t> TakeSpan(size_t word, bool in_line);
  Data& data_;
};
