#pragma once
#include <plugins/cloudflare/cloudflare.h>

#include <string>

namespace cloudflare_common {

using cloudflare_db::CFDomainCur;
using cloudflare_db::CFUserCur;

enum class MethodType : int { List, Get, Set, Del, Refresh };

/// A list of what one of the caller's domains has at Cloudflare, with a function "refresh" that reads it anew. The
/// operations are called with his account and that domain; without them nothing happens.
class CFListRefreshAction : public tvopriv_cloudflare::Child<tvo_api::ExtListAction> {
 public:
  CFListRefreshAction(const std::string& name, const tvopriv_cloudflare::CloudFlare& list);

  void List(tvo_api::Session& ses) const override { Redirect(ses, MethodType::List, ""); }
  void Get(tvo_api::Session& ses, const std::string& elid) const override { Redirect(ses, MethodType::Get, elid); }
  void Set(tvo_api::Session& ses, const std::string& elid) const override { Redirect(ses, MethodType::Set, elid); }
  void Del(tvo_api::Session& ses, const std::string& elid) const override { Redirect(ses, MethodType::Del, elid); }
  void Refresh(tvo_api::Session& ses) const { Redirect(ses, MethodType::Refresh, ""); }
  void Resume(tvo_api::Session&, const std::string&) const override {}
  void Suspend(tvo_api::Session&, const std::string&) const override {}

  virtual void List(tvo_api::Session& ses, CFUserCur user, CFDomainCur domain) const = 0;
  virtual void Get(tvo_api::Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const = 0;
  /// Without an element it is a new one.
  virtual void Set(tvo_api::Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const = 0;
  virtual void Del(tvo_api::Session& ses, const std::string& elid, CFUserCur user, CFDomainCur domain) const = 0;
  virtual void Refresh(tvo_api::Session& ses, CFUserCur user, CFDomainCur domain) const = 0;

 private:
  class RefreshAction : public tvo_api::Action {
   public:
    explicit RefreshAction(const CFListRefreshAction* list)
        : Action("refresh", tvopriv_cloudflare::OnlyUsers, list), list_(list) {}
    bool CheckAccess(const tvo_api::Authen& who) const override { return list_->CheckAccess(who); }
    void Execute(tvo_api::Session& ses) const override { list_->Refresh(ses); }

   private:
    const CFListRefreshAction* list_;
  };

  void Redirect(tvo_api::Session& ses, MethodType method, const std::string& elid) const;

  RefreshAction refresh_;
};

}  // namespace cloudflare_common

namespace tvopriv_cloudflare {

/// Whether the panel knows nothing yet of what a site has in that table, whose name is the program's own.
bool ShouldUpdateRecords(const std::string& table, const std::string& webdomain);

}  // namespace tvopriv_cloudflare
