/*
 * Fills and checks the form fields shared by self-signed certificates and signing requests. The
 * offering functions write choices and defaults into the session's reply, the checks throw with
 * the name of the field at fault, and SubjectFields turns a filled subject into its X.509 fields.
 */
#include <core/ssl/subject.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action.h>
#include <tvoapi/error.h>
#include <tvodb/tvodb.h>

namespace sslcert {
namespace {

using tvo_api::Session;

// Any other would be too weak for the servers, or keep a thread busy for hours.
constexpr unsigned KeyLengths[] = {2048, 4096};

}  // namespace

void OfferOwners(Session& ses) {
  if (ses.auth.level() <= axo_access::User) {
    ses.xml.RemoveNodes("//form/field[@name='username']");
    return;
  }
  const StringVector users = ManagedUsers(ses);
  if (users.empty()) tvo_api::NotConfigured("user_not_configured", "user.add", "");
  ses.NewSelect("username");
  // As messages, the users "name" and "city" would read like those fields.
  for (const auto& user : users) ses.AddChildNode("val", user).SetProp("key", user);
  tvo_api::AskForOwner(ses, "username");
}

void OfferKeyLengths(Session& ses) {
  ses.NewSelect("keylen");
  for (const unsigned bits : KeyLengths) ses.AddChildNode("val", str::Str(bits));
}

void SuggestFromDomain(Session& ses, const std::string& domains) {
  const std::string domain = str::CGetWord(domains);
  ses.NewNode("name", domain);
  const bool below = domain.starts_with("www.") || domain.starts_with("*.");
  ses.NewNode("email", "admin@" + (below ? domain.substr(domain.find('.') + 1) : domain));
}

std::string Required(const Session& ses, const std::string& name) {
  std::string value = ses.Param(name);
  if (!test::NotEmpty(value)) throw axo_err::Value(name, value);
  return value;
}

unsigned KeyLength(const Session& ses) {
  const std::string text = ses.Param("keylen");
  // An empty text matches in the first round, so the order of KeyLengths decides the default: none
  // given yields 2048, "4096" matches in the second round, and "3072" falls through to the error.
  for (const unsigned bits : KeyLengths)
    if (text.empty() || str::Int(text) == bits) return bits;
  throw axo_err::Value("keylen", text);
}

void CheckDomain(std::string& domain) {
  if (!test::WithAster<&test::Domain>(domain)) throw axo_err::Value("domain", "");
}

void CheckCountry(const std::string& code) {
  // Upper-casing must change nothing: "DE" passes, "de" and "DEU" are refused, so a caller has to
  // upper-case first.
  if (code.size() != 2 || code != str::Upper(code)) throw axo_err::Value("code", "");
}

StringMap SubjectFields(const rdn& subject) {
  StringMap fields = {{"CN", subject.domain}, {"ST", subject.state}, {"OU", subject.department},
                      {"C", subject.code},    {"O", subject.org},    {"L", subject.city}};
  // The field can be neither empty nor anything but ASCII.
  std::string email = subject.email;
  if (!test::Const<&test::AsciiPrintable>(email)) test::Email(email);
  if (!email.empty()) fields["emailAddress"] = email;
  return fields;
}

}  // namespace sslcert
