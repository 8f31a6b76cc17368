/*
 * Reads and writes listings: an XML head up to a line "</doc>", then records with values parted by
 * tabs. DataListing loads the head into its item and gives a ReadListing the columns that the head
 * names. New records gather in the temporary file of a WriteListing. DataListing::Save then writes
 * the head and either these or the old lines to a fresh file, which takes the target's place only
 * when it is complete.
 */
#include <backup/engine/host.h>
#include <backup/engine/listing.h>
#include <backup/engine/listing_old.h>
#include <backup/engine/tmpdir.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <cstring>

namespace backup_engine {

namespace {

const axo_log::Module logger("backup", "backup");
const std::string HeaderEnd = "</doc>";
const std::string Extension = ".lst";

// Streams call it a failure to copy nothing.
void CopyRest(std::istream& from, std::ostream& to) {
  if (from.peek() != std::istream::traits_type::eof()) to << from.rdbuf();
  from.clear();
}

}  // namespace

void ListRecord::Set(const std::string& column, const std::string& value) {
  static const std::map<std::string, std::string ListRecord::*> columns{
      {"type", &ListRecord::type_}, {"name", &ListRecord::name_},   {"date", &ListRecord::date_},
      {"size", &ListRecord::size_}, {"attrs", &ListRecord::attrs_}, {"state", &ListRecord::state_}};
  if (const auto field = columns.find(column); field != columns.end()) this->*field->second = value;
}

std::string ListRecord::make_line() const {
  return type_ + '\t' + size_ + '\t' + date_ + '\t' + attrs_ + '\t' + state_ + '\t' + name_;
}

// A record with only its default values equals End(), and so marks the end of a walk.
bool ListRecord::operator==(const ListRecord& other) const {
  return name_ == other.name_ && type_ == other.type_ && date_ == other.date_ && size_ == other.size_ &&
         attrs_ == other.attrs_;
}

StringList ListRecord::structure() {
  return {"type", "size", "date", "attrs", "state", "name"};
}

std::string ListRecord::JoinStructure(const StringList& columns) {
  return str::Join(columns, "\t");
}

StringList ListRecord::SplitStructure(const std::string& text) {
  return str::Split<StringList>(text, "\t");
}

struct ReadListing::Source {
  std::string path;
  std::shared_ptr<std::istream> stream;
};

ReadListing::ReadListing(const std::shared_ptr<std::istream>& stream)
    : structure_(ListRecord::structure()), source_(new Source{"", stream}) {}

ReadListing::ReadListing(const StringList& structure, const std::shared_ptr<std::istream>& stream)
    : structure_(structure), source_(new Source{"", stream}), header_(true) {}

ReadListing::ReadListing(const StringList& structure, const std::string& path)
    : structure_(structure), source_(new Source{path, nullptr}), header_(true) {}

// Opens the file at the first call and keeps it in the shared Source, so copies of a reader move
// on together. A file that can't be opened still gives a stream, but one in a failed state, and
// Next returns End() at once.
std::istream* ReadListing::stream() const {
  if (!source_) return nullptr;
  if (!source_->stream && !source_->path.empty()) source_->stream = std::make_shared<std::ifstream>(source_->path);
  return source_->stream.get();
}

// With a head, each call goes back to the first record. Without one, reading goes on from where
// the stream stands.
ListRecord ReadListing::First() const {
  if (auto* in = stream(); in && header_) listing::SkipXml(*in);
  return Next();
}

ListRecord ReadListing::Next() const {
  ListRecord record;
  auto* in = stream();
  std::string line;
  while (in && line.empty())
    if (!std::getline(*in, line)) return record;
  std::size_t at = 0;
  for (const auto& column : structure_) {
    const std::size_t end = line.find('\t', at);
    // For "file\t12\t99" the ends are 4, 7 and npos, which gives "file", "12" and "99". With npos
    // the length is larger than the rest of the line, and substr stops at its end. Columns that
    // the line lacks keep their defaults.
    record.Set(column, line.substr(at, end - at));
    if (end == std::string::npos) break;
    at = end + 1;
  }
  return record;
}

// Compares beginnings, not whole names: "/a" finds "/ab" too. The reader then stands behind the
// record found, so Next goes on from there.
ListRecord ReadListing::FindByName(const std::string& path) const {
  ListRecord record = First();
  for (; !(record == End()); record = Next()) {
    AXO_DEBUG(logger, "path %s", record.name().c_str());
    if (record.name().starts_with(path)) break;
  }
  return record;
}

WriteListing::WriteListing()
    : file_(std::make_unique<axo_file::Tmp>(axo_file::ConcatPath(GetBackupTmpDir(), "listing"))), out_(file_->path) {}

// The copy gets a temporary file of its own. It is filled from the other's file on disk, so what
// the other still buffers must be flushed first, or its last lines would be missing.
WriteListing::WriteListing(const WriteListing& other) : WriteListing() {
  other.out_.flush();
  other.Check();
  std::ifstream in(other.file_->path);
  CopyRest(in, out_);
}

void WriteListing::Check() const {
  if (!out_) throw axo_file::Fail("write", file_->path);
}

bool WriteListing::Add(const ListRecord& record) {
  const std::string line = record.make_line();
  // Six values are joined by five tabs; a sixth tab means that one of the values holds a tab.
  if (std::count(line.begin(), line.end(), '\t') != 5 || line.find('\n') != std::string::npos) return false;
  out_ << line << '\n';
  Check();
  return true;
}

// Buffered lines may reach the disk only here, so a full disk may not show before this check. A
// second call does nothing, which lets Save follow an explicit Close.
void WriteListing::Close() {
  if (!out_.is_open()) return;
  out_.close();
  Check();
}

void WriteListing::Save(std::ostream& out) {
  Close();
  std::ifstream in(file_->path);
  CopyRest(in, out);
}

template <class Item>
DataListing<Item>::DataListing(const std::string& file) : path(file) {
  listing::Renew(path);
  std::ifstream in(path);
  header = listing::GetXml(in);
  structure = ListRecord::SplitStructure(header.GetRoot().Text("structure"));
  data = Item(header);
  listing = ReadListing(structure, path);
}

template <class Item>
void DataListing<Item>::Save(const std::string& target) {
  axo_file::Tmp fresh(target);
  std::ofstream out(fresh.path);
  // New lines come from make_line in today's order of columns, so the head must name that order.
  // Old lines are copied as they stand and keep the structure they were read with.
  if (lines_) structure = ListRecord::structure();
  const axo_xml::Xml xml = data.AsXml();
  xml.GetRoot().AppendChild("structure", ListRecord::JoinStructure(structure));
  // The first "\n</doc>\n", 8 characters, must be the very end of the head: in a head of 500 it
  // has to start at 492. An earlier one gives a smaller sum and is refused.
  const std::string head = xml.Str(true);
  // Somebody's text with such a line would end the head before its time, and go on as lines of the listing.
  if (head.find("\n" + HeaderEnd + "\n") + HeaderEnd.size() + 2 != head.size())
    throw axo_err::Value("listing", data.Id());
  out << head;
  if (lines_) {
    lines_->Save(out);
  } else if (std::ifstream in(path); in) {
    listing::SkipXml(in);
    CopyRest(in, out);
  }
  // Closing flushes the rest, so errors show before the move, and a failed write leaves the target
  // as it was.
  out.close();
  if (!out) throw axo_file::Fail("write", target);
  axo_file::Move(fresh.path, target);
  fresh.keep = true;
  // The former reader may still have the replaced file open; a new one opens the path again when
  // it is next used.
  listing = ReadListing(structure, path);
}

// The member templates are defined in this file only, so another type of item needs a line here
// and an extern one in the header.
template class DataListing<backup_system::Data>;
template class DataListing<backup_system::RestoreData>;

namespace listing {

axo_xml::Xml GetXml(std::istream& stream) {
  stream.clear();
  stream.seekg(0);
  std::string head, line;
  while (line != HeaderEnd && std::getline(stream, line)) head += line + "\n";
  axo_xml::Xml xml;
  if (!head.empty()) xml.LoadFromString(head);
  return xml;
}

void SkipXml(std::istream& stream) {
  stream.clear();
  stream.seekg(0);
  for (std::string line; line != HeaderEnd && std::getline(stream, line);) {
  }
}

bool IsListingFilename(const std::string& name) {
  // Earlier versions for virtual machines had names of their own.
  return name.ends_with(Extension) ||
         (GetHost().machines && name.starts_with("list_") && name.find('.') == std::string::npos);
}

std::string AddExtension(const std::string& name) {
  return name + Extension;
}

std::string FilenameFromId(const std::string& id) {
  return AddExtension(id);
}

std::string IdFromFilename(const std::string& name) {
  const std::size_t end = name.rfind(Extension);
  return end == std::string::npos ? "" : name.substr(0, end);
}

bool IsGoodName(const std::string& path) {
  return path.find_first_of("\t\n") == std::string::npos;
}

}  // namespace listing
}  // namespace backup_engine

// The two bounds refuse blanks, control characters and bytes beyond ASCII, whether char is signed
// or not. They also keep a zero byte from strchr, which would match it with the end of its string.
bool test::ListingName(const std::string& name) {
  return name.size() <= 64 && std::all_of(name.begin(), name.end(), [](char c) {
           return c > ' ' && c <= '~' && !std::strchr(";<>|&\\'`*?/:\"", c);
         });
}
