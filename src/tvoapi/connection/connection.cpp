/*
 * Keeps the data of a request and logs it without its secrets. Init makes the Data and lets
 * RealInit of the derived class fill it through the setters; getters and setters reach it by Get
 * and Set, which assert that Init has run. Names that are missing read as empty. Environment and
 * bodies pass through HideSecrets or ShownEnv on their way to the log.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/connection/data.h>
#include <tvoapi/output.h>

#include <algorithm>

namespace tvo_api {
namespace conn {

axo_log::Module logger("conn", "core");

bool IsSecret(const std::string& param, const std::string& value) {
  return axo_client::ParamIsHidden(param, value);
}

// Works pair by pair and leaves the order and the encoding as they came: if b is secret, "a=1&b=2"
// is shown as "a=1&b=*".
std::string HideSecrets(const std::string& query) {
  // The body of an upload isn't made of pairs, and its files are nobody's business either.
  if (str::StartsWith(query, "--")) return str::Format("(%zu bytes)", query.size());
  // Whether "value" is secret depends on the query as a whole, so it is asked once, before the
  // pairs are taken apart.
  const bool hide_value = axo_client::ValueIsHidden(query);
  std::string shown;
  for (size_t at = 0, end; at < query.size(); at = end + 1) {
    // The last pair has no "&" behind it, and npos becomes the query's size. In "a=1&b=2" the ends
    // are 3 and 7, and the next start, 8, ends the loop.
    end = std::min(query.find('&', at), query.size());
    std::string value = query.substr(at, end - at), piece = value;
    const std::string name = str::GetWord(value, '=');
    // The name is decoded for the question, or a secret one with an encoded letter would pass as
    // harmless.
    if (IsSecret(str::url::Decode(name), value) || (hide_value && name == "value")) piece = name + "=*";
    str::inpl::Append(shown, piece, "&");
  }
  return shown;
}

}  // namespace conn

using conn::logger;

namespace {

constexpr int RestartLimit = 4;

std::string Find(const StringMap& map, const std::string& name) {
  const auto found = map.find(name);
  return found == map.end() ? std::string() : found->second;
}

// set_env logs each variable through this, so a new one that carries a secret has to be named
// here. In an address only the part behind "?" is treated as a query.
std::string ShownEnv(const std::string& name, const std::string& value) {
  if (name == "HTTP_COOKIE" || name == "HTTP_X_FORWARDED_SECRET" || name == "HTTP_AUTHORIZATION") return "*";
  if (name == "QUERY_STRING" || name == "REQUEST_PARAMS") return conn::HideSecrets(value);
  if (name == "REQUEST_URI" || name == "HTTP_REFERER") {
    std::string query = value;
    const std::string path = str::GetWord(query, '?');
    return str::Append(path, conn::HideSecrets(query), "?");
  }
  return value;
}

}  // namespace

// Both are defined here because unique_ptr needs the complete Data, which the public header only
// declares.
BaseConnection::BaseConnection() = default;
BaseConnection::~BaseConnection() = default;

const BaseConnection::Data& BaseConnection::Get() const {
  axo_err::Assert(data_ != nullptr, "try to read empty connection");
  return *data_;
}

BaseConnection::Data& BaseConnection::Set() {
  axo_err::Assert(data_ != nullptr, "try to write to empty connection");
  return *data_;
}

void BaseConnection::Init() {
  if (data_) {
    if (data_->restarts > RestartLimit) throw conn::Fail("restart_limit", str::Str(RestartLimit));
    return;
  }
  // Must exist before RealInit, whose setters would fail the assertion in Set. It also stays when
  // RealInit throws, so a later Init doesn't read the request again.
  data_ = std::make_unique<Data>();
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  RealInit();
}

int BaseConnection::inc_restart_count() {
  // Counts after taking the old value: the first call gives 4, the fifth 0 and the sixth -1.
  return RestartLimit - Set().restarts++;
}

std::string BaseConnection::env(const std::string& name) const {
  return Find(Get().env, name);
}

std::string BaseConnection::postdata() const {
  return Get().postdata.Text();
}

std::string BaseConnection::param(const std::string& name) const {
  return Find(Get().params, name);
}

bool BaseConnection::has_param(const std::string& name) const {
  return Get().params.contains(name);
}

std::string BaseConnection::file(const std::string& name) const {
  return upload(name).Text();
}

// The copy shares the bytes with the stored one, so a large file isn't loaded. A field without a
// file gives an empty Body, which file() turns into an empty text.
Body BaseConnection::upload(const std::string& name) const {
  const auto found = Get().files.find(name);
  return found == Get().files.end() ? Body() : found->second;
}

std::string BaseConnection::authId() const {
  return Get().auth_id;
}

const OutputFormat& BaseConnection::format() const {
  axo_err::Assert(Get().format, "connection has no output format yet");
  return *Get().format;
}

bool BaseConnection::hasCookie() const {
  return Get().has_cookie;
}

bool BaseConnection::isAdmin() const {
  return false;
}

bool BaseConnection::isInternal() const {
  return false;
}

void BaseConnection::GetEnv(StringVector& names) const {
  for (const auto& [name, value] : Get().env) names.push_back(name);
}

void BaseConnection::set_env(const std::string& name, const std::string& value) {
  AXO_LOG(logger, EXTINFO, "Env[%s] = '%s'", name.c_str(), ShownEnv(name, value).c_str());
  Set().env[name] = value;
}

void BaseConnection::set_postdata(const std::string& data) {
  set_postdata(Body(data));
}

void BaseConnection::set_postdata(const Body& body) {
  Set().postdata = body;
  // Above 65536 bytes only the size is shown, as Text would take the whole body into memory for
  // the log.
  AXO_DEBUG(logger, "Post data\n%s",
            (body.size() > 65536 ? str::Format("(%zu bytes)", body.size()) : conn::HideSecrets(body.Text())).c_str());
}

void BaseConnection::set_file(const std::string& name, const std::string& content) {
  set_file(name, Body(content));
}

void BaseConnection::set_file(const std::string& name, const Body& content) {
  AXO_LOG(logger, EXTINFO, "File[%s] = '%s'", name.c_str(), str::Format("%zu bytes", content.size()).c_str());
  Set().files[name] = content;
}

void BaseConnection::set_authId(const std::string& id) {
  Set().auth_id = id;
}

void BaseConnection::set_format(const OutputFormat& format) {
  // Only the address is kept: the format has to outlive the connection.
  Set().format = &format;
}

void BaseConnection::set_hasCookie(bool has) {
  Set().has_cookie = has;
}

}  // namespace tvo_api
