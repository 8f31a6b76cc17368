/*
 * Converts stored values to shown text and back, with one class for each kind of value.
 * GetConverter picks by name. Converters that need no language are static objects; those for dates
 * depend on the language's words, so GetDateConverter builds one per name and language on first
 * use and keeps it in a map under a lock. Callers get plain pointers that they must not delete. No
 * converter changes after its construction, so threads can share them.
 */
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axothread.h>
#include <tvoapi/convert.h>
#include <tvoapi/xmlcache.h>

#include <map>
#include <memory>
#include <vector>

namespace tvo_api {
namespace {

class DummyConverter : public Converter {
 public:
  std::string Encode(const std::string& shown) const override { return shown; }
  std::string Decode(const std::string& stored) const override { return stored; }
};

/// Words of domain names and mail addresses.
class PunyConverter : public Converter {
 public:
  std::string Encode(const std::string& shown) const override { return ProcessPunyString(shown, true); }
  std::string Decode(const std::string& stored) const override { return ProcessPunyString(stored, false); }

 private:
  static std::string ProcessPunyString(const std::string& value, bool encode) {
    const auto convert = [encode](const std::string& domain) {
      if (domain.empty()) return domain;
      return encode ? str::puny::Encode(domain) : str::puny::Decode(domain);
    };
    std::string result;
    for (std::string word : str::Split<StringVector>(value, " ")) {
      // Only the domain is converted. From "info@domain" GetWord cuts "info" off and leaves
      // "domain" in word, which is why the loop works on copies.
      const std::string box = word.find('@') == std::string::npos ? "" : str::GetWord(word, '@') + "@";
      str::inpl::Append(result, box + convert(word), " ");
    }
    return result;
  }
};

/// An amount, and after a blank its currency.
class MoneyConverter : public Converter {
 public:
  std::string Encode(const std::string& shown) const override {
    if (shown.empty()) return {};
    std::string currency = shown, amount;
    // A digit at the end means that there is no currency. Blanks are then thousands marks, and "1
    // 234.50" becomes "1234.50".
    if (isdigit(static_cast<unsigned char>(shown.back()))) {
      amount.swap(currency);
    } else {
      amount = str::GetWord(currency);
    }
    return str::Append(str::Replace(amount, " ", ""), currency, " ");
  }

  std::string Decode(const std::string& stored) const override {
    std::string currency = stored;
    std::string cents = str::GetWord(currency);
    std::string units = str::GetWord(cents, '.');
    // Pads or cuts to two digits without rounding: "5" becomes "50", nothing becomes "00", and
    // "999" becomes "99".
    cents = (cents + "00").substr(0, 2);
    // Sets a blank before every third digit from the right: "1234567" becomes "1234 567" and then
    // "1 234 567". The test for the minus keeps "-123" from turning into "- 123".
    for (auto at = static_cast<long>(units.size()) - 3; at > 0 && units[static_cast<size_t>(at) - 1] != '-'; at -= 3)
      units.insert(static_cast<size_t>(at), 1, ' ');
    return str::Append(units + "." + cents, currency, " ");
  }
};

/// A number that is shown in the unit that suits it.
class UnitConverter : public Converter {
 public:
  UnitConverter(int step, std::vector<std::string> units) : step_(step), units_(std::move(units)) {}

  std::string Decode(const std::string& stored) const override {
    // Text that isn't a plain number goes back unchanged.
    if (stored.find_first_not_of("0123456789.- \t") != std::string::npos) return stored;
    long long value = str::Int64(stored), rest = 0;
    size_t unit = 0;
    // The limit is 1000 also where the step is 1024, so 1001 bytes already appear as a fraction of
    // a KiB. Negative values stay in the first unit.
    while (value > 1000 && unit + 1 < units_.size()) {
      // Only the rest of the last division counts. 1536 bytes give 1 and a rest of 512, so 1 + 512
      // / 1024 = 1.5 KiB. 1048577 bytes give 1024 with rest 1, then 1 with rest 0, and are shown
      // as a whole MiB.
      rest = value % step_;
      value /= step_;
      ++unit;
    }
    const double exact = static_cast<double>(value) + static_cast<double>(rest) / step_;
    return (rest ? str::Str(exact, 2) : str::Str(static_cast<long>(value))) + " " + units_[unit];
  }

  std::string Encode(const std::string& shown) const override {
    // "1.5 KiB" is cut into 1.5 and "kib". The factor grows by one step per unit passed, here to
    // 1024, and the result is 1536. A number without a unit, or with an unknown one, is returned
    // as it came.
    const auto end = shown.find_first_not_of("0123456789.-");
    if (end == std::string::npos) return shown;
    const double number = str::Double(shown.substr(0, end));
    const std::string unit = str::Lower(str::Trim(shown.substr(end)));
    double factor = 1;
    for (const auto& known : units_) {
      if (str::Lower(known) == unit) return str::Str(Whole(number * factor));
      factor *= step_;
    }
    return shown;
  }

 private:
  static long Whole(double value) {
    // Converting a double outside the range of long is undefined, so such values are cut to the
    // ends. The upper literal rounds to 2^63, one more than the largest value, hence the "or
    // equal".
    if (value >= 9223372036854775807.0) return INT64_MAX;
    if (value <= -9223372036854775808.0) return INT64_MIN;
    return static_cast<long>(value);
  }

  const int step_;
  const std::vector<std::string> units_;
};

/// A date and time with the month as a word.
class DateConverter : public Converter {
 public:
  enum Style { Simple, Short, Human };

  DateConverter(Style style, const std::string& lang) : style_(style) {
    const std::string prefix = style == Short ? "short_month_" : "month_";
    const auto messages = GetMessages(lang, "convert_date");
    for (auto msg = messages.GetRoot().FirstChild(); msg; msg = msg.Next()) {
      if (!msg.IsNode()) continue;
      const std::string name = msg.GetProp("name");
      if (str::StartsWith(name, prefix)) {
        // A message named "month_05" is kept under "05", the very text that Full cuts out of
        // "2024-05-17".
        words_[name.substr(prefix.size())] = msg.Str();
      } else if (style == Human && (name == "today" || name == "yesterday" || name == "tomorrow")) {
        words_[name] = msg.Str();
      }
    }
  }

  // Dates are only shown; there is no way back to the stored form.
  std::string Encode(const std::string&) const override { throw axo_err::Value("date_encode", ""); }

  std::string Decode(const std::string& stored) const override {
    std::string time = stored;
    const std::string date = str::GetWord(time);
    const std::string hours = str::GetWord(time, ':');
    // Of "14:30:59" only "14:30" is kept. Without a time the text stays empty.
    time = str::Append(hours, str::GetWord(time, ':'), ":");
    bool with_year = true;
    if (style_ == Human) {
      axo_date::Date day;
      // Leaves out the current year. It must be read before day moves back, or on 1 January it
      // would be last year's.
      with_year = str::CGetWord(date, '-') != str::Str(day.year());
      day.AddDays(-1);
      for (const char* name : {"yesterday", "today", "tomorrow"}) {
        const auto word = words_.find(name);
        if (date == day.AsDate() && word != words_.end()) return str::Append(word->second, time, " ");
        // Reached when the language has no word for this day: the date is then written with its
        // year.
        if (date == day.AsDate()) with_year = true;
        day.AddDays(1);
      }
    }
    return Full(date, time, with_year);
  }

 private:
  std::string Full(std::string date, const std::string& time, bool with_year) const {
    const std::string year = str::GetWord(date, '-');
    const std::string month = str::GetWord(date, '-');
    const auto word = words_.find(month);
    // After the two cuts date holds only the day, so "2024-05-17" becomes the day, the month's
    // word and the year. A month without a word keeps its number.
    std::string text = str::Append(date, word == words_.end() ? month : word->second, " ");
    if (with_year) str::inpl::Append(text, year, " ");
    return str::Append(text, time, " ");
  }

  const Style style_;
  StringMap words_;
};

const Converter* GetDateConverter(const std::string& name, const std::string& lang) {
  // Neither the lock nor the map is ever destroyed, so converters handed out stay valid even while
  // the program shuts down.
  static auto lock = new axo_thread::SafeLock;
  static auto known = new std::map<std::pair<std::string, std::string>, std::unique_ptr<DateConverter>>;
  axo_thread::SafeSection section(*lock);
  auto& converter = (*known)[{name, lang}];
  const auto style = name == "date"         ? DateConverter::Simple
                     : name == "short_date" ? DateConverter::Short
                                            : DateConverter::Human;
  // If the constructor throws, the entry stays empty and the next call tries again.
  if (!converter) converter = std::make_unique<DateConverter>(style, lang);
  return converter.get();
}

}  // namespace

const Converter* GetConverter(const std::string& name, const std::string& lang) {
  static const DummyConverter unchanged;
  static const PunyConverter puny;
  static const MoneyConverter money;
  static const UnitConverter bytes(1024, {"B", "KiB", "MiB", "GiB", "TiB"});
  static const UnitConverter rate(1000, {"bit/s", "kbit/s", "Mbit/s", "Gbit/s", "Tbit/s"});
  static const UnitConverter energy(1000, {"W⋅h", "kW⋅h", "MW⋅h"});
  static const UnitConverter current(1000, {"mA", "A", "kA"});
  if (name == "punycode") return &puny;
  if (name == "money") return &money;
  if (name == "bytes" || name == "abytes") return &bytes;
  if (name == "date" || name == "short_date" || name == "human_date") return GetDateConverter(name, lang);
  if (name == "bps") return &rate;
  if (name == "watthour") return &energy;
  if (name == "amper") return &current;
  return &unchanged;
}

}  // namespace tvo_api
