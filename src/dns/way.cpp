#include <dns/change.h>
#include <dns/dns.h>
#include <dns/statements.h>
#include <dns/way.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

namespace tvo_dns {
namespace {

constexpr char Servers[] = "NS ";
constexpr std::size_t MostNames = 16;  // no resolver follows more aliases, and a customer can write thousands

ZoneId IdOf(const std::string& zone) {
  const std::string view = axo_cf::GetParam("ViewName");
  return {&CurrentServer(), view.empty() || !CurrentServer().HasViews() ? DefaultViewName : view, zone};
}

/// A wildcard counts for what isn't there, and only right above it.
std::string NameThatCounts(const Records& records, const std::string& host) {
  const auto is_there = [&](const std::string& name) {
    return std::ranges::any_of(records, [&](const auto& entry) { return IsSubDomainOf(entry.second.name, name); });
  };
  std::string name = host;
  while (!name.empty() && !is_there(name)) str::GetWord(name, '.');
  return (name == host ? "" : "*.") + name + '.';
}

class Way {
 public:
  /// Where a host's name leads.
  StringSet To(const std::string& host) {
    ends_.clear();
    followed_.clear();
    try {
      Follow(str::Lower(DropLastDot(host)), "");
    } catch (const axo_err::Error& error) {  // a zone that can't be read is served as it was
      ends_.insert(error.what());
    }
    return ends_;
  }

  /// That host, and of which others it is an alias: whose is the one, an authority gives him the other too.
  StringSet Names() const {
    StringSet names = followed_;
    std::erase_if(names, [](const std::string& name) { return name.starts_with(Servers); });
    return names;
  }

 private:
  /// False when no zone here has the name. `role` is empty or Servers.
  bool Follow(const std::string& host, const std::string& role) {
    if (!followed_.insert(role + host).second) return true;
    bool found = false;
    for (std::string zone = host; !zone.empty(); str::GetWord(zone, '.')) {
      const ZoneId id = IdOf(zone);
      const auto statement = FindStatement(id);
      if (statement->Eof() || !(statement->IsMaster() || statement->IsSlave())) continue;
      if (statement->IsSlave()) {
        ends_.insert(role + "from " + statement->masters.Str());
      } else {
        const auto copy = copies_.emplace_back(Change::Open(id));
        // Zones above it only say where it is.
        if (!found) FollowRecords(copy->records, host, role);
        // Where another server has the name, its own address is as good as an answer.
        for (const auto& [number, record] : copy->records)
          if (record.type == "NS" && IsSubDomainOf(host, record.name))
            FollowTarget(record.addr, found || record.name == zone + '.' ? Servers : role);
      }
      found = true;
    }
    return found;
  }

  void FollowTarget(const std::string& target, const std::string& role) {
    const std::string host = str::Lower(DropLastDot(target));
    if (followed_.size() >= MostNames || !Follow(host, role)) ends_.insert(role + host);
  }

  void FollowRecords(const Records& records, const std::string& host, const std::string& role) {
    const std::string name = NameThatCounts(records, host);
    for (const auto& [number, record] : records) {
      if (record.type == "DNAME" && IsSubDomainOf(host, record.name)) ends_.insert(role + record.addr);
      if (record.name != name) continue;
      if (record.type == "A" || record.type == "AAAA") ends_.insert(role + record.addr);
      if (record.type == "CNAME") FollowTarget(record.addr, role);
    }
  }

  StringSet ends_, followed_;
  std::vector<std::shared_ptr<WorkingCopy>> copies_;  // each zone is read once
};

bool IsAnswer(const std::string& end) {
  return !end.starts_with(Servers);
}

/// Each host by itself: whoever has added one of them could lead another one to where his leads.
StringSet WaysTo(const StringSet& hosts) {
  Way way;
  StringSet ways;
  for (const auto& host : hosts)
    for (const auto& end : way.To(host)) ways.insert(host + ' ' + end);
  return ways;
}

std::function<StringSet()> login_hosts = [] { return StringSet(); };
std::function<bool(const std::string&)> keeps_mail = [](const std::string&) { return false; };

/// Who gets the letters to a name: its mail servers, or itself where it has none.
StringSet MailServers(const Records& records, const std::string& name) {
  const std::string at = NameThatCounts(records, name);
  StringSet servers;
  for (const auto& [number, record] : records)
    if (record.type == "MX" && record.name == at) servers.insert(record.addr);
  return servers.empty() ? StringSet{name} : servers;
}

/// What an authority finds that looks for the owner of the host, or of a domain above it.
void AddProofs(const std::string& host, Ways& ways) {
  for (std::string zone = host; !zone.empty(); str::GetWord(zone, '.')) try {
      const ZoneId id = IdOf(zone);
      if (const auto statement = FindStatement(id); statement->Eof() || !statement->IsMaster()) continue;
      const auto copy = Change::Open(id);
      const bool with_mail = keeps_mail(zone);
      for (const auto& [number, record] : copy->records) {
        if (IsProof(record.name, record.type, record.addr)) ways.proofs.insert(record.Key());
        if (with_mail && record.type == "SOA") ways.proofs.insert(record.addr);
      }
      for (std::string name = host; with_mail && IsSubDomainOf(name, zone); str::GetWord(name, '.'))
        ways.letters.merge(MailServers(copy->records, name));
    } catch (const axo_err::Error& error) {
      ways.proofs.insert(error.what());
    }
}

}  // namespace

Ways PresentWays() {
  Ways ways = {.server = Way().To(axo_net::GetHostName()), .logins = WaysTo(login_hosts())};
  for (const auto& panel : str::Words(axo_net::GetHostName() + ' ' + axo_cf::GetParam("ServerNameParam"))) {
    Way way;
    way.To(panel);
    for (const auto& host : way.Names()) AddProofs(host, ways);
  }
  ways.letters.merge(WaysTo(ways.letters));
  return ways;
}

std::string WrongWay(const std::string& main_address) {
  const Ways* const before = Change::FormerWays();
  if (!before) return "";
  const Ways now = PresentWays();
  const auto leads_away = [&](const std::string& end) {
    return !before->server.contains(end) && end != main_address && end != Servers + main_address;
  };
  if (std::ranges::any_of(before->server, IsAnswer) &&
      (std::ranges::none_of(now.server, IsAnswer) || std::ranges::any_of(now.server, leads_away)))
    return "own_name";
  if (now.logins != before->logins) return "login_host";
  const bool is_same = now.letters == before->letters && std::ranges::includes(before->proofs, now.proofs);
  return is_same ? "" : "own_domain";
}

bool IsOnWay(const std::string& name, const std::string& type) {
  if (type != "A" && type != "AAAA" && type != "CNAME" && type != "NS") return false;
  const bool is_wildcard = name.starts_with("*.");
  const std::string top = is_wildcard ? name.substr(2) : name;
  StringSet hosts = login_hosts();
  hosts.insert(axo_net::GetHostName());
  return std::ranges::any_of(hosts, [&](const std::string& host) {
    return IsSubDomainOf(host, top) && (is_wildcard || type == "NS" || IsSubDomainOf(top, host));
  });
}

void KeepWaysTo(std::function<StringSet()> hosts, std::function<bool(const std::string&)> mail_of) {
  login_hosts = std::move(hosts);
  keeps_mail = std::move(mail_of);
}

}  // namespace tvo_dns
