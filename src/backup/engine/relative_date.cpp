/*
 * Tells the distance between a date and now by subtracting the calendar fields and, for past
 * dates, borrowing from the next larger unit where one is negative. The numbers get their words
 * through NumAndWord, which picks the plural form and asks GetMsg. That looks in the session's
 * page first and then asks the host's message function, if there is one.
 */
#include <backup/engine/host.h>
#include <backup/engine/relative_date.h>
#include <libaxo/axostr.h>

#include <cstdlib>

namespace backup_engine {

std::string GetMsg(const axo_session::BaseSession& ses, const std::string& name) {
  const auto node = ses.xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
  if (node) return node.Str();
  const auto& message = GetHost().message;
  return message ? message(ses, name) : "";
}

std::string num2form(int number) {
  const int n = std::abs(number), last = n % 10;
  // By their last digit 11 would get "f1" and 12 "f2", as 21 and 22 do.
  if (n >= 11 && n <= 19) return "f3";
  return last == 1 ? "f1" : last >= 2 && last <= 4 ? "f2" : "f3";
}

std::string NumAndWord(const axo_session::BaseSession& ses, int number, const std::string& unit) {
  const int n = std::abs(number);
  return n ? str::Str(long(n)) + " " + GetMsg(ses, unit + "_" + num2form(n)) : "";
}

std::string RelativeDateTime(const axo_session::BaseSession& ses, const axo_date::AccurateDateTime& date) {
  const axo_date::AccurateDateTime now;
  const long passed = long(now) - long(date);
  if (!passed) return GetMsg(ses, "wf_now");

  int minutes = now.minute() - date.minute(), hours = now.hour() - date.hour(), days = now.day() - date.day();
  int months = now.month() - date.month(), years = now.year() - date.year();
  if (passed > 0) {
    const auto borrow = [](int& small, int& large, int size) {
      if (small >= 0) return;
      small += size;
      --large;
    };
    // Small units go first, since each borrow can make the next one negative. From 22:50 to 01:10
    // the next day, -40 minutes become 20 and -22 hours become 2.
    borrow(minutes, hours, 60);
    borrow(hours, days, 24);
    // GetDaysFromMonth counts months from 0 and years from 1900.
    const int last = now.month() == 1 ? 31 : axo_date::GetDaysFromMonth(now.year() - 1900, now.month() - 2);
    // From 25 April to 5 May, -20 days become 10 with April's 30, and the month goes back to 0.
    borrow(days, months, GetHost().machines ? 30 : last);
    borrow(months, years, 12);
  }

  // Two neighbouring units are enough.
  std::string text;
  const auto add = [&](int number, const char* unit) { str::inpl::Append(text, NumAndWord(ses, number, unit), ", "); };
  const int weeks = days / 7;
  days %= 7;
  add(years, "year");
  add(months, "month");
  // A gap isn't filled from below: 1 year, 0 months and 2 weeks give the year alone.
  if (!years) add(weeks, "week");
  if (!years && !months) add(days, "day");
  if (!years && !months && !weeks) add(hours, "hour");
  if (!years && !months && !weeks && !days) add(minutes, "minute");
  if (text.empty()) text = GetMsg(ses, "wf_some_seconds");
  return passed > 0 ? text + " " + GetMsg(ses, "wf_ago") : GetMsg(ses, "wf_after") + " " + text;
}

}  // namespace backup_engine
