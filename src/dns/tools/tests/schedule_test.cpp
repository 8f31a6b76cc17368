/*
 * Checks which step NextStep finds due for sets of keys of one type, all dated relative to one
 * fixed moment. MakeKey builds a key from its state and age, and the table pairs each set with the
 * expected step in words, where an empty string means none.
 */
#include <dns/tools/schedule.h>
#include <gtest/gtest.h>

namespace {

using namespace key_schedule;

const axo_date::DateTime Now(std::string("2030-06-15 12:00:00"));

/// Its state, and in how many days it takes over; it then serves for 90 days.
Key MakeKey(const std::string& type, const std::string& state, int days, bool published = false) {
  // The state doubles as the key tag, so that a result such as "delete old" shows which key was
  // chosen.
  Key key{
      .type = type, .key_tag = state, .active = state == "current", .next_key = state == "old", .published = published};
  // With -80 the key took over 80 days ago, retires in 10 days and may be deleted in 24.
  key.activate_time = axo_date::DateTime(Now).AddDays(days);
  key.inactive_time = axo_date::DateTime(Now).AddDays(days + 90);
  key.delete_time = axo_date::DateTime(Now).AddDays(days + 104);
  return key;
}

TEST(KeySchedule, NoStepBreaksTheChainHoweverLateItIs) {
  const struct {
    Keys keys;
    std::string step;
  } cases[] = {{{MakeKey("zsk", "current", -70)}, ""},
               {{MakeKey("zsk", "current", -80)}, "succeed current"},
               {{MakeKey("zsk", "current", -400)}, "succeed current"},
               {{MakeKey("zsk", "current", -80), MakeKey("zsk", "pending", 10)}, ""},
               {{MakeKey("zsk", "current", -400), MakeKey("zsk", "pending", -310)}, "activate pending"},
               {{MakeKey("zsk", "old", -100), MakeKey("zsk", "current", -10)}, ""},
               {{MakeKey("zsk", "old", -110), MakeKey("zsk", "current", -20)}, "delete old"},
               {{MakeKey("ksk", "current", -400, true), MakeKey("ksk", "pending", -310)}, ""},
               {{MakeKey("ksk", "current", -400, true), MakeKey("ksk", "pending", -310, true)}, "activate pending"},
               {{MakeKey("ksk", "current", -400), MakeKey("ksk", "pending", -310)}, "activate pending"},
               {{MakeKey("ksk", "old", -400, true), MakeKey("ksk", "current", -310)}, ""},
               {{MakeKey("ksk", "old", -400, true), MakeKey("ksk", "current", -310, true)}, "delete old"},
               {{MakeKey("ksk", "current", -20, true)}, "succeed current"}};
  for (const auto& c : cases) {
    const auto step = NextStep(c.keys, c.keys.front().type, Now);
    // Indexed by Step::What, so the order must be that of the enum.
    const std::string words[] = {"succeed ", "activate ", "delete "};
    // `c` must be a reference into the table, or the pointer difference would not give the number
    // of the case.
    EXPECT_EQ(step ? words[step->what] + step->key.key_tag : "", c.step) << "case " << &c - cases;
  }
}

}  // namespace
