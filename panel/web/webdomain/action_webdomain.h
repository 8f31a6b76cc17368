#pragma once
#include <libaxo/axolog.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/filter.h>
#include <tvocommonbase/datapass/redirect.h>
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

/// "webdomain.filter". The fields that it doesn't know have their conditions in the page's description.
class ActionWebDomainFilter : public tvo_api::DbFilterAction {
 public:
  using DbFilterAction::DbFilterAction;
  void FormTune(Session& ses) const override;
  std::string OnSetValue(Session& ses, std::string& data, const axo_xml::XmlNode& field, const std::string& name,
                         const std::string& value) const override;

 private:
  /// The field and its value as the list shows them; with `translate` the value is the name of a message.
  static std::string GetHumanDesk(const Session& ses, const axo_xml::XmlNode& field, const std::string& value,
                                  bool translate);
};

/// The list "webdomain", with its form. An element is a site's name in ASCII form.
class ActionWebDomain : public tvo_api::ExtTableNameListAction<Domain> {
 public:
  ActionWebDomain();

  // -- list.cpp

  /// Below administrators only for those who may have sites.
  bool CheckAccess(const tvo_api::Authen& who) const override;
  void List(Session& ses) const override;
  /// A function that changes the site has the lock from here on, and sees what others have changed until then.
  bool Find(Session& ses, const Record& site, const std::string& name) const override;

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

  /// Throws axo_err::Exists when the request's name or one of its aliases would answer for another site, and "web" when
  /// it would for the server itself, but for administrators. `id` is the site's own, empty for a new one.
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

  // -- subactions.cpp

  /// A child of the list that works on its sites.
  template <class Base>
  class Child : public Base {
   protected:
    Child(const std::string& name, axo_access::AccessMask access, const ActionWebDomain* list)
        : Base(name, access, list), list_(list) {}
    const ActionWebDomain* const list_;
  };

  /// Logs in as the site's owner.
  struct Su : Child<Action> {
    explicit Su(const ActionWebDomain* list) : Child("su", axo_access::AccessReseller, list) {}
    void Execute(Session& ses) const override;
  };

  /// Leads to the site's folder in the file manager.
  struct File : Child<tvo_api::ConstAction> {
    explicit File(const ActionWebDomain* list) : Child("file", axo_access::AccessUser, list) {}
    void Execute(Session& ses) const override;
  };

  /// The site's configuration as text. The plug-ins' hooks show and save it.
  struct Plain : Child<tvo_api::FormAction> {
    explicit Plain(const ActionWebDomain* list) : Child("plain", axo_access::AccessAdmin, list) {}
    void Get(Session& ses, const std::string& elid) const override;
    void Set(Session& ses, const std::string& elid) const override;
  };

  /// These two open the site's statistics, and the site, in a window of their own.
  struct WebDomainsStat : Child<tvo_api::ConstAction> {
    explicit WebDomainsStat(const ActionWebDomain* list) : Child("stat", axo_access::AccessUser, list) {}
    void Execute(Session& ses) const override;
  };
  struct Go : Child<tvo_api::ConstAction> {
    explicit Go(const ActionWebDomain* list) : Child("go", axo_access::AccessUser, list) {}
    void Execute(Session& ses) const override;
  };

  /// The bytes in the folders of the sites `elids`: `whole_size`, and `owner_size` for what their owners own.
  struct GetSize : Action {
    explicit GetSize(const Action* list) : Action("getsize", axo_access::AccessAdmin, list) {}
    void Execute(Session& ses) const override;
  };

  struct PassRedirect : datapass::PassDomainRedirect {
    explicit PassRedirect(const Action* list) : PassDomainRedirect(list, "passdomain") {}
    void GetNameAndOwner(Session& ses, std::string& name, std::string& owner) const override;
  };

  /// By its name in ASCII form. Throws axo_err::Missed, and an error "access" when it isn't the caller's.
  SiteCursor RequireSite(Session& ses, const std::string& name) const;

  /// Puts `site` on the request's `elid`, if it has one, and returns the site's owner or the one chosen for a new site.
  UserCursor FindSiteAndOwner(Session& ses, const Record& site) const;

  ActionWebDomainFilter filter_{this};
  Su su_{this};
  File file_{this};
  Plain plain_{this};
  WebDomainsStat stat_{this};
  Go go_{this};
  HappyFilter happy_filter_;
  Aliases aliases_;
  ActionGetConfigValues config_values_;
  GetSize get_size_{this};
  common_web_actions::DomainDelConfirm delete_confirm_;
  PassRedirect pass_redirect_{this};
};

/// "webdomain.bad": the sites that a reconfiguration could not put back.
class ActionWebDomainBad : public tvo_api::ListAction {
 public:
  ActionWebDomainBad() : ListAction("webdomain.bad", axo_access::AccessSuper) {}
  void List(Session& ses) const override;
};

/// "checkddos": answers `ddos` when any site limits the rate of its requests.
struct ActionCheckDdos : tvo_api::Action {
  ActionCheckDdos() : Action("checkddos", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override;
};

/// "webdomain.file.manage": with `action` "create" puts `content` into the file `file_name` of the site `domain_name`,
/// with "delete" removes it. `type` says in which of the site's folders.
class ActionWebdomainFileManage : public tvo_api::Action {
 public:
  ActionWebdomainFileManage() : Action("webdomain.file.manage", axo_access::AccessAdmin) {}
  void Execute(Session& ses) const override;

 private:
  const StringMap folders_ = {{"acme", ".well-known/acme-challenge/"}};
};

/// The site of that name, in ASCII form or not, for its owner, his reseller and administrators. Throws axo_err::Missed,
/// and axo_err::Access for anybody else.
SiteCursor GetDomain(const Session& ses, const std::string& name);

/// The user whose site it is. Throws axo_err::Missed.
UserCursor GetOwner(const SiteCursor& site);

/// For whom the caller makes a site: a hosting user for himself, others for the hosting user of that name. Throws
/// axo_err::Missed, and axo_err::Access when a reseller names one who isn't his.
UserCursor ChooseOwner(const Session& ses, const std::string& name);

/// The other names that a new site is offered, with blanks between them.
std::string DefaultAliases(const std::string& site);

/// The file names of a list whose extensions don't hold that word.
std::string EraseWord(std::string list, const std::string& word);

}  // namespace tvopriv_action_webdomain
