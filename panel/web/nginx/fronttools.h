#pragma once
#include <web/web_server.h>

#include <memory>
#include <string>

namespace tvo_db {
class User;
}

/// nginx's files other than the texts of the sites. Every change is a job, made under web::LockConfig.
namespace fronttools {

/// Its test enlarges nginx's table of names when that is all that is wrong.
extern const web::WebServer Nginx;

/// Gives a user his PHP-FPM pool, the parked one if he has one, and parks it again. Both are harmless twice; PHP-FPM is
/// reloaded after the commit.
void SetupPhpFpm(const std::string& user);
void DropPhpFpm(const std::string& user);
bool SystemCtlEnabledPhpFpm();

/// The include of all sites that answers requests over a rate limit, and its writing when it is missing.
std::string GetBlackConf();
void CheckBlackConf();

void SetHashMaxSize(int size);
void SetHashBucketSize(int size);

/// The zone in which a site counts its requests. `rate` is their number in a second; anything but a positive number is
/// refused with axo_err::Value.
void AppendTVOLimitRequest(const std::string& site, int burst, const std::string& rate);
void DeleteTVOLimitRequest(const std::string& site);
void EraseTVOLimitRequest(const std::string& site);

/// Lets a site with PHP-FPM take as large a request as its PHP does, unless an administrator has written how large.
/// Harmless twice, and for other sites. True when nginx has to be tested.
bool FollowUploads(const std::string& site);

/// After the owner's certificate `ssl_cert` was replaced: lets the site's file name the one with the chain, or without
/// when there is no chain any more, and queues a reload. Nothing for a missing file.
void ChangeSSLChainCertificate(tvo_api::Session& ses, const std::shared_ptr<tvo_db::User>& owner,
                               const std::string& file);

// For modules outside: nothing in this repository calls these.

/// As those of Nginx.
std::string WriteTmpFile(const std::string& content, const std::string& site);
void FinishProcessNginx(const std::string& tmp, const std::string& target);

}  // namespace fronttools
