// /mancgi/dbadmin?elid=...&plid=...: logs the browser in to phpMyAdmin or phpPgAdmin, with what "db.users.identity"
// tells of that database. The answer is a form that sends itself to the tool.
#include <launcher/tvomain.h>
#include <libaxo/axoerr.h>
#include <libaxo/axohash.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>
#include <tvocgi/tvocgi.h>

#include <iostream>
#include <sstream>

namespace {

struct Login {
  StringMap fields;
  StringVector cookies;  // whole header lines
};

std::string Html(const std::string& text) {
  return str::Replace(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}, {"\"", "&quot;"}});
}

std::string Text(const axo_xml::Xml& identity, const std::string& name) {
  const auto node = identity.GetNode("/doc/" + name);
  return node ? node.Str() : std::string();
}

std::string HiddenField(const std::string& page, const std::string& name) {
  std::string rest = page;
  str::GetWord(rest, "name=\"" + name + "\" value=\"");
  return str::GetWord(rest, '"');
}

/// phpMyAdmin takes a password only with the cookies and tokens of its own login page. Cookies know no ports, so we can
/// hand them on. Nothing secret is sent for that page, and so its certificate isn't judged here: the browser does that.
Login MyAdmin(const axo_xml::Xml& identity) {
  axo_proc::Execute curl({"curl", "-qsik", "--proto", "=http,https", "--globoff", "--max-time", "10", "--max-filesize",
                          "1M", "--url", Text(identity, "formaction")},
                         axo_proc::Execute::OutAndErr);
  std::string page = curl.Str();
  std::istringstream head(str::GetWord(page, "\r\n\r\n"));
  Login login;
  login.fields = {{"token", HiddenField(page, "token")}, {"set_session", HiddenField(page, "set_session")}};
  if (login.fields["token"].empty()) return {};
  login.fields.insert({{"pma_username", Text(identity, "user")},
                       {"pma_password", Text(identity, "upass")},
                       {"server", Text(identity, "server")}});
  for (std::string line; std::getline(head, line);) {
    const std::string name = str::Replace(str::Lower(line), "__secure-", "");
    if (name.starts_with("set-cookie: phpmyadmin") || name.starts_with("set-cookie: pma"))
      login.cookies.push_back(str::Trim(line));
  }
  return login;
}

Login PgAdmin(const axo_xml::Xml& identity) {
  const std::string server = Text(identity, "conn_server");
  std::istringstream name(server);
  return {{{"subject", "server"},
           {"server", server},
           {"loginServer", server},
           {"loginUsername", Text(identity, "user")},
           {"loginPassword_" + axo_hash::md5stream(name), Text(identity, "upass")}},
          {}};
}

void Answer(const std::string& status, const StringVector& headers, const std::string& body) {
  std::cout << "Status: " << status << "\r\nContent-Type: text/html; charset=UTF-8\r\nCache-Control: no-store\r\n"
            << "X-Frame-Options: DENY\r\n";
  for (const auto& header : headers) std::cout << header << "\r\n";
  std::cout << "\r\n<!DOCTYPE html><title>Database</title>" << body << std::endl;
}

/// Without fields it only leads there.
void SendTo(const std::string& address, const Login& login) {
  std::string form =
      "<form method=\"" + std::string(login.fields.empty() ? "get" : "post") + "\" action=\"" + Html(address) + "\">";
  for (const auto& [name, value] : login.fields)
    form += "<input type=\"hidden\" name=\"" + Html(name) + "\" value=\"" + Html(value) + "\">";
  Answer("200 OK", login.cookies,
         form +
             "<noscript><button>Open the database</button></noscript></form>"
             "<script>document.forms[0].submit()</script>");
}

}  // namespace

extern "C" int tvomain(int, char** argv) {
  try {
    const tvo_cgi::Cgi cgi(argv[0], "panvera");
    cgi.CheckContentLength(1 << 16);
    cgi.Authorize(tvo_cgi::Cgi::AuthInfo::Cookie);
    const axo_xml::XmlString identity(cgi.Query(StringMap{
        {"func", "db.users.identity"}, {"elid", cgi.Param("elid")}, {"plid", cgi.Param("plid")}, {"out", "xml"}}));
    const std::string address = Text(identity, "formaction");
    if (address.empty()) {
      const std::string reason = Text(identity, "error/msg");
      Answer("404 Not Found", {}, Html(reason.empty() ? "There is no such database." : reason));
    } else if (Text(identity, "upass").empty()) {
      SendTo(address, {});
    } else {
      SendTo(address, Text(identity, "db_type") == "mysql" ? MyAdmin(identity) : PgAdmin(identity));
    }
  } catch (const std::exception&) {
    Answer("403 Forbidden", {}, "Please <a href=\"/panvera\">log in</a> first.");
  }
  return 0;
}
