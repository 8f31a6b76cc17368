/*
 * Tests reading and changing single records in a sample that mixes lines, blocks, fixed names,
 * quotes, comments and lines that no class knows. Settings registers the record classes, and the
 * fixture writes the sample before each test and opens it as file. Changes made with With are
 * posted at once, so a test can compare the text on the disk right away. Further classes serve
 * names in any case and lines that lack values.
 */
#include <conf/config.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>

using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

// A kind of file with every usual kind of records.

struct Member : LineDataSet {
  explicit Member(ConfDataSet* parent) : LineDataSet("Member", parent) {}
  dd::Field name{this, "name"};
};

struct Group : BlockDataSet {
  Group() : BlockDataSet("Group") {}
  // id must come first, since BlockDataSet reads the first field from the block's head. The others
  // are found by the word that begins their line, so "Name" is an ordinary field here.
  dd::Field id{this, "id"}, Name{this, "Name"}, Level{this, "Level"}, Desc{this, "Desc"};
  Member members{this};

 protected:
  // The text of Desc runs on to "EndDesc", so the line "path evil /bin/sh" inside it is no Path.
  bool ParseField(Cf& cf) const override { return cf.token() == "Desc" ? cf.CacheLine("EndDesc") : cf.CacheLine(); }
  // Writes the word at which ParseField stops, on a line of its own. Without it a new Desc would
  // have no end when it is read again.
  std::string FieldSuffix(const std::string& name) const override { return name == "Desc" ? "\n\tEndDesc\n" : "\n"; }
};

struct Path : LineDataSet {
  Path() : LineDataSet("path") {}
  dd::Field name{this, "name"}, value{this, "value"};
};

// Params takes these names alone, so "Colour blue" in the sample belongs to nobody and must stay.
const str::Enum Names("Lang", "Theme", nullptr);
struct Params : TopDataSet<Names> {};

struct Settings : AxoCachedConfig<Settings> {
  Settings() : AxoCachedConfig({.quotes = "\"", .comments = {{"/*", "*/"}}}) {
    Add<Params>();
    Add<Path>();
    Add<Group>();
  }
};

struct AnyCase : AxoCachedConfig<AnyCase> {
  AnyCase() : AxoCachedConfig({.any_case = true}) { Add<Group>(); }
};

// The last line has no line end, so whatever is added behind it must bring one first.
const std::string Sample = R"(/* Settings
   of this panel */

Lang en    /* or de */
Colour blue
path	ifconfig   /sbin/ifconfig -a
path "my program" "/opt/my program"   /* quoted */

Group 7 {
	Name "Sales people"

	/* nobody knows this */
	Colour red
	Member ann
	Desc Two lines,
	  path evil /bin/sh
	EndDesc
	Member bob
}
Theme "orion")";

// Leaves the set behind its last record. Who wants a field afterwards must place it anew, as with
// Assert.
template <class Set>
std::string All(Set& set) {
  std::string all;
  for (set.First(); !set.Eof(); set.Next()) all += set.name.Str() + ";";
  return all;
}

struct Records : testing::Test {
  void SetUp() override { WriteFile("s.conf", Sample); }
  // Ends the job, so that a rollback in the next test can't reach changes of this one.
  void TearDown() override { axo_job::Commit(); }

  // Members are set up before SetUp runs, so the file may not exist yet, and true allows that.
  ConfRef file = Settings::Config("s.conf", true);
};

TEST_F(Records, AreReadPastCommentsAndUnknownLines) {
  const auto params = file.Get<Params>();
  EXPECT_EQ(All(*params), "Lang;Theme;");
  params->Assert("Theme");
  EXPECT_EQ(params->value.Str(), "orion");
  const auto paths = file.Get<Path>();
  EXPECT_EQ(All(*paths), "ifconfig;my program;");
  // Looks for a value in a field other than the key and leaves the set on the record that has it.
  ASSERT_TRUE(paths->value.Locate("/opt/my program"));
  EXPECT_EQ(paths->name.Str(), "my program");
  const auto groups = file.Get<Group>();
  groups->Assert("7");
  EXPECT_EQ(groups->Name.Str(), "Sales people");
  // Line ends and indents inside the text are kept. Only the blank behind "Desc" and the line end
  // before "EndDesc" with its tab don't belong to it.
  EXPECT_EQ(groups->Desc.Str(), "Two lines,\n\t  path evil /bin/sh");
  EXPECT_EQ(All(groups->members), "ann;bob;");
  EXPECT_EQ(Caught([&] { groups->Assert("8"); }), "missed unknown");
}

TEST_F(Records, HaveNamesInAnyCaseWhereTheProgramDoes) {
  WriteFile("any.conf", "GROUP 7 {\n\tNAME Sales\n\tmember ann\n}\n");
  const auto groups = AnyCase::Config("any.conf", false).Get<Group>();
  groups->Assert("7");
  // "GROUP", "NAME" and "member" are written unlike the names in the classes, and must be found
  // all the same.
  EXPECT_EQ(groups->Name.Str() + ";" + All(groups->members), "Sales;ann;");
}

// What a change takes out of the file and puts in; everything else must be as it was.
struct Case {
  const char* what;
  std::function<void(const ConfRef&)> change;
  std::string before, after;
};

// Makes a change for the record with this key. Create moves to it when it is there, as for "Lang",
// and otherwise begins a new one, as for "new".
template <class Set>
auto With(const std::string& key, std::function<void(Set&)> change) {
  return [=](const ConfRef& file) {
    const auto set = file.Get<Set>();
    set->Create(key);
    change(*set);
    set->Post();
  };
}

TEST_F(Records, ChangeNothingElseInTheFile) {
  const Case cases[] = {
      {"a value before a comment", With<Params>("Lang", [](auto& lang) { lang.value.Set("fr"); }), "Lang en",
       "Lang fr"},
      {"a value in quotes", With<Params>("Theme", [](auto& theme) { theme.value.Set("a b"); }), "\"orion\"", "\"a b\""},
      {"one that would begin a comment", With<Path>("ifconfig", [](auto& path) { path.value.Set("/a /* b"); }),
       "/sbin/ifconfig -a", "\"/a /* b\""},
      {"one that would be a comment", With<Path>("ifconfig", [](auto& path) { path.value.Set("/* b */"); }),
       "/sbin/ifconfig -a", "\"/* b */\""},
      {"the same value", With<Params>("Theme", [](auto& theme) { theme.value.Set("orion"); }), "orion", "orion"},
      {"a name", With<Path>("my program", [](auto& path) { path.name.Set("it"); }), "\"my program\" ", "\"it\" "},
      {"a new line", With<Path>("new", [](auto& path) { path.value.Set("/new"); }), "/* quoted */\n",
       "/* quoted */\npath new /new\n"},
      {"a new line behind one without an end",
       With<Params>("Lang", [](auto& lang) { lang.New(), lang.name.Set("Lang"); }), "\"orion\"", "\"orion\"\nLang \n"},
      {"a new field of a block", With<Group>("7", [](auto& group) { group.Level.Set("16"); }), "Member bob\n",
       "Member bob\n\tLevel 16\n"},
      {"text of several lines", With<Group>("7", [](auto& group) { group.Desc.Set("One\n}"); }),
       "Two lines,\n\t  path evil /bin/sh", "One\n}"},
      {"an emptied field", With<Group>("7", [](auto& group) { group.Name.Erase(); }), "\tName \"Sales people\"\n", ""},
      {"an emptied field of several lines", With<Group>("7", [](auto& group) { group.Desc.Erase(); }),
       "\tDesc Two lines,\n\t  path evil /bin/sh\n\tEndDesc\n", ""},
      {"a new block", With<Group>("8", [](auto& group) { group.Name.Set("x"), group.Desc.Set("a\nb"); }), "bob\n}\n",
       "bob\n}\nGroup \"8\" {\n\tName x\n\tDesc a\nb\n\tEndDesc\n}\n"},
      {"a new record inside a block",
       With<Group>("7",
                   [](auto& group) {
                     // members works on the block where group stands, and is posted for itself
                     // before With posts the group.
                     group.members.Create("eve");
                     group.members.Post();
                   }),
       "Member bob\n", "Member bob\n\tMember eve\n"},
      {"a removed line",
       [](auto& file) {
         // The type of file is deduced here, so the word "template" is needed for Get<Path> to be
         // read as a template.
         const auto paths = file.template Get<Path>();
         paths->Assert("my program");
         // Writes at once; a deletion needs no Post.
         paths->Delete();
       },
       "path \"my program\" \"/opt/my program\"   /* quoted */\n", ""},
      {"a removed record inside a block",
       [](auto& file) {
         const auto groups = file.template Get<Group>();
         groups->Assert("7");
         groups->members.Assert("ann");
         // Removes the line of this member alone, while the block around it stays.
         groups->members.Delete();
       },
       "\tMember ann\n", ""},
  };
  for (const auto& [what, change, before, after] : cases) {
    SCOPED_TRACE(what);
    // Written past the open file, which serves all the cases and must notice each time that its
    // text is another.
    WriteFile("s.conf", Sample);
    change(file);
    EXPECT_EQ(ReadFile("s.conf"), str::Replace(Sample, before, after));
    axo_job::Rollback();
    EXPECT_EQ(ReadFile("s.conf"), Sample);
  }
}

// A value must come back as it is, and must not become a line of its own.
TEST_F(Records, RefuseValuesThatTheFileCannotHold) {
  const struct {
    const char* what;
    std::function<void(const ConfRef&)> change;
  } cases[] = {
      {"a second line", With<Path>("x", [](auto& path) { path.value.Set("/x\npath y /y"); })},
      {"a second line in a name", With<Path>("x\npath y", [](auto& path) { path.value.Set("/x"); })},
      {"the end of its block", With<Group>("7", [](auto& group) { group.Name.Set("x\n}\npath y /y"); })},
      {"the end of its text", With<Group>("7", [](auto& group) { group.Desc.Set("x\nEndDesc\n}\npath y /y"); })},
      {"the end of its text, new", With<Group>("8", [](auto& group) { group.Desc.Set("EndDesc }\npath y /y"); })},
      {"a line end in an old value", With<Params>("Lang", [](auto& lang) { lang.value.Set("en\nLang de"); })},
      {"a line end behind a backslash", With<Params>("Lang", [](auto& lang) { lang.value.Set("en\\\nLang de"); })},
      {"a comment that hides the rest", With<Params>("Lang", [](auto& lang) { lang.value.Set("\" /*"); })},
      {"a name that is not known", With<Params>("Colour", [](auto& colour) { colour.value.Set("red"); })},
  };
  for (const auto& [what, change] : cases) {
    SCOPED_TRACE(what);
    EXPECT_THAT(Caught([&] { change(file); }), testing::StartsWith("value "));
    // No rollback comes before this, so the value must be refused before the file is touched.
    EXPECT_EQ(ReadFile("s.conf"), Sample);
  }
}

TEST_F(Records, LeadOnAfterOneWasDeleted) {
  WriteFile("s.conf", "path a 1\npath b 2\npath c 3\npath d 4\n");
  const auto paths = file.Get<Path>();
  std::string seen;
  for (paths->First(); !paths->Eof(); paths->Next()) {
    seen += paths->name.Str();
    // Deletes in the midst of the loop. Next must then lead to "c" without leaving it out, and
    // behind "d", the last one, to the end.
    if (paths->name.Str() == "b" || paths->name.Str() == "d") paths->Delete();
  }
  EXPECT_EQ(seen, "abcd");
  EXPECT_EQ(ReadFile("s.conf"), "path a 1\npath c 3\n");
  paths->DeleteAll();
  EXPECT_EQ(ReadFile("s.conf"), "");
}

struct Route : LineDataSet {
  Route() : LineDataSet("route") {}
  dd::Field name{this, "name"}, net{this, "net"}, via{this, "via"};
};
struct Routes : AxoCachedConfig<Routes> {
  Routes() { Add<Route>(); }
};

TEST_F(Records, TakeWhatTheyLack) {
  WriteFile("routes", "route a # why\nroute b 1\n");
  const auto routes = Routes::Get<Route>("routes", false);
  routes->Assert("a");
  routes->net.Set("10.0.0.0/8");
  routes->via.Set("eth0");
  routes->Post();
  // Both values go between the name and the comment, in the order in which Route declares them.
  EXPECT_EQ(ReadFile("routes"), "route a 10.0.0.0/8 eth0 # why\nroute b 1\n");

  // Nobody has closed this one, nor its last line.
  WriteFile("s.conf", "Group 7 {\n\tName x");
  const auto groups = file.Get<Group>();
  groups->Assert("7");
  groups->Level.Set("16");
  groups->Post();
  // The block ends with the file. Its last line first gets the line end that it lacked, then the
  // field follows, and no "}" is added.
  EXPECT_EQ(ReadFile("s.conf"), "Group 7 {\n\tName x\n\tLevel 16\n");
  groups->Create("8");
  // The record was created but not posted, so there is nothing in the file to remove. The set is
  // at its end afterwards.
  groups->Delete();
  EXPECT_TRUE(groups->Eof());
}

TEST_F(Records, GoWhereTheyAreToldTo) {
  WriteFile("s.conf", "path a 1\nLang en\npath b 2\n");
  const auto paths = file.Get<Path>();
  paths->Create("x");
  // With a key, the new record goes right behind the one that has it.
  paths->Post("a");
  const auto params = file.Get<Params>();
  params->Assert("Lang");
  paths->Create("y");
  // With another set, it goes in front of the record where that one stands, here "Lang".
  paths->Post(*params);
  EXPECT_EQ(paths->name.Str(), "y");
  // Goes in as it is, with its comment, behind the last path, and the set then stands on it.
  paths->InsertRaw("path z /z # as it is\n");
  EXPECT_EQ(paths->RawRead(), "path z /z # as it is\n");
  // "x" and "y" were given no value, so their lines end with the blank that stands before it in
  // the template.
  EXPECT_EQ(ReadFile("s.conf"), "path a 1\npath x \npath y \nLang en\npath b 2\npath z /z # as it is\n");
  // Raw text must hold a record of the set's own kind, and "Lang" is no Path.
  EXPECT_THAT(Caught([&] { paths->InsertRaw("Lang fr\n"); }), testing::StartsWith("value"));
}

}  // namespace
