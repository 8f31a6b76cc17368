// Sites, mail domains and zones come, change and go in any order. After each step all names have to lead where a simple
// rule wants them, and the name server has to say what the panel says. The environment asks for other rows of steps
// than the usual ones: NAMES_FIRST=1000 NAMES_ROWS=200 NAMES_STEPS=30 NAMES_SERVER=pdns
#include <gmock/gmock.h>
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

#include <algorithm>
#include <cstdlib>
#include <map>
#include <random>

#include "dnskit.h"

namespace dnskit {

// Puts the panel through rows of random steps and keeps a model beside it: the sites, the mail
// domains and the names that their owner has led somewhere by hand. Forms go out through Try, and
// the model takes a change over once the panel has accepted it, so a refusal is an ordinary
// outcome. After a step, Faults holds the panel's record lists against the model, and IsSaid holds
// the name server's answers against the same lists. When the server's addresses change, Learn
// reads back what the panel has made of it.
std::string Asked(const char* name, const std::string& usual) {
  // getenv gives null only for a variable that isn't set, so one that is set to nothing still
  // replaces the usual text.
  const char* asked = std::getenv(name);
  return asked ? asked : usual;
}

class Names : public DnsTest, public testing::WithParamInterface<int> {
 protected:
  static void SetUpTestSuite() {
    if (!Host({.installed = AllDebs})) return;
    InPanel("ip addr add 192.0.2.7/24 dev eth0; echo 'nameserver 192.0.2.2' >/etc/resolv.conf");
    Software("+nginx +dovecot +exim +" + Asked("NAMES_SERVER", "bind"));
    Must("dnsparam sok=ok usednssec=on");
    ReachCore();
  }

  // This outlives a row: the next row in the same process starts with the addresses that the last
  // one left, so a seed can draw other addresses when it runs alone.
  static inline StringSet Here = {"192.0.2.1", "192.0.2.7", "2001:db8::1"};

  // The names include the main one, which is also the key in sites_. SaveSite takes it out before
  // it sends the rest as aliases.
  struct Site {
    StringSet names, addresses;
  };
  /// Names and their addresses. "MX example.com" is there if the name has such a record, and "SPF example.com" has the
  /// words of that text.
  using Zone = std::map<std::string, StringSet>;

  /// A row of steps of a customer with the names of one domain. In some the domain is the administrators', who give him
  /// names in it, and in some all customers' mail comes by way of one of its hosts.
  void Play(unsigned seed) {
    random_.seed(seed);
    // Each row has its own domain and customer, for example s7.example and ann7 for seed 7, so
    // rows in one panel don't meet.
    root_ = "s" + std::to_string(seed) + ".example";
    user_ = "ann" + std::to_string(seed);
    AddUser(user_, "limit_domains= limit_webdomains= limit_emaildomains=");
    is_given_ = Below(4) == 0;
    common_ = Below(4) == 0 ? "mail." + root_ : "";
    // Without a dot at the end the value is a host within each zone; the common host is a full
    // name and needs the dot.
    Try("dnsparam", {{"mx", common_.empty() ? "mail" : common_ + '.'}});
    // If NAMES_SIGNED is set, Below isn't called, so the same seed then goes on with other numbers
    // and plays other steps.
    is_signed_ = Asked("NAMES_SIGNED", "") != "" || Below(8) == 0;
    if (is_given_) AddZone();
    for (int i = str::Int(Asked("NAMES_STEPS", "15")); i > 0; --i) {
      const size_t before = steps_.size();
      Step();
      // A step that found nothing to act on has written nothing to steps_. It counts as one of the
      // row's steps, but there is nothing new to check.
      if (steps_.size() == before) continue;
      const std::string faults = Faults();
      // A failure ends the row, because later steps would start from a model that no longer fits
      // the panel. The server is asked only once the panel's own lists are found right.
      ASSERT_EQ(faults, "") << "seed " << seed << " after" << steps_;
      ASSERT_TRUE(IsSaid()) << "seed " << seed << " after" << steps_;
    }
  }

 private:
  /// Nothing stays of a customer who is deleted, and his names lead where they did when he is restored; also on a
  /// server with other addresses.
  void ComeBack() {
    // Zones that belong to the administrators don't go with the customer, so the check for an
    // empty list below can't be made in such rows.
    if (is_given_ || !common_.empty()) return;
    const auto before = Zones();
    const std::string sites = Must("webdomain su=" + user_),
                      backup = " user=" + user_ + " filename=tmp/" + user_ + ".xml";
    Must("backup2.metadata command=dump" + backup);
    Must("user.delete elid=" + user_);
    EXPECT_THAT(Zones(), testing::IsEmpty()) << steps_;
    // In half of the cases the addresses change while the customer exists only in the backup.
    const bool moves = Below(2);
    if (moves) ChangeAddresses();
    steps_ += "\n  comes back";
    Must("backup2.metadata command=restore report_owner=root ours=on" + backup);
    // On changed addresses the old lists are no measure any more. The model takes over what the
    // panel chose, and Faults still looks for lost addresses afterwards.
    if (moves) return Learn();
    EXPECT_EQ(Must("webdomain su=" + user_), sites) << steps_;
    const auto after = Zones();
    EXPECT_EQ(after.size(), before.size()) << steps_;
    // Only what was there before is looked up: a name that is missing now makes at() throw, which
    // fails the test, while an additional name in a zone goes unnoticed here. The words of SPF
    // texts may differ.
    for (const auto& [zone, names] : before)
      for (const auto& [name, addresses] : names)
        EXPECT_TRUE(name.starts_with("SPF") || after.at(zone).at(name) == addresses) << zone << ' ' << name << steps_;
  }

  static inline const StringVector Possible = {"192.0.2.7", "192.0.2.8", "2001:db8::1", "2001:db8::8"};

  /// The server loses addresses and gets others.
  void ChangeAddresses() {
    // The main address isn't among the possible ones and always stays, so Here is never empty and
    // Any can draw from it.
    Here = {"192.0.2.1"};
    std::string line = "true";
    for (const std::string& address : Possible) {
      const bool six = address.find(':') != address.npos, stays = Below(2);
      // "replace" works whether or not the interface has the address, and the semicolons let the
      // line go on after a "del" of one that it lacks. With nodad an IPv6 address is usable at
      // once, without the wait for duplicate detection.
      line += "; ip addr " + std::string(stays ? "replace " : "del ") + address + (six ? "/64" : "/24") + " dev eth0" +
              (six && stays ? " nodad" : "");
      if (stays) Here.insert(address);
    }
    InPanel(line);
    steps_ += "\n  server has " + str::Join(Here, " ");
  }

  /// An administrator solves the problems that this gives.
  void MoveServer() {
    ChangeAddresses();
    Restart();
    StringVector problems = {"emaildomain", "webdomain"};
    // The two lists are solved in either order, so the outcome must not hang on which comes first.
    if (Below(2)) std::ranges::reverse(problems);
    for (const std::string& list : problems) Call("problems.solve 'elid=" + list + ".lostaddresses sites'");
    Learn();
  }

  /// Where the panel has his sites and mail domains by now.
  void Learn() {
    // An address that none of a zone's sites and mail domains had is for its owner to change.
    const auto zones = Zones();
    for (const auto& [zone, names] : zones) {
      StringSet had;
      for (const std::string& name : AllNames()) {
        if (Nearest(zones, name) != zone) continue;
        if (const Site* site = SiteOf(name)) had.insert(site->addresses.begin(), site->addresses.end());
        if (mails_.contains(name)) had.insert(mails_.at(name));
      }
      for (const auto& [name, addresses] : names)
        if (IsLost(addresses) && !std::ranges::includes(had, addresses)) led_[zone + ' ' + name] = "";
    }
    for (auto& [name, site] : sites_) site.addresses.clear();
    // The list separates addresses with a comma and a space, so the commas go before the split. A
    // site that the model doesn't know makes at() throw and ends the row.
    for (const auto& row : Ask("webdomain", {{"su", user_}}).GetNodes("/doc/elem"))
      str::Split(str::Replace(row.Text("ipaddr"), ",", ""), " ", sites_.at(row.Text("name")).addresses);
    for (const auto& row : Ask("emaildomain", {{"su", user_}}).GetNodes("/doc/elem"))
      mails_.at(row.Text("name")) = row.Text("ipaddr");
  }

  // Only addresses from Possible can be lost. Those in 198.51.100 that the steps use for other
  // servers don't count.
  static bool IsLost(const StringSet& addresses) {
    return std::ranges::any_of(
        Possible, [&](const std::string& address) { return addresses.contains(address) && !Here.contains(address); });
  }

  // The standard fixes the numbers of mt19937 but not the results of its distributions, so the
  // remainder gives the same steps with every library. A bound of zero would divide by zero.
  size_t Below(size_t bound) { return random_() % bound; }

  // The list must not be empty. The result is a copy, so a caller can change it without touching
  // the model.
  template <class List>
  typename List::value_type Any(const List& list) {
    return *std::next(list.begin(), Below(list.size()));
  }

  StringSet SomeAddresses() {
    StringSet addresses = {Any(Here)};
    // The second draw can hit the first address again, and the set then keeps one. With three
    // addresses in Here, two in nine results have two.
    if (Below(3) == 0) addresses.insert(Any(Here));
    return addresses;
  }

  static axo_xml::Xml Ask(const std::string& func, const StringMap& fields = {}) {
    std::string query = "out=xml&func=" + func;
    for (const auto& [name, value] : fields) query += '&' + name + '=' + str::url::Encode(value);
    const std::string answer = axo_client::Connect("panvera", true)->Ask(query, "192.0.2.2");
    // What comes before the document element is cut off. An answer without one makes substr throw,
    // as find then gives npos.
    return axo_xml::XmlString(answer.substr(answer.find("<doc")));
  }

  // Sends a form as saved and writes it to steps_, also when it was refused, so that a failure
  // shows the whole way there. The result tells the caller whether to change the model.
  bool Try(const std::string& func, StringMap fields) {
    fields["sok"] = "ok";
    const bool done = !Ask(func, fields).GetNode("/doc/error");
    steps_ += "\n  " + func;
    for (const auto& [name, value] : fields) steps_ += ' ' + name + "='" + value + "'";
    if (!done) steps_ += " (refused)";
    return done;
  }

  /// The fields of a new site or mail domain: only an administrator gives names away.
  StringMap New(const std::string& name) const { return {{"name", name}, {is_given_ ? "owner" : "su", user_}}; }

  // Two domains with five hosts each make ten names. The blog domain can be a zone of its own or
  // just a name in the zone above it.
  StringSet AllNames() const {
    StringSet names;
    for (const std::string& domain : {root_, "blog." + root_})
      for (const std::string host : {"", "www.", "mail.", "pop.", "*."}) names.insert(host + domain);
    return names;
  }

  // The pointer leads into sites_ and holds until that site is erased. A name is in one site at
  // most, because AddNames and AddAll pass over names that are taken.
  const Site* SiteOf(const std::string& name) const {
    for (const auto& [main, site] : sites_)
      if (site.names.contains(name)) return &site;
    return nullptr;
  }

  std::map<std::string, Zone> Zones() const {
    std::map<std::string, Zone> zones;
    for (const auto& row : Ask("domain").GetNodes("/doc/elem")) {
      // The letter before the number keeps the rows apart: "s17.example" doesn't end in
      // "s7.example".
      if (!row.Text("name").ends_with(root_)) continue;
      Zone& zone = zones[row.Text("name")];
      for (const auto& record : Ask("domain.record", {{"elid", row.Text("name")}}).GetNodes("/doc/elem")) {
        const std::string type = record.Text("rtype_hidden"), name = record.Text("name");
        if (type == "A" || type == "AAAA") zone[name.substr(0, name.size() - 1)].insert(record.Text("value"));
        // Naming the entry is enough to create it. Its set stays empty, and the steps that pick a
        // record with an address skip it for that reason.
        if (type == "MX") zone["MX " + name.substr(0, name.size() - 1)];
        if (type == "TXT") str::Split(record.Text("value"), " ", zone["SPF " + name.substr(0, name.size() - 1)]);
      }
    }
    return zones;
  }

  /// The zone that answers for the name, or nothing.
  static std::string Nearest(const std::map<std::string, Zone>& zones, std::string name) {
    while (!name.empty() && !zones.contains(name)) str::GetWord(name, '.');
    return name;
  }

  // -- The rule.

  std::string Faults() {
    const auto zones = Zones();
    std::string faults;
    for (const std::string& name : AllNames()) {
      const std::string nearest = Nearest(zones, name);
      if (nearest.empty()) {
        // Once a zone has been deleted, names without one are accepted for the rest of the row.
        // Before that, a site or mail domain must have a zone.
        if (!zone_went_ && (SiteOf(name) || mails_.contains(name))) faults += name + " has no zone. ";
        continue;
      }
      const Zone& zone = zones.at(nearest);
      const StringSet now = zone.contains(name) ? zone.at(name) : StringSet();
      if (!led_.contains(nearest + ' ' + name) && IsLost(now)) faults += name + " leads to a lost address. ";
      if (!IsRight(name, nearest, now)) faults += name + " leads to '" + str::Join(now, " ") + "'. ";
      if (mails_.contains(name) && !led_.contains(nearest + ' ' + name) && !zone.contains("MX " + name))
        faults += name + " gets no mail. ";
      if (const auto mail = mails_.find(name); mail != mails_.end()) {
        const auto spf = zone.find("SPF " + name);
        const std::string word = (mail->second.find(':') == mail->second.npos ? "ip4:" : "ip6:") + mail->second;
        if (spf == zone.end() || !spf->second.contains(word)) faults += name + " may not send mail. ";
      }
    }
    return faults;
  }

  /// Whether the name server soon answers with just the addresses in the panel's lists.
  testing::AssertionResult IsSaid() const {
    const auto zones = Zones();
    std::string questions;
    StringSet answers;
    for (const std::string& name : AllNames()) {
      const std::string nearest = Nearest(zones, name);
      if (nearest.empty()) continue;
      const Zone& zone = zones.at(nearest);
      const auto row = zone.find(name);
      if (row == zone.end() && std::ranges::any_of(zone, [](const auto& row) { return row.first.starts_with('*'); }))
        continue;  // it can have the answers of all names
      // A name without a record is asked for too, and adds nothing to the expected answers, so an
      // answer for it is a failure.
      questions += ' ' + name + " A " + name + " AAAA";
      if (row != zone.end())
        for (const std::string& address : row->second) answers.insert(name + " " + address);
    }
    if (questions.empty()) return testing::AssertionSuccess();
    // The awk filter keeps A and AAAA rows and so drops the signatures of signed zones. Sorting by
    // bytes gives the order of the set, and the brackets mark both ends, so that "<>" means no
    // answer at all.
    return Soon("printf '<%s>' \"$(" + Dig("+noall +answer" + questions) +
                    " | awk '$4 ~ /^A/ { sub(/[.]$/, \"\", $1); print $1, $5 }' | LC_ALL=C sort | paste -sd'|')\"",
                "<" + str::Join(answers, "|") + ">");
  }

  // The first rule that fits decides. What the owner did by hand goes before the common mail host,
  // that before a site, and a site before the hosts of a mail domain.
  bool IsRight(const std::string& name, const std::string& zone, const StringSet& now) const {
    if (const auto led = led_.find(zone + ' ' + name); led != led_.end())
      return led->second.empty() || now == StringSet{led->second};
    if (name == common_) return !now.empty();
    if (const Site* site = SiteOf(name)) return now == site->addresses;
    if (name == zone) return true;  // it has what its form gave it
    std::string domain = name;
    // GetWord also shortens the name: "pop.blog.s7.example" leaves "pop" as host and
    // "blog.s7.example" as domain.
    const std::string host = str::GetWord(domain, '.');
    // The mail servers answer at each address that the server has.
    if (const auto mail = mails_.find(domain); mail != mails_.end() && (host == "mail" || host == "pop"))
      return now.contains(mail->second);
    // Some have an address from their zone's form, or had a site beside the mail.
    return now.empty() || domain == zone || mails_.contains(name) || zone_went_;
  }

  // -- The steps.

  void Step() {
    // The number of cases for a step is its weight: a new site comes up three times in twenty, a
    // deleted zone once. A further case needs a higher bound.
    switch (Below(20)) {
      case 0:
      case 1:
      case 2:
        return AddSite();
      case 3:
      case 4:
        return ChangeSite();
      case 5:
        if (const std::string name = sites_.empty() ? "" : Any(sites_).first; !name.empty())
          if (Try("webdomain.delete", {{"elid", name}, {"su", user_}})) sites_.erase(name);
        return;
      case 6:
      case 7:
        return SetMail();
      case 8:
        if (const std::string name = mails_.empty() ? "" : Any(mails_).first; !name.empty())
          if (Try("emaildomain.delete", {{"elid", name}, {"su", user_}})) mails_.erase(name);
        return;
      case 9:
        return AddZone();
      case 10:
        return DropZone();
      case 11:
        return LeadElsewhere();
      case 12:
      case 13:
        return AddAll();
      case 14:
        return DropAll();
      case 15:
        return LeadZone();
      case 16:
        return DropRecord();
      case 17:
        return ComeBack();
      case 18:
        return MoveServer();
      case 19:
        // The model stays as it is, since the rule for the names doesn't depend on what the name
        // servers are called.
        Try("dnsparam", {{"ns", Any(StringVector{"ns1.server.example ns2.server.example", "ns1 ns2", "mail ns2"})},
                         {"fixall", "on"}});
        return;
    }
  }

  // The count is an upper bound, as a name that some site has already is skipped. A new site can
  // end up with none.
  void AddNames(Site& site, size_t count) {
    for (; count > 0; --count)
      if (const std::string name = Any(AllNames()); !SiteOf(name)) site.names.insert(name);
  }

  bool SaveSite(const std::string& main, const Site& site, StringMap fields) {
    StringSet aliases = site.names;
    aliases.erase(main);
    fields["aliases"] = str::Join(aliases, " ");
    fields["ipaddrs"] = str::Join(site.addresses, " ");
    if (!Try("webdomain.edit", fields)) return false;
    // A new site takes its names back.
    std::erase_if(led_, [&](const auto& led) {
      const std::string name = led.first.substr(led.first.find(' ') + 1);
      // SiteOf still sees the sites as they were, so only names that are new to the site lose
      // their entry. This has to run before sites_ is changed.
      return site.names.contains(name) && !SiteOf(name);
    });
    sites_[main] = site;
    return true;
  }

  void AddSite() {
    Site site{{}, SomeAddresses()};
    AddNames(site, 3);
    // The last name in byte order becomes the main one. The asterisk sorts before letters, so a
    // wildcard comes out here only if the site has no other name, and such a site isn't made.
    const std::string main = site.names.empty() ? "*" : *site.names.rbegin();
    if (main.starts_with('*')) return;
    SaveSite(main, site, New(main));
  }

  void ChangeSite() {
    if (sites_.empty()) return;
    // This is a copy, and a refused change leaves the model alone. The main name must stay, as it
    // is the key of the request.
    auto [main, site] = Any(sites_);
    if (Below(2)) site.addresses = SomeAddresses();
    if (Below(2)) std::erase_if(site.names, [&](const std::string& name) { return name != main && Below(2); });
    AddNames(site, Below(2));
    SaveSite(main, site, {{"elid", main}, {"su", user_}});
  }

  void SetMail() {
    const std::string name = (Below(2) ? "blog." : "") + root_, address = Any(Here);
    const bool is_new = !mails_.contains(name);
    StringMap fields = is_new ? New(name) : StringMap{{"elid", name}, {"su", user_}};
    fields["ipsrc"] = address;
    if (!Try("emaildomain.edit", fields)) return;
    mails_[name] = address;
    // Only a new mail domain claims its mail and pop hosts. A change of address leaves the names
    // that were led by hand where they are.
    if (!is_new) return;
    const auto zones = Zones();
    std::erase_if(led_, [&](const auto& led) {  // it takes its hosts back, but for those of a site in the same zone
      std::string host = led.first;
      const std::string zone = str::GetWord(host);
      return (host == "mail." + name || host == "pop." + name) && !(SiteOf(host) && Nearest(zones, host) == zone);
    });
  }

  void AddZone() {
    const std::string name = (Below(3) ? "" : "blog.") + root_, elsewhere = "198.51.100.7";
    const bool leads_here = Below(4);
    StringMap fields = {{"name", name}, {"ip", leads_here ? str::Join(SomeAddresses(), " ") : elsewhere}};
    fields.insert(is_given_ ? std::pair("owner_admins", "on") : std::pair("su", user_));
    if (is_signed_) fields["dnssec"] = "on";
    // If the form for a new zone is refused, a signed row tries to sign a zone of that name that
    // is there already.
    const bool done =
        Try("domain.edit", fields) || (is_signed_ && Try("domain.edit", {{"elid", name}, {"dnssec", "on"}}));
    if (!done) return;
    if (is_signed_) {
      EXPECT_TRUE(Soon("! sbin/axoctl -m panvera domain | grep queue"));
    }
    if (leads_here) return;
    const auto zones = Zones();
    // The names are read from the panel, not assumed: if an existing zone was only signed, none of
    // them need have this address.
    for (const auto& [host, addresses] : zones.at(name))
      if (addresses.contains(elsewhere)) led_[name + ' ' + host] = elsewhere;
  }

  void DropZone() {
    const auto zones = Zones();
    const std::string name = zones.empty() ? "" : Any(zones).first;
    if (name.empty() || !Try("domain.delete", {{"elid", name}})) return;
    zone_went_ = true;
    // The space ends the zone's name, so entries of another zone that merely begins alike stay.
    std::erase_if(led_, [&](const auto& led) { return led.first.starts_with(name + ' '); });
  }

  /// A zone with its site and its mail, from the form of zones.
  void AddAll() {
    const std::string name = (Below(3) ? "" : "blog.") + root_, address = Any(Here);
    // The site and mail domain made here must not share a name with those in the model.
    if (SiteOf(name) || SiteOf("www." + name) || mails_.contains(name) || is_given_) return;
    if (!Try("domain.edit",
             {{"name", name}, {"ip_existing", address}, {"su", user_}, {"webdomain", "on"}, {"maildomain", "on"}}))
      return;
    sites_[name] = {{name, "www." + name}, {address}};
    mails_[name] = address;
  }

  void DropAll() {
    const auto zones = Zones();
    const std::string name = zones.empty() ? "" : Any(zones).first;
    if (name.empty() ||
        !Try("domain.delete.request", {{"elid", name}, {"webdomain", "on"}, {"maildomain", "on"}, {"su", user_}}))
      return;
    zone_went_ = true;
    std::erase_if(led_, [&](const auto& led) { return led.first.starts_with(name + ' '); });
    sites_.erase(name);
    // The name can also have been an alias of another site, which itself stays.
    for (auto& [main, site] : sites_) site.names.erase(name);
    mails_.erase(name);
  }

  /// The form of a zone leads all its names along that have its own address.
  void LeadZone() {
    const auto before = Zones();
    if (before.empty()) return;
    const auto [zone, names] = Any(before);
    const StringSet there = Below(2) ? StringSet{"198.51.100.8"} : SomeAddresses();
    if (!Try("domain.edit", {{"elid", zone}, {"ip", str::Join(there, " ")}})) return;
    const auto after = Zones();
    for (const std::string& name : AllNames()) {
      // Lists from before and after are compared, and a name whose addresses changed may from now
      // on lead anywhere. The others are still held to the strict rule.
      const auto now = after.at(zone).find(name), then = names.find(name);
      const StringSet addresses = now == after.at(zone).end() ? StringSet() : now->second;
      // What was led elsewhere by itself has another address, and keeps that.
      if (addresses != (then == names.end() ? StringSet() : then->second) && led_[zone + ' ' + name] != Elsewhere)
        led_[zone + ' ' + name] = "";
    }
  }

  void DropRecord() {
    const auto zones = Zones();
    if (zones.empty()) return;
    const auto [zone, names] = Any(zones);
    const auto [name, addresses] = Any(names);
    if (addresses.empty() || name.starts_with("SPF") || name == zone || name == common_) return;
    const std::string address = Any(addresses), type = address.find(':') == address.npos ? " A  " : " AAAA  ";
    if (Try("domain.record.delete", {{"plid", zone}, {"elid", name + '.' + type + address}}))
      led_[zone + ' ' + name] = "";
  }

  // This has to differ from the foreign addresses in AddZone and LeadZone, or LeadZone couldn't
  // tell a name that was led away by itself.
  static constexpr char Elsewhere[] = "198.51.100.9";

  void LeadElsewhere() {
    const auto zones = Zones();
    if (zones.empty()) return;
    const auto [zone, names] = Any(zones);
    const auto [name, addresses] = Any(names);
    // The size is tested first, so begin() is valid. Names that lead to a foreign address already
    // are left out by their first digits.
    if (addresses.size() != 1 || !addresses.begin()->starts_with("192.") || name == zone || name == common_) return;
    const std::string key = name + ". A  " + *addresses.begin();
    if (Try("domain.record.edit", {{"plid", zone}, {"elid", key}, {"ip", Elsewhere}}))
      led_[zone + ' ' + name] = Elsewhere;
  }

  std::mt19937 random_;
  std::string root_, user_, common_, steps_;
  bool is_given_ = false, is_signed_ = false, zone_went_ = false;
  std::map<std::string, Site> sites_;
  std::map<std::string, std::string> mails_;
  // An empty value means that the owner has touched the name and whatever it leads to is accepted.
  std::map<std::string, std::string> led_;  // "ZONE NAME", and where its owner has led it
};

TEST_P(Names, LeadWhereTheyAreWanted) {
  Play(GetParam());
}
// Range leaves out its end: a first seed of 1000 and 200 rows give the seeds 1000 to 1199.
const int first = str::Int(Asked("NAMES_FIRST", "1")), rows = str::Int(Asked("NAMES_ROWS", "10"));
INSTANTIATE_TEST_SUITE_P(Steps, Names, testing::Range(first, first + rows));

}  // namespace dnskit
