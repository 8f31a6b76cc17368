#pragma once
#include "tvocgi.h"

#include <libaxo/axolog.h>

#include <algorithm>
#include <string_view>

namespace tvo_cgi {

extern const axo_log::Module logger;

/// Calls `take` with the pieces between "&"s that aren't empty: name and value, not decoded.
template <class Take>
void ForPairs(std::string_view text, Take take) {
  while (!text.empty()) {
    const std::string_view piece = text.substr(0, text.find('&'));
    text.remove_prefix(std::min(piece.size() + 1, text.size()));
    const size_t equals = std::min(piece.find('='), piece.size());
    if (!piece.empty())
      take(std::string(piece.substr(0, equals)), std::string(piece.substr(std::min(equals + 1, piece.size()))));
  }
}

/// What all copies of a request share.
class Cgi::Data {
 public:
  struct FileInfo {
    std::string path;
    long long size = 0;
  };

  Data();
  /// Removes the uploaded files.
  virtual ~Data();
  Data(const Data&) = delete;
  Data& operator=(const Data&) = delete;

  /// Reads the parameters unless that was done.
  void Parse();
  void ParseQueryString();
  void ParseInput();
  long long Read(char* buffer, long long size);
  static unsigned long long FreeSpaceSize(const std::string& folder);

  /// Gives the uploaded files to the user.
  void HandOver(const std::string& user, bool chroot);

  std::string axoname;
  std::string tmpdir;
  StringMap cookies;
  StringMap params;
  std::map<std::string, FileInfo> files;
  bool parsed = false;
  bool authorized = false;
  AuthInfo auth_info;

 private:
  bool input_ended_ = false;
};

}  // namespace tvo_cgi
