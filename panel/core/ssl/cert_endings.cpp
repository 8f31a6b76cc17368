// Certificates end without a word, and then browsers and mail programs refuse all that they stand for. So the panel looks
// once a day at each that is in use.
#include <core/ssl/cert.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/emailnotify.h>
#include <tvoapi/execute.h>
#include <tvoapi/problems.h>
#include <tvoapi/send_email.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/email_notify.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>

namespace tvopriv_cert {
namespace {

using sslcert::logger;
namespace notify = tvo_api::email_notify;

// Free ones are renewed a month before, and tried again often until then.
constexpr int Notice = 10;  // days
constexpr char Problem[] = "sslcert.ending", Every[] = "all";
const std::string Told = "sslcert.ending";  // the property with those whose owners know it, and their ends

/// Those that end soon, by owner and name: their ends, and what uses them. The server's own have no owner.
struct Ending {
  std::string end, uses;
};
using Endings = std::map<std::pair<std::string, std::string>, Ending>;

bool EndsSoon(const axo_date::DateTime& end) {
  return end < axo_date::DateTime().AddDays(Notice);
}

void AddCustomers(Endings& found, const std::string& function, const std::string& query) {
  if (!tvo_api::HasAction(function)) return;
  for (const auto row = tvo_db::GetCache()->Query(query); !row->Eof(); row->Next()) try {
      const std::string owner = row->AsString(0), name = row->AsString(1);
      const auto end = sslcert::GetSslCertList()->GetUserCertList(owner)->Get(name).dafter;
      if (!EndsSoon(end)) continue;
      auto& ending = found[{owner, name}];
      ending.end = end.AsDate();
      str::inpl::Append(ending.uses, str::puny::Decode(row->AsString(2)), ", ");
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Nobody knows when a certificate ends: %s", error.what());
    }
}

/// Those that the servers show where a domain has none of its own.
void AddServers(Endings& found) {
  const struct {
    const char *file, *feature;
  } files[] = {{"etc/manager.crt", ""},
               {"/etc/ssl/private/panvera-ftp.pem", "ftp"},
               {"/etc/exim4/exim.crt", "exim"},
               {"/etc/mail/server.crt", "email"},
               {"/etc/ssl/certs/ssl-cert-snakeoil.pem", "email"}};
  for (const auto& [file, feature] : files) try {
      if ((*feature && !tvo_api::HasFeature(feature)) || !axo_file::Exists(file)) continue;
      const auto end = axo_crypto::x509::Decode(axo_file::Read(file)).GetNotAfter();
      if (EndsSoon(end)) found[{"", file}] = {end.AsDate(), ""};
    } catch (const axo_err::Error& error) {
      AXO_LOG(logger, WARNING, "Nobody knows when the certificate in '%s' ends: %s", file, error.what());
    }
}

/// The front server reads the panel's certificate only when it starts. Programs such as certbot renew the file weeks
/// before the old one ends, and after that nobody would get in without a warning.
void ShowRenewed() {
  const std::string crt = "etc/manager.crt";
  const axo_file::Info file(crt, axo_file::IgnoreMissed), server("var/webgated.pid", axo_file::IgnoreMissed);
  if (file.IsMissed() || server.IsMissed() || file.Time() <= server.Time()) return;
  // With a key that doesn't fit it would show one of its own.
  if (sslcert::KeyFits(axo_file::ReadE(crt), axo_file::ReadE("etc/manager.key")).value_or(false))
    tvo_api::ExecuteLater("sbin/webgated --restart");
}

/// False when he couldn't be told, and the next day is to try again.
bool Tell(const std::string& owner, const std::string& name, const Ending& ending) try {
  if (!tvo_api::CanSendEmail() || tvo_api::GetVerifiedEmail(owner).empty()) return false;
  const tvo_api::Messages texts(notify::GetUserLanguage(owner), "sslcert_ending", false);
  std::string text = texts.Msg("body");
  for (const auto& [place, value] : StringMap{{"__name__", name}, {"__end__", ending.end}, {"__uses__", ending.uses}})
    text = str::Replace(text, place, value);
  notify::SendTXTMessage(str::Replace(texts.Msg("title"), "__uses__", ending.uses), text, owner);
  return true;
} catch (const axo_err::Error& error) {
  AXO_LOG(logger, WARNING, "'%s' isn't told that a certificate ends: %s", owner.c_str(), error.what());
  return false;
}

struct Look : tvo_api::Action {
  Look() : Action("sslcert.endings", axo_access::AccessAdmin) {}

  void Execute(tvo_api::Session& ses) const override {
    Endings endings;
    AddCustomers(endings, "webdomain",
                 "SELECT u.name, w.ssl_cert, w.name FROM webdomain w JOIN users u ON u.id=w.users WHERE w.secure='on' "
                 "AND w.dropped_down<>'on'");
    AddCustomers(endings, "emaildomain",
                 "SELECT u.name, d.ssl_name, d.secure_alias FROM emaildomain d JOIN users u ON u.id=d.users WHERE "
                 "d.secure='on'");
    AddServers(endings);
    ShowRenewed();

    const auto known = str::Split<StringSet>(tvo_db::GetTextProp(Told), "\n");
    const bool is_known = tvo_api::HasProblem(Problem, Every);
    const std::string before = is_known ? tvo_api::GetProblemParams(Problem, Every)["list"] : "";
    StringSet told;
    std::string list;
    bool has_more = false;
    for (const auto& [key, ending] : endings) {
      const auto& [owner, name] = key;
      // Not by its own name: that can be a whole sentence, by which a customer would tell root what to do.
      const std::string entry =
          (ending.uses.empty() ? name : ending.uses) + " (" + str::Append(ending.end, owner, ", ") + ")";
      has_more |= before.find(entry) == before.npos;
      str::inpl::Append(list, entry, "; ");
      const std::string line = owner + sslcert::Separator + name + sslcert::Separator + ending.end;
      if (!owner.empty() && (known.contains(line) || Tell(owner, name, ending))) told.insert(line);
    }
    if (known != told) tvo_db::SetTextProp(Told, str::Join(told, "\n"));
    // One that nobody renews any more stays in it for ever, and nobody is told again of a problem that he has.
    if (is_known && (list.empty() || has_more)) tvo_api::DeleteProblem(Problem, Every);
    if (!list.empty())
      tvo_api::RegisterProblem(Problem, Every, tvo_api::ProblemError, 0).add_param("list", list).Post();
    ses.Ok();
  }
};

TVO_MODULE(sslcert_endings, "sslcert_action periodic execute") {
  new Look;
  axo_cf::AddParam("SslcertEndingsPeriod", "1440");
  periodic::RegisterAction("sslcert.endings", "", "SslcertEndingsPeriod");
}

}  // namespace
}  // namespace tvopriv_cert
