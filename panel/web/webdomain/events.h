#pragma once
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

}  // namespace tvopriv_action_webdomain
