// Tells administrators of an account that sends very many letters: mostly that is spam, from a site that was broken
// into or by a mailbox's stolen password, and after some hours other servers refuse all mail from here.
#include <email/private.h>
#include <libaxo/axodate.h>
#include <libaxo/axostr.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/periodic.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <sstream>

namespace tvopriv_email {
namespace {

constexpr char Problem[] = "email.many_letters", Period[] = "MailSendersCheckPeriod", Limit[] = "ManyLettersAnHour";
constexpr char Log[] = "/var/log/exim4/mainlog";

struct Sender {
  long recipients = 0;
  std::map<std::string, long> places;  // the folders of his programs, or the hosts that have logged in
};

/// From Exim's lines "DAY TIME ID by ACCOUNT for NUMBER from PLACE" of the last hour; etc/features/exim/exim4.conf has
/// them.
std::map<std::string, Sender> LastHour() {
  std::map<std::string, Sender> senders;
  std::ifstream log(Log, std::ios::binary | std::ios::ate);
  const std::streamoff size = log.tellg(), most = 64 << 20;  // of that many letters the last ones tell enough
  if (!log) return senders;
  log.seekg(std::max<std::streamoff>(size - most, 0));
  const std::string begin = (axo_date::DateTime() - 3600).AsDateTime();
  for (std::string line; std::getline(log, line);) {
    if (line.compare(0, begin.size(), begin) < 0) continue;
    std::istringstream words(line);
    std::string day, time, id, by, account, preposition, place;
    long recipients = 0;
    // What others have written, such as a sender's name, stands only behind other words.
    if (!(words >> day >> time >> id >> by) || by != "by") continue;
    if (!(words >> account >> preposition >> recipients >> preposition) || preposition != "from") continue;
    std::getline(words >> std::ws, place);
    Sender& sender = senders[account];
    sender.recipients += recipients;
    sender.places[place] += recipients;
  }
  return senders;
}

struct CheckSenders : tvo_api::Action {
  CheckSenders() : Action("email.senders", axo_access::AccessSuper) {}

  void Execute(tvo_api::Session&) const override {
    const long limit = str::Int(axo_cf::GetParam(Limit));
    for (const auto& [account, sender] : LastHour()) {
      if (limit <= 0 || sender.recipients < limit) continue;
      const bool is_box = account.find('@') != std::string::npos;
      // The server's own programs write to administrators.
      if (!is_box && Column("SELECT id FROM users WHERE name=?", account).empty()) continue;
      const auto& place =
          std::max_element(sender.places.begin(), sender.places.end(), [](const auto& a, const auto& b) {
            return a.second < b.second;
          })->first;
      tvo_api::RegisterProblem(Problem, account, tvo_api::ProblemError, 0)
          .add_param("name", account)
          .add_param("count", std::to_string(sender.recipients))
          .add_param("place", place.starts_with("cwd=") ? place.substr(4) : place)
          .add_message("advice", is_box ? "mailbox" : "site")
          .Post();
    }
  }
};

TVO_MODULE(email_senders, "email problems periodic") {
  axo_cf::AddParam(Period, "10");
  axo_cf::AddParam(Limit, "500");
  new CheckSenders;
  periodic::RegisterAction("email.senders", "", Period);
}

}  // namespace
}  // namespace tvopriv_email
