#pragma once
#include <string>

#include <libaxo/axostr.h>

/// Checks of values from outside. Each answers whether the value is good, and rewrites a good one into its normal form:
/// validate first, then store what the value has become. None of them throws for a bad value, and a bad value stays as
/// it was unless its comment says otherwise. "Empty passes" where nothing else is said about it.
namespace test {

// Text, numbers and names.

bool NotEmpty(std::string& value);
/// Decimal digits only.
bool Numeric(std::string& value);
bool AsciiPrintable(std::string& value);
/// At most 256 bytes, without control characters and those that mean something to a shell or a path.
bool FileName(std::string& value);
/// File names between slashes; not empty. Runs of "/" become one. It says nothing about where the path leads.
bool Path(std::string& value);
/// File names between blanks. They come back sorted, each once.
bool FileNameList(std::string& value);
/// Name of a system user or group; not empty. Comes back in lower case.
bool UnixUserName(std::string& value);
/// Anything that axo_date::Date reads. Comes back as YYYY-MM-DD.
bool Date(std::string& value);
/// Always good; loses its carriage returns.
bool MultiLine(std::string& value);
/// Digits between dots, such as a version.
bool DotNumberSequence(std::string& value);

// Names on the network; none may be empty.

/// Two labels or more, or a reverse zone. Comes back in its lower-case ASCII form without outer dots.
bool Domain(std::string& value);
/// One label or more, also with "_", for a record inside a zone; "@" is the zone itself. Keeps one dot at its end.
bool SubDomain(std::string& value);
/// A record name that may begin with "*.", or a classless reverse name.
bool DomainRecordName(std::string& value);
/// "." for none, or a SubDomain.
bool SrvRecordTarget(std::string& value);
bool HostName(std::string& value);
bool Email(std::string& value);
/// Any scheme; the host comes back readable, in Unicode.
bool Url(std::string& value);
/// "key NAME". The value is trimmed in any case.
bool TsigKey(std::string& value);

bool isAlphaDigit(unsigned char c);
bool isDomainLabel(const std::string& label);
bool isTopLabel(const std::string& label);

// Addresses; none may be empty. They come back as the system writes them.

bool Ip4(std::string& value);
bool Ip6(std::string& value);
bool Ip(std::string& value);
/// ADDRESS/PREFIX.
bool Net(std::string& value);
bool NetMask6(std::string& value);
/// A prefix length, or a mask such as 255.255.255.0.
bool NetMask4(std::string& value);
bool NetMask(std::string& value);
/// ADDRESS, ADDRESS/PREFIX or FIRST-LAST.
bool IpRange(std::string& value);
/// Six pairs of hexadecimal digits. Comes back as AA:BB:CC:DD:EE:FF.
bool Mac(std::string& value);

/// Exact membership. The set must outlive it.
class InEnum {
 public:
  explicit InEnum(const str::Enum& names) : names_(&names) {}
  bool operator()(std::string& value) const { return names_->Has(value); }

 private:
  const str::Enum* names_;
};

// Combinations, themselves checks: test::Trim<&test::Numeric>.

/// Cuts blanks off both ends first, and keeps them off whatever F says.
template <auto F>
bool Trim(std::string& value) {
  str::inpl::Trim(value);
  return F(value);
}

template <auto F>
bool NotEmptyAnd(std::string& value) {
  return !value.empty() && F(value);
}

template <auto F>
bool EmptyOr(std::string& value) {
  return value.empty() || F(value);
}

template <auto F, auto G>
bool Or(std::string& value) {
  return F(value) || G(value);
}

/// Asks F without letting it change the value.
template <auto F>
bool Const(const std::string& value) {
  std::string copy = value;
  return F(copy);
}

/// "*", or a name that F accepts below any number of "*.". If F refuses the name, the value is left without them.
template <auto F>
bool WithAster(std::string& value) {
  size_t begin = 0;
  while (begin + 2 < value.size() && value.compare(begin, 2, "*.") == 0) begin += 2;
  if (value.compare(begin, std::string::npos, "*") == 0) return true;
  const std::string stars = value.substr(0, begin);
  value.erase(0, begin);
  if (!F(value)) return false;
  value.insert(0, stars);
  return true;
}

}  // namespace test
