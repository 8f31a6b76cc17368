/*
 * Maintains global_index, the table in which single words lead to the records that contain them.
 * It creates the table, splits column values into words and enters them in lower case. For a table
 * that already has records, it starts a separate task that builds the index anew.
 */
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axotask.h>
#include <libaxo/db/cache.h>
#include <libaxo/db/searchindex.h>

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

}  // namespace

bool Connection::CreateGlobalSearchIndex() {
  TableDesc::Field fields[4];
  const char* names[] = {"table_name", "table_field", "record_id", "field_value"};
  TableDesc desc;
  desc.name = "global_index";
  for (size_t i = 0; i < 4; ++i) {
    const bool number = i == 2;
    fields[i].name = names[i];
    fields[i].type = number ? FieldType::Int : FieldType::String;
    fields[i].size = number ? 0 : 255;
    fields[i].nullable = false;
    // All four columns form the key, so a word is entered once per record and column.
    fields[i].primary = true;
    // `desc` points into the local array and must not outlive this call.
    desc.fields.push_back(&fields[i]);
  }
  desc.indexes = {{"field_value", false}, {"table_name,record_id,table_field", false}, {"table_name,record_id", false}};
  return FixTable(desc);
}

void SplitIndexValues(std::string value, std::set<std::string>& words) {
  for (char& c : value) {
    if (std::string_view("'\"(),").find(c) != std::string_view::npos) c = ' ';
  }
  str::Split(value, " ", words);
  // `Smith, "Web" (a)` leaves "Smith" and "Web". The size is in bytes, so a single letter that
  // takes two of them stays.
  std::erase_if(words, [](const std::string& word) { return word.size() < 2; });
}

void AddIndexWords(Connection& connection, const std::string& table, const std::string& column, const std::string& id,
                   const std::string& value) {
  std::set<std::string> words;
  SplitIndexValues(value, words);
  std::set<std::string> entered;
  for (const auto& word : words) {
    // "Web" and "web" are one entry.
    if (!entered.insert(str::Lower(word)).second) continue;
    try {
      // Names no columns, so the values must follow the order in which CreateGlobalSearchIndex
      // adds them.
      connection.Query("INSERT INTO global_index VALUES(" + connection.EscapeValue(table) + "," +
                       connection.EscapeValue(column) + "," + connection.EscapeValue(id) + ", LOWER(" +
                       connection.EscapeValue(word) + "))");
    } catch (const axo_err::Error& error) {
      // The database may take two words for equal that str::Lower keeps apart. The entry is there
      // already, so the remaining words go on.
      if (error.type() != "exists") throw;
      AXO_LOG(logger, WARNING, "Global index update error: %s", error.what());
    }
  }
}

std::string CustomTable::RebuildGlobalIndex() {
  const auto& params = cache_->params();
  const std::string id = axo_file::Name(params.db) + "." + name();
  axo_task::LongTask task("sbin/globalindex", id, "globalindex");
  const auto add = [&task](const char* option, const std::string& value) {
    if (!value.empty()) task.SetParam(option).SetParam(value);
  };
  add("-t", params.type);
  add("-D", params.db);
  add("-H", params.host);
  add("-U", params.user);
  add("-S", params.socket);
  add("-T", name());
  bool searched = false;
  for (const auto& [column, field] : by_name_) {
    if (!field->info().global_search) continue;
    add("-F", column);
    searched = true;
  }
  // Without a searched column nothing is started, and the empty id says so.
  if (!searched) return "";
  // The password goes through the environment, because other processes can see a command line.
  if (!params.password.empty()) task.SetEnv("DBPASSWORD", params.password);
  task.Start(axo_task::Now | axo_task::Restart);
  return id;
}

}  // namespace axo_db
