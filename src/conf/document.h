#pragma once
#include <conf/dataset.h>
#include <libaxo/axotoken.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <typeindex>
#include <utility>
#include <vector>

namespace conf {

inline constexpr size_t None = std::string::npos;

/// A field's value, and where it stands in its record.
struct Value {
  std::string text;
  size_t begin = None, end = None;      // none: the record doesn't have it
  size_t line = None, line_end = None;  // the lines that are only there for it
  bool quoted = false;                  // the characters around it are quotes
  std::string before;                   // has to come before it when it is no longer empty

  bool IsHere() const { return begin != None; }
};

struct Record {
  struct Content {
    std::vector<Value> values;
    std::vector<std::vector<Record>> slaves;
    std::string key;  // what its set finds it by
  };
  const std::vector<Value>& values() const { return content->values; }
  const std::vector<std::vector<Record>>& slaves() const { return content->slaves; }
  const std::string& key() const { return content->key; }

  std::shared_ptr<const Content> content;  // shared by the versions of a file
  size_t begin = 0, end = 0;
  size_t insert = None;     // where it takes new lines
  bool in_section = false;  // of which nobody knows when it holds
};
using Records = std::vector<Record>;

/// Gives a record the places that it has when so many more characters stand before it.
void Move(Record& record, std::ptrdiff_t distance);

struct Kind {
  std::type_index type;
  std::shared_ptr<const ConfDataSet> parser;
  ConfDataSet* (*make)();
};

/// What a class of files knows about them. It doesn't change: a class that learns more gets another one.
struct Format {
  std::shared_ptr<axo_token::Params> rules;
  std::string marks, quotes;
  std::pair<std::string, std::string> sections;
  bool joined_lines, any_case;
  std::vector<Kind> kinds;
};

/// How many characters are the same in two texts: at their start, and of the others at their end.
std::pair<size_t, size_t> SameEnds(const std::string& a, const std::string& b);

/// A text and the records in it, never changed either.
struct Document {
  Document(std::shared_ptr<const Format> format, std::string text);
  /// The same for another version of a text, of which only the place that differs is read.
  Document(const Document& before, std::string text);
  /// A text that is one record of a set; none when it isn't.
  static std::optional<Record> ReadRecord(const Format& format, const ConfDataSet& set, const std::string& text);

  std::shared_ptr<const Format> format;
  std::string text;
  std::vector<Records> records;  // of each kind

 private:
  // The start of a line between two records, from which reading can go on as if the file began there.
  struct Stop {
    size_t position = 0;
    size_t seen = 0;   // the records before it depend on so much of the text; its end counts as a character
    size_t depth = 0;  // of sections
  };
  void Read(const std::function<bool(const Stop&)>& enough);

  std::vector<Stop> stops_{Stop()};
};

}  // namespace conf
