/*
 * Checks that BaseHistory turns database rows into readable sentences. Boxes owns the History,
 * whose GetHistory supplies two fixed rows; a request for boxes.history makes one line for each
 * visible changed field, worded by the messages in texts. Three users then ask for the same page
 * and see more or less of who made a change and from where.
 */
#include <tvoapi/dbhistory.h>
#include <tvoapi/stddb.h>

#include "rightskit.h"

using namespace rightskit;
using namespace tvo_api;

namespace {

// desc_note replaces the standard sentence for the field note, with the old and new values put in
// for __old__ and __new__.
const char* const texts = R"(<axodata><lang name="en"><messages name="boxes">
    <msg name="name">Name</msg><msg name="note">Note</msg><msg name="size">Size</msg>
    <msg name="desc_note">__new__, was __old__, is __new__</msg></messages>
    <messages name="sites"><msg name="title">Sites</msg></messages></lang></axodata>)";

struct Boxes : ListAction {
  struct History : BaseHistory {
    explicit History(const Action* parent) : BaseHistory(parent) {
      // The converter works on the old and the new value alike, so 1 and 2 become "1 MiB" and "2
      // MiB".
      AddConverter("size", [](Session&, const std::string& value) { return value + " MiB"; });
    }
    // The first row names secret among its changed fields but has no column for it, so the field
    // must be left out.
    bool FieldAccessible(Session&, const std::string& field) const override { return field != "secret"; }
    Row GetHistory(Session&) const override {
      // NULL as the old name leads to "set to" instead of "changed from". The old note contains
      // __new__ itself, which must stay as text and not be filled in again.
      return GetDb()->Query(
          "SELECT 'sites' AS request_action, 'name,note,secret' AS changedfields, '1' AS fromdate, '2' AS changedate,"
          " 'cid' AS username, '::1' AS request_ip, NULL AS name, 'a' AS name_new, 'b __new__' AS note, 'c' AS "
          "note_new,"
          " NULL AS size, NULL AS size_new UNION ALL "
          "SELECT 'sync', 'size', '2', '3', 'ann', '::2', NULL, NULL, NULL, NULL, '1', '2'");
    }
  };
  Boxes() : ListAction("boxes", axo_access::AccessRegistered), history(this) {}
  void List(Session&) const override {}
  History history;
};

TVO_MODULE(boxes, "") {
  rightskit::MakeFunctions();
  new Boxes;
}

TEST(History, TellsEachChangeInASentence) {
  testkit::WriteFile("etc/xml/panvera_test.xml", texts);
  panelkit::StartFramework();
  const std::string first = "1 2 Sites Name: set to \"a\"", second = "1 2 Sites c, was b __new__, is c",
                    third = "2 3 sync Size: changed from \"1 MiB\" to \"2 MiB\"";
  // Bob sees address and user for changes by cid, but not for the one by ann. Eve sees neither and
  // doesn't even get the column.
  const struct {
    const char* viewer;
    std::string rows;
  } cases[] = {{"ann", first + " ::1 cid " + second + " ::1 cid " + third + " ::2 ann"},
               {"bob", first + " ::1 cid " + second + " ::1 cid " + third},
               {"eve", first + " " + second + " " + third}};
  for (const auto& c : cases) {
    const auto page = Ask(c.viewer, "boxes.history", "elname=box");
    EXPECT_EQ(Texts(page, "/doc/elem/*"), c.rows) << c.viewer;
    EXPECT_EQ(bool(page.GetNode("//col[@name='ip']")), std::string(c.viewer) != "eve");
    EXPECT_EQ(Texts(page, "/doc/plid"), "box");
    EXPECT_TRUE(page.GetNode("//toolbtn[@name='back' and @func='boxes']"));
  }
}

}  // namespace
