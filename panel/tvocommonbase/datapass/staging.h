#pragma once
#include <libaxo/axofile_safe.h>

#include <string>

/// Where copies wait for the commit: what the panel and sbin/datapass_mv agree on.
namespace datapass::staging {

inline constexpr char SecureName[] = ".datapass";

/// A copy gets this name when it is whole; until then it has the second.
inline std::string PassName(const std::string& queue, const std::string& action) {
  return "pass-" + queue + "-" + action;
}
inline std::string DraftName(const std::string& pass) {
  return pass + ".new";
}

/// In the program's output, before the names of links that it didn't hand over.
inline constexpr char LeftLinks[] = "##left_links##";

// How the program's output tells why it failed.
inline constexpr char ErrorMsg[] = "##error_msg##";
inline constexpr char ErrorParam[] = "##error_params##";

/// The folder of that name; empty when a link or anything else stands there.
inline axo_file::safe::Folder Enter(const axo_file::safe::Folder& parent, const std::string& name) {
  const auto entry = parent.Info(name);
  if (entry.IsMissed() || !entry.IsDir()) return {};
  const auto folder = parent.GetFolder(name);
  return folder && folder.Info().IsSame(entry) ? folder : axo_file::safe::Folder();
}

/// The folder that holds a home. It is the user's own, so nothing in it is taken on trust.
inline axo_file::safe::Folder Above(const std::string& home) {
  return axo_file::safe::Folder(axo_file::SplitPath(axo_file::GoodPath(home)).first + "/");
}

/// The hidden folder there; empty unless it is root's and closed to all others.
inline axo_file::safe::Folder OpenSecure(const axo_file::safe::Folder& above) {
  const auto secure = Enter(above, SecureName);
  const bool ours = secure && secure.Info().Owner() == 0 && (secure.Info().GetAttrs().mode() & 0777) == 0700;
  return ours ? secure : axo_file::safe::Folder();
}

}  // namespace datapass::staging
