/*
 * Keeps amounts as whole steps of 1/10000 unit. Arithmetic between two amounts runs in 128 bits
 * and ends in Fit, which stops at the limits of int64_t instead of wrapping. Floating-point values
 * go through Scale, and the rounding functions all finish in LowerRound.
 */
#include <libaxo/axolog.h>
#include <libaxo/axomoney.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <limits>
#include <ostream>

namespace axo_money {
namespace {

axo_log::Module logger("libaxo", "core");

__extension__ using Wide = __int128;

constexpr int64_t kCent = Money::Precision / 100;

/// The nearest amount that can be held.
int64_t Fit(Wide steps) {
  using Limits = std::numeric_limits<int64_t>;
  return int64_t(std::clamp<Wide>(steps, Limits::min(), Limits::max()));
}

}  // namespace

Money::Money(double units) {
  Scale(units * Precision);
}

Money::Money(std::string text) {
  // The sign is taken off first, since the units of "-0.50" are zero and could not carry it.
  const bool negative = str::StartsWith(text, "-");
  if (negative) text.erase(0, 1);
  const std::string units = str::GetWord(text, '.');
  // Pads or cuts to four digits without rounding: "5" becomes 5000 steps, "12345" becomes 1234.
  text.resize(4, '0');
  if (units.size() > 16 && logger.Check(axo_log::WARNING)) {
    logger.Write(axo_log::WARNING, "money value '%s' too long", units.c_str());
  }
  const Wide steps = Wide(str::Int64(units)) * Precision + str::Int(text);
  amount_ = Fit(negative ? -steps : steps);
}

std::string Money::AsString() const {
  const char* sign = amount_ < 0 ? "-" : "";
  // Made unsigned before it is negated, because the lowest int64_t has no positive counterpart.
  const uint64_t steps = amount_ < 0 ? -uint64_t(amount_) : amount_;
  const unsigned long long units = steps / Precision, fraction = steps % Precision;
  if (fraction % kCent == 0) return str::Format("%s%llu.%02llu", sign, units, fraction / kCent);
  return str::Format("%s%llu.%04llu", sign, units, fraction);
}

Money& Money::Round() {
  // 149 steps become 199 and are cut to 100; 150 become 200 and stay.
  amount_ += amount_ < 0 ? -kCent / 2 : kCent / 2;
  return LowerRound();
}

Money& Money::HigherRound() {
  amount_ += amount_ < 0 ? 1 - kCent : kCent - 1;
  return LowerRound();
}

Money& Money::LowerRound() {
  // The remainder has the sign of the amount, so -150 becomes -100.
  amount_ -= amount_ % kCent;
  return *this;
}

Money& Money::operator+=(const Money& other) {
  amount_ = Fit(Wide(amount_) + other.amount_);
  return *this;
}

Money& Money::operator-=(const Money& other) {
  amount_ = Fit(Wide(amount_) - other.amount_);
  return *this;
}

Money& Money::operator*=(const Money& other) {
  // The product contains Precision twice: 20000 * 15000 / 10000 is 30000, or 2 * 1.5 = 3.
  amount_ = Fit(Wide(amount_) * other.amount_ / Precision);
  return *this;
}

Money& Money::operator/=(const Money& other) {
  // Multiplied first to keep the decimals: 1 / 4 is 10000 * 10000 / 40000 = 2500 steps.
  amount_ = Fit(Wide(amount_) * Precision / other.amount_);
  return *this;
}

Money& Money::Scale(double steps) {
  // 0.29 units are 2899.9999999999995 steps: the push keeps the step that the binary form has lost.
  constexpr double push = 1e-6f;
  amount_ = int64_t(steps + (steps < 0 ? -push : push));
  return *this;
}

std::ostream& operator<<(std::ostream& out, const Money& money) {
  return out << money.AsString();
}

}  // namespace axo_money
