#pragma once
#include <string>

namespace axo_template {

struct NullValue {};

/// A text, or null. The empty text is a value like any other; null says that there is none.
class Value {
 public:
  Value() = default;
  Value(const std::string& text) : text_(text) {}
  Value(const char* text) : text_(text) {}
  Value(const NullValue&) : null_(true) {}

  Value& operator=(const char* text) { return *this = Value(text); }
  Value& operator=(const NullValue& null) { return *this = Value(null); }

  /// Empty for null.
  std::string Str() const { return text_; }
  std::string& Str() { return text_; }
  bool IsNull() const { return null_; }

 private:
  std::string text_;
  bool null_ = false;
};

}  // namespace axo_template
