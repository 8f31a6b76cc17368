#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoxml.h>
#include <libsysimage/recipes.h>

#include <functional>

namespace recipe {

namespace {

std::string ParamsFile(const std::string& recipe_dir) {
  return recipe_dir + "/metadata.xml";
}

axo_xml::XmlNode FindEntry(const axo_xml::Xml& document, const std::string& id) {
  return document.GetNode("/doc/elem[@name=" + axo_xml::EscapePropValue(id) + "]");
}

// Changes the file, one writer at a time; readers see the old one or the new one. The change says whether it did any.
void Edit(const std::string& recipe_dir, bool formatted, const std::function<bool(const axo_xml::Xml&)>& change) {
  const std::string path = ParamsFile(recipe_dir);
  axo_file::Lock lock;
  lock.DoLock(path + ".lock", true);
  axo_xml::Xml document;
  if (axo_file::Exists(path)) document.LoadFromFile(path);
  if (change(document)) axo_file::Replace(path, document.Str(formatted));
}

// Puts back what was known of one recipe. What others have changed in the file since stays.
class RestoreEntry : public axo_job::SafeJob {
 public:
  RestoreEntry(const std::string& recipe_dir, const std::string& id, const axo_xml::XmlNode& entry)
      : recipe_dir_(recipe_dir), id_(id) {
    if (entry) before_ = entry.Clone();
  }

 protected:
  void onRollback() override {
    Edit(recipe_dir_, true, [this](const axo_xml::Xml& document) {
      if (const auto entry = FindEntry(document, id_)) entry.Unlink();
      if (before_) document.GetRoot().AppendChild(before_);
      return true;
    });
  }

 private:
  const std::string recipe_dir_, id_;
  axo_xml::XmlNode before_;
};

}  // namespace

std::string AccessLevelToStr(AccessLevel level) {
  switch (level) {
    case AccessLevel::None:
      return "none";
    case AccessLevel::Admin:
      return "admin";
    case AccessLevel::Any:
      return "any";
  }
  return {};
}

AccessLevel StrToAccessLevel(const std::string& text) {
  if (text.empty() || text == "any") return AccessLevel::Any;
  return text == "admin" ? AccessLevel::Admin : AccessLevel::None;
}

void Manage::SetLocalParam(const std::string& id, const std::string& name, const std::string& value) {
  Edit(recipe_dir, true, [&](const axo_xml::Xml& document) {
    auto entry = FindEntry(document, id);
    new RestoreEntry(recipe_dir, id, entry);
    if (!entry) entry = document.GetRoot().AppendChild("elem").SetProp("name", id);
    if (const auto param = entry.FindNode(name))
      param.SetContent(value);
    else
      entry.AppendChild(name, value);
    return true;
  });
}

void Manage::DeleteLocalParams(const std::string& id) {
  if (!axo_file::Exists(ParamsFile(recipe_dir))) return;
  Edit(recipe_dir, false, [&](const axo_xml::Xml& document) {
    const auto entry = FindEntry(document, id);
    if (!entry) return false;
    new RestoreEntry(recipe_dir, id, entry);
    entry.Unlink();
    return true;
  });
}

void Manage::ApplyLocalParams(const axo_xml::XmlNode& entry, RecipeInfo& info) const {
  info.access = StrToAccessLevel(entry.Text("access"));
  info.owner = entry.Text("owner");
}

void Manage::ApplyLocalParams(RecipeInfoPtr& info) const {
  const std::string path = ParamsFile(recipe_dir);
  if (!axo_file::Exists(path)) return;
  if (const auto entry = FindEntry(axo_xml::XmlFile(path), info->id)) ApplyLocalParams(entry, *info);
}

void Manage::ApplyLocalParams(RecipeList& list) const {
  const std::string path = ParamsFile(recipe_dir);
  if (!axo_file::Exists(path)) return;
  for (const auto& entry : axo_xml::XmlFile(path).GetNodes("/doc/elem"))
    if (const auto info = list.find(entry.GetProp("name")); info != list.end()) ApplyLocalParams(entry, info->second);
}

}  // namespace recipe
