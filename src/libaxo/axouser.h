#pragma once
#include <libaxo/axoerr.h>
#include <sys/types.h>

#include <string>
#include <vector>

/// The server's own users and groups. Every look-up may throw axo_err::System when the user database cannot be read.
namespace axo_user {

/// "user_not_exists" or "group_not_exists", with the name that was asked for.
class Fail : public axo_err::Error {
 public:
  Fail(const std::string& object, const std::string& value);
};

/// The name of the user who may do everything.
std::string GetDefaultAdministrator();

bool Exists(const std::string& user);

/// These throw Fail for an unknown user or group. Gid is the user's primary group.
uid_t Uid(const std::string& user);
gid_t Gid(const std::string& user);
std::string GetHome(const std::string& user);
gid_t GroupGid(const std::string& group);
/// All groups that the user is in, with his primary one.
std::vector<gid_t> Groups(const std::string& user, gid_t primary);

/// These answer an empty name for an unknown number.
std::string NameByUid(uid_t uid);
std::string GroupByGid(gid_t gid);

}  // namespace axo_user
