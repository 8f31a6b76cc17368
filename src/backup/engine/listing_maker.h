#pragma once
#include <backup/engine/file_filter.h>
#include <backup/engine/listing.h>

#include <map>
#include <string>

namespace backup_engine {

/// Writes a line for each file and folder of a walk.
class ListingMaker : public filter::FileProcessor {
 public:
  explicit ListingMaker(WriteListing& out) : out_(out) {}
  bool operator()(const std::string& path, const axo_file::Info& info) const override;

 private:
  WriteListing& out_;
  mutable std::map<axo_file::UidType, std::string> users_;
  mutable std::map<axo_file::GidType, std::string> groups_;
};

}  // namespace backup_engine
