#pragma once
#include <tvocommonbase/objbusy.h>
#include <tvocommonbase/specstat.h>
#include <web/webdomain/action_webdomain.h>

#include <string>

/// How sites follow what they depend on. A hook changes a site only by calling the site's own functions, so that every
/// change passes the same checks and reaches the web servers the same way.
namespace tvopriv_action_webdomain {

// -- suspend.cpp and delete.cpp

/// Saves a resumed site anew when a plug-in has found no file to put back.
struct EventUpdateWebdomainOnResume : tvo_api::Event {
  EventUpdateWebdomainOnResume() : Event("webdomain.resume.one", "webdomain.resume.update", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// Error pages, redirects and protected folders go through their own functions: they have files too.
struct EventWebDomainBeforeDelete : tvo_api::Event {
  EventWebDomainBeforeDelete() : Event("webdomain.delete.one", "webdomain.delete.before", After, "") {}
  void BeforeExecute(Session& ses) const override;

 private:
  static void ChildDelete(Session& ses, const std::string& site, const std::string& list, const std::string& key);
};

/// What is left in a user's folders of the web servers goes with him.
struct EventUserDelete : tvo_api::Event {
  EventUserDelete() : Event("user.delete.one", "vhosts_delete", After, "#10") {}
  void BeforeExecute(Session& ses) const override;
};
void RemoveVhostsDirectories(const std::string& user, const StringVector& servers);

// -- owner_events.cpp

/// A user's sites are suspended, resumed or deleted with him. The suffix says which: ".suspend".
class EventUserEvent : public tvo_api::Event {
 public:
  explicit EventUserEvent(const std::string& suffix)
      : Event("user" + suffix + ".one", "webdomain", After, ""), suffix_(suffix) {}
  void BeforeExecute(Session& ses) const override;

 private:
  const std::string suffix_;
};

/// Before a user's state is locked for a change: with it everybody's changes would wait for a reload.
struct EventAwaitReload : tvo_api::Event {
  explicit EventAwaitReload(const std::string& func) : Event(func, "webdomain.reload", Before, "#3000") {}
  void BeforeExecute(Session& ses) const override;
};

/// Keeps in a saved site's row whether Apache serves it.
struct EventWebDomainAfterCreate : tvo_api::Event {
  EventWebDomainAfterCreate() : Event("webdomain.edit", "webdomain.edit.after", After, "") {}
  void AfterExecute(Session& ses) const override;
};

// -- domain_events.cpp

/// A new DNS domain gets a site when its form asks for one.
struct EventAutoCreate : tvo_api::Event {
  EventAutoCreate() : Event("domain.edit", "webdomain.autocreate", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// When the form asks for it, sites that are called like deleted DNS domains go too, and others lose those aliases.
struct EventDomainEvent : tvo_api::Event {
  EventDomainEvent() : Event("domain.delete.request", "web.ondomaindelete", After, "") {}
  void AfterExecute(Session& ses) const override;
};

// -- cert_events.cpp

/// Adds the sites that use a certificate to `use_count`, by which its deletion is refused.
struct EventSSLCheck : tvo_api::Event {
  EventSSLCheck() : Event("sslcert.delete.one", "sslcert.checkdelete", After, "") {}
  void BeforeExecute(Session& ses) const override;
};

/// Names in the list of certificates the sites that use each.
struct SslListBusyEvent : tvo_api::Event {
  SslListBusyEvent() : Event("sslcert", "sslcert.busy.web", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// The next save would merge the site's settings into a text that was changed by hand. So that is done at once: whoever
/// has changed it reads here what can't stay.
struct EventMergePlain : tvo_api::Event {
  EventMergePlain() : Event("webdomain.plain", "webdomain.plain.merge", After, "#5") {}
  void AfterExecute(Session& ses) const override;
};

/// The web servers read a certificate's files anew after this function; after a form only when it was sent.
class EventWebRestartOn : public tvo_api::Event {
 public:
  EventWebRestartOn(const std::string& function, bool is_form)
      : Event(function, "webrestart.on." + function, After, ""), is_form_(is_form) {}
  void AfterExecute(Session& ses) const override;

 private:
  const bool is_form_;
};

// -- usage.cpp

/// Which sites use an address, or have a name that is, lies in or holds a domain.
struct WebBusyEvent : objbusy::BusyEvent {
  WebBusyEvent() : BusyEvent("web.busy", 0) {}
  void FillOccupyTypes(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override;
  void FillOccupyObjects(Session& ses, objbusy::BusyObjectType type, const std::string& name) const override;
};

struct WebSpecStatEvent : specstat::EventSpecStat {
  WebSpecStatEvent() : EventSpecStat("webdomains") {}
  void Collect(specstat::StatRawData& data) const override;
};

// -- file_events.cpp

/// Marks the folders of the file manager's list that can be protected.
struct EventFileList : tvo_api::Event {
  EventFileList() : Event("file", "docroot.file.list", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// Protects such a folder, or gives one that is protected another user.
struct ActionFileDirAccess : tvo_api::FormAction {
  ActionFileDirAccess() : FormAction("file.diraccess", axo_access::AccessUser) {}
  void Get(Session& ses, const std::string& elid) const override;
  void Set(Session& ses, const std::string& elid) const override;
};

// -- form.cpp

/// Offers the character sets of a site's form in that of a user or a preset.
struct EventFillEncode : tvo_api::Event {
  explicit EventFillEncode(const std::string& form) : Event(form, "preset.fillencode", After, "") {}
  void BeforeExecute(Session& ses) const override;
};

// -- php_events.cpp. A mode of PHP has got the version `elid`, for all users or for one: the sites' rows say so too.

struct EventApacheVerChange : tvo_api::Event {
  EventApacheVerChange() : Event("setapache", "setapache.web", After, "") {}
  void AfterExecute(Session& ses) const override;
};

struct EventCgiVerChange : tvo_api::Event {
  EventCgiVerChange() : Event("setusercgi", "setusercgi.web", After, "") {}
  void AfterExecute(Session& ses) const override;
};

struct EventNginxFpmVerChange : tvo_api::Event {
  EventNginxFpmVerChange() : Event("setuserfpm", "setuserfpm.web", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// On CloudLinux 6, ends the Apache that runs on after its package was installed.
struct EventApacheCloudLinux : tvo_api::Event {
  EventApacheCloudLinux() : Event("feature.check", "apache.cloudlinux", After, "") {}
  void AfterExecute(Session& ses) const override;
};
bool IsCloudLinux6();

}  // namespace tvopriv_action_webdomain
