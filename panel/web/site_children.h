#pragma once
#include <tvoapi/action.h>
#include <tvodb/user.h>
#include <web/web_server.h>

#include <memory>
#include <string>

/// What the plug-ins' hooks on error pages, redirects, protected folders and certificates have in common.
namespace web {

/// Whether the request has saved or deleted a child of a site. Only then its parameters are checked ones.
bool HasChangedChild(const tvo_api::Session& ses);

/// The last hook of a web server on such a function: puts the merged text in place. The two internal parameters name
/// the temporary file and the file that it was merged from.
class EventFinishChild : public tvo_api::Event {
 public:
  struct Route {
    const WebServer& server;
    const char* order;
    const char* tmp_param;
    const char* target_param;

    /// Leaves the parser's text on this route.
    void Stage(tvo_api::Session& ses, const axo_template::ParserTemplate& parser, const std::string& target) const;
  };

  EventFinishChild(const std::string& function, const std::string& name, const Route& route)
      : Event(function, name, After, route.order), route_(route) {}
  void AfterExecute(tvo_api::Session& ses) const override;

 private:
  const Route route_;
};

/// After the certificate `ssl_cert` of the user `user` was replaced: calls `change` with the live and the parked file
/// of each site that uses it and meets the SQL condition. The site's name is in the internal parameter webdomain_name.
/// Nothing for a form that wasn't sent. Throws axo_err::Value without a certificate, and Missed for an unknown user.
using ChangeChain = void (*)(tvo_api::Session&, const std::shared_ptr<tvo_db::User>& owner, const std::string& file);
void ChangeChainOfSites(tvo_api::Session& ses, const WebServer& server, const std::string& condition,
                        ChangeChain change);

}  // namespace web
