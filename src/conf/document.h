#pragma once
#include <conf/dataset.h>
#include <libaxo/axotoken.h>

#include <memory>
#include <optional>
#include <string>
#include <typeindex>
#include <utility>
#include <vector>

namespace conf {

inline constexpr size_t None = std::string::npos;

/// A field's value, and where it stands.
struct Value {
  std::string text;
  size_t begin = None, end = None;      // none: the record doesn't have it
  size_t line = None, line_end = None;  // the lines that are only there for it
  bool quoted = false;                  // the characters around it are quotes
  std::string before;                   // has to come before it when it is no longer empty

  bool IsHere() const { return begin != None; }
};

struct Record {
  std::vector<Value> values;
  std::vector<std::vector<Record>> slaves;
  size_t begin = 0, end = 0;
  size_t insert = None;     // where it takes new lines
  bool in_section = false;  // of which nobody knows when it holds
};
using Records = std::vector<Record>;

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

/// A text and the records in it, never changed either.
struct Document {
  Document(std::shared_ptr<const Format> format, std::string text);
  /// A text that is one record of a set; none when it isn't.
  static std::optional<Record> ReadRecord(const Format& format, const ConfDataSet& set, const std::string& text);

  std::shared_ptr<const Format> format;
  std::string text;
  std::vector<Records> records;  // of each kind
};

}  // namespace conf
