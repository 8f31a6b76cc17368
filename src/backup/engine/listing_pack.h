#pragma once
#include <libaxo/axotypes.h>

#include <memory>
#include <string>

namespace backup_engine {

/// Files that travel as one text. Copies share them; they go with the last one.
class ListingPack {
 public:
  ListingPack();
  /// Throws EBackup("extract_error") for a text that is no pack.
  explicit ListingPack(const std::string& text);

  std::string Str() const;
  /// Files of the same name are replaced.
  void Append(const std::string& path);
  void Append(const ListingPack& other);
  StringList GetListings() const;
  void Extract(const std::string& folder) const;

 private:
  struct Implementation;
  std::shared_ptr<Implementation> files_;
};

}  // namespace backup_engine
