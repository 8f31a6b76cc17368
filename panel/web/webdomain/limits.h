#pragma once
#include <libaxo/axotypes.h>
#include <tvoapi/action.h>
#include <tvodb/limit_totals.h>

#include <string>

/// How many sites a user has, and how many of them use what needs a right. Suspended and dropped sites count too.
namespace tvopriv_action_webdomain {

class WebDomainsLimit : public tvo_limit::Limit, public tvo_limit::CountsAll {
 public:
  WebDomainsLimit() : Limit("webdomains", 1u << axo_access::User) {}
  std::string GetUsed(const tvo_limit::UserCursor& user) const override;
  tvo_limit::UsedByUser GetUsedByAll() const override;
};

/// Named like a switch of the sites' table.
class CheckboxLimit : public tvo_limit::Limit {
 public:
  explicit CheckboxLimit(const std::string& column) : Limit(column, 1u << axo_access::User), column_(column) {}
  std::string GetUsed(const tvo_limit::UserCursor& user) const override;

 private:
  const std::string column_;
};

/// Named like a mode of PHP.
class PhpLimit : public tvo_limit::Limit {
 public:
  explicit PhpLimit(const std::string& mode) : Limit(mode, 1u << axo_access::User), mode_(mode) {}
  std::string GetUsed(const tvo_limit::UserCursor& user) const override;

 private:
  const std::string mode_;
};

/// The limit "ssl" is the certificates' own: this tells it of the user's sites with HTTPS.
class EventSSLLimitWebDomain : public tvo_api::Event {
 public:
  EventSSLLimitWebDomain() : Event("ssl.limit", "ssl.limit.webdomain", After, "") {}
  void AfterExecute(tvo_api::Session& ses) const override;
};

inline const std::string PhpModeFpm = "php_mode_fcgi_nginxfpm";

bool IsPhpMode(const std::string& mode);
/// The modes in which this server can run PHP, and those of them that a user may choose.
StringVector ServerPhpModes();
StringVector AllowedPhpModes(const tvo_limit::UserCursor& user);

/// A default that is kept among a user's limits, such as "charset"; `otherwise` when he has none.
std::string GetPreference(const tvo_limit::UserCursor& user, const std::string& name, const std::string& otherwise);
/// Whether a new site of his runs PHP unless somebody chooses otherwise.
bool BeginsWithPhp(const tvo_limit::UserCursor& user);

}  // namespace tvopriv_action_webdomain
