// The spam filter: its switches in the forms of domains and boxes, and its settings.
#include <email/spamassassin/localcf.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/apistat.h>

#include <algorithm>

namespace tvopriv_mxmod_spamassassin {
namespace {

using email::Box;
using email::Domain;
using spamass::interface;
using spamass::SaValues;
using tvo_api::Session;

using EventEDomainEditSA = email::filter::EventDomainEdit;
using EventEDomainDeleteSA = email::filter::EventDomainDelete;
using EventEmailEditSA = email::filter::EventBoxEdit;
using EventEmailDeleteSA = email::filter::EventBoxDelete;

// The space belongs to it: "Subject " and "[junk]" together go into the file, and cutting off
// these 8 characters gives back the mark.
const std::string Subject = "Subject ";

// SpamAssassin leaves out a line that it can't read, and its own test fails. And whoever enters 0 wants no mail to be
// marked, but all would be.
bool IsScore(const std::string& text) {
  // For "5.5" whole and rest are both "5". Without a point whole is the entire text, and min()
  // keeps substr() from starting beyond its end, where it would throw.
  const std::string whole = str::CGetWord(text, '.'), rest = text.substr(std::min(text.size(), whole.size() + 1));
  const auto is_number = test::Const<&test::NotEmptyAnd<&test::Numeric>>;
  // Accepts "5" and "0.5". "5." fails since nothing follows its point, and "0.0" since it has no
  // digit but 0.
  return is_number(whole) && (whole == text || is_number(rest)) && text.find_first_of("123456789") != text.npos;
}

class ActionSpamassConfig : public tvo_api::FormAction {
 public:
  ActionSpamassConfig() : FormAction("spamassassin", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    const auto line = Settings();
    const auto value = [&](const char* name, const char* otherwise) {
      return line->Find(name) ? line->value.Str() : otherwise;
    };
    ses.NewNode("required_score", value("required_score", "5"));
    const std::string header = value("rewrite_header", "Subject ****SPAM*****");
    // A header rule for something other than the subject, or one with no text after it, has no
    // place in this field and is left out.
    if (header.size() > Subject.size() && header.starts_with(Subject))
      ses.NewNode("rewrite_subject", header.substr(Subject.size()));
    ses.NewNode("report_contact", value("report_contact", ""));
    ses.NewSelect("report_safe");
    for (const auto& [key, text] : StringMap{{"0", "noreport"}, {"1", "attorig"}, {"2", "attplain"}}) {
      ses.AddChildNode("msg", text);
      ses.NodeProp("key", key);
    }
    ses.NewNode("report_safe", value("report_safe", "1"));
  }

  void Set(Session& ses, const std::string&) const override {
    tvo_api::KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
    const std::string score = str::Trim(ses.Param("required_score"));
    // An empty score stands for the default. One that is the same as before is not checked, so an
    // odd value that is in the file already does not keep the other settings from being saved.
    if (!score.empty() && score != ses.OldValue("required_score") && !IsScore(score))
      throw axo_err::Value("required_score", score);
    const std::string mark = str::Trim(ses.Param("rewrite_subject"));
    // Trim has taken those at the ends. One in the middle would end the line in local.cf, and the
    // rest would be read as a setting of its own.
    if (mark.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("rewrite_subject", mark);
    // Comes after the checks, so a refused form changes nothing, and before the cursor for the
    // changes is opened.
    email::Lock();
    const auto line = Settings();
    SetVal(line, "required_score", score, "5");
    SetVal(line, "report_contact", str::Trim(ses.Param("report_contact")), "");
    SetVal(line, "rewrite_header", mark.empty() ? "" : Subject + mark, "Subject *****SPAM*****");
    SetVal(line, "report_safe", ses.Param("report_safe"), "1");
  }

 private:
  static Cursor<SaValues> Settings() {
    return spamass::SaLocalCf::Get<SaValues>(axo_cf::GetPath("spamassassin-localcf"), true);
  }

  void SetVal(const Cursor<SaValues>& line, const std::string& name, const std::string& value,
              const std::string& otherwise) const {
    const std::string& text = value.empty() ? otherwise : value;
    // A line that has the text already is not posted: with a score of "5" in the file, neither "5"
    // nor an emptied field writes anything.
    if (text.empty() || (!line->Create(name) && line->value.Str() == text)) return;
    line->value.Set(text);
    line->Post();
  }
};

TVO_MODULE(spamassassin, "email_interface") {
  // A box or domain is exempted by an entry in the whitelist, so switching the filter on means
  // deleting that entry. The functions call interface() only when they run, and can be made before
  // it is registered.
  const email::filter::Backend backend{
      .option = "spamassassin",
      .cache = [](const Domain& domain) { interface()->Cache(domain); },
      .exempt_domain = [](const Domain& domain) { interface()->Set(domain); },
      .filter_domain = [](const Domain& domain, bool with_boxes) { interface()->Delete(domain, with_boxes); },
      .exempt_box = [](const Box& box) { interface()->Set(box); },
      .filter_box = [](const Box& box) { interface()->Delete(box); }};
  new EventEDomainEditSA("sa.emaildomain", backend);
  new EventEDomainDeleteSA("sa.emaildomain.delete", backend);
  new EventEmailEditSA("sa.email", backend);
  new EventEmailDeleteSA("sa.email.delete", backend);
  new ActionSpamassConfig;
  new tvo_api::MailDomainOptToList(backend.option);
  new tvo_api::MailOptToList(backend.option);
  apistat::ModuleInterface("mail", "spamassassin");
  // Has to come before ReadBack, whose arguments already call interface().
  spamass::RegisterInterface(new spamass::Interface(axo_cf::GetPath("spamassassin-localcf")));
  email::filter::ReadBack(backend.option, interface()->path(),
                          [backend] { email::filter::ForAllDomains(backend.cache); });
  tvo_api::AddFeature("spamassassin");
}

}  // namespace
}  // namespace tvopriv_mxmod_spamassassin
