#pragma once
#include <backup/engine/data.h>
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <fstream>
#include <istream>
#include <memory>
#include <string>

/// Listings: text files that say what an item's archive holds. First the item itself as XML, then a line for each file
/// and folder, a folder before what is in it.
namespace backup_engine {

/// One line. Its state tells what became of the file since the backup before: "new", "mod", "old" (its content lies in
/// an earlier archive) or "del".
class ListRecord {
 public:
  std::string type() const { return type_; }
  std::string name() const { return name_; }
  std::string date() const { return date_; }
  std::string size() const { return size_; }
  std::string attrs() const { return attrs_; }
  std::string state() const { return state_; }
  void set_type(const std::string& type) { type_ = type; }
  void set_name(const std::string& name) { name_ = name; }
  void set_date(const std::string& date) { date_ = date; }
  void set_size(const std::string& size) { size_ = size; }
  void set_attrs(const std::string& attrs) { attrs_ = attrs; }
  void set_state(const std::string& state) { state_ = state; }
  /// By the name of a column. An unknown one is ignored.
  void Set(const std::string& column, const std::string& value);

  bool IsDir() const { return type_ == "dir"; }
  bool IsFile() const { return type_ == "file"; }

  std::string make_line() const;

  /// The state doesn't count.
  bool operator==(const ListRecord& other) const;
  bool operator<(const ListRecord& other) const { return name_ < other.name_; }

  /// The columns in their order.
  static StringList structure();
  static std::string JoinStructure(const StringList& columns);
  static StringList SplitStructure(const std::string& text);

 private:
  std::string type_, name_, date_, size_, attrs_, state_ = "new";
};

/// Reads a listing line by line:
///
///   for (ListRecord record = listing.First(); record != listing.End(); record = listing.Next()) Show(record);
///
/// Copies share the place where they read.
class ReadListing {
 public:
  ReadListing() = default;
  /// Lines alone, from where the stream stands.
  explicit ReadListing(const std::shared_ptr<std::istream>& stream);
  /// A whole listing.
  ReadListing(const StringList& structure, const std::shared_ptr<std::istream>& stream);
  /// A file, which is opened when the first line is asked for.
  ReadListing(const StringList& structure, const std::string& path);

  ListRecord First() const;
  ListRecord Next() const;
  static ListRecord End() { return {}; }
  /// The first one whose name begins with the path.
  ListRecord FindByName(const std::string& path) const;

  /// None when there is nothing to read from.
  std::istream* stream() const;

 private:
  struct Source;

  StringList structure_;
  std::shared_ptr<Source> source_;
  bool header_ = false;
};

/// New lines, kept in a temporary file until they are saved. Throws axo_file::Fail("write") when the disk is full.
class WriteListing {
 public:
  WriteListing();
  WriteListing(const WriteListing& other);
  WriteListing& operator=(const WriteListing&) = delete;

  /// False, and nothing is written, when a value holds a tab or a line end: it would read back as something else.
  bool Add(const ListRecord& record);
  void Close();
  /// Copies all lines there. Nothing can be added afterwards.
  void Save(std::ostream& out);

 private:
  void Check() const;

  std::unique_ptr<axo_file::Tmp> file_;
  mutable std::ofstream out_;
};

/// A listing file and the item that it belongs to.
template <class Item>
class DataListing {
 public:
  /// A missing file is an empty listing of an empty item.
  explicit DataListing(const std::string& path);

  /// Readers of the target see the old listing or the new one. The file is for its owner only.
  void Save(const std::string& path);
  void Save() { Save(path); }
  /// The lines that Save writes in place of the old ones.
  void set_listing(const WriteListing& lines) { lines_ = std::make_shared<WriteListing>(lines); }

  std::string path;
  axo_xml::Xml header;
  StringList structure;
  Item data;
  ReadListing listing;

 private:
  std::shared_ptr<WriteListing> lines_;
};
extern template class DataListing<backup_system::Data>;
extern template class DataListing<backup_system::RestoreData>;

namespace listing {

/// The item of a listing, and the stream on the first line behind it.
axo_xml::Xml GetXml(std::istream& stream);
void SkipXml(std::istream& stream);

bool IsListingFilename(const std::string& name);
std::string AddExtension(const std::string& name);
std::string FilenameFromId(const std::string& id);
/// Empty when it is no listing's name.
std::string IdFromFilename(const std::string& name);

/// Whether a path can stand in a listing: no tab, no line end.
bool IsGoodName(const std::string& path);

}  // namespace listing
}  // namespace backup_engine

namespace test {

/// Whether a name may become part of a file's name on a storage.
bool ListingName(const std::string& name);

}  // namespace test
