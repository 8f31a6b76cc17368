// What sbin/acmeorder.sh calls before and after its talk with the authority, and the daily round that starts it. No
// request waits for the authority, and the key never leaves the panel.
#include <libaxo/axocrypto.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotask.h>
#include <plugins/letsencrypt/letsencrypt.h>
#include <tvoapi/action.h>
#include <tvoapi/problems.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/notloaded.h>
#include <tvocommonbase/periodic.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>
#include <ctime>

namespace letsencrypt {
namespace {

using axo_crypto::x509;
using tvo_api::Session;

axo_log::Module logger("letsencrypt", "panvera");

constexpr char Problem[] = "letsencrypt.problem", Incomplete[] = "letsencrypt.incomplete";
constexpr long Hour = 3600, Day = 23 * Hour;  // less, or the daily round would come just too early

// Whose orders begin in one round: two processes wait for each customer. The others come the next day, weeks before
// their certificates end.
constexpr size_t MostOwners = 200;

// Failures that may pass soon: the authority is busy or can't be reached, or the panel couldn't do its part.
const StringSet Passing = {"reason_limit", "reason_other"};

// The parts of the panel that know the names of certificates.
const StringSet Named = {"webdomain", "emaildomain"};

// People read it.
std::string ProblemId(const CertTable& cert) {
  return cert.OwnerName() + "/" + cert.CertName;
}

void TryLater(CertTable& cert, const std::string& reason, const std::string& detail) {
  cert.Reason = reason;
  cert.Detail = detail;
  // Each day for a month: by then most domains have followed their site, and a renewal has to succeed. Then each week.
  long pause = (cert.Failures < 30 ? 1 : 7) * Day;
  // Half an hour at first, then twice as long each time.
  if (Passing.contains(reason)) pause = std::min(pause, Hour / 2 << std::min<long>(cert.Failures, 9));
  cert.NextTry = std::time(nullptr) + pause;
  cert.Failures += 1;
  cert.Post();
}

void Fail(CertTable& cert, const std::string& reason, const std::string& detail) {
  TryLater(cert, reason, detail);
  AXO_LOG(logger, INFO, "No certificate for '%s': %s", cert.StoreKey().c_str(), detail.c_str());
  // Its owner knows which names it lacks, and the others have a good one.
  if (reason == "reason_elsewhere" && tvo_api::HasProblem(Incomplete, ProblemId(cert)) && !IsEnding(cert)) return;
  tvo_api::RegisterProblem(Problem, ProblemId(cert), tvo_api::ProblemWarning, 0)
      .add_param("name", cert.CertName)
      .add_message("reason", reason)
      .add_param("detail", detail)
      .add_owner(cert.OwnerName())
      .Post();
}

axo_crypto::Cert Stored(const std::string& key) {
  return x509::Decode(tvo_api::InternalCall("sslcert.edit", StringMap{{"elid", key}}).GetNode("/doc/crt").Str());
}

/// Whether browsers warn of the domain until the first order succeeds, or will in some days: it may be to follow one
/// that was bought.
bool IsUntrusted(const CertTable& cert) {
  const std::string shown = UsedCert(cert.Kind, cert.DomainName);
  if (cert.Verified || shown.empty()) return false;
  const auto present = Stored(cert.OwnerName() + Separator + shown);
  return present.GetSubject() == present.GetIssuer() || present.GetNotAfter() < axo_date::DateTime().AddDays(7);
}

/// A step of the task; "elid" is the row's id.
struct Step : tvo_api::Action {
  explicit Step(const std::string& name) : Action("letsencrypt.order." + name, axo_access::AccessSuper) {}
  static Cert Row(const Session& ses) { return tvo_db::GetCache()->Get<CertTable>(ses.Param("elid")); }
};

/// Makes a key, and answers with the signing request for it; without one there is nothing to order.
struct Begin : Step {
  Begin() : Step("begin") {}

  void Execute(Session& ses) const override {
    const Cert cert = Row(ses);
    tvo_api::AssertLoaded(Named);  // else no site would seem to have its names
    // Since the last time, names may have been given up or have gone to somebody else.
    const StringVector own = HeldNames(*cert);
    auto names = str::Split<StringVector>(cert->Aliases, " ");
    std::erase_if(names, [&own](const std::string& name) { return !std::ranges::count(own, name); });
    if (names.empty()) return Fail(*cert, "reason_gone", cert->Aliases);
    // It has come, and only its domain has yet to take it.
    if (cert->Awaited && cert->Verified && !IsEnding(*cert)) return;
    // One name that is given up, or was added and never led here, must not cost the others their renewal. But one that
    // is only away for an hour stays in it: the tries of some days have to fail. Until then the owner is told.
    if (const auto silent = str::Split<StringSet>(ses.Param("without"), " "); !silent.empty()) {
      std::erase_if(names, [&silent](const std::string& name) { return silent.contains(name); });
      if (names.empty() || (!IsEnding(*cert, 4) && !IsUntrusted(*cert))) {
        ses.NewNode("refused", "on");
        return;
      }
    }

    axo_crypto::Request request(2048);
    if (names[0].size() <= 64) request.AddToSubject("CN", names[0]);  // a longer one is only among the others
    request.AddToExtensions("subjectAltName", "DNS:" + str::Join(names, ", DNS:"));
    cert->CsrReq = x509::Encode(request);
    cert->AcmeKey = axo_crypto::pem_private::Encode(request.key());
    cert->TimeStarted = str::Str(std::time(nullptr));
    cert->NextTry = std::time(nullptr) + Day;  // if nobody hears how it ends, as on a full disk
    cert->Post();
    ses.NewNode("names", str::Join(names, " "));
    ses.NewNode("request", str::base64::Encode(cert->CsrReq));
  }
};

/// Takes the certificate, with its chain behind it, as "crt", and as "without" the names that were left out.
struct Done : Step {
  Done() : Step("done") {}

  void Execute(Session& ses) const override {
    static const std::string End = "-----END CERTIFICATE-----";
    const Cert cert = Row(ses);
    std::string chain = ses.Param("crt");
    const std::string crt = str::GetWord(chain, End) + End + "\n";
    if (!str::inpl::Trim(chain).empty()) chain += "\n";
    tvo_api::Submit("sslcert.hardreplace",
                    {{"elid", cert->StoreKey()}, {"crt", crt}, {"key", cert->AcmeKey}, {"cacrt", chain}});
    cert->Verified = true;
    cert->ClearFailures();
    cert->Post();
    if (const std::string without = str::Trim(ses.Param("without")); !without.empty()) {
      TryLater(*cert, "reason_elsewhere", without);
      tvo_api::RegisterProblem(Incomplete, ProblemId(*cert), tvo_api::ProblemWarning, 0)
          .add_param("name", cert->CertName)
          .add_param("without", without)
          .add_owner(cert->OwnerName())
          .Post();
    }
    AXO_LOG(logger, INFO, "The authority has issued '%s'", cert->StoreKey().c_str());
    ses.Ok();
  }
};

/// Has the domain take the certificate. A request of its own: a domain that can't be saved must not cost it.
struct Use : Step {
  Use() : Step("use") {}

  void Execute(Session& ses) const override {
    const Cert cert = Row(ses);
    if (cert->Awaited && cert->Verified) {
      // An order can succeed after weeks, and its owner may have helped himself to another one.
      if (cert->Replaces == "" || cert->Replaces == UsedCert(cert->Kind, cert->DomainName))
        tvo_api::Submit(cert->Kind + ".edit", UseParams(*cert));
      cert->Awaited = false;
      if (cert->Reason == "reason_unused") cert->ClearFailures();  // but not what it lacks
      cert->Post();
    }
    ses.Ok();
  }
};

// The message for what the task has printed.
std::string Reason(const std::string& output) {
  const struct {
    const char *word, *reason;
  } known[] = {{"acme:error:dns", "reason_elsewhere"},
               {"acme:error:connection", "reason_elsewhere"},
               {"acme:error:unauthorized", "reason_elsewhere"},
               {"acme:error:incorrectResponse", "reason_elsewhere"},
               {"acme:error:tls", "reason_elsewhere"},
               {"acme:error:caa", "reason_refused"},
               {"acme:error:rejectedIdentifier", "reason_refused"},
               {"acme:error:rateLimited", "reason_limit"}};
  for (const auto& row : known)
    if (output.find(row.word) != std::string::npos) return row.reason;
  return "reason_other";
}

// The authority's own words, or else the last line. They may quote any bytes of a foreign server.
std::string Detail(const std::string& output) {
  static const std::string Field = "\"detail\": \"";
  std::string words = str::CRGetWord(str::Trim(output), '\n');
  if (const size_t at = output.find(Field); at != std::string::npos) {
    words = str::CGetWord(output.substr(at + Field.size()), '\n');
    words = words.substr(0, words.rfind('"'));
    words = str::Replace(words, "\\u003e", ">");
    std::erase(words, '\\');
  }
  std::erase_if(words, [](unsigned char c) { return c < ' ' || c > '~'; });
  return words.substr(0, 1000);
}

/// Takes all that the task has printed as "output". With "unused" it was the step "use" that failed.
struct Failed : Step {
  Failed() : Step("failed") {}

  void Execute(Session& ses) const override {
    const Cert cert = GetCursor();
    if (!cert->Find(ses.Param("elid"))) return;  // deleted meanwhile
    const std::string output = ses.Param("output");
    Fail(*cert, ses.Checked("unused") ? "reason_unused" : Reason(output), Detail(output));
    ses.Ok();
  }
};

/// Begins the orders that are due: all once a day, and each hour those that haven't succeeded yet.
struct Periodic : tvo_api::Action {
  Periodic(const std::string& name, const std::string& condition)
      : Action(name, axo_access::AccessAdmin), condition_(condition) {}

  void Execute(Session& ses) const override {
    tvo_api::AssertLoaded(Named);
    const auto row = tvo_db::GetCache()->Query(
        "SELECT id FROM letsencrypt_ssl WHERE (verified!='on' OR can_renew='on' OR awaited='on') AND "
        "COALESCE(next_try, 0)<=" +
        str::Str(std::time(nullptr)) + condition_ + " ORDER BY next_try");  // those that fail come last
    StringSet owners;
    for (const Cert cert = GetCursor(); !row->Eof() && owners.size() < MostOwners; row->Next()) {
      try {
        if (!cert->Find(row->AsString(0))) continue;
        const bool is_whole = cert->Verified && cert->Failures == 0;
        if (is_whole && !cert->Awaited && !IsEnding(*cert)) continue;
        // One whose domain has been deleted rests once its owner knows. The domain can come back.
        if (cert->Failures > 0 && HeldNames(*cert).empty()) continue;
        StartOrder(*cert, false);
        owners.insert(cert->OwnerName());
      } catch (const axo_err::Error& error) {
        // One whose files were taken away must not keep the others from their renewal.
        AXO_LOG(logger, WARNING, "'%s' is not renewed: %s", cert->CertName.AsString().c_str(), error.what());
      }
    }
    ses.Ok();
  }

 private:
  const std::string condition_;
};

/// While a customer was suspended his domain may have ended, too, and his certificates with it. When he is back they
/// are tried in the next round, and not up to a week later.
struct EventResume : tvo_api::Event {
  EventResume() : Event("user.resume.one", "letsencrypt", After, "") {}

  void AfterExecute(Session& ses) const override {
    const auto row = tvo_db::GetCache()->Query(
        "SELECT l.id FROM letsencrypt_ssl l JOIN users u ON u.id=l.users WHERE l.failures>0 AND u.name=?",
        ses.Param("elid"));
    for (const Cert cert = GetCursor(); !row->Eof(); row->Next()) {
      if (!cert->Find(row->AsString(0))) continue;
      cert->Failures = 1;
      cert->NextTry = 0;
      cert->Post();
    }
  }
};

}  // namespace

void CertTable::ClearFailures() {
  for (const char* problem : {Problem, Incomplete})
    if (tvo_api::HasProblem(problem, ProblemId(*this))) tvo_api::DeleteProblem(problem, ProblemId(*this));
  Failures = 0;
  NextTry = 0;
}

bool IsEnding(const CertTable& cert, int part) {
  const auto issued = Stored(cert.StoreKey());
  const long from = long(issued.GetNotBefore()), until = long(issued.GetNotAfter());
  return until - long(axo_date::DateTime()) < (until - from) / part;
}

void StartOrder(const CertTable& cert, bool anew) {
  // Whoever has many, or some that fail slowly, holds up only his own. The queue's folder, and what the task keeps,
  // stay when their user has gone: they don't tell his name, and the next one of that name has another number.
  const auto owner = tvo_db::GetCache()->Get<tvo_db::User>(cert.User.AsString());
  axo_task::LongTask("sbin/acmeorder.sh", cert.Id.AsString(), "letsencrypt#" + cert.User.AsString())
      .SetParams({cert.Id.AsString(), axo_cf::GetParam(DirectoryParam), owner->Uid.AsString()})
      .Start(axo_task::AtCommit | (anew ? axo_task::Restart : axo_task::Reenter));
}

void MakeOrders() {
  new Begin;
  new Done;
  new Use;
  new Failed;
  new Periodic("letsencrypt.periodic", "");
  new Periodic("letsencrypt.retry", " AND (verified!='on' OR failures>0)");
  new EventResume;
  axo_cf::AddParam("LetsencryptPeriod", "1440");
  periodic::RegisterAction("letsencrypt.periodic", "", "LetsencryptPeriod");
  axo_cf::AddParam("LetsencryptRetryPeriod", "60");
  periodic::RegisterAction("letsencrypt.retry", "", "LetsencryptRetryPeriod");
}

}  // namespace letsencrypt
