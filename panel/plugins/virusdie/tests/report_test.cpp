/*
 * Gives the report reader its input as text in memory: the archive's name, the list of threats,
 * and single JSON values. Records goes through the list and tells the place of each entry that it
 * can use, and FindRecordsBySameFilename gathers a file's other threats by such places. Unusable
 * entries count as places too, because a place is the key by which the tables know a threat.
 */
#include <gtest/gtest.h>
#include <json/json.h>
#include <plugins/virusdie/report.h>

#include <sstream>

using namespace tvopriv_virusdie;

namespace {

// A threat has seven parts: the file comes first, the threat's id second, its state sixth. The
// file goes in as it is, so the caller must have escaped it for JSON.
std::string Record(const std::string& file, const std::string& id = "1", int state = 0) {
  return "[\"" + file + "\",\"" + id + "\",\"n\",0,0," + std::to_string(state) + ",\"Y29kZQ==\"]";
}

TEST(VirusdieReport, IsKnownByTheArchivesName) {
  EXPECT_EQ(GetRepIdentByFilename("/home/u/virusdie/2024-03-05_07-04-09.tar.gz"), "2024-03-05_07-04-09");
  EXPECT_EQ(GetRepIdentByFilename("scan.tar.gz.old"), "scan");
  // The ending counts in the last part of the path only, not in a folder's name.
  EXPECT_EQ(GetRepIdentByFilename("/a.tar.gz/scan.zip"), "");
}

// The customer may have written it.
TEST(VirusdieReport, GivesWhatCanBeReadAtItsPlace) {
  // The name holds an escaped quote and then brackets and a comma. Whoever looked for these
  // without minding the escape would end the record too early.
  const std::string good = Record("/h/a \\\"],[");
  // In the fifth text, places 0 to 3 are a list of six parts, a number, a text and an object with
  // a list of seven inside, so the good records are 4 and 5. A record that is cut off ends the
  // reading but keeps those before it. Very deep nesting or a name of 2 MiB costs that one entry,
  // and the next is still found at place 1.
  const struct {
    std::string text;
    std::vector<unsigned> positions;
  } cases[] = {{"", {}},
               {"{}", {}},
               {" [ ] ", {}},
               {"[" + good + "]", {0}},
               {"[[1,2,3,4,5,6], 7, \"x\", {\"a\":[1,2,3,4,5,6,7]},\n" + good + "," + good + "]", {4, 5}},
               {"[" + good + "," + good.substr(0, 20), {0}},
               {"[" + std::string(5000, '[') + std::string(5000, ']') + "," + good + "]", {1}},
               {"[[\"" + std::string(2 << 20, 'x') + "\",1,2,3,4,5,6]," + good + "]", {1}}};
  for (const auto& c : cases) {
    std::istringstream file(c.text);
    std::vector<unsigned> found;
    for (Records records(file); records.Next();) found.push_back(records.position());
    EXPECT_EQ(found, c.positions) << c.text.substr(0, 100);
  }
}

TEST(VirusdieReport, TellsWhichThreatsShareAFile) {
  const std::string list = "[" + Record("a") + "," + Record("b") + "," + Record("a", "5", 1) + "," + Record("a") + "," +
                           Record("a", "7", 9) + ",0," + Record("a") + "]";
  // Only an unbroken run counts. From place 3 the neighbours 2 and 4 are found, but not 0, which
  // "b" at place 1 cuts off, nor 6 behind the number at place 5. The place asked about is left out
  // itself.
  const struct {
    unsigned position;
    std::vector<unsigned> others;
  } cases[] = {{0, {}}, {2, {3, 4}}, {3, {2, 4}}, {4, {2, 3}}, {6, {}}};
  for (const auto& c : cases) {
    std::istringstream file(list);
    std::map<unsigned, ThreatDesc> threats;
    FindRecordsBySameFilename(file, "a", c.position, threats);
    std::vector<unsigned> found;
    for (const auto& [position, threat] : threats) found.push_back(position);
    EXPECT_EQ(found, c.others) << c.position;
    if (c.position != 3) continue;
    EXPECT_EQ(threats[2].threat_id, "5");
    EXPECT_EQ(threats[2].state, CureCode::Cured);
    // The record says 9, which is no known state.
    EXPECT_EQ(threats[4].state, CureCode::Unknown);
  }
}

TEST(VirusdieReport, ReadsValuesOfAnyType) {
  Json::Value list(Json::arrayValue);
  list.append("text");
  list.append(-1);
  list.append(Json::Value(Json::objectValue));
  EXPECT_EQ(AsStringVal(list, 0) + AsStringVal(list, 1) + AsStringVal(list, 2) + AsStringVal(list, 9), "text-1");
  // Text, an object and a missing place count as 0, so the sum is that of -1 alone.
  EXPECT_EQ(AsIntVal(list, 0) + AsIntVal(list, 1) + AsIntVal(list, 2) + AsIntVal(list, 9), -1);
  Json::Value object;
  object["a"] = 7;
  object["b"] = -7;
  object["c"] = "7";
  EXPECT_EQ(GetUIntVal(object, "a"), 7u);
  // A negative number, a number as text and a missing key all give 0.
  for (const char* key : {"b", "c", "d"}) EXPECT_EQ(GetUIntVal(object, key), 0u) << key;
  EXPECT_EQ(GetUIntVal("text", "a"), 0u);
  EXPECT_EQ(CureCodeToString(-1) + CureCodeToString(7), "errorunknown");
}

}  // namespace
