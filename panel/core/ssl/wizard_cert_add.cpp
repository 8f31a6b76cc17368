// The wizard "sslcert.add". Other modules send all of it in one call.
#include <core/ssl/action_cert.h>
#include <core/ssl/subject.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/wizard.h>

namespace tvopriv_action_cert {
namespace {

using sslcert::logger;
using sslcert::Required;
using tvo_api::Session;
using tvo_api::Wizard;

// A caller at user level gets his own list, whatever "username" says. Anybody else must name an
// owner who has the form of a Unix user name and whom sslcert::Manages accepts; an empty or
// foreign name ends in an error on that field.
std::shared_ptr<sslcert::SSLUserCertList> OwnerList(const Session& ses) {
  std::string owner = ses.auth.name();
  if (ses.auth.level() != axo_access::User) {
    owner = ses.Param("username");
    if (!test::UnixUserName(owner) || !sslcert::Manages(ses, owner)) throw axo_err::Value("username", owner);
  }
  return sslcert::GetSslCertList()->GetUserCertList(owner);
}

// Shared by both kinds, so that no name holding the separator gets as far as a list.
std::string CertName(const Session& ses, const std::string& field) {
  const std::string name = Required(ses, field);
  if (name.find(sslcert::Separator) != std::string::npos) throw axo_err::Value(field, name, "certname", "");
  return name;
}

// The text must be a checked date: it comes from RequiredDate, from AsDate or after test::Date.
axo_date::DateTime Midnight(const std::string& date) {
  return axo_date::DateTime(date + " 0:0:0");
}

// A missing date is reported by Required, a malformed one as a wrong value of the same field.
std::string RequiredDate(const Session& ses, const std::string& field) {
  std::string date = Required(ses, field);
  if (!test::Date(date)) throw axo_err::Value(field, ses.Param(field));
  return date;
}

// Twelve calendar months, not a fixed number of days. The form and the calls without dates both
// use it, so they arrive at the same end.
std::string YearAfter(axo_date::DateTime start) {
  return start.AddMonth(12).AsDate();
}

struct WizardSSLAdd : Wizard {
  WizardSSLAdd() : Wizard("sslcert.add", "sslcert.change", axo_access::AccessUser, After, "") {}
  void WizGet(Session& ses) const override {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    // Each kind offered here needs its place in WizDone below and a step whose WizState answers to
    // it.
    ses.NewSelect("crttype");
    for (const char* type : {"selfsigned", "existing"}) ses.AddChildNode("msg", type);
  }
  // Without a kind no other step does anything, and a program that sends a certificate would hear that it is stored.
  void WizDone(Session& ses) const override {
    const std::string type = Required(ses, "crttype");
    if (type != "selfsigned" && type != "existing") throw axo_err::Value("crttype", type);
  }
};

struct WizardSSLGenSelfSigned : Wizard {
  WizardSSLGenSelfSigned()
      : Wizard("sslcert.add", "sslcert.selfsigned", axo_access::AccessUser, After, "sslcert.change") {}

  int WizState(Session& ses) const override { return ses.Param("crttype") == "selfsigned" ? Normal : Skip; }

  void WizGet(Session& ses) const override {
    sslcert::OfferKeyLengths(ses);
    const axo_date::DateTime now;
    ses.NewNode("start_date", now.AsDate());
    ses.NewNode("end_date", YearAfter(now));
    sslcert::OfferOwners(ses);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& value) const override {
    // The two conditions are independent. An empty or malformed start date leaves the end date as
    // it is.
    if (field == "domain") sslcert::SuggestFromDomain(ses, value);
    if (std::string date = value; field == "start_date" && !date.empty() && test::Date(date))
      ses.NewNode("end_date", YearAfter(Midnight(date)));
  }

  void WizDone(Session& ses) const override {
    // The owner is settled first, then every field is read and checked. Add comes last, so a
    // missing field throws before anything is stored.
    const auto list = OwnerList(ses);
    sslcert::rdn subject;
    subject.altnames = Required(ses, "domain");
    // A longer name can only be among the alternative ones.
    const bool is_long = str::CGetWord(subject.altnames).size() > 64;
    subject.domain = is_long ? "long-name.invalid" : str::GetWord(subject.altnames);
    const std::string name = CertName(ses, "name");
    subject.city = Required(ses, "city");
    subject.code = Required(ses, "code");
    subject.department = Required(ses, "department");
    subject.email = ses.Param("email");
    subject.org = Required(ses, "org");
    subject.state = Required(ses, "state");
    // Who sends no dates gets those with which the form opens.
    const auto start = Midnight(ses.Has("start_date") ? RequiredDate(ses, "start_date") : axo_date::Date().AsDate());
    // Without an end date the year counts from the chosen start, not from today.
    const auto end = Midnight(ses.Has("end_date") ? RequiredDate(ses, "end_date") : YearAfter(start));

    const auto cert = list->Get(list->Add(name, subject, start, end, sslcert::KeyLength(ses)));
    // A module that calls the wizard reads the places of the two files from these nodes.
    // EventHidePaths removes them for everybody else.
    for (const char* role : {"ssl_crt", "ssl_key"}) ses.NewNode(role, cert.Path(role)).SetProp("saveoutput", "yes");
  }
};

struct WizardSSLSetCustomCRT : Wizard {
  WizardSSLSetCustomCRT() : Wizard("sslcert.add", "sslcert.setcrt", axo_access::AccessUser, After, "sslcert.change") {}

  // While no kind is chosen this step is unavailable; once another kind is chosen it is skipped.
  int WizState(Session& ses) const override {
    if (!ses.Has("crttype")) return Unavailable;
    return ses.Param("crttype") == "existing" ? Normal : Skip;
  }

  void WizGet(Session& ses) const override { sslcert::OfferOwners(ses); }

  void WizDone(Session& ses) const override {
    const auto list = OwnerList(ses);
    std::string name = CertName(ses, "crtname");
    // Stricter than for a self-signed certificate: the name must also do as a file name.
    if (!test::FileName(name)) throw axo_err::Value("crtname", name, "certname", "");
    const std::string crt = Required(ses, "crt");
    // The certificate and the key must be there, while the chain may be empty and is handed on as
    // it came.
    list->Add(name, crt, Required(ses, "key"), ses.Param("cacrt"));
  }
};

/// Paths are for other modules only. A step can't tell who asks: it is always called by its wizard.
struct EventHidePaths : tvo_api::Event {
  explicit EventHidePaths(const std::string& func) : Event(func, "sslcert.hidepaths", After, "") {}
  void AfterExecute(Session& ses) const override {
    if (!ses.conn.isInternal()) ses.xml.RemoveNodes("/doc/ssl_crt|/doc/ssl_key");
  }
};

}  // namespace

void MakeAddWizard() {
  new WizardSSLAdd;
  new WizardSSLGenSelfSigned;
  new WizardSSLSetCustomCRT;
  // The wizard's own name and its three steps are all covered. A new step that returns paths has
  // to be added here.
  for (const char* func : {"sslcert.add", "sslcert.change", "sslcert.selfsigned", "sslcert.setcrt"})
    new EventHidePaths(func);
}

}  // namespace tvopriv_action_cert
