#pragma once
#include <tvoapi/action_kinds.h>
#include <tvodb/user.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

namespace tvopriv_action_passdomain {

using UserPtr = std::shared_ptr<tvo_db::User>;

/// What a transfer moves, by names.
struct Objects {
  StringSet webdomains, domains, sslcerts, emaildomains;

  /// As the form's fields have them.
  static Objects From(const tvo_api::Session& ses);
};

/// Hands a domain to another user, with all of its owner's that hangs on the name.
class ActionPassDomain : public tvo_api::FormAction {
 public:
  struct CertsDesc {
    std::map<std::string, StringSet> cert_webdomains, cert_emaildomains;
    StringMap webdomain_cert, emaildomain_cert;
  };
  /// In MiB.
  struct DiskDescr {
    std::int64_t disksize = 0, diskused = 0;
    std::string folder, device;
  };

  ActionPassDomain() : FormAction("passdomain", axo_access::AccessAdmin) {}

  /// Finds the objects.
  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  /// Queues those that come back, when they are the owner's and there is room.
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void SetValues(tvo_api::Session& ses, const std::string&, const std::string&) const override { FillLimits(ses); }

 private:
  void TuneForm(tvo_api::Session& ses, const std::string& name, const UserPtr& owner) const;
  void GetCerts(tvo_api::Session& ses, const UserPtr& owner, CertsDesc& certs) const;
  void GetWebAliases(tvo_api::Session& ses, std::map<std::string, StringSet>& aliases, StringMap& alias_to_web) const;
  /// Tells which of the new owner's limits the objects would break. It refuses nothing.
  void FillLimits(tvo_api::Session& ses) const;
  /// The disk of the homes.
  DiskDescr GetDiskSize() const;

  const StringSet limits_ = {"limit_ssl",
                             "limit_cgi",
                             "limit_webdomains",
                             "limit_domains",
                             "limit_emaildomains",
                             "limit_emails",
                             "limit_php_mode_mod",
                             "limit_php_mode_lsapi",
                             "limit_php_mode_cgi",
                             "limit_php_mode_fcgi_apache",
                             "limit_php_mode_fcgi_nginxfpm"};
};

/// The present owner and the chosen one. Throw Missed.
UserPtr OldOwner(const tvo_api::Session& ses);
UserPtr NewOwner(const tvo_api::Session& ses);

/// Whether the user has the site, zone or mail domain of that name.
bool Owns(const UserPtr& owner, const std::string& type, const std::string& name);

}  // namespace tvopriv_action_passdomain
