#pragma once
#include <string>

namespace tvo_db {
class User;
}

namespace web {

/// The text of a new PHP-FPM pool for a hosting user, from etc/templates/fpm.conf. Makes the folder in his home where
/// the pool keeps sessions and uploads, as a job.
std::string NewFpmPool(const tvo_db::User& user);

/// The socket on which a user's pool listens.
std::string GetFpmSocket(const std::string& user);

/// The program of a service. Debian's "php8.2-fpm" is "php-fpm8.2"; elsewhere the two have one name.
std::string FpmProgram(const std::string& service);

}  // namespace web
