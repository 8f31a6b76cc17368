#pragma once
#include <tvoapi/action.h>
#include <tvodb/user.h>
#include <web/web_server.h>

#include <functional>
#include <memory>
#include <string>

/// What the plug-ins' hooks on error pages, redirects, protected folders and certificates have in common.
namespace web {

/// Whether the request has saved or deleted a child of a site. Only then its parameters are checked ones.
bool HasChangedChild(const tvo_api::Session& ses);

/// Whether the site asks for a password in its folder `path`.
bool IsProtected(const tvo_api::Session& ses, const std::string& path);
/// Whether the protected folder of the request has a script that public pages call, as that of WordPress's editors has.
/// Where a folder around it is closed, or the whole site, it is closed too.
bool HasPublicScript(const tvo_api::Session& ses);

/// The way of such a change into the site's file on one web server: a hook merges it into a temporary file, and the
/// server's last hook on the function puts that in place.
struct ChildRoute {
  using Parser = axo_template::ParserTemplate;

  const WebServer& server;
  std::string (*stored)(tvo_api::Session&, const std::string& site);  // the path of a site's real file
  void (*fill)(tvo_api::Session&, Parser&);                           // the values that all templates get
  const char* finish_order;
  const char* target_param;  // the internal parameters that name the file and its merged copy meanwhile
  const char* tmp_param;

  ChildRoute WithTmpParam(const char* name) const { return {server, stored, fill, finish_order, target_param, name}; }

  /// `apply` merges its templates. Nothing when no child has changed, or the site has no file on this server.
  void Merge(tvo_api::Session& ses, const std::function<void(Parser&)>& apply) const;
  /// Nothing when nothing was merged.
  void Finish(tvo_api::Session& ses) const;
};

class EventFinishChild : public tvo_api::Event {
 public:
  EventFinishChild(const std::string& function, const std::string& name, const ChildRoute& route)
      : Event(function, name, After, route.finish_order), route_(route) {}
  void AfterExecute(tvo_api::Session& ses) const override { route_.Finish(ses); }

 private:
  const ChildRoute route_;
};

/// Whether the request saves a site that was there before.
bool SavesOldSite(const tvo_api::Session& ses);
/// Has that save write the site's error pages, redirects and protected folders again.
void RewriteAllChildren(tvo_api::Session& ses);

/// Makes the hooks that call `name_file` when a site's form opens, with that weight, and when values of its
/// configuration are asked for. Others then read the file.
void RegisterReadBack(const WebServer& server, const std::string& weight, void (*name_file)(tvo_api::Session&));

/// After the certificate `ssl_cert` of the user `user` was replaced: calls `change` with the live and the parked file
/// of each site that uses it and meets the SQL condition. The site's name is in the internal parameter webdomain_name.
/// Nothing for a form that wasn't sent. Throws axo_err::Value without a certificate, and Missed for an unknown user.
using ChangeChain = void (*)(tvo_api::Session&, const std::shared_ptr<tvo_db::User>& owner, const std::string& file);
void ChangeChainOfSites(tvo_api::Session& ses, const WebServer& server, const std::string& condition,
                        ChangeChain change);

}  // namespace web
