// sbin/xmlinstall puts the pages of all modules together: one file for each page, and one for each page's texts in a
// language. Modules bring files like this in etc/xml:
//
//   <axodata>
//     <library name="web"/>                                  a module library to load at the start
//     <mainmenu level="admin+"><node name="main"><node name="user"/></node></mainmenu>
//     <metadata name="user" type="list" level="reseller+"> ... </metadata>
//     <lang name="en">
//       <messages name="user"><msg name="title">Users</msg></messages>
//       <messages name="axoerror_limit">                     what an error says: its type, and its object if that
//       matters
//         <msg name="msg_error_limit_limit_sites">There would be __value__ sites, with a limit of __limit__.</msg>
//       </messages>
//     </lang>
//   </axodata>
//
// Where several describe the same page, they are laid over each other in the order of the files' names. A translation
// is a file MANAGER_msg_XX.xml that holds a "lang" of its own.
//
// The build runs "xmlinstall --check FILE...", which tells mistakes with file and line.
#include <launcher/tvomain.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axofile.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml/native.h>
#include <libaxo/axoxml_merge.h>

#include <algorithm>
#include <cstdio>
#include <map>
#include <vector>

namespace {

axo_log::Module logger("xmlinstall", "xmlinstall");

using Documents = std::map<std::string, axo_xml::Xml>;

struct Options {
  std::string manager;
  bool metadata = false;
  std::string lang;
  std::string base;
  bool apply = false;
};

StringVector SourceFiles() {
  StringVector files;
  for (axo_file::Dir dir("etc/xml", axo_file::IgnoreMissed); dir.Read();)
    if (dir.HasExt(".xml")) files.push_back(dir.FullName());
  std::sort(files.begin(), files.end());
  return files;
}

/// Everything that the modules say, read once.
class Pages {
 public:
  explicit Pages(const StringVector& files) : merger_("xmlschema") {
    for (const auto& file : files) {
      // One module's broken file must not take all pages away.
      try {
        sources_.push_back({file, axo_xml::XmlFile(file)});
      } catch (const axo_err::Error& error) {
        has_broken_ = true;
        AXO_LOG(logger, ERROR, "'%s' is left out: %s", file.c_str(), error.what());
        std::fprintf(stderr, "%s is left out: %s\n", file.c_str(), error.what());
      }
    }
  }

  Documents Metadata() const {
    Documents result;
    result["library"].SetRoot("axodata");
    result["mainmenu"].SetRoot("mainmenu");
    for (const auto& [file, source] : sources_) {
      for (const auto& node : source.GetNodes("/axodata/metadata[@name]")) Lay(node, result[node.GetProp("name")]);
      for (const auto& node : source.GetNodes("/axodata/library[@name]"))
        merger_.Merge(Holder("axodata", node).GetRoot(), result["library"].GetRoot());
      // Sections stay apart: each has its own level.
      for (const auto& node : source.GetNodes("/axodata/mainmenu")) result["mainmenu"].GetRoot().AppendChild(node);
    }
    return result;
  }

  /// A text that a language lacks is taken from the base language.
  Documents Messages(const std::string& lang, const std::string& base) const {
    Documents result;
    for (const auto& wanted : base == lang ? StringVector{lang} : StringVector{base, lang}) {
      const std::string path = "/axodata/lang[@name=" + axo_xml::EscapePropValue(wanted) + "]/messages[@name]";
      for (const auto& [file, source] : sources_)
        for (const auto& node : source.GetNodes(path)) Lay(node, result[node.GetProp("name")]);
    }
    return result;
  }

  struct Source {
    std::string file;
    axo_xml::Xml xml;
  };
  const std::vector<Source>& sources() const { return sources_; }
  bool HasBroken() const { return has_broken_; }

 private:
  static axo_xml::Xml Holder(const char* root, const axo_xml::XmlNode& node) {
    axo_xml::Xml holder;
    holder.SetRoot(root).AppendChild(node);
    return holder;
  }

  void Lay(const axo_xml::XmlNode& node, axo_xml::Xml& document) const {
    if (document.GetRoot().Name() == node.Name()) {
      merger_.Merge(node.Clone(), document.GetRoot());
    } else {
      document.SetRoot(node.Clone());
    }
  }

  const axo_xml::XmlMerge merger_;
  std::vector<Source> sources_;
  bool has_broken_ = false;
};

long Line(const axo_xml::XmlNode& node) {
  return xmlGetLineNo(node.Record()->node);
}

/// Finds names that people would see instead of words.
class Wording {
 public:
  explicit Wording(const Documents& messages) {
    for (const auto& [page, document] : messages) {
      for (const auto& msg : document.GetNodes("/messages/msg[@name]")) texts_[page].insert(msg.GetProp("name"));
      for (const auto& include : document.GetNodes("/messages/include[@name]"))
        includes_[page].push_back(include.GetProp("name"));
    }
  }

  /// Tells them all. Returns how many there are.
  int Check(const Pages& pages) {
    missing_ = 0;
    for (const auto& source : pages.sources()) {
      for (const auto& node : source.xml.GetNodes("/axodata/mainmenu//node[@name]"))
        Want(source, node, "menu", "menu_" + node.GetProp("name"));
      for (const auto& page : source.xml.GetNodes("/axodata/metadata[@name]")) CheckPage(source, page);
    }
    return missing_;
  }

 private:
  void CheckPage(const Pages::Source& source, const axo_xml::XmlNode& page) {
    const char field[] = "form//field[@name and not(@noname='yes') and *[not(self::input[@type='hidden'])]]";
    const char* const labels[][2] = {
        {"form/page[@name]", ""}, {field, ""}, {"coldata/col[@name]", ""}, {"toolbar//toolbtn[@name]", "short_"}};
    const std::string name = page.GetProp("name");
    const std::string path = "/axodata/metadata[@name=" + axo_xml::EscapePropValue(name) + "]/";
    for (const auto& [part, prefix] : labels)
      for (const auto& node : source.xml.GetNodes(path + part)) Want(source, node, name, prefix + node.GetProp("name"));
    Want(source, page, name, "title");
  }

  void Want(const Pages::Source& source, const axo_xml::XmlNode& node, const std::string& page,
            const std::string& name) {
    // A page takes from those above it what it doesn't say itself.
    for (std::string place = page; !place.empty(); str::RGetWord(place, '.'))
      if (Has(place, name)) return;
    if (Has("common", name)) return;
    ++missing_;
    AXO_LOG(logger, WARNING, "The page '%s' has no text '%s'", page.c_str(), name.c_str());
    std::fprintf(stderr, "%s:%ld: The page '%s' has no text '%s'\n", source.file.c_str(), Line(node), page.c_str(),
                 name.c_str());
  }

  bool Has(const std::string& page, const std::string& name) const {
    const auto texts = texts_.find(page);
    if (texts != texts_.end() && texts->second.contains(name)) return true;
    const auto includes = includes_.find(page);
    return includes != includes_.end() && std::any_of(includes->second.begin(), includes->second.end(),
                                                      [&](const auto& other) { return Has(other, name); });
  }

  int missing_ = 0;
  std::map<std::string, StringSet> texts_;
  std::map<std::string, StringVector> includes_;
};

/// The folder in which a manager looks for its pages.
class Cache {
 public:
  explicit Cache(const std::string& manager) : path_(axo_file::ConcatPath("var/.xmlcache", manager)) {
    axo_file::MkDir(axo_file::ConcatPath(path_, "checked"));
    lock_.DoLock(axo_file::ConcatPath(path_, ".lock"), true);
  }

  /// What a set of pages was made from.
  bool IsCurrent(const std::string& set, const std::string& state) const {
    return axo_file::ReadE(axo_file::ConcatPath(path_, "." + set)) == state;
  }

  /// Puts new pages in place of the old ones of that set, which `old` recognises, one file after the other.
  template <class IsOld>
  void Replace(const std::string& set, const std::string& state, const Documents& pages, const std::string& suffix,
               IsOld old) {
    for (const auto& [name, page] : pages) {
      const std::string file = axo_file::ConcatPath(path_, name + suffix);
      page.Save(file + ".new");
      axo_file::Move(file + ".new", file);
    }
    for (axo_file::Dir dir(path_); dir.Read();) {
      const std::string name = dir.name();
      if (!str::EndsWith(name, suffix) || !old(name)) continue;
      if (!pages.contains(name.substr(0, name.size() - suffix.size()))) axo_file::RemoveFile(dir.FullName());
    }
    // What managers made of the old ones. Their next question makes it anew.
    for (axo_file::Dir dir(axo_file::ConcatPath(path_, "checked")); dir.Read();) axo_file::RemoveFile(dir.FullName());
    axo_file::Write(axo_file::ConcatPath(path_, "." + set), state);
  }

 private:
  const std::string path_;
  axo_file::Lock lock_;
};

std::string State(const StringVector& files) {
  axo_hash::Hash hash(axo_hash::htMd5);
  for (const auto& file : files) hash.Update(file + "\n" + axo_file::ReadE(file));
  return hash.Str();
}

int Install(const Options& options) {
  const StringVector files = SourceFiles();
  const std::string state = State(files);
  Cache cache(options.manager);
  const auto is_message = [](const std::string& name) { return name.find(".msg.") != std::string::npos; };
  const bool metadata = options.metadata && !cache.IsCurrent("metadata", state);
  const bool messages = !options.lang.empty() && !cache.IsCurrent("messages." + options.lang, state);
  if (!metadata && !messages) return 0;
  const Pages sources(files);
  if (metadata) {
    const auto pages = sources.Metadata();
    if (options.apply) cache.Replace("metadata", state, pages, ".xml", [&](auto& name) { return !is_message(name); });
    std::printf("%zu pages\n", pages.size());
  }
  if (messages) {
    const auto pages = sources.Messages(options.lang, options.base);
    const std::string suffix = ".msg." + options.lang + ".xml";
    if (options.apply) cache.Replace("messages." + options.lang, state, pages, suffix, is_message);
    Wording(pages).Check(sources);
    std::printf("%zu pages with texts\n", pages.size());
  }
  return 0;
}

/// Tells mistakes in the pages: whether there are any.
bool HasMistakes(const StringVector& files) {
  // Those for which the skins have a place.
  const StringSet buttons = {"back", "edit", "editlist", "filter", "func", "group", "list", "new"};
  const Pages pages(files);
  bool has_bad_value = false;
  const auto tell = [&](const Pages::Source& source, const axo_xml::XmlNode& node, const std::string& mistake) {
    std::fprintf(stderr, "%s:%ld: %s\n", source.file.c_str(), Line(node), mistake.c_str());
    has_bad_value = true;
  };
  for (const auto& source : pages.sources()) {
    for (const auto& node :
         source.xml.GetNodes("/axodata/metadata[@level]|/axodata/mainmenu[@level]|/axodata/mainmenu//*[@level]")) {
      const std::string level = node.GetProp("level");
      // Unknown names are the system's.
      if (level != "31" && axo_access::GetAccessByName(level) == axo_access::AccessSystem)
        tell(source, node, "Nobody has the level '" + level + "'");
    }
    for (const auto& node : source.xml.GetNodes("/axodata/metadata/toolbar//toolbtn[@type]"))
      if (const std::string type = node.GetProp("type"); !buttons.contains(type))
        tell(source, node, "No button has the type '" + type + "'");
  }
  const bool lacks_texts = Wording(pages.Messages("en", "en")).Check(pages);
  return pages.HasBroken() || has_bad_value || lacks_texts;
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  Options options;
  for (int i = 1; i < argc; ++i) {
    const std::string name = argv[i];
    const auto value = [&] { return i + 1 < argc ? std::string(argv[++i]) : std::string(); };
    if (name == "--manager") options.manager = value();
    if (name == "--lang-cache") options.lang = value();
    if (name == "--base") options.base = value();
    if (name == "--meta-cache") options.metadata = true;
    if (name == "--apply") options.apply = true;
    if (name == "--check") return HasMistakes(i + 1 < argc ? StringVector(argv + i + 1, argv + argc) : SourceFiles());
  }
  if (options.manager.empty()) {
    std::fprintf(stderr, "usage: xmlinstall --manager NAME [--meta-cache] [--lang-cache XX [--base XX]] [--apply]\n");
    return 1;
  }
  if (options.base.empty()) options.base = options.lang;
  axo_log::Init("xmlinstall", axo_log::INFO);
  try {
    return Install(options);
  } catch (const axo_err::Error& error) {
    std::fprintf(stderr, "The pages stay as they were: %s\n", error.what());
    return 1;
  }
}
