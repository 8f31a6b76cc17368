#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libsysimage/ostemplates.h>

#include <filesystem>

namespace fs = std::filesystem;

namespace ostemplate {

namespace {

template <class Value>
struct Setting {
  const char* name;
  Value OSTInfo::*field;
};

constexpr Setting<std::string> Paths[] = {{"image", &OSTInfo::image},
                                          {"kernel", &OSTInfo::kernel},
                                          {"initrd", &OSTInfo::initrd},
                                          {"installcfg", &OSTInfo::installcfg},
                                          {"installdrive", &OSTInfo::installdrive},
                                          {"nfsshare", &OSTInfo::nfsshare},
                                          {"hddimage", &OSTInfo::hddimage},
                                          {"sharedir", &OSTInfo::sharedir}};

constexpr Setting<std::string> Texts[] = {{"kernelcommand", &OSTInfo::kernelcommand},
                                          {"illegal_password_characters", &OSTInfo::illegal_password_characters},
                                          {"up_mem_on_install", &OSTInfo::up_mem_on_install},
                                          {"loader", &OSTInfo::loader},
                                          {"pxelinuxcfg", &OSTInfo::pxelinuxcfg},
                                          {"samba", &OSTInfo::samba},
                                          {"osname", &OSTInfo::osname},
                                          {"chpasswd_method", &OSTInfo::chpasswd_method}};

constexpr Setting<bool> Flags[] = {{"tempipv4", &OSTInfo::tempipv4},
                                   {"virtiodisk", &OSTInfo::virtiodisk},
                                   {"virtionet", &OSTInfo::virtionet},
                                   {"sshpublickey", &OSTInfo::sshpublickey}};

std::string Find(const StringMap& map, const std::string& key) {
  const auto found = map.find(key);
  return found == map.end() ? "" : found->second;
}

}  // namespace

OSTInfo::OSTInfo(const std::string& templates, const std::string& name) {
  const std::string dir = axo_file::ConcatPath(templates, name);
  bool empty = false;
  try {
    LoadFromFile(axo_file::ConcatPath(dir, "metainfo.xml"));
    const auto first = GetRoot().FirstChild();
    empty = !first;
    for (auto setting = first; setting; setting = setting.Next())
      if (setting.IsNode()) Read(setting, dir);
    for (const auto& limit : GetNodes("/doc/limit/elem")) limits[limit.GetProp("name")] = limit.Str();
    for (const auto& url : GetNodes("/doc/externals/elem/url")) external_urls.push_back(url.Str());
    for (const auto& text : GetNodes("/doc/description")) descriptions[text.GetProp("lang")] = text.Str();
  } catch (const std::exception&) {
    throw axo_err::Error("metainfo_parse_error");
  }
  if (empty) throw axo_err::Error("metainfo_no_data");
}

void OSTInfo::Read(const axo_xml::XmlNode& setting, const std::string& dir) {
  const std::string name = setting.Name(), text = setting.Str();
  for (const auto& path : Paths)
    // Whatever it says, the file lies in the template's folder.
    if (name == path.name) this->*path.field = axo_file::ConcatPath(dir, fs::path("/" + text).lexically_normal());
  for (const auto& plain : Texts)
    if (name == plain.name) this->*plain.field = text;
  for (const auto& flag : Flags)
    if (name == flag.name) this->*flag.field = text == "yes";
  if (name == "sshpublickey") sshpublickey_base64 = setting.GetProp("base64") == "yes";
  if (name == "rebootcount") rebootcount = static_cast<std::int32_t>(str::Int(text));
  if (name == "tags") str::Split(text, ",", tags);
  if (name == "observe") {
    osinstalltimeout = static_cast<std::int32_t>(str::Int(setting.Text("osinstalltimeout")));
    cfgrequesttimeout = static_cast<std::int32_t>(str::Int(setting.Text("cfgrequesttimeout")));
  }
}

std::string OSTInfo::Limit(const std::string& name) const {
  return Find(limits, name);
}

std::string OSTInfo::Description(const std::string& language) const {
  return Find(descriptions, language);
}

}  // namespace ostemplate
