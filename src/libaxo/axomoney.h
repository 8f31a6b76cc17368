#pragma once
#include <compare>
#include <concepts>
#include <cstdint>
#include <iosfwd>
#include <string>

namespace axo_money {

/// A sum of money, exact to four decimal places. Nothing rounds to cents but the three functions that say so.
class Money {
 public:
  /// Steps in one unit.
  static constexpr int64_t Precision = 10000;

  Money() = default;
  template <std::integral T>
  Money(T units) : amount_(int64_t(units) * Precision) {}
  Money(double units);
  /// Never fails: reads as far as the text is a number, at most four decimals.
  explicit Money(std::string text);

  // Whole units, cut towards zero.
  int AsInt() const { return int(amount_ / Precision); }
  long long AsLong() const { return amount_ / Precision; }
  double AsDouble() const { return double(amount_) / Precision; }
  /// With two decimals, or four where two do not hold it.
  std::string AsString() const;

  /// To the nearest cent, halves away from zero.
  Money& Round();
  /// To the next cent away from zero.
  Money& HigherRound();
  /// To the next cent towards zero.
  Money& LowerRound();

  Money& operator+=(const Money& other);
  Money& operator-=(const Money& other);
  Money& operator*=(const Money& other);
  Money& operator/=(const Money& other);
  // Factors and divisors with more than four decimals keep them.
  template <std::floating_point T>
  Money& operator*=(T factor) {
    return Scale(double(amount_) * factor);
  }
  template <std::floating_point T>
  Money& operator/=(T divisor) {
    return Scale(double(amount_) / divisor);
  }

  auto operator<=>(const Money&) const = default;
  template <std::floating_point T>
  bool operator<(T units) const {
    return double(amount_) < units * Precision;
  }
  template <std::floating_point T>
  bool operator>(T units) const {
    return double(amount_) > units * Precision;
  }

 private:
  Money& Scale(double steps);
  int64_t amount_ = 0;
};

inline Money operator+(Money a, const Money& b) {
  return a += b;
}
inline Money operator-(Money a, const Money& b) {
  return a -= b;
}
inline Money operator*(Money a, const Money& b) {
  return a *= b;
}
inline Money operator/(Money a, const Money& b) {
  return a /= b;
}
template <std::floating_point T>
Money operator*(Money a, T factor) {
  return a *= factor;
}
template <std::floating_point T>
Money operator/(Money a, T divisor) {
  return a /= divisor;
}

std::ostream& operator<<(std::ostream& out, const Money& money);

}  // namespace axo_money
