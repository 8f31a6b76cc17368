// The names of the server and its panel. A customer who had one would get the session of each administrator who follows
// his link, for browsers send it to every port of a host.
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvo_api {
namespace {

using tvo_db::Sql;
using tvopriv_helpers::logger;

/// Hosters' images call a server just "web1", but people open its panel by a full name. So those are remembered by
/// which a super administrator has come in; anybody else could keep others from their own names by it.
constexpr char OpenedNames[] = "OpenedNames";

/// Whether a site of that name, which can begin with "*.", gets what is sent to the host.
bool Covers(const std::string& name, const std::string& host) {
  return name == host || (name.starts_with("*.") && host.ends_with(name.substr(1)));
}

bool CoversAny(const std::string& name, const char* setting) {
  return std::ranges::any_of(str::Words(str::Lower(axo_cf::GetParam(setting))),
                             [&](const auto& host) { return Covers(name, host); });
}

bool HasRow(const char* list, const std::string& rows) {
  return HasAction(list) && !tvo_db::GetCache()->Query("SELECT 1 FROM " + rows)->Eof();
}

bool HasSite(const std::string& host) {
  StringVector sites = {host};
  for (auto dot = host.find('.'); dot != host.npos; dot = host.find('.', dot + 1))
    sites.push_back('*' + host.substr(dot));
  return HasRow("webdomain", Sql("webdomain_alias WHERE name IN (?)", sites));
}

/// Also one that a super administrator has given him since.
bool IsCustomers(const std::string& host) {
  return HasSite(host) || HasRow("emaildomain", Sql("emaildomain WHERE name=?", host)) ||
         HasRow("domain", Sql("domain WHERE users IS NOT NULL AND name=?", host));
}

/// Mail programs connect to it, and his certificate has to name it.
bool IsMailServerOfCustomer(const std::string& host) {
  const std::string domain = host.starts_with("mail.") ? host.substr(5) : host;
  return HasAction("emaildomain") &&
         !tvo_db::GetCache()
              ->Query(Sql("SELECT 1 FROM emaildomain WHERE secure_alias=? OR name=?", host, domain))
              ->Eof();
}

/// The server's own name is remembered, too: when it gets another one, people still come in by the former.
bool IsKnown(const std::string& host) {
  return test::Const<test::Ip>(host) || CoversAny(host, "ServerNameParam") || CoversAny(host, OpenedNames);
}

/// In a thread of its own: the page doesn't wait for the settings' file, nor fail with it.
class Remember : public axo_thread::SafeThread {
 public:
  explicit Remember(const std::string& host) : host_(host) {}

 private:
  void Process() override {
    if (host_.empty()) {  // the resolver may know a full name for the short one
      axo_proc::Execute full({"timeout", "20", "hostname", "-f"}, axo_proc::Execute::OutPipe);
      host_ = str::Trim(full.Str());
      if (IsServersName(host_)) return;
    }
    if (!test::Domain(host_) || IsKnown(host_) || IsCustomers(host_) || IsMailServerOfCustomer(host_)) return;
    AXO_LOG(logger, INFO, "The panel is opened as '%s'", host_.c_str());
    auto names = str::Split<StringSet>(axo_cf::GetParam(OpenedNames), " ");  // a page makes several requests at once
    names.insert(host_);
    axo_cf::SetParam(OpenedNames, str::Join(names, " "));
  }

  std::string host_;
};

struct EventOpened : GlobalEvent {
  EventOpened() : GlobalEvent("opened_names", After, "") {}

  void AfterAction(Session& ses) const override {
    if (ses.conn.isInternal() || str::Int(ses.auth.real("level")) < axo_access::Super) return;
    if (std::string host = ses.conn.env("SERVER_NAME"); test::Domain(host) && !IsKnown(host))
      axo_thread::GetAutoThreadList().Start("", Remember(host));
  }
};

/// The part of a name that only a network of its own knows, as clouds and installers add it.
bool IsKnownInsideOnly(const std::string& host) {
  static const StringSet inner = {"home", "internal", "lan", "local", "localdomain", "localhost", "novalocal"};
  return inner.contains(host.substr(host.rfind('.') + 1));
}

struct EventNoFullName : Event {
  EventNoFullName() : Event("desktop", "no_full_name", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.auth.level() < axo_access::Super || !HasAction("emaildomain")) return;
    const std::string host = str::Lower(axo_net::GetHostName());
    if (!test::Const<&test::Domain>(host) || IsKnownInsideOnly(host))
      ses.NewBanner("no_full_name", Session::Banner::Warning).SetParam("value", host);
  }
};

/// No customer gets a name by which the panel is opened, but this one had it before.
struct EventSiteGetsSession : Event {
  EventSiteGetsSession() : Event("desktop", "site_gets_session", After, "") {}

  void AfterExecute(Session& ses) const override {
    std::string host = ses.conn.env("SERVER_NAME");
    if (ses.auth.level() < axo_access::Admin || test::Ip(host) || !test::Domain(host) || !HasSite(host)) return;
    ses.NewBanner("site_gets_session", Session::Banner::Warning).SetParam("value", host);
  }
};

/// Most clouds lead a public address here that the server doesn't know.
struct EventPrivateAddress : Event {
  EventPrivateAddress() : Event("desktop", "private_address", After, "") {}

  void AfterExecute(Session& ses) const override {
    if (ses.auth.level() < axo_access::Super || !HasAction("domain")) return;
    std::list<std::string> ips;
    axo_net::GetIpList(ips);
    std::erase_if(ips, [](const std::string& ip) { return test::Const<&test::Ip6>(ip); });
    const auto is_open = [](const std::string& ip) { return !IsPrivate(ip) || PublicAddress(ip) != ip; };
    if (!ips.empty() && std::ranges::none_of(ips, is_open))
      ses.NewBanner("private_address", Session::Banner::Warning)
          .SetParam("value", ips.front())
          .SetLink("ipaddrlist", Session::Banner::Func);
  }
};

TVO_MODULE(panel_names, "periodic") {
  axo_cf::AddParam(OpenedNames, "");
  new EventOpened;
  new EventNoFullName;
  new EventSiteGetsSession;
  new EventPrivateAddress;
  axo_thread::GetAutoThreadList().Start("", Remember(""));
}

}  // namespace

bool IsServersName(const std::string& name) {
  // No domain ends in a number.
  if (test::Const<test::Numeric>(name.substr(name.rfind('.') + 1))) return true;
  return Covers(name, str::Lower(axo_net::GetHostName()));
}

std::string MailProgramsName(const std::string& domain) {
  const std::string usual = "mail." + domain;
  return IsServersName(usual) ? domain : usual;
}

bool IsPanelsName(const std::string& name) {
  if (IsServersName(name) || CoversAny(name, "ServerNameParam")) return true;
  return std::ranges::any_of(str::Words(axo_cf::GetParam(OpenedNames)),
                             [&](const auto& host) { return Covers(name, host) && !IsCustomers(host); });
}

bool IsAbovePanelsName(const std::string& domain) {
  const std::string below = "*." + domain;
  return IsServersName(below) || CoversAny(below, "ServerNameParam");
}

bool HoldsPanelsName(const std::string& zone) {
  return IsPanelsName(zone) || IsAbovePanelsName(zone);
}

}  // namespace tvo_api
