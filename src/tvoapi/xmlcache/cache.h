#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/axoxml_merge.h>
#include <tvoapi/xmlcache.h>

#include <map>
#include <string>

namespace tvo_api {

/// Pages as the installer has put them together, finished for this process: includes laid in, features settled, missing
/// texts found. What is finished is kept in memory, and in files for the next process with the same features.
class XmlCachePrivate {
 public:
  static XmlCachePrivate& Get();

  axo_xml::Xml Metadata(const std::string& name);
  std::string MetadataLevel(const std::string& name);
  axo_xml::Xml Menu(int level);
  axo_xml::Xml Messages(std::string lang, const std::string& module);
  void ClearMessages();
  bool HasPages();
  std::string default_lang();

  axo_thread::SafeLock lock;
  axo_xml::XmlMerge merger{"xmlschema"};
  StringSet langs;
  StringSet all_langs;
  std::string default_lang_;
  StringSet features;
  std::string feature_hash;

 private:
  XmlCachePrivate();
  bool FindLangs(const std::string& manager);
  /// Whether it succeeded. What was there before stays.
  bool Install(const StringVector& what);
  void RefreshMetadata();
  void RefreshMessages(std::string& lang);
  std::string Source(const std::string& file) const;
  std::string Checked(const std::string& file) const;
  bool LoadChecked(const std::string& file, axo_xml::Xml& document) const;
  void Save(const std::string& path, const axo_xml::Xml& document) const;
  void Settle(const axo_xml::XmlNode& root) const;
  void NameEditors(const axo_xml::Xml& document) const;
  axo_xml::Xml BuildMetadata(const std::string& name);
  axo_xml::Xml BuildMenu(int level);
  axo_xml::Xml BuildMessages(const std::string& lang, const std::string& module);
  /// Copies a finished document out of the memory, or builds it first from that source.
  template <class Build>
  axo_xml::Xml Cached(const std::string& key, const std::string& file, Build build);

  const std::string directory_;
  bool refreshed_ = false;
  bool has_pages_ = false;
  StringSet refreshed_langs_;
  std::map<std::string, axo_xml::Xml> finished_;
  std::string finished_hash_;
  std::map<std::string, axo_xml::Xml> drafts_;  // by file: what is being built right now
};

namespace pages {

extern axo_log::Module logger;

/// Adds the texts that a page of that kind asks for and its author has left to others: its parents, or all pages.
void CompleteMessages(const axo_xml::Xml& messages, const axo_xml::Xml& metadata, const std::string& type,
                      const std::string& lang, const std::string& module);

/// "user.edit" to "user", and "user" to nothing.
std::string Parent(const std::string& module);

}  // namespace pages
}  // namespace tvo_api
