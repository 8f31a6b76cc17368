// Writes one table's words of the global search anew, while the panel goes on working with it.
//   sbin/globalindex -t TYPE -D DB [-H HOST] [-U USER] [-S SOCKET] -T TABLE -F COLUMN...
// The password comes in the environment variable DBPASSWORD.
#include <libaxo/axoargs.h>
#include <libaxo/axoenv.h>
#include <libaxo/axolog.h>
#include <libaxo/db/connection.h>
#include <libaxo/db/searchindex.h>

#include <cstdio>
#include <limits>

namespace {

// So many records at a time: others who write wait no longer than for these.
constexpr int kStep = 500;

class Rebuild {
 public:
  Rebuild(axo_db::Connection& db, const std::string& table, const StringVector& columns)
      : db_(db), table_(table), columns_(columns) {}

  void Run() {
    long last = std::numeric_limits<int>::min() - 1L;
    while (Step(last)) {
    }
  }

 private:
  /// Enters the records behind that id, and forgets what the index held of them and of records that are gone. False
  /// when none is left.
  bool Step(long& last) {
    db_.Begin();
    try {
      const auto rows =
          db_.Query(db_.ForUpdate("SELECT id, " + str::Join(columns_, ", ") + " FROM " + table_ + " WHERE id > " +
                                  str::Str(last) + " ORDER BY id LIMIT " + str::Str(kStep)));
      const long first = last;
      int count = 0;
      for (; !rows->Eof(); rows->Next(), ++count) last = rows->AsLong(0);
      const bool more = count == kStep;
      db_.Query("DELETE FROM global_index WHERE table_name=? AND record_id > " + str::Str(first) +
                    (more ? " AND record_id <= " + str::Str(last) : ""),
                table_);
      for (rows->First(); !rows->Eof(); rows->Next()) Enter(*rows);
      db_.Commit();
      return more;
    } catch (...) {
      db_.Rollback();
      throw;
    }
  }

  void Enter(axo_db::Query& row) {
    for (size_t i = 0; i < columns_.size(); ++i) {
      axo_db::AddIndexWords(db_, table_, columns_[i], row.AsString(0), row.AsString(int(i) + 1));
    }
  }

  axo_db::Connection& db_;
  const std::string table_;
  const StringVector columns_;
};

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  axo_log::Init("globalindex", axo_log::INFO);
  axo_args::Args args("Writes the words of a table's columns into the global search anew.");
  args.AddOption("type", 't', "type of the database")
      .SetRequired()
      .AddOption("db", 'D', "its name, or the path of its file")
      .SetRequired()
      .AddOption("host", 'H', "its server")
      .SetParam()
      .AddOption("user", 'U', "login; the password comes in DBPASSWORD")
      .SetParam()
      .AddOption("socket", 'S', "the server's local socket")
      .SetParam()
      .AddOption("table", 'T', "table to read")
      .SetRequired()
      .AddOption("field", 'F', "column to read")
      .SetRequired()
      .SetMultiple();
  try {
    args.Parse(argc, argv);
  } catch (const axo_args::Args::UsageError& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 2;
  }
  axo_db::ConnectionParams params;
  params.type = args["type"];
  params.db = args["db"];
  params.host = args->Param("host");
  params.user = args->Param("user");
  params.socket = args->Param("socket");
  params.password = axo_env::GetEnv("DBPASSWORD");
  StringVector columns;
  for (int i = 0; i < args->ParamCount("field"); ++i) columns.push_back(args->Param("field", i));
  Rebuild(*axo_db::Connect(params), args["table"], columns).Run();
  return 0;
}
