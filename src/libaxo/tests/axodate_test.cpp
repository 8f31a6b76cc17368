/*
 * Tests reading, calculating, comparing and formatting dates in one fixed time zone, whose changes
 * of season make days of 23 and 25 hours. Most expectations are calendar texts, so they show what
 * a user would see, while the tests of the clock change compare seconds since 1970. The fixture
 * sets the zone before each test.
 */
#include <kit/testkit.h>
#include <libaxo/axodate.h>
#include <libaxo/axoerr.h>

namespace {

using axo_date::AccurateDateTime;
using axo_date::Date;
using axo_date::DateTime;

/// Summer time from the 31st of March to the 27th of October 2024.
class Dates : public testing::Test {
 protected:
  void SetUp() override {
    setenv("TZ", "Europe/Berlin", 1);
    // The C library may have cached another zone, so it must read TZ anew.
    tzset();
  }
};

DateTime Time(const std::string& text) {
  return DateTime(text);
}

TEST_F(Dates, ReadsDatesLikePeopleWriteThem) {
  // Values that are too large carry over: the 31st of February is two days after the 29th, so the
  // 2nd of March. Day 0 becomes the 1st, though, and second 60 stays while 75 carries. The digits
  // after the dot are a number of milliseconds and no decimal fraction, so .5 means 5 ms.
  const std::pair<const char*, const char*> cases[] = {
      {"2024", "2024-01-01 00:00:00.000"},
      {"2024-7", "2024-07-01 00:00:00.000"},
      {"2024-07-05 9", "2024-07-05 09:00:00.000"},
      {"2024-07-05 10:20:30.5", "2024-07-05 10:20:30.005"},
      {"2024-13-01", "2025-01-01 00:00:00.000"},
      {"2024-02-31", "2024-03-02 00:00:00.000"},
      {"2023-02-29", "2023-03-01 00:00:00.000"},
      {"2024-07-00", "2024-07-01 00:00:00.000"},
      {"2024-07-05 24:00", "2024-07-06 00:00:00.000"},
      {"2024-07-05 10:75", "2024-07-05 11:15:00.000"},
      {"2024-07-05 10:00:75", "2024-07-05 10:01:15.000"},
      {"2024-07-05 10:00:60", "2024-07-05 10:00:60.000"},
  };
  for (const auto& [text, wanted] : cases) {
    EXPECT_EQ(AccurateDateTime(std::string(text)).AsDateTime(), wanted) << text;
  }
  // Month 0 is refused, although day 0 is accepted above, and so are years before 1900, numbers
  // with too many digits and a T before the time.
  for (const std::string text : {"1899-12-31", "", "abc", "2024-00-10", "20245", "2024-07-100", "2024-07-05T10:00"}) {
    EXPECT_THROW(AccurateDateTime{text}, axo_err::Error) << text;
  }
}

TEST_F(Dates, KeepTheClockAcrossAChangeOfSeason) {
  // Whatever season it is today, a date of the other one is no hour off.
  EXPECT_EQ(long(Time("2024-01-15 12:00")), 1705316400);
  EXPECT_EQ(long(Time("2024-07-15 12:00")), 1721037600);
  DateTime time(1711753200);  // 2024-03-30 00:00, the day before the change
  // Two days later it is midnight again, but only 47 hours have passed, because the night of the
  // 31st lacks one.
  EXPECT_EQ(long(time.AddDays(2)), 1711753200 + 47 * 3600);
  // A Date stands at noon. Here that is only 11 hours after midnight, so adding 12 to the start of
  // the day would be wrong.
  EXPECT_EQ(long(Date(time_t{1711839600 + 600})), 1711879200) << "noon of the day that began in winter time";
  // From noon to noon there are 47 hours here and 49 in the next line, and yet both must count as
  // two days.
  EXPECT_EQ(Date("2024-04-01") - Date("2024-03-30"), 2);
  EXPECT_EQ(Date("2024-10-26") - Date("2024-10-28"), -2);
}

TEST_F(Dates, CalculateByTheCalendar) {
  // Months are added first and then days. Unlike the reader, AddMonth stays in the target month,
  // so the 31st of January gives the 29th of February. In the last case 2025-12-31 plus 60 days
  // passes 31 days of January and 28 of February and ends on the 1st of March.
  const struct {
    const char* from;
    int months, days;
    const char* to;
  } cases[] = {{"2024-01-31", 1, 0, "2024-02-29"},
               {"2024-01-15", -13, 0, "2022-12-15"},
               {"2024-01-01", 0, 365, "2024-12-31"},
               {"2024-01-01", 0, -1, "2023-12-31"},
               {"2024-12-31", 12, 60, "2026-03-01"}};
  for (const auto& c : cases) {
    const Date date = Date(c.from).AddMonth(c.months).AddDays(c.days);
    EXPECT_EQ(date.AsDate(), c.to);
    EXPECT_EQ(date.weekday(), Date(c.to).weekday()) << c.to;
  }
  EXPECT_EQ(Date("2024-02-29").weekday(), 4);
  EXPECT_EQ((Time("2024-01-01") - 1).AsDateTime(), "2023-12-31 23:59:59");
  EXPECT_EQ(Time("2024-01-02") - Time("2024-01-01"), 86400);
}

TEST_F(Dates, CompareByWhatTheyShow) {
  // Milliseconds count when times are compared, although AsTime doesn't show them.
  EXPECT_GT(Time("2024-01-01 10:00:00.250"), Time("2024-01-01 10:00:00"));
  EXPECT_EQ(Time("2024-01-01 10:00:00.250").AsTime(), "10:00:00");
  // Diff takes the first argument from the second and counts in milliseconds, hence the minus
  // sign.
  EXPECT_EQ(axo_date::Diff(Time("2024-01-01 10:00:01.500"), Time("2024-01-01 10:00")), -1500);
  // Against a time, a Date compares by the day alone; its hidden noon must not make it earlier
  // than 23:50.
  EXPECT_TRUE(Date("2024-01-01") == Time("2024-01-01 23:50"));
  EXPECT_TRUE(Date("2024-01-02") > Time("2024-01-01 23:50"));
}

TEST_F(Dates, PeriodsOfReports) {
  // An empty name means the day before. Weeks begin on Monday, and 2024-03-31 is a Sunday. The
  // current and last periods follow the calendar, while the plain ones end on the given day: a
  // quarter goes back three months to 2023-12-31 and begins a day later, on the 1st of January.
  const struct {
    const char *name, *around, *first, *last;
  } cases[] = {
      {"today", "2024-03-31", "2024-03-31", "2024-03-31"},
      {"", "2024-03-31", "2024-03-30", "2024-03-30"},
      {"currentweek", "2024-03-31", "2024-03-25", "2024-03-31"},
      {"currentweek", "2024-03-25", "2024-03-25", "2024-03-31"},
      {"lastweek", "2024-03-31", "2024-03-18", "2024-03-24"},
      {"currentmonth", "2024-02-10", "2024-02-01", "2024-02-29"},
      {"lastmonth", "2024-03-31", "2024-02-01", "2024-02-29"},
      {"lastyear", "2024-03-31", "2023-01-01", "2023-12-31"},
      {"week", "2024-03-31", "2024-03-25", "2024-03-31"},
      {"month", "2024-03-31", "2024-03-01", "2024-03-31"},
      {"quarter", "2024-03-31", "2024-01-01", "2024-03-31"},
      {"halfyear", "2024-03-31", "2023-10-01", "2024-03-31"},
      {"year", "2024-03-31", "2023-04-01", "2024-03-31"},
      {"nodate", "2024-03-31", "1970-01-02", "2024-03-31"},
  };
  for (const auto& c : cases) {
    const auto [first, last] = axo_date::GetPeriod(c.name, Date(c.around));
    EXPECT_EQ(first.AsDate() + " " + last.AsDate(), std::string(c.first) + " " + c.last) << c.name;
  }
  EXPECT_THROW(axo_date::GetPeriod("decade", Date()), axo_err::Value);
}

TEST_F(Dates, Format) {
  EXPECT_EQ(axo_date::Format(1721037600, "%d.%m. %H:%M %Z"), "15.07. 12:00 CEST");
  // A text too long for the formatter gives an empty string and not a piece of it.
  EXPECT_EQ(axo_date::Format(0, std::string(2000, 'x').c_str()), "");
}

}  // namespace
