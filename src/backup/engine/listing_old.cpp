/*
 * Converts listings with a head of "#NAME: VALUE" lines into the form with an XML head. Renew
 * recognises them by their first bytes, has ReadHead turn the head into XML nodes, and reads the
 * records with the columns found there. The result is built in memory and replaces the file at the
 * end.
 */
#include <backup/engine/listing.h>
#include <backup/engine/listing_old.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <map>
#include <sstream>

namespace backup_engine::listing {

namespace {

const std::string Begin = "#headers_count: ";

// "#NAME: VALUE" for each value. Returns the columns of the lines that follow.
StringList ReadHead(std::istream& in, const axo_xml::XmlNode& root) {
  StringList columns = ListRecord::structure();
  std::string line;
  std::getline(in, line);
  // After "#headers_count: 3" the rest is "3", so three more lines belong to the head.
  for (long left = str::Int(line.substr(Begin.size())); left > 0 && std::getline(in, line); --left) {
    str::GetWord(line, '#');
    const std::string name = str::GetWord(line, ": ");
    if (name == "structure") {
      columns = ListRecord::SplitStructure(line);
    } else if (name == "xml") {
      root.AppendChild("xml").AppendChild(axo_xml::XmlString(str::base64::Decode(line)).GetRoot().Clone());
    } else if (!name.empty()) {
      root.AppendChild(name, line);
    }
  }
  return columns;
}

}  // namespace

void Renew(const std::string& path) {
  std::ifstream in(path);
  std::string start(Begin.size(), ' ');
  // A file shorter than the mark fails to read and is left alone too.
  if (!in.read(start.data(), std::streamsize(start.size())) || start != Begin) return;
  in.seekg(0);
  axo_xml::Xml xml;
  const auto root = xml.SetRoot("doc");
  const StringList columns = ReadHead(in, root);
  // Sorting by name puts a folder before what is in it, as "/a" sorts before "/a/b". Of records
  // with the same name the first stays.
  std::map<std::string, std::string> lines;
  // The stream is a local variable, so the shared pointer must not delete it. Reading has to start
  // with Next: First would rewind and look for the end of an XML head.
  const ReadListing records(columns, std::shared_ptr<std::istream>(&in, [](std::istream*) {}));
  for (ListRecord record = records.Next(); !(record == ReadListing::End()); record = records.Next())
    lines.emplace(record.name(), record.make_line());

  root.AppendChild("structure", ListRecord::JoinStructure(ListRecord::structure()));
  std::ostringstream out;
  out << xml.Str(true);
  for (const auto& [name, line] : lines) out << line << '\n';
  axo_file::Replace(path, out.str());
}

}  // namespace backup_engine::listing
