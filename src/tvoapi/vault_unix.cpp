#include <conf/place.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>
#include <tvoapi/vault.h>

namespace tvo_api::vault {

/// The file for one operation, locked and read.
class Props::File {
 public:
  explicit File(const std::string& section) : section_(str::url::Encode(section)) {
    for (int tries = 0; !lock_.TryLock(Path, true); axo_proc::Sleep(10)) {
      if (++tries == 300) throw axo_file::Lock::LockFail("lock", Path);
    }
    OnlyForRoot().Set(Path);
    if (axo_file::Info(Path).Size() > 0) document_.LoadFromFile(Path);
  }

  axo_xml::XmlNode Section() const { return document_.GetNode(Query()); }
  axo_xml::XmlNode Find(const std::string& name) const {
    return document_.GetNode(Query() + "/property[@name=" + axo_xml::EscapePropValue(name) + "]");
  }

  void Put(const std::string& name, const std::string& text) {
    axo_xml::XmlNode section = Section(), property = Find(name);
    if (!section) section = document_.GetRoot().AppendChild("section").SetProp("name", section_);
    if (!property) property = section.AppendChild("property").SetProp("name", name);
    property.SetContent(text);
    Save();
  }

  void Remove(axo_xml::XmlNode node) {
    node.Unlink();
    Save();
  }

 private:
  static constexpr char Path[] = "etc/common.conf";
  std::string Query() const { return "/doc/section[@name=" + axo_xml::EscapePropValue(section_) + "]"; }
  static axo_file::Attrs OnlyForRoot() { return axo_file::Attrs(0600, 0, 0); }
  void Save() const { conf::Place({}, Path).Replace(document_.Str(true), OnlyForRoot()); }

  const std::string section_;
  axo_file::Lock lock_;
  axo_xml::Xml document_;
};

Props::Props(const std::string& section) : section_(section) {
  File file(section);
}

bool Props::Exists(const std::string& name) const {
  return static_cast<bool>(File(section_).Find(name));
}

std::string Props::Get(const std::string& name, const std::string& otherwise) const {
  const auto node = File(section_).Find(name);
  return node ? str::url::Decode(node.Str()) : otherwise;
}

int Props::GetInt(const std::string& name, int otherwise) const {
  const auto node = File(section_).Find(name);
  return node ? static_cast<int>(str::Int(node.Str())) : otherwise;
}

bool Props::GetBool(const std::string& name, bool otherwise) const {
  const auto node = File(section_).Find(name);
  return node ? node.Str() == "on" : otherwise;
}

void Props::Set(const std::string& name, const std::string& value) {
  File(section_).Put(name, str::url::Encode(value));
}
void Props::SetInt(const std::string& name, int value) {
  File(section_).Put(name, str::Str(value));
}
void Props::SetBool(const std::string& name, bool value) {
  File(section_).Put(name, str::OnOff(value));
}

bool Props::Del(const std::string& name) {
  File file(section_);
  const auto node = file.Find(name);
  if (node) file.Remove(node);
  return static_cast<bool>(node);
}

void Props::DropSection() {
  File file(section_);
  if (const auto section = file.Section()) file.Remove(section);
}

}  // namespace tvo_api::vault
