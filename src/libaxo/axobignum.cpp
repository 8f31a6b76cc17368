/*
 * Wraps OpenSSL's BIGNUM as a whole number of any size with the usual operators. Each Int owns one
 * Data, which owns the BIGNUM, so copies are independent. Compound operators change the number in
 * place and the binary ones work on a copy through them. Results of OpenSSL calls go through Need,
 * which turns a failure into an exception.
 */
#include <libaxo/axobignum.h>
#include <libaxo/axoerr.h>
#include <openssl/bn.h>

#include <new>
#include <stdexcept>

namespace axo_bignum {

// A number may be secret, so its memory is wiped.
struct Int::Data {
  BIGNUM* number = BN_new();

  Data() {
    if (!number) throw std::bad_alloc();
  }
  Data(const Data&) = delete;
  Data& operator=(const Data&) = delete;
  ~Data() { BN_clear_free(number); }
};

namespace {

// The arithmetic fails only for want of memory.
void Need(int done) {
  if (!done) throw std::bad_alloc();
}

// Working memory for multiplication, division and powers. As a temporary argument it lives until
// the whole statement is done, and is freed also when Need throws.
class Scratch {
 public:
  Scratch() : context_(BN_CTX_new()) { Need(context_ != nullptr); }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;
  ~Scratch() { BN_CTX_free(context_); }
  operator BN_CTX*() const { return context_; }

 private:
  BN_CTX* context_;
};

// Keeps a leading minus and the digits after it: "12abc" becomes "12", "-7.5" becomes "-7", "abc"
// becomes empty.
std::string removeTrailingSymbols(const std::string& text) {
  const size_t sign = !text.empty() && text[0] == '-';
  return text.substr(0, text.find_first_not_of("0123456789", sign));
}

}  // namespace

Int::Int() : data_(std::make_unique<Data>()) {}

Int::Int(const char* text) : Int(std::string(text)) {}

Int::Int(const std::string& text) : Int() {
  const std::string digits = removeTrailingSymbols(text);
  // Text without digits leaves the zero of a new BIGNUM. Passed on, it would make BN_dec2bn fail,
  // and Need would report that as a lack of memory.
  if (!digits.empty() && digits != "-") Need(BN_dec2bn(&data_->number, digits.c_str()));
}

Int::Int(const Int& other) : Int() {
  *this = other;
}

Int& Int::operator=(const Int& other) {
  Need(BN_copy(data_->number, other.data_->number) != nullptr);
  return *this;
}

Int::~Int() = default;

// Most significant byte first, without a sign: the bytes 01 02 give 258. The size must fit into an
// int.
Int& Int::SetBe(const char* bytes, size_t size) {
  Need(BN_bin2bn(reinterpret_cast<const unsigned char*>(bytes), static_cast<int>(size), data_->number) != nullptr);
  return *this;
}

// Least significant byte first: 01 02 give 513. The bytes hold the absolute value, not a two's
// complement, and the sign comes separately; zero never gets one.
Int& Int::Set(const char* bytes, size_t size, bool negative) {
  Need(BN_lebin2bn(reinterpret_cast<const unsigned char*>(bytes), static_cast<int>(size), data_->number) != nullptr);
  BN_set_negative(data_->number, negative);
  return *this;
}

Int& Int::operator+=(const Int& other) {
  Need(BN_add(data_->number, data_->number, other.data_->number));
  return *this;
}

Int& Int::operator-=(const Int& other) {
  Need(BN_sub(data_->number, data_->number, other.data_->number));
  return *this;
}

Int& Int::operator*=(const Int& other) {
  Need(BN_mul(data_->number, data_->number, other.data_->number, Scratch()));
  return *this;
}

Int& Int::operator/=(const Int& other) {
  return Divide(other, true);
}

Int& Int::operator%=(const Int& other) {
  return Divide(other, false);
}

Int& Int::Divide(const Int& other, bool quotient) {
  // Checked first, since BN_div would fail as well and Need would take it for a lack of memory.
  if (BN_is_zero(other.data_->number)) throw std::logic_error("Zero division");
  // The result gets a number of its own, so dividing by itself works and a failure leaves this one
  // unchanged. BN_div rounds toward zero and the remainder has the dividend's sign: -7 by 2 gives
  // -3 and -1.
  Int result;
  BIGNUM* number = result.data_->number;
  Need(BN_div(quotient ? number : nullptr, quotient ? nullptr : number, data_->number, other.data_->number, Scratch()));
  // The old number goes to the local result, whose destructor wipes it.
  data_.swap(result.data_);
  return *this;
}

Int& Int::operator++() {
  Need(BN_add(data_->number, data_->number, BN_value_one()));
  return *this;
}

Int& Int::operator--() {
  Need(BN_sub(data_->number, data_->number, BN_value_one()));
  return *this;
}

Int Int::operator++(int) {
  Int old(*this);
  ++*this;
  return old;
}

Int Int::operator--(int) {
  Int old(*this);
  --*this;
  return old;
}

int Int::cmp(const Int& a, const Int& b) {
  // Signs count: negative, zero or positive as a is less than, equal to or greater than b.
  return BN_cmp(a.data_->number, b.data_->number);
}

Int Int::pow(const Int& base, const Int& exponent) {
  // The result is a whole number, so a negative exponent has no answer here. An exponent of 0
  // gives 1.
  axo_err::Assert(!BN_is_negative(exponent.data_->number), "Can not power into negative degree");
  Int result;
  Need(BN_exp(result.data_->number, base.data_->number, exponent.data_->number, Scratch()));
  return result;
}

std::string Int::Str() const {
  char* digits = BN_bn2dec(data_->number);
  Need(digits != nullptr);
  const std::string result(digits);
  // The text belongs to OpenSSL's allocator and has to go back there, after it has been copied.
  OPENSSL_free(digits);
  return result;
}

Int operator+(const Int& a, const Int& b) {
  // The copy takes the change, so neither operand is altered; the operators below do the same.
  return Int(a) += b;
}
Int operator-(const Int& a, const Int& b) {
  return Int(a) -= b;
}
Int operator*(const Int& a, const Int& b) {
  return Int(a) *= b;
}
Int operator/(const Int& a, const Int& b) {
  return Int(a) /= b;
}
Int operator%(const Int& a, const Int& b) {
  return Int(a) %= b;
}

}  // namespace axo_bignum
