/*
 * Tests statistics rows, the counter cache that turns readings into increases, time and path
 * helpers, file listing and a counting semaphore. Row is a sample recordset whose fields register
 * themselves with it, and folding merges one row into another by each field's own function.
 * Normalize goes through one shared cache backed by var/stat.counters, so that file must be
 * written before the first reading, and Flush must come before its content is compared.
 */
#include <kit/caught.h>
#include <kit/testkit.h>
#include <libsysimage/counter.h>
#include <libsysimage/semaphore.h>

#include <ctime>
#include <filesystem>
#include <thread>

using testkit::Caught;
using testkit::ReadFile;
using testkit::WriteFile;

namespace {

// Declaration order is the field order, with keys and data mixed. Moving a field changes the
// results of Fields() and the meaning of SetKeys positions.
struct Row : Stat::Recordset {
  Stat::KeyField host{this, "host"};
  Stat::DataField bytes{this, "bytes", true, Stat::Sum}, most{this, "most", false, Stat::Max};
  Stat::KeyField user{this, "user"}, port{this, "port"};
  Stat::DataField least{this, "least", false, Stat::Min}, last{this, "last", false, Stat::Last};

  explicit Row(const std::string& name, long value = 0) {
    // Positions count data fields too: the two "9" fall on bytes and most, the empty text on user
    // and "eth0" on port.
    SetKeys({name, "9", "9", "", "eth0"});
    // The x is no part of the number and doesn't appear in Numbers().
    for (Stat::Field* field : Fields(Stat::Data)) field->Set(std::to_string(value) + "x");
  }
  std::string FoldKey() const override { return host.Value(); }
  std::string Numbers() const {
    std::string text;
    for (Stat::Field* field : Fields(Stat::Data)) text += field->Value() + " ";
    return text;
  }
};

}  // namespace

TEST(Statistics, FoldRows) {
  Row row("o'web", 5);
  row.Fold(Row("o'web", 3));
  // Sum 5+3=8, maximum 5, minimum 3, last 3. The next row has another fold key, so the numbers
  // stay, yet the count is 3.
  EXPECT_EQ(row.Numbers(), "8 5 3 3 ");
  row.Fold(Row("other", 3));
  EXPECT_EQ(row.Numbers(), "8 5 3 3 ");
  EXPECT_EQ(row.GetCount(), 3);
  EXPECT_EQ(row.GetKeysValues(), (StringVector{"o'web", "eth0"}));
  // The empty user is left out and the quote is doubled; a value with a backslash is refused.
  EXPECT_EQ(row.GetKeyNamesAndValues(), (StringVector{"host='o''web'", "port='eth0'"}));
  EXPECT_EQ(testkit::Caught([] { Row("x\\' OR 1=1 -- ", 0).GetKeyNamesAndValues(); }), "value host");
  StringVector functions;
  for (Stat::Field* field : row.Fields()) functions.push_back(Stat::to_fun(field));
  EXPECT_EQ(functions,
            (StringVector{"host", "sum(bytes) bytes", "max(most) most", "user", "port", "min(least) least", "last"}));

  const axo_xml::XmlString xml("<r><begin>1</begin> <bytes>7</bytes><none>1</none><user>bob</user></r>");
  // Elements without a matching field are ignored, and fields without an element keep their
  // values.
  row.FromXml(xml.GetRoot());
  EXPECT_EQ(row.Numbers() + row.user.Value(), "7 5 3 3 bob");
  EXPECT_EQ(Caught([&] { row.FieldByName("none"); }), "missed recordset_field");
}

TEST(Statistics, CountFromTheLastReading) {
  std::filesystem::create_directory("var");
  // Only the last line is a usable counter; the comment, the blank line and the line of two words
  // are skipped, as is the extra word.
  WriteFile("var/stat.counters", "# note\n\nshort 1\n  web:eth0 \t bytes  900 more\n");
  // From 900: 1000 gives 100 and 1500 gives 500. 200 is below 1500, so the counter began anew and
  // all 200 count; the same reading again gives 0.
  const struct { long reading, increase; } cases[] = {{1000, 100}, {1500, 500}, {200, 200}, {200, 0}};
  for (const auto& c : cases) {
    Row row("web", c.reading);
    row.Normalize();
    EXPECT_EQ(row.bytes.Int(), c.increase) << c.reading;
    EXPECT_EQ(row.most.Int(), c.reading);
  }
  // A first reading has nothing to compare with and gives 0. A name with a blank would break the
  // file's columns and isn't written.
  Row first("new", 7), spaced("two words", 7);
  first.Normalize();
  spaced.Normalize();
  EXPECT_EQ(first.bytes.Int(), 0);
  Singleton<counter::Cache>::Instance().Flush();
  const std::string written = "# counter cache data\n#name cname value\nnew:eth0 bytes 7\nweb:eth0 bytes 200\n";
  EXPECT_EQ(ReadFile("var/stat.counters"), written);

  counter::Cache next;
  next.Flush();
  EXPECT_EQ(ReadFile("var/stat.counters"), written) << "nothing was read yet";
  next.Load();
  EXPECT_EQ(next.GetCounter("web:eth0", "bytes").Val(), 200);
  EXPECT_FALSE(next.HasCounter("web:eth0", "most"));
}

TEST(Statistics, KnowLocalDays) {
  // POSIX signs are reversed: UTC-3 is three hours ahead, so local midnight is 10800 seconds
  // before that of UTC.
  setenv("TZ", "UTC-3", 1);
  tzset();
  const long midnight = 1000 * 86400 - 3 * 3600;
  for (const long time : {midnight, midnight + 86399}) {
    EXPECT_EQ(StatUtils::block_left(time, 86400), midnight);
    EXPECT_EQ(StatUtils::block_right(time, 86400), midnight + 86399);
  }
  EXPECT_EQ(StatUtils::SplitPath("/a//b/"), (StringVector{"a", "b"}));
  EXPECT_EQ(StatUtils::SplitKeys("stat/@user/x/@domain/@"), (StringVector{"user", "domain", ""}));
  EXPECT_EQ(Caught([] { StatUtils::DB(); }), "db_doesnt_init ");
}

TEST(Statistics, FindFiles) {
  testkit::Shell("mkdir -p tree/empty tree/dir && touch tree/dir/file && ln -s dir/file tree/link && ln -s tree tree2");
  StringVector files{"kept"};
  // Empty folders and links aren't counted, not even a link given as the start; results are
  // appended to the list.
  EXPECT_EQ(fts::GetList("tree", files), 1);
  EXPECT_EQ(fts::GetList("tree/dir/file", files), 1);
  EXPECT_EQ(fts::GetList("tree2", files) + fts::GetList("none", files), 0);
  EXPECT_EQ(files, (StringVector{"kept", "tree/dir/file", "tree/dir/file"}));
}

TEST(Semaphore, CountsSlots) {
  Thread::Semaphore slots(1);
  const axo_date::DateTime past(std::time(nullptr) - 5);
  {
    const Thread::SemaphoreLock lock(slots);
    EXPECT_EQ(Thread::Semaphore::Value(slots), 0);
    EXPECT_FALSE(Thread::Semaphore::TryWait(slots));
    EXPECT_FALSE(Thread::Semaphore::TimedWait(slots, past));
    EXPECT_EQ(slots.InitValue(), 1U);
  }
  // A free slot is taken even though the deadline has passed. None is left then, so Wait below
  // returns only after the thread's Post.
  EXPECT_TRUE(Thread::Semaphore::TimedWait(slots, past));
  std::thread other([&] { Thread::Semaphore::Post(slots); });
  Thread::Semaphore::Wait(slots);
  other.join();
  EXPECT_EQ(Caught([] { Thread::Semaphore(~0U); }), "semaphore_err ");
}
