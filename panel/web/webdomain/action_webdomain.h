#pragma once
#include <libaxo/axolog.h>
#include <tvoapi/dbaction.h>
#include <tvocommonbase/happyfilter.h>
#include <tvocommonbase/web_actions.h>
#include <tvodb/limit.h>
#include <web/webdomain/tables.h>

#include <memory>
#include <string>

/// The functions of web sites. They write no web server's configuration: they keep the tables, and leave a site's
/// description in the request's parameters, from which the servers' plug-ins render it in the same transaction. So
/// every value that reaches a server is checked here.
namespace tvopriv_action_webdomain {

extern axo_log::Module logger;

using tvo_api::Session;
using tvo_limit::UserCursor;
using SiteCursor = std::shared_ptr<Domain>;

/// The list "webdomain", with its form. An element is a site's name in ASCII form.
class ActionWebDomain : public tvo_api::ExtTableNameListAction<Domain> {
 public:
  ActionWebDomain();

  // -- list.cpp

  /// Below administrators only for those who may have sites.
  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(Session& ses) const override;

  // -- form.cpp and form_values.cpp

  void TableDefaults(Session& ses) const override;
  void TableGet(Session& ses, const Record& site) const override;
  void TableFormTune(Session& ses, const Record& site) const override;
  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override;

  /// A site's addresses, and its names but for that one; blanks between them.
  static std::string GetIpAddrsById(const std::string& id);
  static std::string GetAliasesById(const std::string& id, const std::string& name);
  /// The choice "php_mode": how this owner may run PHP.
  static void GetPHPMods(Session& ses, const UserCursor& owner);
  /// The choice "ssl_cert": the owner's certificates for any of these names.
  static void GetSSLList(Session& ses, const std::string& owner, const std::string& names);

  // -- names.cpp and save.cpp

  /// Runs before every hook of a sent form. Completes and checks the request, and refuses names that are taken.
  void FormValidate(Session& ses) const override;
  void TableSet(Session& ses, const Record& site) const override;

  /// Throws axo_err::Exists when the request's name or one of its aliases would answer for another site. `id` is the
  /// site's own, empty for a new one.
  static void CheckNames(const Session& ses, const std::string& id, const UserCursor& owner);

  // -- suspend.cpp and delete.cpp

  /// A call inside the process suspends in the panel's name, and resumes only what was suspended so.
  void TableSuspend(Session& ses, const Record& site) const override;
  void TableResume(Session& ses, const Record& site) const override;
  /// With `remove_directory` the site's folder goes too. With `webreconfigure`, for super administrators, the site is
  /// only dropped from the web servers. An unknown name is passed over.
  void Del(Session& ses, const std::string& elid) const override;

  // -- limits.cpp

  /// For a site whose row is stored already. Throws the error of the first limit that the owner exceeds with it.
  static void CheckLimits(const Session& ses, const Record& site, const UserCursor& owner);

  // -- addresses.cpp. Lists have blanks between their items. A bind is ADDRESS:PORT, also for IPv6 without brackets.
  // Sites that are dropped down use none.

  /// The addresses that the request chooses, or with `ipsrc` "auto" the least used of each family. Leaves them in
  /// `ipaddrs`, and the binds that no site has yet in the internal `new_bind`. Refuses what the server doesn't have.
  static std::string GetIpAddrs(Session& ses);
  /// The binds of these addresses that no site uses: for HTTP, and for HTTPS on that port.
  static std::string GetUnusedIp(std::string addresses);
  static std::string GetUnusedBind(std::string addresses, const std::string& port);
  /// Throws "ssl_port_busy" when another program than the web server holds the site's port.
  static void CheckSslPort(const Record& site, const StringSet& old_addresses, const StringSet& addresses,
                           const std::string& old_port);

 private:
  class HappyFilter : public tvo_api::HappyFilterAction {
   public:
    using HappyFilterAction::HappyFilterAction;
    UserCursor GetOwnerByElid(Session& ses, const std::string& elid) const override;
  };

  /// Every site with all its names.
  class Aliases : public tvo_api::ConstAction {
   public:
    explicit Aliases(const Action* list) : ConstAction("aliases", axo_access::AccessAdmin, list) {}
    void Execute(Session& ses) const override;
  };

  /// The plug-ins' hooks answer it with what the servers' files say of the site `elid` of `owner`.
  class ActionGetConfigValues : public tvo_api::Action {
   public:
    explicit ActionGetConfigValues(const ActionWebDomain* list)
        : Action("get_conf_values", axo_access::AccessSuper, list), list_(list) {}
    void Execute(Session& ses) const override;

   private:
    const ActionWebDomain* list_;
  };

  /// Puts `site` on the request's `elid`, if it has one, and returns the site's owner or the one chosen for a new site.
  UserCursor FindSiteAndOwner(Session& ses, const Record& site) const;

  HappyFilter happy_filter_;
  Aliases aliases_;
  ActionGetConfigValues config_values_;
  common_web_actions::DomainDelConfirm delete_confirm_;
};

/// "webdomain.bad": the sites that a reconfiguration could not put back.
class ActionWebDomainBad : public tvo_api::ListAction {
 public:
  ActionWebDomainBad() : ListAction("webdomain.bad", axo_access::AccessSuper) {}
  void List(Session& ses) const override;
};

/// The site of that name, in ASCII form or not, for its owner, his reseller and administrators. Throws axo_err::Missed,
/// and axo_err::Access for anybody else.
SiteCursor GetDomain(const Session& ses, const std::string& name);

/// Calls a function that changes something, as the request's caller. Throws axo_err::Access when he may not call it,
/// where InternalCall would do nothing and keep silent.
void CallAsCaller(const Session& ses, const std::string& func, const StringMap& params);

/// The user whose site it is. Throws axo_err::Missed.
UserCursor GetOwner(const SiteCursor& site);

/// For whom the caller makes a site: a hosting user for himself, others for the hosting user of that name. Throws
/// axo_err::Missed, and axo_err::Access when a reseller names one who isn't his.
UserCursor ChooseOwner(const Session& ses, const std::string& name);

/// The file names of a list whose extensions don't hold that word.
std::string EraseWord(std::string list, const std::string& word);

}  // namespace tvopriv_action_webdomain
