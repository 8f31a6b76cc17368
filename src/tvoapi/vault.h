#pragma once
#include <string>

/// Values that the programs of the panel share, in sections of the file etc/common.conf. Only root can read it.
///
///   tvo_api::vault::Props("license").Set("key", key);
///
/// Each call locks the file, and has changed it when it returns. A file that can't be read is an error, never an empty
/// one.
namespace tvo_api::vault {

class Props {
 public:
  explicit Props(const std::string& section);

  bool Exists(const std::string& name) const;
  std::string Get(const std::string& name, const std::string& otherwise = {}) const;
  int GetInt(const std::string& name, int otherwise = 0) const;
  bool GetBool(const std::string& name, bool otherwise = false) const;

  void Set(const std::string& name, const std::string& value);
  void SetInt(const std::string& name, int value);
  void SetBool(const std::string& name, bool value);
  /// False when it wasn't there.
  bool Del(const std::string& name);
  void DropSection();

 private:
  class File;
  std::string section_;
};

}  // namespace tvo_api::vault
