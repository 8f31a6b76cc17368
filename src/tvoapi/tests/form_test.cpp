/*
 * Sends requests to pages of several kinds and checks which methods run, in what order and with
 * whose rights. Diary and Step write what they do into the answer as did nodes, which Did joins to
 * one string for comparison. Book and Books put a real table behind a list, a form and a filter
 * that are described by the metadata the fixture writes. Later tests check steps of wizards,
 * rights on columns, and the SQL that filters and limits produce.
 */
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvoapi/stddb.h>
#include <tvoapi/wizard.h>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;
using testkit::Caught;

namespace {

constexpr auto Users = axo_access::AccessUser;

// ---- Pages of every kind. What they do they write down.

struct Diary : ExtListAction {
  Diary() : ExtListAction("diary", Users) {}
  void BuildMetadata(Session& ses) const override { Note(ses, "describe"); }
  void List(Session& ses) const override { Note(ses, "list"); }
  // Returns its arguments joined, so that the answer shows whether each arrived in its place.
  std::string ActiveHint(Session&, const std::string& elid, const std::string& field,
                         const std::string& value) const override {
    return elid + field + value;
  }
  void Get(Session& ses, const std::string& elid) const override { Note(ses, "get " + elid); }
  void Set(Session& ses, const std::string& elid) const override { Note(ses, "set " + elid); }
  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override {
    Note(ses, field + "=" + value);
  }
  // Certain ids play the special cases of a group: bad throws, skip leaves through SkipOne before
  // anything is noted, and half succeeds but leaves warnings behind.
  void Del(Session& ses, const std::string& elid) const override {
    if (elid == "bad") throw axo_err::Missed("page", elid);
    if (elid == "skip") SkipOne();
    Note(ses, "delete " + elid);
    if (elid == "half") ses.SetIParam("group_error", "<doc><warning elid='half'/><warning elid='x'/></doc>");
  }
  void Resume(Session& ses, const std::string& elid) const override { Note(ses, "resume " + elid); }
  void Suspend(Session& ses, const std::string& elid) const override { Note(ses, "suspend " + elid); }
  static void Note(Session& ses, const std::string& what) { ses.NewNode("did", what); }
};

// Hangs on the function for a single element, so it runs after each deletion and not once for the
// group.
struct OneEvent : Event {
  OneEvent() : Event("diary.delete.one", "", After, "") {}
  void AfterExecute(Session& ses) const override { Diary::Note(ses, "and " + ses.Param("elid")); }
};

// ---- A table

class Book : public axo_db::IdTable {
 public:
  // Cost is for administrators alone. Price can be read by others but changed only by
  // administrators. Price and the date may be NULL.
  Book() : IdTable("book"), Name(this, "name", 20), Price(this, "price"), Bought(this, "bought"), Cost(this, "cost") {
    Cost.info().access_read = Cost.info().access_write = axo_access::AccessAdmin;
    Price.info().access_write = axo_access::AccessAdmin;
    Price.info().nullable = Bought.info().nullable = true;
  }
  axo_db::StringField Name;
  axo_db::IntField Price;
  axo_db::DateField Bought;
  axo_db::IntField Cost;
};

// The filter attaches itself to this list, and a list takes only one.
struct Books : TableIdListAction<Book> {
  Books() : TableIdListAction("book", Users, *GetDb()), filter(this) {}
  DbFilterAction filter;
};

struct Step : Wizard {
  Step(const char* name, Priority priority, const char* after) : Wizard("walk", name, Users, priority, after) {}
  // Each step writes its name when the wizard is finished, so the answer shows the order of the
  // steps.
  void WizDone(Session& ses) const override { ses.NewNode("did", name()).SetProp("saveoutput", "yes"); }
};

TVO_MODULE(forms, "session") {
  MakeFunctions();
  new Diary;
  new OneEvent;
  // The table has to be known to the database before the list that is built on it.
  GetDb()->Register<Book>();
  new Books;
}

class Forms : public RightsTest {
 protected:
  static void SetUpTestSuite() {
    // The file must exist before the framework starts below. Each field of the filter uses another
    // way to become SQL: split words, a pattern, an operator with a word for NULL, a different
    // column, and a period.
    testkit::WriteFile("etc/xml/panvera_zz.xml", R"(<axodata>
      <metadata name="book" type="list"><coldata><col name="name"/><col name="cost"/></coldata></metadata>
      <metadata name="book.edit" type="form"><form title="cost">
        <field name="name"><input type="text" name="name"/></field><field name="price"><input type="text" name="price"/></field>
        <field name="cost"><input type="text" name="cost"/></field></form></metadata>
      <metadata name="book.filter" type="form"><form>
        <field name="name"><input type="text" name="name" zoom="yes"/></field>
        <field name="part"><input type="text" name="part" sql="name LIKE '__VALUE__%'"/></field>
        <field name="price"><input type="text" name="price" delimiter=" &lt;= " nullvalue="none"/></field>
        <field name="ids"><select name="ids" type="multiple" sqlname="id"/></field>
        <field name="bought"><select name="bought" period="yes"/></field></form></metadata></axodata>)");
    RightsTest::SetUpTestSuite();
  }
  static std::string Did(const std::string& func, const std::string& query) {
    return Texts(Ask("cid", func, query), "/doc/did");
  }
};

TEST_F(Forms, ARequestMeansOneThing) {
  // The button for going back wins over the one for saving, and sv_field asks for dependent values
  // instead of saving. In a list of ids a doubled separator stands for one inside an id, so "b, ,
  // c" is the single id "b, c". The skipped id leaves no trace, not even of the event.
  const struct {
    const char *func, *query, *did;
  } cases[] = {{"diary", "", "describe list"},
               {"diary", "tnodata=1", "describe"},
               {"diary.edit", "elid=a", "get a"},
               {"diary.edit", "elid=a&sok=ok", "set a"},
               {"diary.edit", "sok=ok", "set "},
               {"diary.edit", "sok=ok&sback=ok", "get "},
               {"diary.edit", "elid=a&sok=ok&sv_field=x&x=1", "x=1"},
               {"diary.suspend", "elid=a", "suspend a"},
               {"diary.delete", "elid=a, b, , c, skip, d", "delete a and a delete b, c and b, c delete d and d"}};
  for (const auto& c : cases) EXPECT_EQ(Did(c.func, c.query), c.did) << c.func << " " << c.query;
  EXPECT_EQ(Texts(Ask("cid", "diary", "hint_field=f&elid=e&value=v"), "/doc/*"), "efv");
}

TEST_F(Forms, AGroupSaysHowItWent) {
  const auto good = Ask("cid", "diary.delete", "elid=a, skip, b");
  // Skipped elements don't count, so three ids give a success of 2, and a group with nothing but
  // skipped ones has no banner.
  EXPECT_EQ(Texts(good, "/doc/banner[@id='groupsuccess_delete' and @status='3']/param"), "2");
  EXPECT_FALSE(Ask("cid", "diary.delete", "elid=skip").GetNode("/doc/banner"));
  const auto half = Ask("cid", "diary.delete", "elid=a, half");
  EXPECT_EQ(Texts(half, "/doc/banner[@id='groupfail_delete' and @status='1']/param"), "2");
  EXPECT_EQ(half.GetNodes("/doc/warning").size(), 2u);
  try {
    Ask("cid", "diary.delete", "elid=a, bad, c");
    FAIL();
  } catch (const axo_err::Error& error) {
    // The error carries the id at which the group failed.
    EXPECT_EQ(Texts(error.xml(), "//param[@name='group_id']"), "bad");
  }
  // The function for one element serves the group and can't be called from outside.
  EXPECT_EQ(Caught([] { Ask("cid", "diary.delete.one", "elid=a"); }), "access function");
}

// ---- Wizards

TEST_F(Forms, StepsFindTheirPlaces) {
  using Place = std::tuple<const char*, Wizard::Priority, const char*>;
  // A step gets a place even if the one it refers to doesn't exist, as x does with first. With
  // #200 the later z comes closer to x than y. In the third case c and b are made before the steps
  // they follow, and the order still comes out right. Two steps that follow each other don't lead
  // to an endless search.
  const std::pair<std::vector<Place>, const char*> cases[] = {
      {{{"x", Wizard::Before, "first"}, {"y", Wizard::After, "x"}, {"z", Wizard::After, "x#200"}}, "x z y"},
      {{{"a", Wizard::Before, ""}, {"b", Wizard::Before, ""}, {"c", Wizard::After, ""}}, "b a c"},
      {{{"c", Wizard::After, "b"}, {"d", Wizard::After, ""}, {"b", Wizard::After, "a"}, {"a", Wizard::After, ""}},
       "d a b c"},
      {{{"a", Wizard::After, "b"}, {"b", Wizard::After, "a"}}, "b a"},
  };
  for (const auto& [places, order] : cases) {
    std::vector<std::unique_ptr<Step>> steps;
    for (const auto& [name, priority, after] : places) steps.push_back(std::make_unique<Step>(name, priority, after));
    EXPECT_EQ(Did("walk", "sok=ok"), order);
  }
  // The steps of each case are destroyed at its end, and the wizard goes with the last of them.
  // That is why the cases can all use the same name.
  EXPECT_FALSE(HasAction("walk"));
  // The name belongs to a page that is no wizard. The failed constructor must not leave its step
  // registered.
  EXPECT_EQ(Caught([] { Wizard("diary", "step", Users, Wizard::After, ""); }), "exists function");
  EXPECT_FALSE(HasAction("step"));
}

TEST_F(Forms, AWizardNeedsTheStepsThatWereChosen) {
  struct Way : Step {
    using Step::Step;
    // The step takes part only if the request chose it by name.
    int WizState(Session& ses) const override { return ses.Param("way") == name() ? Normal : Skip; }
  };
  const Step first("first", Wizard::After, "");
  const Way left("left", Wizard::After, ""), right("right", Wizard::After, "");
  SetFuncAccess("cid", "left", 0);
  panelkit::Commit();
  // Left is closed to cid, but it wasn't chosen, so it doesn't stand in the way.
  EXPECT_EQ(Did("walk", "sok=ok&way=right"), "first right");
  // Once left is chosen, the wizard refuses, both when everything is sent at once and when the
  // user moves on from the first step.
  for (const char* end : {"sok=ok&way=left", "sok=ok&snext=ok&step=first&way=left"})
    EXPECT_EQ(Caught([&] { Ask("cid", "walk", end); }), "access function") << end;
}

// ---- Tables

TEST_F(Forms, EachLevelHasItsColumns) {
  Ask("ann", "book.edit", "sok=ok&name=Atlas&price=30&cost=20&bought=2020-02-03");
  // The record is found by its name as well as by its number. The form leaves out cost, also as
  // its title, and shows the price for reading only.
  const auto form = Ask("cid", "book.edit", "elid=Atlas");
  EXPECT_EQ(Texts(form, "/doc/*[not(*)]"), "1 Atlas 30 2020-02-03");
  EXPECT_FALSE(form.GetNode("//input[@name='cost']"));
  EXPECT_TRUE(form.GetNode("//input[@name='price' and @readonly='yes']"));
  EXPECT_TRUE(form.GetNode("//input[@name='name' and @maxlength='20']"));
  EXPECT_FALSE(form.GetNode("//form/@title"));
  const auto list = Ask("cid", "book");
  EXPECT_FALSE(list.GetNode("//col[@name='cost']"));
  EXPECT_FALSE(list.GetNode("/doc/elem/cost"));

  // Cid sends a price and a cost, but neither may be changed by him, so ann still finds 30 and 20.
  // The new name is stored, and the empty date becomes NULL.
  Ask("cid", "book.edit", "elid=1&sok=ok&name=Map&price=1&cost=1&bought=");
  EXPECT_EQ(Texts(Ask("ann", "book.edit", "elid=1"), "/doc/*[not(*)]"), "1 Map 30 20");
  // The word null empties the price. Cost is listed in hfields, so it loses its 20 and doesn't
  // take the 5 either.
  Ask("ann", "book.edit", "elid=1&sok=ok&price=null&cost=5&hfields=cost");
  EXPECT_EQ(Texts(Ask("ann", "book.edit", "elid=1"), "/doc/*[not(*)]"), "1 Map");
  EXPECT_EQ(Caught([] { Ask("ann", "book.edit", "elid=7"); }), "value elid");
  EXPECT_EQ(Caught([] { Ask("ann", "book.edit", "sok=ok&name=" + std::string(21, 'x')); }), "field_data_too_long name");
  // An id that occurs twice must not make the deletion fail.
  Ask("ann", "book.delete", "elid=1, 1");
  EXPECT_FALSE(Ask("ann", "book").GetNode("/doc/elem"));
}

TEST_F(Forms, AFilterBecomesConditions) {
  const struct {
    const char *query, *data;
  } cases[] = {
      {"name=x++y", "(name='x' OR name='y')"},
      {"part=it's", "name LIKE 'it''s%'"},
      {"price=none&ids=1,2", "price IS NULL AND (id='1' OR id='2')"},
      {"price=5", "price<='5'"},
      {"bought=other&internal=1", ""},
      {"bought=nodate&name=+", ""},
      {"name=x&drop=on", ""},
  };
  // A field that leaves nothing to compare adds no condition: a name of one space, the period
  // nodate, or other without dates. With drop the whole filter is cleared.
  for (const auto& c : cases)
    EXPECT_EQ(Texts(Ask("cid", "book.filter", std::string("sok=ok&") + c.query), "/doc/filter/data"), c.data)
        << c.query;
  // The action comes back as const, while the filter's constructor wants to attach itself to it.
  EXPECT_EQ(Caught([] {
              DbFilterAction(const_cast<TableListAction*>(dynamic_cast<const TableListAction*>(&GetAction("book"))));
            }),
            "Second filter on single action");
}

TEST_F(Forms, PeriodsHoldTheirDays) {
  const axo_date::Date today;
  const auto day = [&](int days) {
    axo_date::Date date = today;
    date.AddDays(days);
    return date.AsDate();
  };
  // The distances are chosen to hold on whatever day the test runs. Three months have 89 to 92
  // days, so 80 days ago is within the quarter and 93 isn't; two days of one month are at most 30
  // apart, so 31 always leads out of it.
  const struct {
    const char* period;
    std::vector<int> in, out;
  } cases[] = {{"today", {0}, {-1, 1}},           {"lastday", {-1}, {0, -2}},    {"currentweek", {0}, {-7, 7}},
               {"lastweek", {-7}, {0, -14}},      {"week", {0, -6}, {1, -7}},    {"currentmonth", {0}, {-31, 31}},
               {"currentyear", {0}, {-366, 366}}, {"month", {0, -20}, {1, -32}}, {"quarter", {0, -80}, {1, -93}}};
  for (const auto& c : cases) {
    const std::string data =
        Texts(Ask("cid", "book.filter", std::string("sok=ok&bought=") + c.period), "/doc/filter/data");
    // Checks a day in two ways: the filter's condition is run as SQL with the date in place of the
    // column, and CheckPeriod judges noon of the same day. The answer of the SQL is returned.
    const auto holds = [&](int days) {
      const std::string date = "'" + day(days) + "'";
      const bool by_sql = GetDb()->Query("SELECT " + str::Replace(data, "bought", date))->AsString(0) == "1";
      const panelkit::Request request(std::string("p=") + c.period);
      const Authen who = Who("cid");
      Session ses(request, who, GetAction("book"));
      const bool in_memory = FilterAction::CheckPeriod(ses, "p", day(days) + " 12:00:00");
      // Calendar weeks begin on Sunday there, and on Monday in a query.
      EXPECT_TRUE(in_memory == by_sql || std::string(c.period).ends_with("tweek")) << c.period << " " << day(days);
      return by_sql;
    };
    for (const int days : c.in) EXPECT_TRUE(holds(days)) << c.period << " " << day(days) << " " << data;
    for (const int days : c.out) EXPECT_FALSE(holds(days)) << c.period << " " << day(days) << " " << data;
  }
  panelkit::Commit();
}

// A limit of 7 gives LIMIT 8. A query with a limit of its own stays as it is, even with a line
// break before it and a space behind, but xLIMIT is only the end of another word and doesn't
// count.
TEST_F(Forms, ListsAskForOneRowMoreThanTheyShow) {
  testkit::WriteFile("var/userconf/panvera.cid", "RecordLimit 7\n");
  panelkit::Request request("");
  request.set_format(GetFormat("html"));
  const Authen who = Who("cid");
  const auto& list = dynamic_cast<const TableListAction&>(GetAction("book"));
  for (const auto& [sql, limited] :
       std::map<std::string, std::string>{{"SELECT 1", "SELECT 1 LIMIT 8"},
                                          {"SELECT 1\nLIMIT 5 ", "SELECT 1\nLIMIT 5 "},
                                          {"SELECT xLIMIT 5", "SELECT xLIMIT 5 LIMIT 8"}}) {
    Session ses(request, who, list);
    EXPECT_EQ(list.AddLimit(ses, sql), limited);
  }
}

}  // namespace
