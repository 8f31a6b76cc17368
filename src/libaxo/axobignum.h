#pragma once
#include <memory>
#include <string>

namespace axo_bignum {

/// A whole number of any size, copied by value.
class Int {
 public:
  Int();
  /// The number that the text starts with: a "-" or nothing, then digits. Zero when there is none.
  Int(const char* text);
  Int(const std::string& text);
  Int(const Int& other);
  Int& operator=(const Int& other);
  ~Int();

  /// Takes the value of bytes, most significant first.
  Int& SetBe(const char* bytes, size_t size);
  /// Takes the value of bytes, least significant first, and a sign.
  Int& Set(const char* bytes, size_t size, bool negative);

  /// Division cuts towards zero; the remainder has the sign of the dividend. Both throw std::logic_error for a divisor
  /// of zero and then leave the number as it was.
  Int& operator+=(const Int& other);
  Int& operator-=(const Int& other);
  Int& operator*=(const Int& other);
  Int& operator/=(const Int& other);
  Int& operator%=(const Int& other);
  Int& operator++();
  Int& operator--();
  Int operator++(int);
  Int operator--(int);

  /// -1, 0 or 1: a is smaller than b, equal or larger.
  static int cmp(const Int& a, const Int& b);
  static Int pow(const Int& base, const Int& exponent);

  /// Decimal text.
  std::string Str() const;

 private:
  Int& Divide(const Int& other, bool quotient);

  struct Data;
  std::unique_ptr<Data> data_;
};

Int operator+(const Int& a, const Int& b);
Int operator-(const Int& a, const Int& b);
Int operator*(const Int& a, const Int& b);
Int operator/(const Int& a, const Int& b);
Int operator%(const Int& a, const Int& b);

}  // namespace axo_bignum
