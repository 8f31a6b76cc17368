#pragma once
#include <libaxo/axotypes.h>

#include <string>
#include <vector>

namespace axo_template {

/// What follows "if" or "elif":
///
///   $SSL                           the variable exists, be it empty
///   $SSL == on    $BUNDLE != ""    also < and >; texts are compared, and any other operator is false
///   $A == 1 and $B == 2            or all of them with "or"; where both words occur, the first comparison decides
///
/// In a comparison a variable that doesn't exist stands for its own name.
class Condition {
 public:
  /// The statement with its keyword.
  Condition(const std::string& statement, const StringMap& values);
  bool Result() const;

 private:
  struct Expression {
    std::string lvalue;
    std::string rvalue;
    std::string m_sign;
  };
  std::string Operand(const std::string& word, bool lookUp) const;
  bool Holds(std::string comparison) const;

  std::string expression;
  StringMap values;
};

/// The open if-blocks, each with the states of its branches so far. No branch inside a skipped one is taken.
class BoolStackTape {
 public:
  bool IsEmpty() const { return blocks_.empty(); }
  /// Whether a line that comes now is in force.
  bool Active() const { return blocks_.empty() || blocks_.back().back(); }

  // Each gives the new branch's state.
  bool If(bool condition);
  /// Gives way only to the branch right before it.
  bool Elif(bool condition);
  /// A block must be open.
  bool Else();
  void Endif();

  /// A further branch of the innermost block, if there is one.
  void Append(const bool& state);

 private:
  bool Enclosing() const { return blocks_.size() < 2 || blocks_[blocks_.size() - 2].back(); }

  std::vector<std::vector<bool>> blocks_;
};

}  // namespace axo_template
