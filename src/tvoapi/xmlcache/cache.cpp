/*
 * Builds descriptions, menus and texts and keeps them at three depths: files that sbin/xmlinstall
 * lays down, finished documents in "checked" marked with the hash of the features, and copies in
 * memory. A request takes the lock, has the files installed at first use and goes through Cached,
 * which calls a Build method only for what memory lacks. That method prefers the finished file and
 * otherwise merges the page with what it includes. As building one document may need another, the
 * lock is taken again by the thread that already holds it.
 */
#include <libaxo/axoaccess_file.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/xmlcache/cache.h>
#include <unistd.h>

#include <algorithm>
#include <vector>

namespace tvo_api {

namespace pages {

axo_log::Module logger("cache", "core");

// "a.b.c" gives "a.b"; a name without a dot has no parent and gives an empty string.
std::string Parent(const std::string& module) {
  const auto dot = module.rfind('.');
  return dot == std::string::npos ? std::string() : module.substr(0, dot);
}

}  // namespace pages

using pages::logger;

namespace {

// Names come with requests too, and become names of files.
bool IsPageName(const std::string& name) {
  // Compared as unsigned: the byte 0xC3 of a UTF-8 letter is 195, while as a signed char it would
  // be -61 and be refused as a control character.
  return std::none_of(name.begin(), name.end(), [](unsigned char c) { return c == '/' || c < ' '; });
}

// Gives the taker a tree of his own, so that his changes don't reach the one that is kept.
axo_xml::Xml Copy(const axo_xml::Xml& document) {
  axo_xml::Xml copy;
  copy.SetRoot(document.GetRoot().Clone());
  return copy;
}

// Takes the names of what a document builds upon out of it.
StringVector TakeIncludes(const axo_xml::Xml& document) {
  StringVector names;
  for (const auto& include : document.GetNodes("/*/include")) {
    const std::string name = include.GetProp("name");
    // Taken out at once, so the merged page doesn't carry instructions that have been followed
    // already.
    include.Unlink();
    if (!name.empty()) names.push_back(name);
  }
  return names;
}

/// Stands in for a page while what it builds upon is laid in, so that a circle of includes ends there.
class Draft {
 public:
  // If A includes B and B includes A, building B finds this copy of A in LoadChecked and doesn't
  // start A again. The destructor removes it also when building throws, so no later request takes
  // the half-made page for the finished one.
  Draft(std::map<std::string, axo_xml::Xml>& drafts, const std::string& file, const axo_xml::Xml& document)
      : drafts_(drafts), file_(file) {
    drafts_.insert_or_assign(file, Copy(document));
  }
  ~Draft() { drafts_.erase(file_); }

 private:
  std::map<std::string, axo_xml::Xml>& drafts_;
  const std::string file_;
};

constexpr int InstallTimeout = 300;  // seconds; all pages wait for it

bool Allows(const axo_xml::XmlNode& node, axo_access::AccessMask mask) {
  return axo_access::GetAccessByName(node.GetProp("level")) & mask;
}

}  // namespace

XmlCachePrivate& XmlCachePrivate::Get() {
  // Never deleted, so it can still be used while other static objects are destroyed at the end of
  // the process.
  static auto instance = new XmlCachePrivate;
  return *instance;
}

XmlCachePrivate::XmlCachePrivate() : directory_(axo_file::ConcatPath("var/.xmlcache", GetAxoName())) {
  axo_file::MkDir(axo_file::ConcatPath(directory_, "checked"));
  if (FindLangs(GetAxoName())) return;
  // The first search may have found texts in languages that aren't permitted; these must not mix
  // with those of the core.
  all_langs.clear();
  FindLangs("core");
}

bool XmlCachePrivate::FindLangs(const std::string& manager) {
  const axo_access_file::Access access("etc/access.lang", manager);
  const std::string prefix = manager + "_msg_";
  for (axo_file::Dir dir("etc/xml"); dir.Read();) {
    if (!dir.HasPrefix(prefix) || !dir.HasExt(".xml")) continue;
    // From "core_msg_en.xml" the prefix takes 9 characters and the next two are the language,
    // "en".
    const std::string lang = dir.name().substr(prefix.size(), 2);
    all_langs.insert(lang);
    // `all_langs` has whatever has texts, `langs` only what the access file lets users choose. The
    // result depends on the latter.
    if (access.Good(lang)) langs.insert(lang);
  }
  return !langs.empty();
}

std::string XmlCachePrivate::default_lang() {
  // RefreshMessages comes here with the lock held already, so it has to allow the same thread in
  // twice.
  axo_thread::SafeSection section(lock);
  if (default_lang_.empty()) default_lang_ = axo_cf::GetParam("DefaultLang");
  // Without a setting it is English, unless there are languages to choose from and English isn't
  // among them; then it is the first of those.
  if (default_lang_.empty()) default_lang_ = langs.empty() || langs.contains("en") ? "en" : *langs.begin();
  return default_lang_;
}

// ---- Files

std::string XmlCachePrivate::Source(const std::string& file) const {
  return axo_file::ConcatPath(directory_, file + ".xml");
}

std::string XmlCachePrivate::Checked(const std::string& file) const {
  return axo_file::ConcatPath(directory_, "checked", file + ".xml");
}

bool XmlCachePrivate::LoadChecked(const std::string& file, axo_xml::Xml& document) const {
  // Drafts come before files: while a page is being built, the includes below it must get the
  // draft.
  if (const auto draft = drafts_.find(file); draft != drafts_.end()) {
    document = Copy(draft->second);
    return true;
  }
  const std::string path = Checked(file);
  if (!axo_file::Exists(path)) return false;
  const axo_xml::XmlFile found(path);
  // A file made with other features is left where it is and counts as missing; the next Save
  // replaces it.
  if (!found.GetNode("/*[@checked]") || found.GetRoot().GetProp("checked") != feature_hash) return false;
  document = found;
  return true;
}

// Other processes read the same file. It only spares them the work: on a full disk the page is served without it.
void XmlCachePrivate::Save(const std::string& path, const axo_xml::Xml& document) const {
  // Written under a name of this process, such as ".1234.xml", and moved when complete, so a
  // reader finds the old file or the whole new one. Threads of one process would share that name;
  // the lock held by the callers keeps them apart.
  const std::string temporary = Checked("." + str::Str(axo_proc::Id()));
  try {
    document.Save(temporary);
    axo_file::Move(temporary, path);
  } catch (const axo_thread::Aborted&) {
    throw;
  } catch (const axo_err::Error& error) {
    // What was written before the failure would otherwise stay behind.
    unlink(temporary.c_str());
    AXO_LOG(logger, WARNING, "'%s' is not kept: %s", path.c_str(), error.what());
  }
}

// {"--meta-cache"} becomes "sbin/xmlinstall --manager NAME --meta-cache --apply". `what` needs at
// least one word, as the message on failure names the first.
bool XmlCachePrivate::Install(const StringVector& what) {
  StringVector command = {"sbin/xmlinstall", "--manager", GetAxoName()};
  command.insert(command.end(), what.begin(), what.end());
  command.push_back("--apply");
  const int result = axo_proc::Execute(command, 0).SetTimeout(InstallTimeout).Result();
  if (result != 0) AXO_LOG(logger, ERROR, "The pages stay as they are: '%s' ended with %d", what[0].c_str(), result);
  return result == 0;
}

void XmlCachePrivate::RefreshMetadata() {
  if (refreshed_) return;
  // Set before the attempt: an installation that fails isn't repeated for every page, each time
  // with all others waiting.
  refreshed_ = true;
  // After a failure the files of an earlier run still serve; the main menu stands for all of them.
  has_pages_ = Install({"--meta-cache"}) || axo_file::Exists(Source("mainmenu"));
}

bool XmlCachePrivate::HasPages() {
  axo_thread::SafeSection section(lock);
  RefreshMetadata();
  return has_pages_;
}

// `lang` may come back changed: a language without texts is replaced by the default one, and the
// caller has to use that for its key and file name.
void XmlCachePrivate::RefreshMessages(std::string& lang) {
  if (refreshed_langs_.contains(lang)) return;
  const std::string end = "_msg_" + lang + ".xml";
  if (!axo_file::Exists("etc/xml/" + GetAxoName() + end) && !axo_file::Exists("etc/xml/core" + end))
    lang = default_lang();
  // The replacement may have been installed before. Only the language really used is remembered,
  // so invented names don't fill the set.
  if (!refreshed_langs_.insert(lang).second) return;
  Install({"--lang-cache", lang, "--base", "en"});
}

// The memory in front of the Build methods. One map serves all kinds, so the key begins with the
// kind: "menu 3" or "metadata user". It is called with the lock held.
template <class Build>
axo_xml::Xml XmlCachePrivate::Cached(const std::string& key, const std::string& file, Build build) {
  // A changed set of features makes every settled document wrong, not just the one asked for.
  if (finished_hash_ != feature_hash) {
    finished_.clear();
    finished_hash_ = feature_hash;
  }
  auto known = finished_.find(key);
  if (known == finished_.end()) {
    // This may come back to Cached, as building texts asks for the description. Whether the source
    // exists is tested only afterwards, since BuildMenu creates its own.
    const auto document = build();
    // Requests may ask for any name: what isn't there takes no memory.
    if (!axo_file::Exists(Source(file))) return document;
    known = finished_.insert_or_assign(key, document).first;
  }
  return Copy(known->second);
}

// ---- Descriptions

// Drops what depends on a feature that isn't there, and brings the rest into its order.
void XmlCachePrivate::Settle(const axo_xml::XmlNode& root) const {
  merger.CheckAndMove(root, [this](axo_xml::XmlNode& node) {
    const std::string feature = node.GetProp("if");
    if (feature.empty()) return true;
    // The condition is settled with this, so what stays doesn't carry it any further.
    node.DropProp("if");
    return features.contains(feature);
  });
}

// A cell that leads to a function says how the function is called.
void XmlCachePrivate::NameEditors(const axo_xml::Xml& document) const {
  for (const auto& cell : document.GetNodes("/metadata/coldata/col/*[@func and not(@type)]")) {
    const std::string func = cell.GetProp("func");
    // A cell may lead to a function that isn't loaded; it then stays without a type.
    if (!HasAction(func)) continue;
    const std::string type = GetAction(func).type();
    if (type == "group") cell.SetProp("type", "group");
    if (type == "form") cell.SetProp("type", "edit");
    if (type == "list") cell.SetProp("type", "editlist");
  }
}

axo_xml::Xml XmlCachePrivate::BuildMetadata(const std::string& name) {
  axo_xml::Xml document;
  if (!IsPageName(name)) return {};
  if (LoadChecked(name, document)) {
    document.GetRoot().DropProp("checked");
    return document;
  }
  if (!axo_file::Exists(Source(name))) return {};
  document = axo_xml::XmlFile(Source(name));
  document.GetRoot().SetProp("checked", feature_hash);
  if (const auto includes = TakeIncludes(document); !includes.empty()) {
    // Lives until all includes are laid in, so each of them can refer back to this page.
    const Draft draft(drafts_, name, document);
    for (const auto& include : includes) {
      auto base = BuildMetadata(include);
      // The page lies on top, and each further include goes beneath what is there: with includes a
      // and b, the page wins over a, and a over b.
      MergeXml(base, document);
      document = base;
    }
  }
  // These pages are served as they are installed: their conditions stay in, and they are only
  // merged.
  if (name != "handler" && !str::StartsWith(name, "label_")) {
    Settle(document.GetRoot());
    NameEditors(document);
  }
  Save(Checked(name), document);
  return document;
}

axo_xml::Xml XmlCachePrivate::Metadata(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s module = '%s'", "GetMetadata", name.c_str());
  axo_thread::SafeSection section(lock);
  RefreshMetadata();
  return Cached("metadata " + name, name, [&] { return BuildMetadata(name); });
}

std::string XmlCachePrivate::MetadataLevel(const std::string& name) {
  AXO_LOG(logger, TRACE, "%s module = '%s'", "GetMetadataLevel", name.c_str());
  axo_thread::SafeSection section(lock);
  RefreshMetadata();
  // Only the installed file is read, without its includes, so a level counts only if the page
  // states it itself.
  return IsPageName(name) && axo_file::Exists(Source(name)) ? axo_xml::XmlFile(Source(name)).GetRoot().GetProp("level")
                                                            : std::string();
}

// ---- The menu

axo_xml::Xml XmlCachePrivate::BuildMenu(int level) {
  // Built in two stages with a file for each: first the menu of this level, which doesn't depend
  // on features, then the settled one in "checked". When features change, only the second stage is
  // repeated.
  const std::string file = "mainmenu" + str::Str(level);
  axo_xml::Xml menu;
  if (LoadChecked(file, menu)) {
    menu.GetRoot().DropProp("checked");
    return menu;
  }
  if (axo_file::Exists(Source(file))) {
    menu = axo_xml::XmlFile(Source(file));
  } else {
    // Level 3 gives the mask 8. The & 31 keeps the shift within the 32 bits.
    const axo_access::AccessMask mask = 1u << (level & 31);
    menu.SetRoot("mainmenu");
    const axo_xml::XmlFile all(Source("mainmenu"));
    for (auto section = all.GetRoot().FirstChild(); section; section = section.Next()) {
      if (!section.IsNode() || !Allows(section, mask)) continue;
      // Sections for several levels flow together into one root; with the same level on each they
      // don't bring different ones there.
      section.SetProp("level", str::Str(level));
      merger.Merge(section, menu.GetRoot());
    }
    const auto limited = menu.GetNodes("/mainmenu//*[@level]");
    // Backwards, because parents come before their children in document order: each node is judged
    // before one above it can be unlinked together with it.
    for (auto node = limited.rbegin(); node != limited.rend(); ++node) {
      if (Allows(*node, mask)) {
        (*node).DropProp("level");
      } else {
        (*node).Unlink();
      }
    }
    menu.GetRoot().DropProp("level");
    // Before Settle, so the file still has what other features would need.
    Save(Source(file), menu);
  }
  Settle(menu.GetRoot());
  menu.GetRoot().SetProp("checked", feature_hash);
  Save(Checked(file), menu);
  return menu;
}

axo_xml::Xml XmlCachePrivate::Menu(int level) {
  AXO_LOG(logger, TRACE, "%s level = %d", "GetMenu", level);
  axo_thread::SafeSection section(lock);
  RefreshMetadata();
  return Cached("menu " + str::Str(level), "mainmenu" + str::Str(level), [&] { return BuildMenu(level); });
}

// ---- Texts

axo_xml::Xml XmlCachePrivate::BuildMessages(const std::string& lang, const std::string& module) {
  const std::string file = module + ".msg." + lang;
  axo_xml::Xml document;
  const bool is_name = IsPageName(module);
  if (is_name && LoadChecked(file, document)) return document;
  if (!is_name || !axo_file::Exists(Source(file))) {
    // An empty document and not an empty handle: an include without texts can then be merged like
    // any other.
    document.SetRoot("messages");
    return document;
  }
  document = axo_xml::XmlFile(Source(file));
  document.GetRoot().SetProp("checked", feature_hash);
  StringVector includes = TakeIncludes(document);
  // The type is needed to find the common texts. This takes the lock a second time in the same
  // thread.
  const auto metadata = Metadata(document.GetRoot().GetProp("name"));
  const std::string type = metadata.GetRoot().GetProp("type");
  // Added after the named includes and so merged beneath them: for a report that includes x, the
  // page wins over x, x over "report" and that over "form".
  if (!type.empty()) includes.push_back(type);
  if (type == "report") includes.push_back("form");
  if (!includes.empty()) {
    const Draft draft(drafts_, file, document);
    for (const auto& include : includes) {
      auto base = BuildMessages(lang, include);
      MergeXml(base, document);
      document = base;
    }
  }
  // Comes after the merging, so it sees the texts that the includes have brought.
  if (!type.empty()) pages::CompleteMessages(document, metadata, type, lang, module);
  Save(Checked(file), document);
  return document;
}

// `lang` is a copy, because RefreshMessages may put the default language there. The key and the
// file name are made after that, so all unknown languages share one entry.
axo_xml::Xml XmlCachePrivate::Messages(std::string lang, const std::string& module) {
  axo_thread::SafeSection section(lock);
  RefreshMetadata();
  AXO_LOG(logger, TRACE, "%s lang = '%s' module = '%s'", "GetMessages", lang.c_str(), module.c_str());
  RefreshMessages(lang);
  return Cached("messages " + lang + " " + module, module + ".msg." + lang,
                [&] { return BuildMessages(lang, module); });
}

void XmlCachePrivate::ClearMessages() {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  axo_thread::SafeSection section(lock);
  // Forgetting the languages is what makes the next request install them again; emptying the
  // memory alone would bring back the texts from the files.
  refreshed_langs_.clear();
  finished_.clear();
}

// ---- For everybody

axo_xml::Xml GetMetadata(const std::string& name) {
  return XmlCachePrivate::Get().Metadata(name);
}

std::string GetMetadataLevel(const std::string& name) {
  return XmlCachePrivate::Get().MetadataLevel(name);
}

bool HasPages() {
  return XmlCachePrivate::Get().HasPages();
}

axo_xml::Xml GetMenu(int level) {
  return XmlCachePrivate::Get().Menu(level);
}

axo_xml::Xml GetMessages(const std::string& lang, const std::string& module) {
  return XmlCachePrivate::Get().Messages(lang, module);
}

void MergeXml(axo_xml::Xml& target, axo_xml::Xml source) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // The merger wants what lies on top first and the target second, the other way round from this
  // function.
  XmlCachePrivate::Get().merger.Merge(source.GetRoot(), target.GetRoot());
}

void ClearMessagesCache() {
  XmlCachePrivate::Get().ClearMessages();
}

TVO_MODULE(xmlcache, "") {
  axo_log::AddBinary("xmlinstall", axo_log::INFO);
}

}  // namespace tvo_api
