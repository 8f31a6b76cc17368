/*
 * Turns the subject, issuer and names of a certificate or request into pages of a form. The
 * callers gather a map of fields, and MakeInfo writes for each a form field, a node with the value
 * and, where the reply has messages, a label. Display makes the values readable and DataName makes
 * names that can be those of elements; these tie the three together.
 */
#include <core/ssl/cert.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <cctype>

namespace sslcert {
namespace {

using axo_xml::EscapePropValue;

// Domains as people read them. A certificate may hold anything, and must still be shown.
std::string Display(std::string value) {
  // A word that cannot be decoded is shown as it stands.
  const auto readable = [](const std::string& word) { return str::puny::TryDecode(word).value_or(word); };
  // GetWord cuts the box off, so just the part after "@" is decoded.
  if (test::Email(value)) {
    const std::string box = str::GetWord(value, '@');
    return box + "@" + readable(value);
  }
  auto words = str::Split<StringVector>(value, " ");
  std::transform(words.begin(), words.end(), words.begin(), readable);
  return str::Join(words, " ");
}

// Not every name of an attribute can be that of an element.
std::string DataName(const std::string& page, std::string field) {
  // "a b" on page "subject" gives "subject_a_b". The parameter is unsigned because isalnum is
  // undefined for negative values.
  std::replace_if(
      field.begin(), field.end(), [](unsigned char c) { return !std::isalnum(c) && c != '-' && c != '.'; }, '_');
  return page + "_" + field;
}

std::string AltNames(const StringMap& extensions) {
  const auto names = extensions.find("subjectAltName");
  return names == extensions.end() ? std::string() : str::Replace(names->second, "DNS:", "");
}

}  // namespace

StringMap GetCertSubjects(const axo_crypto::Cert& cert) {
  StringMap subject = cert.GetSubject();
  // Without extensions there is no "subjectAltName" at all; with others but not that one, it is
  // there and empty.
  if (cert.GetExtensions().empty()) return subject;
  auto names = str::Split<StringVector>(AltNames(cert.GetExtensions()), ", ");
  // With CN "a.example" and "DNS:a.example, DNS:b.example" only "b.example" is left, so the common
  // name is not shown twice.
  if (const auto common = subject.find("CN"); common != subject.end()) std::erase(names, common->second);
  subject["subjectAltName"] = str::Join(names, " ");
  return subject;
}

void MakeInfo(tvo_api::Session& ses, const std::string& func, const StringMap& fields, const std::string& page) {
  const auto form = ses.xml.GetNode("//metadata[@name=" + EscapePropValue(func) + "]/form");
  if (!form) return;
  const auto sheet = form.AppendChild("page").SetProp("name", page);
  const std::string texts = "//messages[@name=" + EscapePropValue(func) + "]";
  const auto messages = ses.xml.GetNode(texts);  // only replies for people have them
  for (const auto& [name, value] : fields) {
    const std::string data = DataName(page, name);
    const auto field = sheet.AppendChild("field").SetProp("name", name);
    // Must be the same name as that of the value's node and of the message below, or the form
    // shows no value or label.
    field.AppendChild("textdata").SetProp("type", "data").SetProp("name", data);
    AXO_LOG(logger, INFO, "KEY: %s VALUE: %s", name.c_str(), value.c_str());
    ses.NewNode(data, Display(value));
    if (!messages) continue;
    // A field without a translation gets an empty label.
    const auto label = ses.xml.GetNode(texts + "/msg[@name=" + EscapePropValue(name) + "]");
    messages.AppendChild("msg", label ? label.Str() : std::string()).SetProp("name", data);
  }
}

void MakeInfo(tvo_api::Session& ses, const std::string& func, const axo_crypto::Request& request,
              const std::string& page) {
  StringMap subject = request.GetSubject();
  if (!request.GetExtensions().empty()) subject["subjectAltName"] = AltNames(request.GetExtensions());
  MakeInfo(ses, func, subject, page);
}

void SSLCertParam::MakeCRTInfo(tvo_api::Session& ses, const std::string& func) const {
  const auto cert = GetSSLCert();
  MakeInfo(ses, func, GetCertSubjects(cert), "subject");
  // A self-signed certificate's issuer is its own subject, so a second page would repeat the
  // first.
  if (type == existing) MakeInfo(ses, func, cert.GetIssuer(), "issuer");
}

}  // namespace sslcert
