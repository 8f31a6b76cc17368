/*
 * Follows records through finding, changing, posting, cloning and deleting, and checks both the
 * outcome and the statements that reach the database. A cache stands between the two: it remembers
 * records that were found, missed or deleted, within a transaction and, after a commit, beyond it.
 * Many tests therefore empty the statement log first and then compare what one step has added.
 * Tests mostly end with a rollback, which also gives up locks.
 */
#include "dbkit.h"

using namespace dbkit;
using axo_err::Error;
using testing::HasSubstr;

namespace {

class Records : public Database {
 protected:
  // The call turns on the statement log before this cache sends anything, and skips what earlier
  // tests have left in it.
  Records() : cache(params, 256) {
    Statements();
    cache.Register<User>();
    cache.Register<Site>();
  }

  // Sets the name alone, so the other fields stay NULL. The commit puts the record in the common
  // cache, and the last call to Statements drops the log, so that a test sees its own statements
  // from here on.
  std::string AddUser(const std::string& name) {
    auto user = cache.Get<User>();
    user->New();
    user->Name = name;
    user->Post();
    cache.Commit();
    Statements();
    return user->Id;
  }

  axo_db::Cache cache;
};

// What went wrong, as "type object value".
template <class F>
std::string Failure(F&& action) {
  // Other exceptions pass through and fail the test. A missing user 999 gives "missed users 999".
  try {
    action();
  } catch (const Error& e) {
    return str::Join(StringVector{e.type(), e.object(), e.value()}, " ");
  }
  return "nothing";
}

// That 999 is missing is remembered as well, so the second Find asks nothing.
TEST_P(Records, AFoundRecordIsReadOnceAndAMissingOneIsAskedForOnce) {
  const auto id = AddUser("ann");
  auto user = cache.Get<User>(id);
  EXPECT_EQ(Statements(), "") << "the commit has left it in the common cache";
  EXPECT_EQ(user->Name, "ann");

  EXPECT_FALSE(user->Find("999"));
  EXPECT_FALSE(user->Find("999"));
  EXPECT_TRUE(user->Eof());
  EXPECT_EQ(Statements(), "SELECT * FROM users WHERE id='999'\n");

  // A lock can't come from a cache, so the database is asked both times. The log shows FOR UPDATE
  // on every kind of database, SQLite included.
  EXPECT_TRUE(user->FindForUpdate(id));
  EXPECT_TRUE(user->FindForUpdate(id));
  const std::string locked = "SELECT * FROM users WHERE id='" + id + "' FOR UPDATE\n";
  EXPECT_EQ(Statements(), locked + locked);
  EXPECT_EQ(Failure([&] { user->Assert("999"); }), "missed users 999");
  EXPECT_EQ(Failure([&] { user->AssertByName("bob"); }), "missed users bob");
  cache.Rollback();
}

// Two states are compared here. IsChanged looks at the committed record, so Level stays changed
// after its Post. Post looks at what was sent last: going from 5 to 7 and back to 5 leaves nothing
// to send. Note was NULL already, so setting it to NULL sends nothing either.
TEST_P(Records, PostSendsWhatHasChangedAndNothingElse) {
  const auto id = AddUser("ann");
  auto user = cache.Get<User>(id);
  user->Level = 5;
  user->Name = "ann";  // as it was
  user->Post();
  EXPECT_EQ(Statements(), "UPDATE users SET level='5' WHERE id='" + id + "'\n");
  EXPECT_TRUE(user->Level.IsChanged()) << "until the commit";
  EXPECT_FALSE(user->Name.IsChanged());

  user->Level = 7;
  user->Level = 5;
  user->Post();
  EXPECT_EQ(Statements(), "");

  user->Note.SetNull();
  user->Level.SetNull();
  user->Post();
  EXPECT_EQ(Statements(), "UPDATE users SET level=NULL WHERE id='" + id + "'\n");
  EXPECT_EQ(int(user->Level), 0);
  cache.Rollback();
  EXPECT_TRUE(cache.Get<User>(id)->Level.IsNull()) << "a rollback forgets what was posted";
  cache.Rollback();
}

TEST_P(Records, ARefusedRecordSaysWhyAndCanBePostedAgain) {
  const auto ann = AddUser("ann");
  const auto bob = AddUser("bob");
  auto user = cache.Get<User>(bob);
  user->Name = "ann";
  std::string columns;
  // Done without Failure, as the error's XML is needed too. If nothing is thrown, columns stays
  // empty and the check below fails.
  try {
    user->Post();
  } catch (const Error& e) {
    columns = e.xml().Str();
    EXPECT_EQ(e.type() + " " + e.object() + " " + e.value(), "exists users ann");
  }
  EXPECT_THAT(columns, HasSubstr("<param name=\"cols\">name</param>"));
  // PostgreSQL refuses further statements after a failed one until something is rolled back. The
  // second Post must work in the same transaction all the same, and with the same object.
  user->Name = "carl";
  user->Post();
  EXPECT_EQ(cache.Query("SELECT name FROM users WHERE id=" + bob)->Str(), "carl");

  auto site = cache.Get<Site>();
  site->New();
  site->Name = "a.example";
  // No user has this id, so the reference is refused by the database. The error names the record
  // by its id.
  site->Owner = 999;
  EXPECT_EQ(Failure([&] { site->Post(); }), "constraint_update sites id='" + site->Id.AsString() + "'");
  site->Owner = user->Id;
  site->Post();

  // Somebody else's statement took the record away meanwhile.
  user->Find(ann);
  // Runs past the record object, which still holds its values. The UPDATE then meets no row, and
  // Post has to report that instead of passing over it.
  cache.Query("DELETE FROM users WHERE id=" + ann);
  user->Level = 3;
  EXPECT_EQ(Failure([&] { user->Post(); }), "missed users " + ann);
  // The name holds 64 characters. The 65th is refused at the assignment, before any Post.
  EXPECT_EQ(Failure([&] { user->Name = std::string(65, 'x'); }), "field_data_too_long name 64");
  cache.Rollback();
}

// The condition already holds a quoted value when it is joined to more text with marks. The "?"
// inside the second name must not use up the 0 that is meant for id. The names come back by id,
// which is the order they were added in.
TEST_P(Records, AreFoundByValuesThatAreNeverTakenForSql) {
  const StringVector names = {R"(\)", R"(it's \' ? " OR '1'='1)", "ann"};
  auto user = cache.Get<User>();
  for (const auto& name : names) {
    AddUser(name);
    const std::string named = cache.Sql("name = ?", name);
    ASSERT_TRUE(user->DbFind(named + " AND id > ? AND active <> ?", 0, "?")) << name;
    EXPECT_EQ(user->Name, name);
    EXPECT_EQ(cache.Query("SELECT COUNT(*) FROM users WHERE " + named + " AND id = ?", user->Id)->Int(), 1);
  }
  EXPECT_EQ(cache.Column("SELECT name FROM users WHERE name IN (?) ORDER BY id", names), names);
  // The bool is taken as the lock flag and not as a value, so the mark is left without an
  // argument.
  EXPECT_THROW(user->DbFind("active = ?", true), axo_err::Error) << "that flag asks for a lock";
  cache.Rollback();
}

TEST_P(Records, ADeletedRecordIsGoneAndSoIsWhatReferredToIt) {
  const auto id = AddUser("ann");
  auto site = cache.Get<Site>();
  site->New();
  site->Name = "a.example";
  site->Owner = std::stoi(id);
  site->Post();
  const std::string site_id = site->Id;
  cache.Commit();

  auto user = cache.Get<User>(id);
  // Loads the site before its owner is deleted, so that the later Find would succeed if an old
  // copy were still used.
  EXPECT_TRUE(site->Find(site_id));
  user->Delete();
  Statements();
  EXPECT_FALSE(cache.Get<User>()->Find(id));
  EXPECT_EQ(Statements(), "") << "that it is gone is known";
  EXPECT_EQ(user->Name, "ann") << "the deleted record stays readable";
  EXPECT_FALSE(site->Find(site_id)) << "the database has deleted it too";
  cache.Commit();
  // Asked again after the commit, as the common cache could still have held the site from before.
  EXPECT_FALSE(site->Find(site_id));
  cache.Rollback();
}

// The key that was found and the key that was set are kept apart. Delete goes by the first, so the
// old row is gone although Id says 5000. After the rollback the new key is posted: then 5000 is
// found and the old id is known to be missing, both without a statement.
TEST_P(Records, ANewKeyIsFollowedAndTheOldOneIsKnownToBeFree) {
  const auto id = AddUser("ann");
  auto user = cache.Get<User>(id);
  user->Id = 5000;
  user->Delete();  // not posted: what goes is the record that was found
  EXPECT_FALSE(user->DbFind("id=" + id));
  cache.Rollback();

  user->Find(id);
  user->Id = 5000;
  user->Post();
  Statements();
  EXPECT_FALSE(user->Find(id));
  EXPECT_TRUE(user->Find("5000"));
  EXPECT_EQ(Statements(), "");
  cache.Rollback();
}

// The clone takes over values that were set but not posted, and NULL stays NULL. It isn't posted
// itself, since the table takes the name "ann" just once.
TEST_P(Records, ACloneGetsANewIdAndTheSameValues) {
  const auto id = AddUser("ann");
  auto user = cache.Get<User>(id);
  user->Active = true;
  user->Note = "n";
  user->Clone();
  EXPECT_TRUE(user->IsNew());
  EXPECT_NE(user->Id.AsString(), id);
  EXPECT_EQ(user->Name + "", "ann");
  EXPECT_TRUE(user->Active);
  EXPECT_TRUE(user->Level.IsNull());
  cache.Rollback();
}

// Both objects are filled before either is posted, so the second still has the old Level. Its Post
// must send Note alone and take over Level 1 from the first. Had it put its whole old state in the
// cache, the 1 would be lost for later readers, before or after the commit.
TEST_P(Records, TwoObjectsOnOneRecordLoseNoChange) {
  const auto id = AddUser("ann");
  auto one = cache.Get<User>(id);
  auto other = cache.Get<User>(id);
  one->Level = 1;
  other->Note = "other";
  one->Post();
  other->Post();
  EXPECT_EQ(int(other->Level), 1);
  EXPECT_EQ(cache.Get<User>(id)->Level, 1);
  cache.Commit();
  EXPECT_EQ(cache.Get<User>(id)->Level, 1);
  EXPECT_EQ(cache.Get<User>(id)->Note, "other");
  cache.Rollback();
}

TEST_P(Records, AHookMayChangeWhatWasJustPosted) {
  struct Hooked : axo_db::Table {
    Hooked() : Table("hooked"), Number(this, "number") {}
    void OnAfterPost() override {
      // Ends the recursion, as both Posts below call this hook again. The first Post of the new
      // record gets past here. The second object stores 1, Find loads that into this object, which
      // is no longer new, and adding 1 gives the 2 that is checked below.
      if (!IsNew()) return;
      auto same = cache()->Get<Hooked>(Id);
      same->Number = 1;
      same->Post();
      Find(Id);
      Number += 1;
      Post();
    }
    axo_db::IntField Number;
  };
  cache.Register<Hooked>();
  auto record = cache.Get<Hooked>();
  record->New();
  record->Name = "a";
  record->Post();
  EXPECT_FALSE(record->IsNew());
  EXPECT_EQ(int(record->Number), 2);
  EXPECT_EQ(cache.Query("SELECT number FROM hooked")->Int(), 2);
  cache.Rollback();
}

// The condition for DbFind shows the names of the two key columns, users and site. The order of
// the keys matters to Find. Deleting the site takes the pair along, and the pair that was found
// before must not come from the cache afterwards.
TEST_P(Records, PairsOfRecordsAreFoundByBothKeys) {
  struct Members : axo_db::Many2Many {
    Members() : Many2Many("members", "users", "sites", "", "site") {}
  };
  cache.Register<Members>();
  const auto ann = AddUser("ann");
  auto site = cache.Get<Site>();
  site->New();
  site->Name = "a.example";
  site->Owner = std::stoi(ann);
  site->Post();
  auto pair = cache.Get<Members>();
  pair->Insert(ann, site->Id);
  EXPECT_TRUE(pair->Find(ann, site->Id));
  EXPECT_FALSE(pair->Find(site->Id, "0"));
  EXPECT_TRUE(pair->DbFind("users=" + ann + " AND site=" + site->Id.AsString()));
  site->Delete();
  EXPECT_FALSE(pair->Find(ann, site->Id));
  cache.Rollback();
}

DBKIT_ALL_DATABASES(Records);

// The new condition goes in front of the old one, or ahead of ORDER BY, GROUP BY or LIMIT when
// there is none. A part gets parentheses if it has an OR outside parentheses and quotes: b=2 OR
// c=3 is wrapped, (b=2 OR c=3) is not. The WHERE of a subquery belongs to the subquery, so the
// outer query gets its own.
TEST(AddCondition, KeepsWhatTheQueryMeant) {
  const struct {
    const char *query, *condition, *result;
  } cases[] = {
      {"SELECT * FROM t", "", "SELECT * FROM t"},
      {"SELECT * FROM t", "a=1", "SELECT * FROM t WHERE a=1"},
      {"SELECT * FROM t WHERE b=2", "a=1", "SELECT * FROM t WHERE a=1 AND b=2"},
      {"select * from t where b=2 order by x", "a=1", "select * from t where a=1 AND b=2 order by x"},
      {"SELECT * FROM t ORDER BY x", "a=1", "SELECT * FROM t WHERE a=1 ORDER BY x"},
      {"SELECT * FROM t GROUP BY x", "a=1", "SELECT * FROM t WHERE a=1 GROUP BY x"},
      {"SELECT (SELECT 1 FROM u WHERE c=3 ORDER BY y) FROM t", "a=1",
       "SELECT (SELECT 1 FROM u WHERE c=3 ORDER BY y) FROM t WHERE a=1"},
      // An OR must not let more through than before.
      {"SELECT * FROM t WHERE b=2 OR c=3 LIMIT 5", "a=1", "SELECT * FROM t WHERE a=1 AND (b=2 OR c=3) LIMIT 5"},
      {"SELECT * FROM t WHERE b=2", "a=1 or a=2", "SELECT * FROM t WHERE (a=1 or a=2) AND b=2"},
      {"SELECT * FROM t WHERE (b=2 OR c=3)", "a=1", "SELECT * FROM t WHERE a=1 AND (b=2 OR c=3)"},
      // Values are no SQL.
      {"SELECT '( where ' FROM t", "a=1", "SELECT '( where ' FROM t WHERE a=1"},
      {"SELECT * FROM t WHERE b='it''s or (' ORDER BY x", "a='x or y'",
       "SELECT * FROM t WHERE a='x or y' AND b='it''s or (' ORDER BY x"}};
  for (const auto& c : cases) EXPECT_EQ(axo_db::AddCondition(c.query, c.condition), c.result);
}

}  // namespace
