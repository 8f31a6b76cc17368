#include "service.h"

#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <poll.h>
#include <strings.h>

#include <algorithm>
#include <cstring>

#include "daemon.h"
#include "http.h"
#include "tls.h"

namespace {

axo_log::Module logger("main", "core");

constexpr size_t kBuffer = 65536;
constexpr int kLookAgain = 1000;     // milliseconds after which a waiting connection is looked at again
constexpr int kLongRequest = 15000;  // and after which its client is told to come back
constexpr int kClientGone = 499;     // for the log: nobody hears it

/// How a client can be told to come back, if at all.
std::string CallbackOf(MHD_Connection* connection) {
  if (HasHeader(connection, "TVO-Client")) return "error";
  if (WantsJson(connection) && MHD_lookup_connection_value(connection, MHD_GET_ARGUMENT_KIND, "callback")) {
    // It becomes a script on the panel's own pages.
    const std::string name = Argument(connection, "callback");
    const auto fits = [](unsigned char c) { return test::isAlphaDigit(c) || c == '_' || c == '$' || c == '.'; };
    return std::all_of(name.begin(), name.end(), fits) ? name : "";
  }
  return HasHeader(connection, "Referer") ? "java" : "";
}

/// Whether the client has hung up. Nobody reads from him while he waits. Behind a request that is complete, the end of
/// his sending half will do.
bool IsGone(MHD_Connection* connection, bool complete) {
  const short end = complete ? POLLRDHUP : 0;  // POLLHUP and POLLERR always count
  pollfd socket{MHD_get_connection_info(connection, MHD_CONNECTION_INFO_CONNECTION_FD)->connect_fd, end, 0};
  return poll(&socket, 1, 0) > 0;
}

/// The content of an answer that is sent while the back end still makes it.
class ConnectionReader {
 public:
  ConnectionReader(std::shared_ptr<Service> service, MHD_Connection* connection)
      : service_(std::move(service)), connection_(connection) {
    AXO_LOG(logger, TRACE, "%s this = %p", "ConnectionReader", static_cast<void*>(this));
  }
  ~ConnectionReader() { AXO_LOG(logger, TRACE, "%s this = %p", "~ConnectionReader", static_cast<void*>(this)); }

  static ssize_t Read(void* reader, uint64_t position, char* buffer, size_t max) {
    AXO_LOG(logger, TRACE, "%s pos = %llu, max = %d", "Read", static_cast<unsigned long long>(position),
            static_cast<int>(max));
    const auto& self = *static_cast<ConnectionReader*>(reader);
    if (self.service_->error()) return MHD_CONTENT_READER_END_WITH_ERROR;
    const long long size = self.service_->Read(buffer, max);
    if (!size) self.service_->Suspend(self.connection_);
    return size;
  }

  static void Free(void* reader) { delete static_cast<ConnectionReader*>(reader); }

 private:
  std::shared_ptr<Service> service_;
  MHD_Connection* connection_;
};

}  // namespace

Service::Service(const Binding& binding, MHD_Connection* connection)
    : binding_(binding), callback_(CallbackOf(connection)) {}

Service::~Service() {
  if (suspended_) MHD_resume_connection(suspended_);
}

// ---- The client's side

size_t Service::Write(const char* data, size_t size) {
  if (state_ || ignore_body_) return size;
  size = std::min(size, kBuffer - std::min(outgoing_.size(), kBuffer));
  outgoing_.append(data, size);
  if (size) taken_at_ = Events::CurrentTime();
  return size;
}

long long Service::Read(char* buffer, size_t max) {
  const size_t size = std::min(max, answer_.size());
  if (!size) return state_;
  std::memcpy(buffer, answer_.data(), size);
  answer_.erase(0, size);
  return static_cast<long long>(size);
}

void Service::Suspend(MHD_Connection* connection) {
  if (suspended_) return;
  MHD_suspend_connection(connection);
  suspended_ = connection;
  resume_at_ = Events::SameTime(kLookAgain);
}

void Service::Resume(long long now) {
  if (!suspended_) return;
  const bool waiting = !error_ && !state_ && (complete_ ? answer_.empty() : outgoing_.size() >= kBuffer);
  if (waiting && now < NextLook()) return;
  // Some clients close their sending half behind a request, so he is given a moment before he counts as gone.
  if (waiting && IsGone(suspended_, complete_)) {
    error_ = HttpError("gone", kClientGone);
  } else if (waiting && !complete_ && binding_.timeout && now - taken_at_ >= binding_.timeout * 1000LL) {
    // Behind data that nobody takes, the end of a connection can't be seen.
    error_ = HttpError("internal", MHD_HTTP_INTERNAL_SERVER_ERROR);
  }
  MHD_resume_connection(suspended_);
  suspended_ = nullptr;
}

// The deadline is one for the answer's beginning only.
long long Service::NextLook() const {
  return deadline_ && !status_ ? std::min(deadline_, resume_at_) : resume_at_;
}

MHD_Result Service::RequestComplete(Daemon& daemon, MHD_Connection* connection) {
  complete_ = true;
  if (status_) return Answer(connection);
  if (!callback_.empty()) {
    if (!deadline_) deadline_ = Events::SameTime(kLongRequest);
    if (deadline_ <= Events::CurrentTime()) return Timeout(connection, daemon.BackRequest(self_.lock()));
  }
  Suspend(connection);
  return MHD_YES;
}

// Without a length it is sent in chunks, or ends with the connection. With one the client sees when a part is missing.
Response Service::Stream(MHD_Connection* connection) {
  uint64_t size = MHD_SIZE_UNKNOWN;
  for (const auto& [name, value] : headers_)
    if (keeps_length_ && !strcasecmp(name.c_str(), "Content-Length") && str::Int64(value) > 0)
      size = static_cast<uint64_t>(str::Int64(value));
  auto reader = std::make_unique<ConnectionReader>(self_.lock(), connection);
  Response response(
      MHD_create_response_from_callback(size, kBuffer, &ConnectionReader::Read, reader.get(), &ConnectionReader::Free),
      &MHD_destroy_response);
  if (response) reader.release();  // it is the response's now
  return response;
}

MHD_Result Service::Answer(MHD_Connection* connection) {
  const bool whole = state_ == Complete;
  const Response response = whole ? MakeResponse(answer_) : Stream(connection);
  if (!response) return MHD_NO;
  for (const auto& [name, value] : headers_) ::AddHeader(response, name.c_str(), value);
  if (binding_.nochunked || Finish) ::AddHeader(response, "Connection", "close");
  AddCorsHeader(connection, response, binding_);
  if (whole && answer_.size() <= kRecord) Collect(connection);
  return MHD_queue_response(connection, static_cast<unsigned>(status_), response.get());
}

MHD_Result Service::Timeout(MHD_Connection* connection, const std::string& url) {
  std::string text = url;
  if (callback_ == "java") {
    const std::string script = "<script>window.location.href='/" + url + "';</script>";
    const std::string mark = "__SCRIPT__";
    text = GetLocalizedError(connection, "jlong");
    if (const size_t at = text.find(mark); at == std::string::npos) {
      text += script;
    } else {
      text.replace(at, mark.size(), script);
    }
  } else if (callback_ != "error") {
    AXO_LOG(logger, EXT, "Json timeout callback %s", callback_.c_str());
    text = callback_ + "( { \"url\": \"" + url + "\" } );";
  }
  const Response response = MakeResponse(text);
  if (!response) return MHD_NO;
  const bool page = callback_ == "java";
  if (page) ::AddHeader(response, "Content-type", "text/html");
  AddCorsHeader(connection, response, binding_);
  deadline_ = Events::SameTime(kLongRequest);
  return MHD_queue_response(connection, page ? MHD_HTTP_OK : MHD_HTTP_SERVICE_UNAVAILABLE, response.get());
}

// ---- The loop's side

void Service::DaemonGetEvents(Events& events) {
  if (suspended_) events.SetTimeout(NextLook());
  if (state_) AXO_DEBUG(logger, "Got full answer with state %lld", state_);
  if (!state_ && !error_) GetEvents(events);
}

void Service::DaemonProcess(const Events& events) {
  if (state_ || error_) return;
  try {
    Process(events);
  } catch (const HttpError& error) {
    error_ = error;
  }
}

// ---- The back end's answer

size_t Service::AnswerCapacity() const {
  return error_ ? 0 : kBuffer - std::min(answer_.size(), kBuffer);
}

void Service::IgnoreBody() {
  ignore_body_ = true;
  outgoing_.clear();
}

void Service::AddHeader(const std::string& name, const std::string& value) {
  const bool secret = !strcasecmp(name.c_str(), "Set-Cookie");
  AXO_DEBUG(logger, "AddHeader('%s', '%s')", name.c_str(), secret ? "*" : value.c_str());
  headers_.emplace_back(name, value);
}

void Service::AnswerSetState(long long state) {
  AXO_LOG(logger, EXT, "Set service state to = %d", static_cast<int>(state));
  state_ = state;
  if (!status_) error_ = HttpError("die", MHD_HTTP_INTERNAL_SERVER_ERROR);
  if (state == Complete) answer_ += ProcessContent("");
}

void Service::AnswerAdd(const char* data, size_t size) {
  size_t used = 0;
  while (!status_ && used < size) ParseHead(data[used++]);
  if (!status_) {
    // A line without an end is no head, and must not fill the memory.
    if (state_ || header_name_.size() + header_value_.size() > kBuffer)
      error_ = HttpError("die", MHD_HTTP_INTERNAL_SERVER_ERROR);
  } else if (used < size) {
    answer_ += ProcessContent(std::string(data + used, size - used));
  }
}

void Service::ParseHead(char c) {
  if (c == '\r') return;
  if (c == '\n') return EndHeadLine();
  if (at_name_ && c == ':' && !header_name_.starts_with("HTTP/")) {
    at_name_ = false;
  } else {
    (at_name_ ? header_name_ : header_value_) += c;
  }
}

void Service::EndHeadLine() {
  if (!at_name_) {
    AddHeader(str::Trim(header_name_), str::Trim(header_value_));
  } else if (header_name_.starts_with("HTTP/")) {
    str::GetWord(header_name_);
    code_ = static_cast<int>(str::Int(str::GetWord(header_name_)));
  } else {
    // The empty line, or one that is no header. What the back end calls a status must be one.
    status_ = code_ >= 200 && code_ < 1000 ? code_ : MHD_HTTP_INTERNAL_SERVER_ERROR;
  }
  header_name_.clear();
  header_value_.clear();
  at_name_ = true;
}
