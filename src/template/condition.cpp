/*
 * Evaluates the conditions of template statements and remembers which branches are switched on.
 * Condition cuts off the statement's first word, splits the rest at "or" or "and" and compares
 * words as text. BoolStackTape keeps one row of branch states for each open block: If adds a row,
 * Elif and Else add to the last one, and Endif drops it.
 */
#include <template/condition.h>
#include <template/private.h>

#include <algorithm>

namespace axo_template {

Condition::Condition(const std::string& statement, const StringMap& values)
    : expression(str::Trim(statement)), values(values) {
  str::GetWord(expression, ' ');
  str::inpl::Trim(expression);
}

std::string Condition::Operand(const std::string& word, bool lookUp) const {
  std::string text = str::Replace(word, "\"\"", "");
  if (!text.starts_with('$')) return text;
  const auto found = values.find(text.erase(0, 1));
  // A name without a value stays as the bare name: "$a" gives "1" if a is 1, and "a" if it is
  // unknown.
  return lookUp && found != values.end() ? found->second : text;
}

bool Condition::Holds(std::string comparison) const {
  const std::string left = str::GetWord(comparison);
  const std::string sign = str::GetWord(comparison);
  const std::string right = str::GetWord(comparison);
  // With no right side the left one stays a name, since the question is then whether it exists at
  // all. The check uses the word as written, so in $a == "" the right side counts as present and a
  // is looked up.
  const Expression e{Operand(left, !right.empty()), Operand(right, true), sign};
  AXO_DEBUG(logger, "lvalue %s, m_sign %s, rvalue %s", e.lvalue.c_str(), e.m_sign.c_str(), e.rvalue.c_str());

  if (e.m_sign.empty()) return values.contains(e.lvalue);
  if (e.m_sign == "==") return e.lvalue == e.rvalue;
  if (e.m_sign == "!=") return e.lvalue != e.rvalue;
  // Compared as text, so "10" is less than "9".
  if (e.m_sign == ">") return e.lvalue > e.rvalue;
  return e.m_sign == "<" && e.lvalue < e.rvalue;
}

bool Condition::Result() const {
  const bool hasOr = expression.find(" or ") != expression.npos;
  const bool hasAnd = expression.find(" and ") != expression.npos;
  const auto parts = str::Split<StringList>(expression, hasOr ? " or " : " and ");
  if (parts.empty()) return false;
  if (hasOr && hasAnd) return Holds(parts.front());
  const auto holding = std::ranges::count_if(parts, [&](const std::string& part) { return Holds(part); });
  return hasOr ? holding > 0 : holding == std::ssize(parts);
}

void BoolStackTape::Append(const bool& state) {
  if (!blocks_.empty()) blocks_.back().push_back(state);
  AXO_DEBUG(logger, "Append '%s' into stack", Word(state));
}

bool BoolStackTape::If(bool condition) {
  const bool state = condition && Active();
  blocks_.push_back({state});
  return state;
}

bool BoolStackTape::Elif(bool condition) {
  const bool state = condition && Enclosing() && (IsEmpty() || !Active());
  Append(state);
  return state;
}

bool BoolStackTape::Else() {
  if (blocks_.size() > 1) AXO_DEBUG(logger, "Prev-stack value '%s'", Word(Enclosing()));
  // Looks at all earlier branches of the block, not just the last: after false, true, false it
  // stays off.
  const bool state = Enclosing() && std::ranges::count(blocks_.back(), true) == 0;
  Append(state);
  return state;
}

void BoolStackTape::Endif() {
  if (!blocks_.empty()) blocks_.pop_back();
}

}  // namespace axo_template
