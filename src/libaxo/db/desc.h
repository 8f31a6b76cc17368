#pragma once
#include <libaxo/axoaccess.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace axo_db {

/// What a column holds. In a record every value is a text; the driver picks the column's type in its database. The
/// numbers stay as they are: stored fingerprints of tables count on them.
enum class FieldType : std::int32_t {
  Int = 1,
  Reference = 2,  // key of another table's record
  String = 3,     // of a limited length
  Date = 4,       // 2024-12-31
  Money = 5,
  Text = 6,
  DateTime = 7,  // 2024-12-31 23:59:59
  Long = 9,      // 64 bits
  Float = 11,
  Double = 12,
  Decimal = 14,  // exact: `size` digits, `precision` of them behind the point
};

/// What becomes of a record when the one that it refers to is deleted or gets another key. Kinds above Refuse change
/// the referring records: whoever caches those compares with `kind > ReferenceType::Refuse`.
enum class ReferenceType : std::int32_t {
  None = 0,     // like Refuse
  Refuse = 1,   // the change fails while records refer to it
  SetNull = 2,  // they refer to nothing then
  Cascade = 4,  // they are deleted, or follow the key
};

enum class IndexType : std::int32_t { Plain = 0, Unique = 1 };

/// A table as its class declares it. Drivers create and alter the real one from this.
struct TableDesc {
  /// One column.
  struct Field {
    std::string name;
    std::string reserved_text;
    FieldType type = FieldType::String;
    std::uint64_t size = 0;       // longest value, 0 for no limit; of a decimal: all digits
    std::uint64_t precision = 0;  // float, double: binary digits that count; decimal: digits behind the point
    bool has_default = false;
    std::string default_value;
    bool nullable = true;
    bool primary = false;
    bool save_history = false;
    bool global_search = false;
    std::string ref_table;  // empty: refers to nothing
    std::string ref_field = "id";
    ReferenceType on_delete = ReferenceType::None;
    ReferenceType on_update = ReferenceType::None;
    axo_access::AccessMask access_read = axo_access::AccessAll;
    axo_access::AccessMask access_write = axo_access::AccessAll;
  };

  std::string name;
  /// Names of the indexed columns joined with ",", and whether their values must be unique together.
  std::map<std::string, bool> indexes;
  /// In column order. They belong to whoever made the description.
  std::vector<const Field*> fields;
};

}  // namespace axo_db
