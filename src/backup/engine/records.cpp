/*
 * Keeps a record's texts and XML documents in two maps and turns them into one XML tree and back.
 * The names in documents_ when reading starts decide what is taken as a document, so a class has
 * to set its empty documents before FromString. The maps are mutable, so a const record can be
 * changed as well.
 */
#include <backup/engine/records.h>
#include <libaxo/axojob.h>
#include <libaxo/axostr_codec.h>

namespace backup_engine {

axo_xml::Xml XmlBased::AsXml() const {
  axo_xml::Xml xml;
  const auto root = xml.SetRoot(RootNodeName());
  for (const auto& [name, value] : values_) root.AppendChild(name, value);
  for (const auto& [name, document] : documents_) root.AppendChild(document.GetRoot().Clone());
  return xml;
}

std::string XmlBased::get(const std::string& name) const {
  const auto value = values_.find(name);
  return value == values_.end() ? "" : value->second;
}

// Asking for an unknown name creates it, and later reads then take that name as a document.
axo_xml::Xml XmlBased::get_xml(const std::string& name) const {
  axo_xml::Xml& xml = documents_[name];
  xml.GetRoot();  // an empty handle has no document yet that copies could share
  return xml;
}

void XmlBased::set(const std::string& name, const std::string& value) const {
  values_[name] = value;
}

void XmlBased::set(const std::string& name, const axo_xml::Xml& value) const {
  documents_[name] = value;
}

void XmlBased::set(const std::string& name, const axo_xml::XmlNode& root) const {
  axo_xml::Xml xml;
  xml.SetRoot(root.Clone());
  set(name, xml);
}

axo_xml::Xml XmlBased::ToXml(const std::string&, const std::string&) const {
  return {};
}

void XmlBased::FromOldString(const std::string& source) const {
  static const std::string head = "#headers_count: ";
  std::string text = source;
  const std::string first = str::GetWord(text, '\n');
  if (!first.starts_with(head)) throw EBackup("no_header_info");
  // The count in the first line limits how many lines are read, and a text that ends sooner is no
  // error. The line "#name: YWJj" sets "name" to "abc".
  for (long left = str::Int(first.substr(head.size())); left > 0 && !text.empty(); --left) {
    std::string line = str::GetWord(text, '\n');
    str::GetWord(line, '#');
    const std::string name = str::GetWord(line, ": ");
    if (name.empty()) continue;
    const std::string value = str::base64::Decode(line);
    if (documents_.contains(name)) {
      set(name, ToXml(name, value));
    } else {
      set(name, value);
    }
  }
}

void XmlBased::FromXml(const axo_xml::Xml& xml) const {
  for (auto node = xml.GetRoot().FirstChild(); node; node = node.Next()) {
    if (!node.IsNode()) continue;
    if (documents_.contains(node.Name())) {
      set(node.Name(), node);
    } else {
      set(node.Name(), node.Str());
    }
  }
}

// XML can't start with '#', so the first character tells the forms apart.
void XmlBased::FromString(const std::string& text) const {
  old_form_ = text.starts_with('#');
  if (old_form_) return FromOldString(text);
  if (text.empty()) throw EBackup("no_header_info");
  FromXml(axo_xml::XmlString(text));
}

void FileBase::Write(const std::string& path) const {
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(directory_, &closed);
  // The text is made here, so a later set doesn't reach the file.
  new axo_job::CreateFile(path, AsXml().Str(true));
}

}  // namespace backup_engine
