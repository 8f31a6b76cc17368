#pragma once
#include <tvoapi/action_kinds.h>

#include <string>

/// "sslcert.replace" gives sites and mail domains another certificate of their owner in place of the one that they use.
/// The module of certificates makes the form and the data event; the web and the mail module each make their own event.
namespace common_ssl_actions {

class ActionSSLCertReplace : public tvo_api::FormAction {
 public:
  ActionSSLCertReplace() : FormAction("sslcert.replace", axo_access::AccessUser) {}
  void Get(tvo_api::Session& ses, const std::string& elid) const override;
  /// Only refuses an empty choice: the events do the work.
  void Set(tvo_api::Session& ses, const std::string& elid) const override;
  void SetValues(tvo_api::Session& ses, const std::string& field, const std::string& value) const override;

  /// Of the certificates, each with the names that it covers, keeps those that cover a word of every entry.
  void GetSSLList(const StringVector& entries, StringMap& certs) const;
};

}  // namespace common_ssl_actions

namespace common_ssl_events {

/// Tells the form and the other events which certificate is meant, in the internal parameters "user" and "certname".
class EventSSLCertReplaceData : public tvo_api::Event {
 public:
  EventSSLCertReplaceData() : Event("sslcert.replace", "sslcert.replace.data", Before, "#500") {}
  void BeforeExecute(tvo_api::Session& ses) const override;
};

/// Offers the sites that use it, and switches the chosen ones through "webdomain.edit".
class EventSSLCertReplaceWeb : public tvo_api::Event {
 public:
  EventSSLCertReplaceWeb() : Event("sslcert.replace", "sslcert.replace.webdomain", After, "") {}
  using Event::Event;
  void BeforeExecute(tvo_api::Session& ses) const override;
  void AfterExecute(tvo_api::Session& ses) const override;
};

/// The same for mail domains, through "emaildomain.edit".
class EventSSLCertReplaceEmail : public tvo_api::Event {
 public:
  EventSSLCertReplaceEmail() : Event("sslcert.replace", "sslcert.replace.emaildomain", After, "") {}
  using Event::Event;
  void BeforeExecute(tvo_api::Session& ses) const override;
  void AfterExecute(tvo_api::Session& ses) const override;
};

}  // namespace common_ssl_events
