// What a back end learns about a request: the variables of CGI.
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axotest.h>
#include <strings.h>

#include <algorithm>

#include "http.h"
#include "service.h"
#include "tls.h"

namespace {

axo_log::Module logger("main", "core");

constexpr char kDateFormat[] = "%b %e %T %Y %Z";

MHD_Result GetQueryString(void* text, MHD_ValueKind, const char* key, const char* value) {
  const std::string given = value ? value : "";
  AXO_DEBUG(logger, "%s = %s", key, axo_client::ParamIsHidden(key, given) ? "*" : given.c_str());
  auto& query = *static_cast<std::string*>(text);
  if (!query.empty()) query += '&';
  query += str::url::Encode(key) + "=" + str::url::Encode(given);
  return MHD_YES;
}

/// The name of a header's variable. Empty for one that no back end may see.
std::string VariableName(const std::string& header) {
  // Anything else, such as "=", would make it another variable. With "_" a visitor could name himself in place of the
  // proxy that says in "X-Forwarded-For" who he is.
  const auto fits = [](unsigned char c) { return test::isAlphaDigit(c) || c == '-' || c == '.'; };
  if (header.empty() || !std::all_of(header.begin(), header.end(), fits)) return {};
  std::string name = (strncasecmp(header.c_str(), "Content-", 8) ? "HTTP_" : "") + header;
  std::replace(name.begin(), name.end(), '-', '_');
  str::inpl::Upper(name);
  // The first is ours, the second was between the client and us, and programs take the third for the proxy through
  // which they are to call others.
  for (const char* kept : {"HTTP_X_CORS_REFERER", "HTTP_ACCEPT_ENCODING", "HTTP_PROXY"})
    if (name == kept) return {};
  return name;
}

/// Whether the request says how long its body is, and says it once. A body in chunks has no length before its end.
bool HasClearLength(MHD_Connection* connection) {
  int lengths = 0;
  const auto count = [](void* sum, MHD_ValueKind, const char* name, const char*) {
    *static_cast<int*>(sum) += !strcasecmp(name, "Content-Length");
    return MHD_YES;
  };
  MHD_get_connection_values(connection, MHD_HEADER_KIND, count, &lengths);
  return lengths < 2 && !HasHeader(connection, "Transfer-Encoding");
}

/// The page of another origin that may call us, when the request comes from one.
std::string CorsReferer(const Binding& binding, const std::string& referer) {
  for (const auto& origin : binding.allow_origin) {
    if (!referer.starts_with(origin)) continue;
    if (referer.size() == origin.size() || referer[origin.size()] == '/') return origin;
  }
  return {};
}

}  // namespace

MHD_Result Service::KeyValueIterator(void* service, MHD_ValueKind, const char* header, const char* value) {
  const std::string name = VariableName(header), text = value ? value : "";
  if (!name.empty())
    static_cast<Service*>(service)->SendEnv(name + "=" + (name == "HTTP_COOKIE" ? PanelCookies(text) : text));
  return MHD_YES;
}

void Service::SendHttpEnv(MHD_Connection* connection, const std::string& method, const std::string& url) {
  // Back ends read as many bytes as they were told of before.
  if (!HasClearLength(connection)) throw HttpError("length", MHD_HTTP_LENGTH_REQUIRED);

  std::string query;
  MHD_get_connection_values(connection, MHD_GET_ARGUMENT_KIND, GetQueryString, &query);
  const axo_net::SockAddr client(ClientAddress(connection));
  const std::string own = OwnAddress(connection).ip();
  SendEnv("QUERY_STRING=" + query);
  SendEnv("REMOTE_ADDR=" + client.ip());
  SendEnv("REMOTE_PORT=" + std::to_string(client.port()));
  // HEAD asks for what GET would answer, and back ends know only that. The answer's body stays here.
  SendEnv("REQUEST_METHOD=" + (method == "HEAD" ? "GET" : method));
  SendEnv("SERVER_ADDR=" + own);
  SendEnv("SERVER_PORT=" + std::to_string(binding_.port));
  SendEnv("SERVER_NAME=" +
          (HasHeader(connection, "Host") ? axo_net::SplitBindClear(Header(connection, "Host")).first : own));
  SendEnv("SCRIPT_NAME=/" + url);
  SendEnv("REQUEST_URI=/" + url);
  MHD_get_connection_values(connection, MHD_HEADER_KIND, KeyValueIterator, this);
  SendTlsEnv(connection);
  const std::string referer = CorsReferer(binding_, Header(connection, "Referer"));
  if (!referer.empty()) SendEnv("HTTP_X_CORS_REFERER=" + referer);
}

void Service::SendTlsEnv(MHD_Connection* connection) {
  const gnutls_session_t session = TlsSession(connection);
  if (!session) return;
  SendEnv("HTTPS=on");
  if (binding_.cacert.empty()) return;

  ClientCert cert;
  if (const unsigned status = VerifyClient(session)) {
    SendEnv("SSL_CLIENT_VERIFY=FAILED");
    AXO_LOG(logger, WARNING, "Bad cert status %x", status);
    return;
  }
  SendEnv("SSL_CLIENT_VERIFY=SUCCESS");
  const auto describe = [&](const std::string& side) {
    const auto send = [&](const std::string& name, const std::string& value) {
      SendEnv("SSL_" + side + "_" + name + "=" + value);
    };
    const auto name = [](const std::string& dn) { return "/" + str::Replace(dn, ",", "/"); };
    send("S_DN", name(cert.Subject()));
    send("I_DN", name(cert.Issuer()));
    send("V_START", axo_date::Format(cert.NotBefore(), kDateFormat));
    send("V_END", axo_date::Format(cert.NotAfter(), kDateFormat));
    send("V_REMAIN", std::to_string(axo_date::Date(cert.NotAfter()) - axo_date::Date()));
    send("M_SERIAL", cert.Serial());
    send("M_VERSION", std::to_string(cert.Version()));
  };
  unsigned count = 0;
  cert.Import(gnutls_certificate_get_peers(session, &count));
  describe("CLIENT");
  cert.Import(gnutls_certificate_get_ours(session));
  describe("SERVER");
  SendEnv("SSL_SERVER_CACERT=" + binding_.cacert);
}
