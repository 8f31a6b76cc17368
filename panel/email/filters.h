#pragma once
#include <conf/config.h>
#include <email/email.h>
#include <libaxo/axoerr.h>
#include <tvoapi/action.h>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

/// What the filters share. A filter's file lists those whom it lets pass, and is the master. The option rows say the
/// opposite, who is filtered, and follow the file.
namespace email::filter {

using tvo_api::Session;

/// The place of a filter's one object, which goes with its module.
template <class Interface>
void Register(Interface*& slot, Interface* object, const char* twice) {
  const std::shared_ptr<Interface> owner(object);
  if (slot) axo_err::AssertError::Raise(__FILE__, __LINE__, __PRETTY_FUNCTION__, twice);
  tvo_api::_RegisterComponent(std::shared_ptr<void>(nullptr, [&slot, owner](void*) { slot = nullptr; }));
  slot = object;
}

template <class Interface>
Interface* Registered(Interface* slot, const char* too_early) {
  if (!slot) axo_err::AssertError::Raise(__FILE__, __LINE__, __PRETTY_FUNCTION__, too_early);
  return slot;
}

// -- Rows.

bool IsOn(const Domain& domain, const std::string& option);
bool IsOn(const Box& box, const std::string& option);
/// They write only when the row has to come or go.
void Switch(const Domain& domain, const std::string& option, bool on);
void Switch(const Box& box, const std::string& option, bool on);

void ForAllDomains(const std::function<void(const Domain&)>& visit);

// -- Requests.

/// The domain of "emaildomain.edit"; null in the form of a new one. Throws axo_err::Missed.
Domain EditedDomain(const Session& ses);
/// Those of "emaildomain.delete" that exist.
std::vector<Domain> NamedDomains(const Session& ses);
/// Those of the users in "user.delete" whom the caller manages.
std::vector<Domain> DomainsOfNamedUsers(const Session& ses);

/// Writes a text of each mail domain that lies in the zone which "domain.edit" has just made: it can outlive its zone,
/// and the next one must not lack what others check its mail by. `text` gives the record's labels below the domain, and
/// its value; an empty one writes nothing.
void PublishAgain(const Session& ses, const std::function<std::pair<std::string, std::string>(const Domain&)>& text);

/// Ticks it in the form of a new domain: whoever chose a filter wants it to work. Who has unticked it there, and then
/// chooses the owner, finds it so.
void Offer(Session& ses, const std::string& option);

/// What a sent form wants of a check box. One that the request didn't name stays as the filter's file has it `now`.
bool Wanted(const Session& ses, const std::string& option, bool now);

/// Has the pass run at each start of the panel and with "recache.email", if the file has changed: so the lists show the
/// truth after a filter has come, after an edit by hand, and after a kill. For a module's constructor.
void ReadBack(const std::string& option, const std::string& path, std::function<void()> pass);

// -- Filters that are switched for each domain and each box.

/// The domains and addresses that a file exempts. While a domain is listed, its addresses are not.
class Exemptions {
 public:
  virtual ~Exemptions() = default;

  /// Makes the rows of the domain and its boxes agree with the file.
  void Cache(const Domain& domain);
  void Set(const Domain& domain);
  void Delete(const Domain& domain, bool with_addresses);
  /// A box's aliases come and go with it.
  void Set(const Box& box);
  void Delete(const Box& box);

  const std::string& path() const { return path_; }

 protected:
  Exemptions(BaseCachedConfig& kind, const std::string& path, const std::string& option)
      : kind_(kind), path_(path), option_(option) {}

 private:
  /// How the file says "all of this domain".
  virtual std::string DomainEntry(const std::string& name) const = 0;
  virtual StringSet Read(const ConfRef& file) const = 0;
  virtual void Add(const ConfRef& file, const std::string& entry) const = 0;
  /// Wherever it stands.
  virtual void Remove(const ConfRef& file, const std::string& entry) const = 0;

  std::shared_ptr<const StringSet> Listed();
  void List(const std::string& entry, bool listed);
  void RemoveAddresses(const Domain& domain);

  BaseCachedConfig& kind_;
  const std::string path_, option_;

  std::mutex mutex_;                     // guards the rest
  std::shared_ptr<const void> content_;  // of which `listed_` was made
  std::shared_ptr<const StringSet> listed_;
};

/// Such a filter as its hooks see it.
struct Backend {
  std::string option;
  std::function<void(const Domain&)> cache, exempt_domain;
  std::function<void(const Domain&, bool with_addresses)> filter_domain;
  std::function<void(const Box&)> exempt_box, filter_box;
};

class Hook : public tvo_api::Event {
 public:
  Hook(const std::string& func, const std::string& name, const Backend& backend)
      : Event(func, name, After, ""), backend_(backend) {}

 protected:
  /// Its rows and its lines.
  void Forget(const Domain& domain) const;

  const Backend backend_;
};

struct EventDomainEdit : Hook {
  EventDomainEdit(const std::string& name, const Backend& backend) : Hook("emaildomain.edit", name, backend) {}
  void AfterExecute(Session& ses) const override;
};

struct EventDomainDelete : Hook {
  EventDomainDelete(const std::string& name, const Backend& backend) : Hook("emaildomain.delete", name, backend) {}
  void BeforeExecute(Session& ses) const override;
};

struct EventUserDelete : Hook {
  EventUserDelete(const std::string& name, const Backend& backend) : Hook("user.delete", name, backend) {}
  void BeforeExecute(Session& ses) const override;
};

class EventBoxEdit : public Hook {
 public:
  EventBoxEdit(const std::string& name, const Backend& backend) : Hook("email.edit", name, backend) {}
  void BeforeExecute(Session& ses) const override;
  void AfterExecute(Session& ses) const override;

 private:
  void ShowNew(Session& ses) const;
};

struct EventBoxDelete : Hook {
  EventBoxDelete(const std::string& name, const Backend& backend) : Hook("email.delete", name, backend) {}
  void BeforeExecute(Session& ses) const override;
};

}  // namespace email::filter
