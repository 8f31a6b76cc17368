// Whose mail a new domain gets.
#include <email/claims.h>
#include <email/private.h>
#include <libaxo/axodate.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/caller.h>
#include <tvocommonbase/network.h>
#include <tvocommonbase/periodic.h>
#include <tvocommonbase/public_dns.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>
#include <sstream>

namespace tvopriv_email {
namespace {

using tvo_api::DnsQuestion;

/// The last words of the records of that type: an address, or a server's name.
StringSet Data(const std::string& records, const std::string& wanted) {
  StringSet found;
  std::istringstream lines(records);
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string name, ttl, kind, type, data;
    words >> name >> ttl >> kind >> type;
    while (words >> data) continue;
    if (type == wanted && data != ".") found.insert(str::Lower(data));
  }
  return found;
}

StringSet Addresses(const std::string& records) {
  StringSet found = Data(records, "A");
  found.merge(Data(records, "AAAA"));
  return found;
}

std::vector<DnsQuestion> AddressesOf(const StringSet& hosts) {
  constexpr std::size_t enough = 8;
  std::vector<DnsQuestion> questions;
  for (const std::string& host : hosts) {
    if (questions.size() == 2 * enough) break;
    for (const char* type : {"A", "AAAA"}) questions.push_back({host, type});
  }
  return questions;
}

/// Whether this server has the domain's records only as a copy of another server's.
bool IsCopied(std::string domain) {
  if (!tvo_api::HasAction("domain")) return false;
  for (; !domain.empty(); str::GetWord(domain, '.'))
    if (const StringVector types = Column("SELECT dtype FROM domain WHERE name=?", domain); !types.empty())
      return types.front() == "slave";
  return false;
}

/// The servers to which the world sends a domain's mail. None when one of them is this one, nor, while its owner may be
/// `moving`, when the domain's own address or its name servers lead here.
StringSet ServersElsewhere(const std::string& domain, bool moving) {
  tvo_api::PublicDns dns;
  const auto mail = dns.Find({domain, "MX"});
  if (!mail) throw axo_err::Error("emaildomain", "silence", str::puny::Decode(domain));
  const StringSet servers = Data(*mail, "MX");
  if (servers.empty()) return {};

  const std::string own_name = axo_net::GetHostName();
  StringSet here = Addresses(dns.Dig({{own_name, "A"}, {own_name, "AAAA"}}));  // behind a router not the panel's
  StringVector own;
  tvo_api::GetIpAddrList(own);
  for (const auto& address : own) here.merge(StringSet{address, tvo_api::PublicAddress(address)});
  // Behind a router whose own address nobody has entered, no name can be seen to lead here.
  if (!moving && std::ranges::all_of(here, tvo_api::IsPrivate)) return {};
  const auto lead_here = [&here](const std::string& records) {
    return std::ranges::any_of(Addresses(records), [&here](const auto& address) { return here.contains(address); });
  };

  if (lead_here(dns.Dig(AddressesOf(servers)))) return {};
  if (!moving) return servers;
  const std::string records = dns.Dig({{domain, "A"}, {domain, "AAAA"}, {domain, "NS"}});
  if (lead_here(records)) return {};
  if (!IsCopied(domain) && lead_here(dns.Dig(AddressesOf(Data(records, "NS"))))) return {};
  return servers;
}

/// The wizard for a new user asks at the step that names the domain. The step that makes it has locked the database,
/// and asks nobody.
class Passed {
 public:
  void Add(const std::string& name) {
    const std::lock_guard lock(mutex_);
    std::erase_if(until_, [](const auto& entry) { return entry.second < Clock::now(); });
    until_[name] = Clock::now() + std::chrono::minutes(10);
  }
  bool Has(const std::string& name) {
    const std::lock_guard lock(mutex_);
    const auto found = until_.find(name);
    return found != until_.end() && found->second > Clock::now();
  }

 private:
  using Clock = std::chrono::steady_clock;
  std::mutex mutex_;
  std::map<std::string, Clock::time_point> until_;
} passed;

// Administrators and their imports bring any domain: that of somebody who moves here looks like a bank's, or like one
// whose mail stays with another provider, until he changes his DNS. So it has a week before "Problems" names it. And
// many a customer moves his mail to another provider later: then his site's letters to him go on to the mailboxes here,
// which nobody reads any more. So each domain is looked at once a week.

constexpr char Problem[] = "emaildomain.elsewhere", Period[] = "ImportedMailCheckPeriod";
/// The property with the day on which the domain has come, or was last looked at.
constexpr char Seen[] = "imported";
/// Its value once "Problems" has named the domain. Whoever deletes that problem knows better: other servers may only
/// filter its mail.
constexpr char Told[] = "told";

/// Nothing while no resolver answers: that says nothing of the domain.
std::optional<bool> ComesHere(const std::string& name) {
  try {
    return Column("SELECT id FROM emaildomain WHERE name=?", name).empty() || ServersElsewhere(name, false).empty();
  } catch (const axo_err::Error&) {
    return {};
  }
}

void Note(const std::string& name, const std::string& seen) {
  const auto domain = tvo_db::GetCache()->Get<tvo_db::EmailDomainTable>();
  if (domain->Name.Lookup(name)) tvo_db::GetCache()->Get<tvo_db::EmailDomainProps>()->Set(domain->Id, Seen, seen);
}

struct CheckImported : tvo_api::Action {
  CheckImported() : Action("emaildomain.imported", axo_access::AccessSuper) {}

  void Execute(Session&) const override {
    StringSet names;
    if (tvo_api::HasProblem(Problem, Seen))
      names = str::Split<StringSet>(tvo_api::GetProblemParams(Problem, Seen)["names"], ", ");
    const std::string today = axo_date::Date();
    StringMap looked_at;  // stored at the end: nobody is to wait for the database meanwhile
    for (const auto& name : StringSet(names)) {
      if (!ComesHere(name).value_or(false)) continue;
      names.erase(name);
      looked_at[name] = today;
    }
    for (const auto& name :
         Column("SELECT d.name FROM emaildomain d LEFT JOIN emaildomain_props p ON p.domain=d.id AND p.name=? "
                "WHERE p.value IS NULL OR p.value<=? ORDER BY p.value LIMIT 100",
                Seen, (axo_date::Date() - 7).AsDate())) {
      const auto here = ComesHere(name);
      if (!here) continue;  // next time
      if (!*here) names.insert(name);
      looked_at[name] = *here ? today : Told;
    }
    if (names.empty()) {
      tvo_api::DeleteProblem(Problem, Seen);
    } else {
      tvo_api::RegisterProblem(Problem, Seen, tvo_api::ProblemWarning, 0)
          .add_param("names", str::Join(names, ", "))
          .Post();
    }
    for (const auto& [name, seen] : looked_at) Note(name, seen);
  }
};

TVO_MODULE(email_imported, "email problems periodic") {
  if (!tvo_api::HasAction("emaildomain")) return;
  axo_cf::AddParam(Period, "720");
  new CheckImported;
  periodic::RegisterAction("emaildomain.imported", "", Period);
}

}  // namespace

bool IsForEverybody(const std::string& domain) {
  static const auto services = str::Split<StringSet>(
      "126.com 163.com aol.com att.net bellsouth.net bk.ru bluewin.ch btinternet.com comcast.net cox.net fastmail.com "
      "free.fr freenet.de gmail.com gmx.at gmx.ch gmx.com gmx.de gmx.net googlemail.com hey.com hotmail.co.uk "
      "hotmail.com hotmail.de hotmail.es hotmail.fr hotmail.it icloud.com inbox.ru interia.pl laposte.net libero.it "
      "list.ru live.ca live.co.uk live.com live.de live.fr live.it live.nl mac.com mail.com mail.ru me.com msn.com "
      "naver.com o2.pl onet.pl orange.fr outlook.com outlook.de outlook.es outlook.fr outlook.it pm.me proton.me "
      "protonmail.com qq.com rambler.ru rediffmail.com sbcglobal.net seznam.cz sfr.fr sina.com sky.com t-online.de "
      "terra.com.br tuta.com tutanota.com ukr.net uol.com.br verizon.net virgilio.it wanadoo.fr web.de wp.pl ya.ru "
      "yahoo.ca yahoo.co.in yahoo.co.jp yahoo.co.uk yahoo.com yahoo.com.br yahoo.de yahoo.es yahoo.fr yahoo.it "
      "yandex.com yandex.ru ymail.com ziggo.nl zoho.com",
      " ");
  return services.contains(domain);
}

void RefuseMailOfOthers(const Session& ses, const std::string& name) {
  const bool by_admin = tvo_api::AnswersForAdmin(ses);
  const bool may_give = tvo_api::MayGiveServersName(ses);
  if (!may_give && IsForEverybody(name)) throw axo_err::Error("emaildomain", "for_everybody", name);
  // A super administrator's import may bring his company's domain, but none brings a customer such a name itself.
  if ((!may_give && tvo_api::IsPanelsName(name)) ||
      (!tvo_api::AnswersForSuper(ses) && tvo_api::IsAbovePanelsName(name)))
    throw axo_err::Error("emaildomain", "above_hostname", name);
  if (by_admin) return;
  if (passed.Has(name)) return;
  const StringSet servers = ServersElsewhere(name, true);
  if (servers.empty()) return passed.Add(name);
  std::string names;
  for (const std::string& server : servers)
    str::inpl::Append(names, server.substr(0, server.find_last_not_of('.') + 1), ", ");
  throw axo_err::Error("emaildomain", "elsewhere", str::puny::Decode(name)).add_param("servers", names);
}

void NoteNew(const Domain& domain) {
  tvo_db::GetCache()->Get<tvo_db::EmailDomainProps>()->Set(domain->Id, Seen, axo_date::Date());
}

}  // namespace tvopriv_email
