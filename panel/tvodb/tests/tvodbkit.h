#pragma once
#include <kit/caught.h>
#include <tvoapi/tests/panelkit.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <string>

// A panel of nothing but its framework and its database, in the test program's folder.
namespace tvodbkit {

inline void Start() {
  if (std::filesystem::exists("etc/panvera.pem")) return;
  panelkit::MakeInstallation();
  panelkit::StartFramework();
}

/// A new account; returns its id.
inline int MakeUser(const std::string& name, int level, int owner = 0) {
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  user->New();
  user->Name = name;
  user->Level = level;
  if (owner) user->Owner = owner;
  user->Post();
  const int id = user->Id;
  panelkit::Commit();
  return id;
}

}  // namespace tvodbkit
