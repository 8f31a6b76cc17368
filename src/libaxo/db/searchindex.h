#pragma once
#include <libaxo/db/connection.h>

#include <set>
#include <string>

/// The table "global_index": the words of searched columns, in lower case, each with the table, the column and the id
/// of the record that holds it.
namespace axo_db {

/// Adds the words of a text to a set: what stands between blanks, quotes, brackets and commas, from 2 bytes on. Shorter
/// ones leave the set.
void SplitIndexValues(std::string value, std::set<std::string>& words);

/// Enters the words of one value. Those that are there already are no failure.
void AddIndexWords(Connection& connection, const std::string& table, const std::string& column, const std::string& id,
                   const std::string& value);

}  // namespace axo_db
