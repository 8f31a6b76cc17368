#include <libaxo/axodate.h>
#include <tvoapi/gdpr.h>
#include <tvoapi/stddb.h>

#include "panelkit.h"

using namespace tvo_api;

class GdprTest : public testing::Test {
 protected:
  GdprTest() {
    panelkit::MakeInstallation();
    testkit::WriteFile("etc/brand_settings.xml", R"(<doc>
<brand manager="other"><params><privacy>https://other.example/</privacy></params></brand>
<brand><params><logo>x</logo><conditions>https://brand.example/terms</conditions></params></brand></doc>)");
    panelkit::StartFramework();
  }
  ~GdprTest() override { axo_job::Rollback(); }

  static int Count(const std::string& from) { return GetDb()->Query("SELECT count(*) FROM " + from)->Int(); }
  static bool IsDue(const std::string& user) { return !gdpr::GetNewGdprDocs(user)->Eof(); }
};

TEST_F(GdprTest, StartsWithTypesAndTheBrandsDocuments) {
  EXPECT_EQ(Count("core_gdpr_doc_type"), 2);
  gdpr::AddDocType("msg_doc_type_privacy_policy");
  EXPECT_EQ(Count("core_gdpr_doc_type"), 2);
  const auto doc = GetDb()->Query("SELECT name, url, status, need_agree FROM core_gdpr_doc");
  ASSERT_FALSE(doc->Eof());
  EXPECT_EQ(doc->AsString("name") + " " + doc->AsString("url"), "Terms of use https://brand.example/terms");
  EXPECT_EQ(doc->AsString("status") + doc->AsString("need_agree"), "0off");
  doc->Next();
  EXPECT_TRUE(doc->Eof());
}

TEST_F(GdprTest, AsksForADocumentUntilItIsSeenOrAccepted) {
  const std::string user = "o'neil";
  EXPECT_FALSE(IsDue(user));
  const auto doc = GetDb()->Get<gdpr::DocTable>();
  doc->New();
  doc->Type = 1;
  doc->EntryDate = axo_date::Date();
  doc->ShowAfterAuth = true;
  doc->Post();
  EXPECT_TRUE(IsDue(user));

  const auto seen = GetDb()->Get<gdpr::ProcessedDocTable>();
  seen->New();
  seen->Doc = doc->Id;
  seen->UserName = user;
  EXPECT_TRUE(seen->Accepted) << "the default";
  seen->Accepted = false;
  seen->Post();
  EXPECT_FALSE(IsDue(user));
  EXPECT_TRUE(IsDue("another"));
  doc->NeedAgree = true;
  doc->Post();
  EXPECT_TRUE(IsDue(user));
  seen->Accepted = true;
  seen->Post();
  EXPECT_FALSE(IsDue(user));

  for (const auto change :
       {+[](gdpr::DocTable& d) { d.Status = 1; }, +[](gdpr::DocTable& d) { d.ShowAfterAuth = false; },
        +[](gdpr::DocTable& d) { d.EntryDate = axo_date::Date() + 1; }}) {
    doc->Clone();
    change(*doc);
    doc->Post();
  }
  EXPECT_FALSE(IsDue(user));
}

TEST_F(GdprTest, MarksUsersWhoAreGoneInTheJournal) {
  const auto entry = GetDb()->Get<gdpr::JournalTable>();
  const auto add = [&](const std::string& user) {
    entry->New();
    entry->UserName = user;
    entry->Post();
  };
  for (int i = 0; i < 25; ++i) add("it's " + str::Str(i));
  add("here");
  add("gone long ago");
  entry->DeletedUser = true;
  entry->DeleteDate = axo_date::DateTime("2020-01-01 00:00:00");
  entry->Post();
  add("gone long ago");
  gdpr::HideDeletedUsersJournal({"here"});
  EXPECT_EQ(Count("core_gdpr_journal WHERE deleted_user='off'"), 1);
  EXPECT_EQ(Count("core_gdpr_journal WHERE delete_date IS NOT NULL"), 1) << "a known date stays";
  entry->Find("1");
  EXPECT_TRUE(entry->DeletedUser) << "records in memory are read again";
}
