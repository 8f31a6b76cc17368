/*
 * Keeps a point in time as local calendar fields plus milliseconds and calculates on those fields,
 * not on seconds. Text goes through GetInt into the fields, Normalize carries what is out of
 * range, and SetWeekday works out the weekday. Seconds since 1970 appear only on conversion to
 * long, where mktime applies the time zone; the methods that move a time reset the summer time
 * flag so that mktime decides it afresh. Date passes its work on to a time at noon, and GetPeriod
 * builds its ranges from Date, with both ends included.
 */
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <cerrno>
#include <tuple>

namespace axo_date {
namespace {

constexpr int kDay = 24 * 60 * 60;

tm LocalTime(time_t time) {
  tm fields{};
  if (!localtime_r(&time, &fields)) throw axo_err::System("localtime_r", errno);
  return fields;
}

timeval Now() {
  timeval now{};
  if (gettimeofday(&now, nullptr) != 0) throw axo_err::System("gettimeofday", errno);
  return now;
}

[[noreturn]] void BadText(const std::string& text) {
  throw axo_err::Error("date", "strptime", text);
}

// Rounds down where plain division rounds towards zero, for a positive divisor: -1 / 12 is 0, and
// the negative remainder makes it -1, while -12 gives -1 without a correction.
int FloorDivide(int value, int divisor) {
  return value / divisor - (value % divisor < 0);
}

/// Whether summer time holds on the new day is the system's to say when the fields become a time.
void ForgetSeason(tm& fields) {
  fields.tm_isdst = -1;
}

}  // namespace

AccurateDateTime::AccurateDateTime() : AccurateDateTime(Now()) {}

// Microseconds are cut, not rounded: 999999 gives 999 milliseconds.
AccurateDateTime::AccurateDateTime(const timeval& time)
    : milliseconds_(int(time.tv_usec / 1000)), fields_(LocalTime(time.tv_sec)) {}

// Takes a year, a year and month, or a date with an optional time; missing months and days become
// 1. Numbers that are too large are carried over, so "2024-02-30" becomes 1 March 2024, but a year
// before 1900 and month 00 are refused.
AccurateDateTime::AccurateDateTime(const std::string& text) : fields_(LocalTime(time(nullptr))) {
  std::string rest = text;
  const int year = GetInt(rest, '-', 4);
  if (year < 1900) BadText(text);
  fields_.tm_year = year - 1900;
  fields_.tm_mon = 0;
  fields_.tm_mday = 1;
  fields_.tm_hour = fields_.tm_min = fields_.tm_sec = 0;
  ForgetSeason(fields_);
  if (!rest.empty()) {
    fields_.tm_mon = GetInt(rest, '-', 2) - 1;
    if (fields_.tm_mon < 0) BadText(text);
  }
  if (!rest.empty()) {
    fields_.tm_mday = GetInt(rest, ' ', 2);
    fields_.tm_hour = GetInt(rest, ':', 2);
    fields_.tm_min = GetInt(rest, ':', 2);
    fields_.tm_sec = GetInt(rest, '.', 2);
    milliseconds_ = GetInt(rest, '\0', 3);
  }
  Normalize();
  // Normalize may have shifted the weekday, starting from today's, so it is worked out only once
  // the date is final.
  SetWeekday(fields_);
}

std::string AccurateDateTime::AsDate() const {
  return str::Format("%04d-%02d-%02d", year(), month(), day());
}

std::string AccurateDateTime::AsTime() const {
  return str::Format("%02d:%02d:%02d.%03d", hour(), minute(), sec(), milisec());
}

std::string AccurateDateTime::AsDateTime() const {
  return AsDate() + " " + AsTime();
}

AccurateDateTime::operator long() const {
  // mktime rewrites the fields it gets, so it works on a copy.
  tm fields = fields_;
  return mktime(&fields);
}

AccurateDateTime& AccurateDateTime::AddDays(int days) {
  if (!days) return *this;
  // The second % 7 keeps the result in 0 to 6 for negative days: Sunday and -1 give (-1 + 7) % 7 =
  // 6, Saturday.
  fields_.tm_wday = ((fields_.tm_wday + days) % 7 + 7) % 7;
  fields_.tm_mday += days;
  const auto length = [this] { return GetDaysFromMonth(fields_.tm_year, fields_.tm_mon); };
  const auto step = [this](int months) {
    const int month = fields_.tm_mon + months;
    fields_.tm_year += FloorDivide(month, 12);
    fields_.tm_mon = (month + 12) % 12;
  };
  // Going back, the month changes first, because the days to add are those of the earlier month: 1
  // March 2024 less one day is day 0, then February, and 0 + 29 = 29. Going forward, the length of
  // the current month is taken off before the step.
  while (fields_.tm_mday < 1) {
    step(-1);
    fields_.tm_mday += length();
  }
  while (fields_.tm_mday > length()) {
    fields_.tm_mday -= length();
    step(1);
  }
  ForgetSeason(fields_);
  return *this;
}

// A day that the new month lacks becomes its last day: 31 January plus one month is 28 or 29
// February. Going back by the same number of months therefore need not return the first date.
AccurateDateTime& AccurateDateTime::AddMonth(int months) {
  if (!months) return *this;
  const int month = fields_.tm_mon + months, years = FloorDivide(month, 12);
  fields_.tm_year += years;
  fields_.tm_mon = month - 12 * years;
  fields_.tm_mday = std::min(fields_.tm_mday, GetDaysFromMonth(fields_.tm_year, fields_.tm_mon));
  ForgetSeason(fields_);
  SetWeekday(fields_);
  return *this;
}

AccurateDateTime& AccurateDateTime::AddSeconds(int seconds) {
  const long clock = fields_.tm_hour * 3600L + fields_.tm_min * 60 + fields_.tm_sec + seconds;
  // Rounds down, so that the rest lies within one day: one second before midnight is clock -1,
  // which gives day -1 and rest 86399, or 23:59:59.
  const long days = clock / kDay - (clock % kDay < 0);
  const int rest = int(clock - days * kDay);
  AddDays(int(days));
  fields_.tm_hour = rest / 3600;
  fields_.tm_min = rest % 3600 / 60;
  fields_.tm_sec = rest % 60;
  // AddDays returns early for 0 days, so the flag must be reset here as well.
  ForgetSeason(fields_);
  return *this;
}

// The month comes first because the day check uses it as an index into a table of 12. Month 99 in
// the text arrives as 98 and becomes March, 8 years later.
void AccurateDateTime::Normalize() {
  fields_.tm_year += fields_.tm_mon / 12;
  fields_.tm_mon %= 12;

  // Day 00 counts as the first of the month.
  if (fields_.tm_mday == 0) AddDays(1);
  const int too_many = fields_.tm_mday - GetDaysFromMonth(fields_.tm_year, fields_.tm_mon);
  if (too_many > 0) {
    fields_.tm_mday -= too_many;
    AddDays(too_many);
  }

  int excess = 0;
  // Cuts a field to its largest value and collects the surplus in seconds. Hour 25 becomes 23 with
  // 7200 seconds over, which AddSeconds turns into 01:00 of the next day.
  const auto cut = [&excess](int& field, int most, int seconds) {
    if (field <= most) return;
    excess += (field - most) * seconds;
    field = most;
  };
  cut(fields_.tm_sec, 60, 1);  // a leap second stays
  cut(fields_.tm_min, 59, 60);
  cut(fields_.tm_hour, 23, 3600);
  if (excess) AddSeconds(excess);
}

// Compares the calendar fields from the year down to the milliseconds; the weekday and the summer
// time flag play no part.
std::strong_ordering AccurateDateTime::operator<=>(const AccurateDateTime& other) const {
  const auto key = [](const AccurateDateTime& time) {
    const tm& fields = time.fields_;
    return std::tuple(fields.tm_year, fields.tm_mon, fields.tm_mday, fields.tm_hour, fields.tm_min, fields.tm_sec,
                      time.milliseconds_);
  };
  return key(*this) <=> key(other);
}

std::string DateTime::AsTime() const {
  return str::Format("%02d:%02d:%02d", hour(), minute(), sec());
}

DateTime& DateTime::operator+=(int seconds) {
  AddSeconds(seconds);
  return *this;
}

DateTime& DateTime::operator-=(int seconds) {
  return *this += -seconds;
}

int DateTime::operator-(const DateTime& other) const {
  return int(long(*this) - long(other));
}

DateTime operator+(const DateTime& time, int seconds) {
  return DateTime(time) += seconds;
}
DateTime operator-(const DateTime& time, int seconds) {
  return DateTime(time) -= seconds;
}

std::string Date::AsDate() const {
  return noon_.AsDate();
}

Date& Date::AddDays(int days) {
  noon_.AddDays(days);
  return *this;
}

Date& Date::AddMonth(int months) {
  noon_.AddMonth(months);
  return *this;
}

int Date::operator-(const Date& other) const {
  // A day with a change of the clock has 23 or 25 hours.
  const long seconds = long(*this) - long(other);
  // Adding half a day before dividing rounds to the nearest day: 23 hours are 82800 seconds, and
  // (82800 + 43200) / 86400 is 1. Negative differences mirror this.
  return int((seconds + (seconds > 0 ? kDay / 2 : -kDay / 2)) / kDay);
}

// Moves a time to noon of its day, far from the clock changes that usually happen at night.
AccurateDateTime Date::Correct(const AccurateDateTime& time) {
  tm fields(time);
  fields.tm_hour = 12;
  fields.tm_min = fields.tm_sec = 0;
  ForgetSeason(fields);
  return fields;
}

Date operator+(const Date& date, int days) {
  return Date(date) += days;
}
Date operator-(const Date& date, int days) {
  return Date(date) -= days;
}

// Milliseconds from a to b, positive when b is later.
long long Diff(const AccurateDateTime& a, const AccurateDateTime& b) {
  return (long(b) - long(a)) * 1000LL + b.milisec() - a.milisec();
}

std::pair<Date, Date> GetPeriod(const std::string& name, const Date& date) {
  const auto week = [](const Date& day) {
    // Weekdays count from Sunday as 0, so Monday goes back 0 days and Sunday 6.
    const Date monday = day - (day.weekday() + 6) % 7;
    return std::pair(monday, monday + 6);
  };
  const auto month = [](const Date& day) {
    const Date first = day - (day.day() - 1);
    // The last day is the one before the first of the next month, which needs no month length.
    return std::pair(first, Date(first).AddMonth(1) - 1);
  };
  const auto year = [](int number) {
    return std::pair(Date(str::Format("%04d-01-01", number)), Date(str::Format("%04d-12-31", number)));
  };
  // The start is one day after the same day some months ago: for 31 March 2024 and one month, 29
  // February plus a day gives 1 to 31 March.
  const auto months_until = [&date](int count) { return std::pair(Date(date).AddMonth(-count) + 1, date); };

  if (name == "today") return {date, date};
  if (name == "currentweek") return week(date);
  if (name == "currentmonth") return month(date);
  if (name == "currentyear") return year(date.year());
  if (name == "lastday" || name.empty()) return {date - 1, date - 1};
  if (name == "lastweek") return week(date - 7);
  // AddMonth cuts the day to the shorter month, so 31 March leads to February and not back into
  // March.
  if (name == "lastmonth") return month(Date(date).AddMonth(-1));
  if (name == "lastyear") return year(date.year() - 1);
  if (name == "week") return {date - 6, date};
  if (name == "month") return months_until(1);
  if (name == "quarter") return months_until(3);
  if (name == "halfyear") return months_until(6);
  if (name == "year") return months_until(12);
  if (name == "nodate") return {Date("1970-01-02"), date};
  throw axo_err::Value("period", name);
}

std::string Format(time_t time, const char* format) {
  axo_err::Assert(format, "format is null");
  const tm fields = LocalTime(time);
  char text[1024];
  // strftime returns 0 when the result doesn't fit the buffer, which gives an empty string.
  return {text, strftime(text, sizeof(text), format, &fields)};
}

bool IsLeapYear(int year) {
  return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

// Counts as tm does: the year from 1900 and the month from 0, which must lie in 0 to 11.
int GetDaysFromMonth(int year, int month) {
  static constexpr int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  return days[month] + (month == 1 && IsLeapYear(year + 1900));
}

void SetWeekday(tm& fields) {
  tm copy = fields;
  timegm(&copy);  // weekdays are the same in every zone
  fields.tm_wday = copy.tm_wday;
}

// Digits alone are accepted, so signs and spaces throw. The length limit bounds the value: two
// digits give at most 99, which Normalize can carry over.
int GetInt(std::string& text, char delimiter, size_t max_length) {
  const std::string piece = str::GetWord(text, delimiter);
  if (piece.size() > max_length || piece.find_first_not_of("0123456789") != std::string::npos) BadText(piece);
  return int(str::Int(piece));
}

}  // namespace axo_date
