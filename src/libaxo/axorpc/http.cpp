/*
 * Builds HTTP requests and runs them over a Transfer. The setters only store values in the
 * Implementation; methods such as Get and Put hand their words to Perform, where Prepare resets
 * the handle and applies everything anew. The request then runs to its end here or, with a Multi
 * set, is handed to the pool, and its answer is waited for there. Bytes come back through
 * TakeHeader and Write into the caller's stream, whose failbit marks an answer that isn't whole.
 * Settings stay for the next request, which must not start while the last one is running in the
 * pool.
 */
#include <libaxo/axoprofiler.h>
#include <libaxo/axorpc/multi.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread_state.h>

#include <algorithm>
#include <ostream>
#include <vector>

namespace axo_rpc {

namespace {

constexpr size_t MostInMemory = 16 << 20;  // bytes

bool IsStatusLine(const std::string& line) {
  return line.size() > 5 && line.starts_with("HTTP/");
}

}  // namespace

struct HttpQuery::Implementation {
  // Holds references, partly to temporaries of the caller, so it must not be kept beyond Perform.
  struct Request {
    const char* method;
    const std::string& url;
    const std::string& body;
    std::istream* in = nullptr;
  };

  std::ostream& Perform(const HttpQuery& query, const Request& request, std::ostream& to);
  void Prepare(const Request& request);
  void SetHeaders();
  bool TakeHeader(const std::string& line);
  bool Write(const char* data, size_t size);
  bool IsFull() const { return max_size && written == max_size; }

  Transfer transfer;
  size_t timeout = 0;
  size_t patience = Transfer::Patience;
  size_t max_size = 0;
  size_t written = 0;
  bool in_memory = false;
  bool start_cookies = false;
  bool any_response = false;
  bool with_header = false;
  bool follow = true;
  std::vector<std::pair<std::string, std::string>> headers;
  std::string source, ca, cert, key, password, peer_key, address;
  std::ostream* out = nullptr;
  Owner<curl_slist, curl_slist_free_all> header_lines, addresses;  // libcurl reads them until the request is done
  int status = 0;
  std::vector<std::string> answered;  // the header lines of the last answer
  bool has_multi = false;
  std::weak_ptr<Multi::Data> multi;
};

std::ostream& HttpQuery::Implementation::Perform(const HttpQuery& query, const Request& request, std::ostream& to) {
  const axo_profiler::Task task("rpc");
  // Nothing is sent for a stream that has failed already; it comes back as it is.
  if (!to.good()) return to;
  const auto pool = multi.lock();
  if (has_multi && !pool) throw Fail("multi_add").set_report();
  // Prepare resets the handle and can free the lists that libcurl still reads for a running
  // request.
  axo_err::Assert(!pool || !pool->running.contains(transfer.get()), "the last request is still running");

  Prepare(request);
  written = 0;
  out = &to;
  in_memory = dynamic_cast<std::stringbuf*>(to.rdbuf());
  if (pool) {
    pool->Start(query, transfer, to, request.url);
    return to;
  }

  const CURLcode result = transfer.Perform();
  // Set before anything is thrown, so the stream is marked as not whole in each case. A hook's
  // exception goes ahead of libcurl's code, which would tell only that a callback failed.
  if (result != CURLE_OK) to.setstate(std::ios_base::failbit);
  transfer.Rethrow();
  axo_thread::SetStateC("curl_perform");
  if (result != CURLE_OK && !IsFull())
    throw Fail("query", curl_easy_strerror(result)).add_param("url", WithoutSecrets(request.url));
  return to;
}

void HttpQuery::Implementation::Prepare(const Request& request) {
  transfer.Reset();
  transfer.Set(CURLOPT_URL, request.url);
  transfer.Set(CURLOPT_PROTOCOLS_STR, "http,https");
  transfer.Set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  transfer.Set(CURLOPT_FOLLOWLOCATION, long{follow});
  transfer.Set(CURLOPT_MAXREDIRS, 30L);
  // Callers look for header lines as they are written in HTTP/1.1.
  transfer.Set(CURLOPT_HTTP_VERSION, long{CURL_HTTP_VERSION_1_1});
  transfer.Set(CURLOPT_USERAGENT, "curl/7.29.0");
  if (std::exchange(start_cookies, false)) transfer.Set(CURLOPT_COOKIEFILE, "");  // they are kept from then on
  if (timeout) {
    transfer.Set(CURLOPT_TIMEOUT, static_cast<long>(timeout));
    transfer.Set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(timeout));
  }
  // 0 turns the limit for silence off: with a timeout, the whole request is bounded already.
  // SetPatience therefore counts only without one.
  transfer.Set(CURLOPT_LOW_SPEED_TIME, timeout ? 0L : static_cast<long>(patience));
  if (!source.empty()) transfer.Set(CURLOPT_INTERFACE, source);
  if (!address.empty()) {
    addresses.reset(curl_slist_append(nullptr, address.c_str()));
    transfer.Set(CURLOPT_CONNECT_TO, addresses.get());
  }

  if (!ca.empty()) transfer.Trust(ca);
  if (!cert.empty()) transfer.Set(CURLOPT_SSLCERT, cert);
  if (!key.empty()) transfer.Set(CURLOPT_SSLKEY, key);
  if (!password.empty()) transfer.Set(CURLOPT_KEYPASSWD, password);
  if (!peer_key.empty()) {
    // The pin takes the place of the two checks below: a certificate of any issuer and name will
    // do if it has this key. Whoever drops the pin must drop these two lines as well.
    transfer.Set(CURLOPT_PINNEDPUBLICKEY, peer_key);
    transfer.Set(CURLOPT_SSL_VERIFYPEER, 0L);
    transfer.Set(CURLOPT_SSL_VERIFYHOST, 0L);
  }

  transfer.OnHeader([this](const char* data, size_t size) { return TakeHeader(std::string(data, size)); });
  transfer.OnData([this](const char* data, size_t size) { return Write(data, size); });

  const std::string method = request.method;
  if (method == "HEAD") transfer.Set(CURLOPT_NOBODY, 1L);
  if (request.in) transfer.ReadFrom(*request.in);
  if (request.body.size() > 1 << 20) transfer.ExpectSpeed();
  // A POST, and a PUT without a stream, send a body even when it is empty; other methods only when
  // there is one.
  if (method == "POST" || (method == "PUT" && !request.in) || !request.body.empty()) {
    // Has to come before the fields: COPYPOSTFIELDS copies at once and, without a size, would end
    // at the first zero byte.
    transfer.Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    // Who waits keeps it until then: large ones need no second copy.
    transfer.Set(has_multi ? CURLOPT_COPYPOSTFIELDS : CURLOPT_POSTFIELDS, request.body.data());
  }
  // As an own word it would stay a POST behind every redirect.
  if (method != "GET" && method != "POST") transfer.Set(CURLOPT_CUSTOMREQUEST, method);
  SetHeaders();
}

void HttpQuery::Implementation::SetHeaders() {
  header_lines.reset();
  for (const auto& [name, value] : headers) {
    const auto line = str::Append(name, value, ": ");
    if (line.find_first_of("\r\n") != std::string::npos) throw axo_err::Value("header", name);
    header_lines.reset(curl_slist_append(header_lines.release(), line.c_str()));
  }
  if (header_lines) transfer.Set(CURLOPT_HTTPHEADER, header_lines.get());
}

bool HttpQuery::Implementation::TakeHeader(const std::string& line) {
  const bool is_status = IsStatusLine(line);
  if (is_status) {
    // From index 5 the version's digits and dots are skipped: "HTTP/1.1 404 Not Found" leaves "
    // 404 Not Found" for the number.
    status = static_cast<int>(str::Int(line.substr(line.find_first_not_of("0123456789.", 5))));
    // Each redirect brings a status line of its own; after a 301 and a 200 only the lines of the
    // 200 stay.
    answered.clear();
  }
  answered.push_back(line);
  axo_thread::SetStateC("curl_header");
  // What comes before the answer proper is of any kind of 1xx.
  if (!any_response && (status < 100 || status > 399)) return false;
  // Lines written to the stream count towards max_size like the body. The status line is left out
  // of it.
  return !with_header || is_status || Write(line.data(), line.size());
}

bool HttpQuery::Implementation::Write(const char* data, size_t size) {
  axo_thread::SetStateC("curl_write");
  if (!out->good()) return false;
  // With a max_size of 100 and 90 written, a piece of 30 gives 10; the false below ends the
  // transfer, and IsFull tells Perform that it isn't an error.
  const size_t taken = max_size ? std::min(size, max_size - written) : size;
  written += taken;
  // max_size is 0 here, so IsFull stays false and Perform throws.
  if (!max_size && in_memory && written > MostInMemory) return false;
  out->write(data, static_cast<std::streamsize>(taken));
  return taken == size && out->good();
}

HttpQuery::HttpQuery() : impl_(std::make_shared<Implementation>()) {}
HttpQuery::~HttpQuery() = default;

HttpQuery& HttpQuery::SetTimeout(size_t seconds) {
  impl_->timeout = seconds;
  return *this;
}

HttpQuery& HttpQuery::SetPatience(size_t seconds) {
  impl_->patience = seconds;
  return *this;
}

HttpQuery& HttpQuery::SetMaxSize(size_t bytes) {
  impl_->max_size = bytes;
  return *this;
}

HttpQuery& HttpQuery::EnableCookie() {
  impl_->start_cookies = true;
  return *this;
}

HttpQuery& HttpQuery::AddHeader(const std::string& name, const std::string& value) {
  impl_->headers.emplace_back(name, value);
  return *this;
}

HttpQuery& HttpQuery::AddHeader(const std::string& line) {
  std::string value = line;
  const auto name = str::GetWord(value, ": ");
  return AddHeader(name, value);
}

// Names are compared with their case, unlike in Header, and only the first of several equal ones
// is replaced.
HttpQuery& HttpQuery::SetHeader(const std::string& name, const std::string& value) {
  const auto header = std::ranges::find(impl_->headers, name, [](const auto& pair) { return pair.first; });
  if (header == impl_->headers.end()) return AddHeader(name, value);
  header->second = value;
  return *this;
}

HttpQuery& HttpQuery::DropHeader(const std::string& name) {
  const auto header = std::ranges::find(impl_->headers, name, [](const auto& pair) { return pair.first; });
  if (header != impl_->headers.end()) impl_->headers.erase(header);
  return *this;
}

HttpQuery& HttpQuery::SetCookie(const std::string& text) {
  return AddHeader("Cookie", text);
}

HttpQuery& HttpQuery::SetSource(const std::string& source) {
  impl_->source = source;
  return *this;
}

// Makes an entry for CURLOPT_CONNECT_TO: "web" and "::1" give "web::[::1]:". The empty ports mean
// that it holds for each port and leaves it as it is. The Host header and the name checked in TLS
// stay those of the address asked for.
HttpQuery& HttpQuery::SetAddress(const std::string& host, const std::string& ip) {
  impl_->address = host + "::" + (ip.find(':') == std::string::npos ? ip : "[" + ip + "]") + ":";
  return *this;
}

HttpQuery& HttpQuery::SetCaInfo(const std::string& path) {
  impl_->ca = path;
  return *this;
}

HttpQuery& HttpQuery::SetPeerKey(const std::string& key) {
  impl_->peer_key = key;
  return *this;
}

HttpQuery& HttpQuery::SetCertifacate(const std::string& cert, const std::string& key, const std::string& password) {
  impl_->cert = cert;
  impl_->key = key;
  impl_->password = password;
  return *this;
}

// Without it TakeHeader breaks off at a status such as 404 and Perform throws; with it the body of
// the error reaches the stream, and Status tells the number.
HttpQuery& HttpQuery::AcceptAnyResponse() {
  impl_->any_response = true;
  return *this;
}

HttpQuery& HttpQuery::AcceptHeader() {
  impl_->with_header = true;
  return *this;
}

HttpQuery& HttpQuery::SetSslVersion(int) {
  return *this;
}

HttpQuery& HttpQuery::SetFollowRedirect(bool follow) {
  impl_->follow = follow;
  return *this;
}

HttpQuery& HttpQuery::SetMulti(Multi* multi) {
  axo_err::Assert(!impl_->has_multi, "multi is already set");
  impl_->has_multi = true;
  // Held weakly: the query doesn't keep the pool alive, and Perform throws when it is gone.
  impl_->multi = multi->data_;
  return *this;
}

int HttpQuery::Status() const {
  return impl_->status;
}

std::string HttpQuery::Header(const std::string& name) const {
  for (const auto& line : impl_->answered) {
    // A line without a colon, such as the status line, gives npos and matches no name. An empty
    // result can mean a missing header or an empty one.
    const size_t colon = line.find(':');
    if (colon == name.size() && str::Lower(line.substr(0, colon)) == str::Lower(name))
      return str::Trim(line.substr(colon + 1));
  }
  return {};
}

std::ostream& HttpQuery::Send(const std::string& method, const std::string& url, const std::string& body,
                              std::ostream& out) {
  // A body would turn a GET into a POST, since Prepare sets no word of its own for GET; so it is
  // dropped.
  return impl_->Perform(*this, {method.c_str(), url, method == "GET" ? "" : body}, out);
}

std::ostream& HttpQuery::Get(const std::string& url, std::ostream& out) {
  return impl_->Perform(*this, {"GET", url, ""}, out);
}

std::ostream& HttpQuery::Head(const std::string& url, std::ostream& out) {
  return impl_->Perform(*this, {"HEAD", url, ""}, out);
}

std::ostream& HttpQuery::Delete(const std::string& url, std::ostream& out) {
  return impl_->Perform(*this, {"DELETE", url, ""}, out);
}

std::ostream& HttpQuery::Delete(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"DELETE", url, body}, out);
}

std::ostream& HttpQuery::Post(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"POST", url, body}, out);
}

std::ostream& HttpQuery::Put(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"PUT", url, body}, out);
}

std::ostream& HttpQuery::Put(const std::string& url, std::istream& in, std::ostream& out) {
  // The empty body keeps Prepare from setting post fields beside the stream, which libcurl reads
  // until its end.
  return impl_->Perform(*this, {"PUT", url, "", &in}, out);
}

std::ostream& HttpQuery::Patch(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"PATCH", url, body}, out);
}

std::ostream& HttpQuery::Propfind(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"PROPFIND", url, body}, out);
}

std::ostream& HttpQuery::Mkcol(const std::string& url, const std::string& body, std::ostream& out) {
  return impl_->Perform(*this, {"MKCOL", url, body}, out);
}

}  // namespace axo_rpc
