#pragma once
#include <tvoapi/wizard.h>
#include <web/webdomain/action_webdomain.h>

#include <string>

namespace test {

/// File names between slashes, empty ones too; not empty. It stays as it is.
bool UrlPath(std::string& value);

}  // namespace test

/// What a site has besides its own settings: error pages, redirects, and protected folders with their users. Like the
/// site's own functions these keep the rows, check every value, and leave it in the request for the plug-ins' hooks.
///
/// A list's `elid`, and `plid` everywhere else, is the site's name. A field that a save doesn't send keeps its value,
/// and with `child_restore` all do: the request is then a copy of the site's own.
namespace tvopriv_action_webdomain {

// Whether a save takes the value. A good one is left as it is stored.

bool IsErrorCode(std::string& code);
bool IsErrorUri(std::string& uri);
bool IsRedirectStatus(std::string& status);
bool IsRedirectPath(std::string& path);
bool IsRedirectUrl(std::string& url);
/// The two halves of a line in a password file. No hash that takes long to check.
bool IsAccessName(std::string& name);
bool IsAccessHash(std::string& hash);

/// The rows of one site in that table, known by their column `key`.
template <class T>
class SiteList : public tvo_api::TableIdListAction<T> {
 public:
  using Record = std::shared_ptr<T>;

  std::string TableList(Session& ses, const std::string& table) const override;
  bool Find(Session& ses, const Record& row, const std::string& elid) const override;
  /// From here on neither the site nor its rows change beside this request.
  bool FindToChange(Session& ses, const Record& row, const std::string& elid) const override;
  std::string KeyValue(const Record& row) const override { return row->FieldByName(key_)->AsString(); }
  /// With `webreconfigure`, for the panel itself, the row stays and only the web servers forget it. An unknown key is
  /// passed over, also by the hooks.
  void Del(Session& ses, const std::string& elid) const override;

 protected:
  SiteList(const std::string& name, const char* key, const char* columns);

  /// Tells the hooks of the site, and of the row that is saved or deleted.
  virtual void Describe(Session& ses, const SiteCursor& site, const Record& row) const = 0;

  /// The row as it was before this save; at Eof for a new one.
  Record Stored(Session& ses) const;
  /// Ends a save. Throws axo_err::Exists when the row has got a key that another one of the site has.
  void Accept(Session& ses, const Record& row, const Record& stored) const;

 private:
  const char* const key_;
  const char* const columns_;
};

/// "webdomain.error". The code of a page doesn't change.
class ActionWebDomainError : public SiteList<Error> {
 public:
  ActionWebDomainError() : SiteList("webdomain.error", "code", "code, uri") {}

  void TableGet(Session& ses, const Record& page) const override;
  /// Offers the codes for which the form has a text, and the site no page.
  void TableDefaults(Session& ses) const override;
  void TableSet(Session& ses, const Record& page) const override;

 private:
  void Describe(Session& ses, const SiteCursor& site, const Record& page) const override;
};

/// "webdomain.redirect".
class ActionWebDomainRedirect : public SiteList<Redirect> {
 public:
  ActionWebDomainRedirect() : SiteList("webdomain.redirect", "path", "path, url") {}

  void TableFormTune(Session& ses, const Record& redirect) const override;
  void TableSet(Session& ses, const Record& redirect) const override;

 private:
  void Describe(Session& ses, const SiteCursor& site, const Record& redirect) const override;
};

/// The web servers take the first redirect that fits, so that of a folder has to stand behind those within.
struct EventRedirectOrder : tvo_api::Event {
  EventRedirectOrder() : Event("webdomain.redirect.edit", "redirect.order", After, "#1") {}
  void AfterExecute(Session& ses) const override;
};

/// "webdomain.diraccess": folders by their path below the site's root, which doesn't change.
class ActionWebDomainAccessDir : public SiteList<AccessDir> {
 public:
  ActionWebDomainAccessDir() : SiteList("webdomain.diraccess", "path", "path") {}

  void FormSetValues(Session& ses, const std::string& field, const std::string& value) const override;
  void TableFormTune(Session& ses, const Record& dir) const override;
  void TableGet(Session& ses, const Record& dir) const override;
  void TableDefaults(Session& ses) const override;
  void TableSet(Session& ses, const Record& dir) const override;

 private:
  void Describe(Session& ses, const SiteCursor& site, const Record& dir) const override;

  tvo_api::DbFilterAction filter_{this};
};

/// "webdomain.diraccess.user". `plid` is the site's name with the folder's path behind it; for the list `plid` and
/// `elid` together are.
class ActionWebDomainAccessUser : public tvo_api::ExtTableIdListAction<AccessUsers> {
 public:
  ActionWebDomainAccessUser();

  std::string TableList(Session& ses, const std::string& table) const override;
  bool Find(Session& ses, const Record& user, const std::string& elid) const override;
  std::string KeyValue(const Record& user) const override { return user->Name; }
  /// Takes a password in `passwd`, or a hash: there with `hash`, or in `pwhash`. The hooks get only the hash.
  void TableSet(Session& ses, const Record& user) const override;
  /// For a backup the form has the hash.
  void TableFormTune(Session& ses, const Record& user) const override;
  void Del(Session& ses, const std::string& elid) const override;
  void TableBeforeDelete(Session& ses, const Record& user) const override;
  void TableSuspend(Session& ses, const Record& user) const override;
  void TableResume(Session& ses, const Record& user) const override;

  /// The id of the folder. Throws axo_err::Missed, and what GetDomain throws.
  static std::string GetParentID(const Session& ses);

 private:
  tvo_api::DbFilterAction filter_{this};
};

/// A step of the wizard "webdomain.diraccess.add", which protects a folder and lets its first user in.
class AccessAddStep : public tvo_api::Wizard {
 public:
  void SetValues(Session& ses, const std::string&, const std::string&) const override { RunForm(ses); }
  void WizGet(Session& ses) const override { RunForm(ses); }

 protected:
  AccessAddStep(const std::string& name, const std::string& after, const char* form)
      : Wizard("webdomain.diraccess.add", name, axo_access::AccessUser, After, after), form_(form) {}

  /// Makes the form's reply the step's.
  void RunForm(Session& ses) const;

  const char* const form_;
};

struct ActionWebdomainAccessDirAdd : AccessAddStep {
  ActionWebdomainAccessDirAdd() : AccessAddStep("webdomain.diraccess.add.dir", "", "webdomain.diraccess.edit") {}
  void WizDone(Session& ses) const override;
};

struct ActionWebDomainAccessUserAdd : AccessAddStep {
  ActionWebDomainAccessUserAdd()
      : AccessAddStep("webdomain.diraccess.add.user", "webdomain.diraccess.add.dir", "webdomain.diraccess.user.edit") {}
  void WizDone(Session& ses) const override;
};

}  // namespace tvopriv_action_webdomain
