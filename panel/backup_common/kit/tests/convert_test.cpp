/*
 * Puts small metadata documents of one edition through Convert as another edition would, and
 * compares the whole serialized result. The expected text goes through the same parser and
 * serializer, so the way a literal is written makes no difference. After a table of edition pairs
 * come a document with an external element and one that is all but empty.
 */
#include <backup_common/kit/convert.h>
#include <kit/testkit.h>

namespace {

std::string Metadata(const std::string& dist, const std::string& user, const std::string& db) {
  return "<doc><info dist=\"" + dist + "\"/><elem name=\"user.edit\" elid=\"u1\">" + user +
         "</elem><elem name=\"db\">" + db + "</elem></doc>";
}

TEST(Editions, UnderstandEachOthersBackups) {
  const std::string mintu = "<elem elid=\"shop->PostgreSQL\"><param name=\"server\">PostgreSQL</param></elem>";
  const std::string gravon = "<elem elid=\"shop->postgresql->u1\"><param name=\"type\">postgresql</param></elem>";
  const std::string other = "<elem elid=\"shop->db2->u1\"><param name=\"type\">db2</param>text</elem>";
  const std::string other_mintu = "<elem elid=\"shop->db2\"><param name=\"server\">db2</param>text</elem>";
  const std::string flag = "<param name=\"oscloudlinux\">yes</param>";
  // Under "1" a database of dist "3" loses the user from its elid, "shop->postgresql->u1" becoming
  // "shop->PostgreSQL", and its type param turns into server. The way back takes "u1" from the
  // user element. A db2 keeps its name and the text beside its param. The flag goes when both
  // editions are "3".
  const struct {
    std::string running, dist, user, db, new_user, new_db;
  } cases[] = {
      {"1", "3", flag, gravon, flag, mintu}, {"1", "3", "", other, "", other_mintu},
      {"3", "1", flag, mintu, flag, gravon}, {"3", "2", "", gravon, "", gravon},
      {"3", "3", flag, gravon, "", gravon},  {"1", "1", flag, mintu, flag, mintu},
  };
  for (const auto& c : cases) {
    axo_xml::Xml metadata = axo_xml::XmlString(Metadata(c.dist, c.user, c.db));
    backup2::Convert(metadata, c.running);
    EXPECT_EQ(metadata.Str(), axo_xml::XmlString(Metadata(c.dist, c.new_user, c.new_db)).Str());
  }
  // What an importer has made is in the running edition's form, but for the code that it names.
  const std::string imported = "<doc><info dist=\"3\"/><external/><elem name=\"user.edit\">" + flag + "</elem></doc>";
  axo_xml::Xml metadata = axo_xml::XmlString(imported);
  backup2::Convert(metadata, "3");
  EXPECT_EQ(metadata.Str(), axo_xml::XmlString(imported).Str());
  // With neither info nor elements there is nothing to go by, and Convert must still return
  // without throwing.
  axo_xml::Xml nothing = axo_xml::XmlString("<doc/>");
  backup2::Convert(nothing, "3");
}

}  // namespace
