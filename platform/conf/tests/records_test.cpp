/*
 * Reads one settings file through three kinds of records: single words at the top, lines and
 * blocks. Settings lists the kinds that share the file, and each Get asks for one of them. The
 * file is written anew before each test, and the job is committed after it.
 */
#include <conf/config.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>

using testkit::ReadFile;
using testkit::WriteFile;

namespace {

// A file with all that the usual kinds of records can be.

struct Member : LineDataSet {
  // The parent makes these lines part of a block; Path has none and stands at the top of the file.
  explicit Member(ConfDataSet* parent) : LineDataSet("Member", parent) {}
  dd::Field name{this, "name"};
};

struct Group : BlockDataSet {
  Group() : BlockDataSet("Group") {}
  dd::Field id{this, "id"}, Name{this, "Name"}, Level{this, "Level"}, Desc{this, "Desc"};
  Member members{this};

 protected:
  // Desc runs on to the line "EndDesc", all other fields end with their line. FieldSuffix has to
  // name the same end, or a written block couldn't be read back.
  bool ParseField(Cf& cf) const override { return cf.token() == "Desc" ? cf.CacheLine("EndDesc") : cf.CacheLine(); }
  std::string FieldSuffix(const std::string& name) const override { return name == "Desc" ? "\n\tEndDesc\n" : "\n"; }
};

struct Path : LineDataSet {
  Path() : LineDataSet("path") {}
  dd::Field name{this, "name"}, value{this, "value"};
};

const str::Enum Names("Lang", "Theme", nullptr);
struct Params : TopDataSet<Names> {};

struct Settings : AxoCachedConfig<Settings> {
  Settings() : AxoCachedConfig({.quotes = "\"", .comments = {{"/*", "*/"}}}) {
    Add<Params>();
    Add<Path>();
    Add<Group>();
  }
};

// Has words that no record knows, a Desc between two Members, and a line in Desc that looks like a
// path.
const char* const Sample = R"(/* Settings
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

struct Conf : testing::Test {
  void SetUp() override { WriteFile("s.conf", Sample); }
  void TearDown() override { axo_job::Commit(); }
};

TEST_F(Conf, ReadsRecords) {
  const auto groups = Settings::Get<Group>("s.conf", false);
  // Find also moves to the group, whose fields are read below.
  ASSERT_TRUE(groups->Find("7"));
  EXPECT_EQ(groups->Name.Str(), "Sales people");
  EXPECT_EQ(groups->Desc.Str(), "Two lines,\n\t  path evil /bin/sh");
  std::string members;
  for (groups->members.First(); !groups->members.Eof(); groups->members.Next()) members += groups->members.name.Str();
  EXPECT_EQ(members, "annbob");
  const auto paths = Settings::Get<Path>("s.conf", false);
  std::string all;
  for (paths->First(); !paths->Eof(); paths->Next()) all += paths->name.Str() + "=" + paths->value.Str() + ";";
  // The "path evil" line must not turn up here, as it belongs to the text of Desc.
  EXPECT_EQ(all, "ifconfig=/sbin/ifconfig -a;my program=/opt/my program;");
}

}  // namespace
