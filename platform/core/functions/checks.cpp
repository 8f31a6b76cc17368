#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>

#include <charconv>
#include <limits>

// Checks of values that the pages of all modules need.
namespace core {
namespace {

using tvo_api::CheckValue;

bool ReadNumber(const std::string& text, std::int64_t& number) {
  const char* end = text.data() + text.size();
  const auto read = std::from_chars(text.data(), end, number);
  return read.ec == std::errc() && read.ptr == end;
}

/// A whole number. The arguments are the least and the greatest one, "1,65535"; either may be missing.
class CheckInt : public CheckValue {
 public:
  CheckInt() : CheckValue("int", true, axo_access::AccessAll) {}

  Result Check(std::string& value, const std::string& args, StringMap& params) const override {
    std::int64_t number, least = std::numeric_limits<std::int64_t>::min(),
                         most = std::numeric_limits<std::int64_t>::max();
    if (!ReadNumber(value, number)) return false;
    std::string max = args;
    const std::string min = str::GetWord(max, ',');
    const bool has_min = ReadNumber(min, least), has_max = ReadNumber(max, most);
    if (number >= least && number <= most) return true;
    params = {{"min", min}, {"max", max}};
    return has_min && has_max ? "range" : has_min ? "min" : "max";
  }
};

/// An address. The argument "v4" or "v6" wants that kind.
class CheckIp : public CheckValue {
 public:
  CheckIp() : CheckValue("ip", true, axo_access::AccessAll) {}

  Result Check(std::string& value, const std::string& args, StringMap&) const override {
    if (args == "v4") return test::Ip4(value) ? "" : "v4";
    if (args == "v6") return test::Ip6(value) ? "" : "v6";
    return test::Ip(value);
  }
};

class CheckEmail : public CheckValue {
 public:
  CheckEmail() : CheckValue("email", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::Email(value); }
};

/// A domain. It comes back in lower case and ASCII, in which names are stored and compared.
class CheckDomain : public CheckValue {
 public:
  CheckDomain() : CheckValue("domain", true, axo_access::AccessAll) {}
  bool Check(std::string& value, const std::string&) const override { return test::Domain(value); }
};

/// Domains with blanks between them. With the argument "wildcard" each may begin with "*.".
class CheckDomainList : public CheckValue {
 public:
  CheckDomainList() : CheckValue("domainlist", true, axo_access::AccessAll) {}

  Result Check(std::string& value, const std::string& args, StringMap& params) const override {
    std::string list;
    for (const std::string& word : str::Words(value)) {
      const std::string star = args == "wildcard" && word.starts_with("*.") ? "*." : "";
      std::string name = word.substr(star.size());
      if (!test::Domain(name)) {
        params = {{"orig_value", word}};
        return "_domain";
      }
      str::inpl::Append(list, star + name, " ");
    }
    value = list;
    return true;
  }
};

TVO_MODULE(core_checks, "") {
  new CheckInt;
  new CheckIp;
  new CheckEmail;
  new CheckDomain;
  new CheckDomainList;
}

}  // namespace
}  // namespace core
