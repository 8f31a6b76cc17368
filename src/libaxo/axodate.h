#pragma once
#include <sys/time.h>

#include <compare>
#include <ctime>
#include <string>
#include <utility>

/// Calendar values in the local time of the process. Arithmetic is the calendar's: a day later is the same time on the
/// clock, also across a change to summer time.
namespace axo_date {

/// A time with milliseconds. The text forms are "YYYY-MM-DD hh:mm:ss.mmm" and whatever of its end is left out.
class AccurateDateTime {
 public:
  struct uninitialized {};

  /// Now.
  AccurateDateTime();
  AccurateDateTime(const timeval& time);
  AccurateDateTime(const tm& fields) : fields_(fields) {}
  /// Every field zero.
  explicit AccurateDateTime(uninitialized) {}
  /// Throws an error of type "date" for text that is no date. Too large a day or time carries on: the 30th of February
  /// is the 1st or 2nd of March.
  explicit AccurateDateTime(const std::string& text);
  AccurateDateTime(const AccurateDateTime&) = default;
  AccurateDateTime& operator=(const AccurateDateTime&) = default;
  virtual ~AccurateDateTime() = default;

  int year() const { return fields_.tm_year + 1900; }
  int month() const { return fields_.tm_mon + 1; }
  int day() const { return fields_.tm_mday; }
  /// 0 is Sunday.
  int weekday() const { return fields_.tm_wday; }
  int hour() const { return fields_.tm_hour; }
  int minute() const { return fields_.tm_min; }
  int sec() const { return fields_.tm_sec; }
  int milisec() const { return milliseconds_; }

  virtual std::string AsDate() const;
  virtual std::string AsTime() const;
  std::string AsDateTime() const;
  operator std::string() const { return AsDateTime(); }
  /// Seconds since the epoch.
  explicit operator long() const;
  explicit operator tm() const { return fields_; }

  AccurateDateTime& AddDays(int days);
  /// A day that the new month lacks becomes its last one.
  AccurateDateTime& AddMonth(int months);
  AccurateDateTime& AddSeconds(int seconds);
  /// Brings fields that are too large back into range.
  void Normalize();

  /// By what the calendar and the clock show.
  bool operator==(const AccurateDateTime& other) const { return (*this <=> other) == 0; }
  std::strong_ordering operator<=>(const AccurateDateTime& other) const;

 protected:
  int milliseconds_ = 0;
  tm fields_{};
};

/// A time in whole seconds.
class DateTime : public AccurateDateTime {
 public:
  DateTime() { milliseconds_ = 0; }
  explicit DateTime(time_t time) : AccurateDateTime(timeval{time, 0}) {}
  /// Keeps milliseconds that the text gives; they count in comparisons.
  explicit DateTime(const std::string& text) : AccurateDateTime(text) {}
  DateTime(const AccurateDateTime& other) : AccurateDateTime(tm(other)) {}
  DateTime(const DateTime&) = default;
  DateTime& operator=(const DateTime&) = default;

  std::string AsTime() const override;

  DateTime& operator+=(int seconds);
  DateTime& operator-=(int seconds);
  /// Seconds from the other time to this one.
  int operator-(const DateTime& other) const;
};

DateTime operator+(const DateTime& time, int seconds);
DateTime operator-(const DateTime& time, int seconds);

/// A calendar day; as a time it is its noon.
class Date {
 public:
  /// Today.
  Date() : Date(AccurateDateTime()) {}
  explicit Date(time_t time) : Date(DateTime(time)) {}
  explicit Date(const std::string& text) : Date(AccurateDateTime(text)) {}
  Date(const AccurateDateTime& time) : noon_(Correct(time)) {}
  Date(const Date&) = default;
  Date& operator=(const Date&) = default;

  int year() const { return noon_.year(); }
  int month() const { return noon_.month(); }
  int day() const { return noon_.day(); }
  int weekday() const { return noon_.weekday(); }

  virtual std::string AsDate() const;
  operator std::string() const { return AsDate(); }
  /// Seconds since the epoch at noon.
  explicit operator long() const { return long(noon_); }

  Date& AddDays(int days);
  Date& AddMonth(int months);
  Date& operator+=(int days) { return AddDays(days); }
  Date& operator-=(int days) { return AddDays(-days); }
  /// Days from the other one to this one.
  int operator-(const Date& other) const;

  /// Times are compared by their day.
  bool operator==(const Date& other) const { return noon_ == other.noon_; }
  auto operator<=>(const Date& other) const { return noon_ <=> other.noon_; }

  /// Noon of the day of a time.
  static AccurateDateTime Correct(const AccurateDateTime& time);

 private:
  AccurateDateTime noon_;
};

Date operator+(const Date& date, int days);
Date operator-(const Date& date, int days);

/// Milliseconds from a to b.
long long Diff(const AccurateDateTime& a, const AccurateDateTime& b);

/// First and last day of a named period of reports around `date`, such as "lastweek" or "quarter". Throws
/// axo_err::Value "period" for another name.
std::pair<Date, Date> GetPeriod(const std::string& name, const Date& date);

/// strftime of the local time; empty when the result is longer than 1023 bytes.
std::string Format(time_t time, const char* format);

bool IsLeapYear(int year);

// These three count years from 1900 and months from 0, as `tm` does.

int GetDaysFromMonth(int year, int month);
/// Sets the weekday that belongs to the other fields.
void SetWeekday(tm& fields);
/// Cuts the next number off a date text. Throws an error of type "date" when it is too long or none; missing is 0.
int GetInt(std::string& text, char delimiter, size_t max_length);

}  // namespace axo_date
