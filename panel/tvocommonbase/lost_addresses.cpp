/*
 * Compares the addresses of domains with those the server has, and keeps one problem for each type
 * in step with the result. WatchLostAddresses looks at once and leaves an event that looks again
 * before each "problems.autosolve", both through the function it was given. Reports share one
 * fixed id, so the type alone tells them apart. RequirePublicAddress stores nothing and only lets
 * its caller go on or throws.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/problems.h>
#include <tvocommonbase/lost_addresses.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvo_api {
namespace {

constexpr char Id[] = "sites";

void Report(const std::string& type, const StringVector& domains) {
  constexpr size_t MostToName = 20;
  std::string names;
  for (size_t i = 0; i < domains.size() && i < MostToName; ++i)
    str::inpl::Append(names, str::puny::Decode(domains[i]), ", ");
  // With 25 domains, 20 are named before the dots, while the count still says 25.
  if (domains.size() > MostToName) names += ", ...";
  RegisterProblem(type, Id, ProblemError, 60)
      .add_param("names", names)
      .add_param("count", str::Str(static_cast<long>(domains.size())))
      .set_manual()
      .Post();
}

class EventLook : public Event {
 public:
  EventLook(const std::string& type, StringVector (*find)())
      : Event("problems.autosolve", type, Before, ""), type_(type), find_(find) {}

  void BeforeExecute(Session&) const override {
    const StringVector domains = find_();
    // Only a change between none and some touches the problem. While it stands, further domains
    // alter neither its names nor its count.
    const bool is_known = HasProblem(type_, Id);
    if (domains.empty() && is_known) DeleteProblem(type_, Id);  // it was only late
    if (!domains.empty() && !is_known) Report(type_, domains);
  }

 private:
  const std::string type_;
  StringVector (*const find_)();
};

}  // namespace

StringVector WithLostAddress(const std::string& query) {
  StringVector own, domains;
  GetIpAddrList(own);
  for (auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next()) {
    const std::string name = row->AsString(0), ip = row->AsString(1);
    if (ip.empty() || std::ranges::count(own, ip)) continue;
    // Comparing with the last name is enough only because the rows come sorted by name. A domain
    // with two lost addresses is listed once, and one lost address suffices even if its other one
    // is here.
    if (domains.empty() || domains.back() != name) domains.push_back(name);
  }
  return domains;
}

void WatchLostAddresses(const std::string& type, StringVector (*find)()) {
  if (const StringVector domains = find(); domains.empty())
    DeleteProblem(type, Id);
  else
    Report(type, domains);
  new EventLook(type, find);
}

void RequirePublicAddress(const std::string& query) {
  StringVector own;
  GetIpAddrList(own);
  std::erase_if(own, [](const std::string& ip) { return ip.find(':') != ip.npos; });
  const auto is_open = [](const std::string& ip) { return ip.find('.') != ip.npos && !IsPrivate(PublicAddress(ip)); };
  if (own.empty() || std::ranges::any_of(own, is_open)) return;
  if (std::ranges::any_of(tvo_db::GetCache()->Column<StringVector>(query), is_open))
    throw axo_err::Error("ipaddrlist", "nopublic", own.front());
}

}  // namespace tvo_api
