/*
 * Takes odd file names through their encodings and back, then drives the restore report from its
 * first failure to the next run. The reporting functions add rows to one XML file for each user
 * who restores, and Report() reads that file back without its dates. A report that was read makes
 * room for a new one, but users who aren't back yet stay in it. The last test covers the texts
 * exchanged with other programs.
 */
#include <backup_common/kit/encode.h>
#include <backup_common/kit/report.h>
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

using namespace backup2;
using testkit::Caught;

namespace {

TEST(OddNames, ComeThroughEveryForm) {
  // Some of these look like encoded names already: "97||98" has the form of the key for "ab", and
  // "9" that of a tab. They must come back as they were and not be decoded once too often.
  const std::string names[] = {
      "plain", "a\tb\nc\\n\f\v\r", "\t", "9", "a||b", "97||98", "\xff\xfe\x01", "\xd1\x84\xe2\x82\xac", "x\\", "",
  };
  for (const auto& name : names) {
    EXPECT_EQ(DecodeFileName(EncodeFileName(name)), name);
    EXPECT_EQ(EncodeFileName(name).find_first_of("\t\n\f\v\r"), std::string::npos);
    const auto [key, shown] = EncodeBadFileName(name);
    // The key is empty when the shown name is good enough to be decoded by itself.
    EXPECT_EQ(DecodeBadFileName(key.empty() ? shown : key), name);
    EXPECT_EQ(TreeDecode(TreeEncode(name)), name);
  }
  EXPECT_EQ(EncodeFileName("a\\b\tc"), "a\\\\b\\tc");
  EXPECT_EQ(EncodeBadFileName("a\tb"), std::make_pair(std::string("97||9||98"), std::string("a?b")));
  EXPECT_EQ(TreeEncode("/a"), "t_2f61");
  // An id with a wrong prefix or with no hex digits behind it comes back unchanged, without an
  // exception.
  for (const std::string id : {"t_zz", "x_2f61"}) EXPECT_EQ(TreeDecode(id), id);
  for (const std::string bad : {"a\\", "a\\x"})
    EXPECT_EQ(Caught([&] { DecodeFileName(bad); }), "Bad encoded filename '" + bad + "'");
  // Tab, newline, carriage return and the two-byte character stay. The bell, the three-byte and
  // the four-byte character and the cut-off sequence at the end become one "?" each, not one for
  // each byte.
  EXPECT_EQ(ReplaceBadChars("\t\n\r\a \xd1\x84 \xe2\x82\xac \xf0\x9f\x98\x80 \xe2"), "\t\n\r? \xd1\x84 ? ? ?");
}

/// The report of "ann" without its dates.
std::string Report() {
  // The dates differ from run to run, so sed takes them out, along with the first line. "none"
  // means that there is no file.
  const std::string file = GetReportFile("ann");
  return axo_file::Exists(file)
             ? testkit::Shell("sed -E 's/ date=\"[0-9]{4}(-[0-9]{2}){2} [0-9]{2}(:[0-9]{2}){2}\"//g; 1d' " + file).text
             : "none";
}

TEST(RestoreReport, TellsWhatFailed) {
  testkit::Shell("mkdir var");
  // Neither the end of a run nor an answer without an error may create a report by itself.
  FinalizeReport("ann", "restore");
  SaveDataReport("site.example", "bob", "ann", "webdomain", axo_xml::XmlString("<doc><ok/></doc>"));
  EXPECT_EQ(Report(), "none");

  SaveFileReport("bob", "ann", "", 0);  // a run that begins
  SaveDataReport("site.example", "bob", "ann", "webdomain",
                 axo_xml::XmlString("<doc><error type='exists'><msg>No</msg></error></doc>"));
  // Of a path the last part is shown, and "scp failed" gets no row. The bell in the third line
  // becomes "?", which also sets badchars on the document.
  SaveFileReport("bob", "ann", "home/u1/R&D <1>.txt\nscp failed\nb\a.txt\n", 0);
  SaveFileReport("bob", "ann", "No <b>connection</b>", 2);
  SaveFileReport("bob", "ann", "Database shop", 0);
  FinalizeReport("ann", "restore");
  EXPECT_EQ(
      Report(),
      "<doc badchars=\"yes\" finalized=\"yes\" type=\"restore\">"
      "<elem name=\"site.example\" owner=\"bob\" type=\"webdomain\"><error type=\"exists\"><msg>No</msg></error></elem>"
      "<elem name=\"R&amp;D &lt;1&gt;.txt\" owner=\"bob\" type=\"file\"/>"
      "<elem name=\"b?.txt\" owner=\"bob\" type=\"file\"/>"
      "<elem name=\"No connection\" owner=\"bob\" type=\"get_data\" code=\"2\"/>"
      "<elem name=\"Database shop\" owner=\"bob\" type=\"db\" code=\"0\"/></doc>\n");

  // Once it was read, the next run begins a new one.
  testkit::Shell("sed -i 's/<doc/<doc viewed=\"yes\"/' " + GetReportFile("ann"));
  // The rows and the finalized and viewed marks of the old report are gone, while type and
  // badchars carry over.
  SaveFileReport("bob", "ann", "x", 0);
  EXPECT_EQ(Report(),
            "<doc badchars=\"yes\" type=\"restore\">"
            "<elem name=\"x\" owner=\"bob\" type=\"file\"/></doc>\n");
}

TEST(RestoreReport, CollectsWhatThePanelRefuses) {
  // The old file isn't XML, and the next report must replace it instead of failing on it.
  testkit::Shell("mkdir -p var; echo broken >" + GetReportFile("ann"));
  {
    BackupReport report("bob", "ann");
    report.SaveMetadataReport(axo_xml::XmlString("<doc><ok/></doc>"), "good.example", "webdomain.edit");
    report.SaveMetadataReport(axo_xml::XmlString("<doc><error type='a'/><error type='b'/></doc>"), "site.example",
                              "webdomain.redirect.edit");
  }
  const std::string row = "<elem name=\"site.example\" owner=\"bob\" type=\"webdomain.redirect\"><error type=";
  EXPECT_EQ(Report(), "<doc>" + row + "\"a\"/></elem>" + row + "\"b\"/></elem></doc>\n");

  // An archive of somebody's own can have names of megabytes, and millions of them. Each page reads the report.
  {
    const std::string longest(1'000'000, 'x');
    BackupReport report("bob", "ann");
    report.SaveMetadataReport(axo_err::Value("name", longest).xml(), longest, "webdomain.edit");
  }
  for (int twice = 0; twice < 2; ++twice)
    SaveFileReport("bob", "ann", str::Replace(std::string(9000, '\n'), "\n", "x\n"), 0);
  // The two calls bring 18,000 names. A row such as <elem name="x" owner="bob" type="file"/> has
  // 40 bytes even without its date, so all of them would take more than 720,000: the report has to
  // stop adding rows before that.
  EXPECT_LT(axo_file::Info(GetReportFile("ann")).Size(), 500'000);
  // Whoever else isn't back whole is restored once more.
  SaveFileReport("cid", "ann", "letter\npage\n", 0);
  // Even a full report takes a row for a user who has none yet. The document ends with "letter",
  // so "page" gets no row behind it.
  EXPECT_TRUE(Report().ends_with("<elem name=\"letter\" owner=\"cid\" type=\"file\"/></doc>\n"));

  // A run without failures leaves a report too.
  GetBackupReport(GetReportFile("ann"), true);
  { const BackupReport report("bob", "ann"); }
  EXPECT_EQ(Report(), "<doc/>\n");
}

TEST(RestoreReport, TellsWhoIsntBackUntilHeIs) {
  testkit::Shell("mkdir -p var; rm -f " + GetReportFile("ann"));
  for (const char* user : {"bob", "cid"}) BeginRestore("ann", "restore", user, user);
  {
    BackupReport report("bob", "ann");  // for as long as all his objects take
    // This goes to the file while the other report is still open. Both rows must be there at the
    // end, so an open report may not write back an older state over it.
    SaveFileReport("cid", "ann", "page", 0);
    report.SaveMetadataReport(axo_xml::XmlString("<doc><error type='a'/></doc>"), "site.example", "webdomain.edit");
  }
  // This takes out the row with which BeginRestore had marked bob as not yet back, and puts his
  // name into users. The row of cid stays.
  EndRestore("ann", "bob");
  GetBackupReport(GetReportFile("ann"), true);
  const std::string cid = "<elem name=\"cid\" owner=\"cid\" type=\"get_data\" restore=\"cid\"/>";
  EXPECT_EQ(Report(),
            "<doc type=\"restore\" users=\"bob\" viewed=\"yes\">" + cid +
                "<elem name=\"page\" owner=\"cid\" type=\"file\"/>"
                "<elem name=\"site.example\" owner=\"bob\" type=\"webdomain\"><error type=\"a\"/></elem></doc>\n");
  SaveFileReport("dan", "ann", "page", 0);  // which a second restore brings
  BeginRestore("ann", "restore", "dan", "dan");
  EndRestore("ann", "dan");
  // The old report was read, so its rows for failed objects are gone, and dan's "page" went when
  // his restore began. What remains of it is the row of cid, whose restore hasn't ended.
  EXPECT_EQ(Report(), "<doc type=\"restore\" users=\"dan\">" + cid + "</doc>\n");
}

TEST(RestoreReport, SpeaksWithPrograms) {
  // The "Type:" line is left out, and a name ends at its tab, so "a/b\terr" gives "a/b".
  EXPECT_EQ(ParseErrorFiles("Type: x\na/b\terr\nc"), "a/b\nc");
  EXPECT_EQ(axo_xml::XmlString(DecorateAnswer("ok")).GetNode("/doc/status").Str(), "ok");
  EXPECT_EQ(axo_xml::XmlString(DecorateAnswer("disk <full>")).GetNode("/doc/status").Str(), "ERR disk <full>");
  const std::string wrong = axo_err::Error("backup2_invalid_password").what();
  EXPECT_EQ(FillDownloadError(wrong)["error_type"], "backup2_invalid_password");
  // The type is taken over when the text is that error and nothing more. With an object behind it,
  // it counts as a general download error.
  EXPECT_EQ(FillDownloadError(wrong + " Object: 'x'")["error_type"], "backup2_create_download");
}

}  // namespace
