#include "relay.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <sys/socket.h>

#include <climits>
#include <stdexcept>
#include <utility>

#include "http.h"

namespace {

constexpr size_t kPiece = 16384;
constexpr size_t kLongestHead = 65536;

// They describe one connection, or one framing of the body.
const StringSet kOwnHeaders = {"connection", "keep-alive", "transfer-encoding", "expect"};

std::string NameOf(const std::string& line) {
  return str::Lower(str::Trim(str::CGetWord(line, ':')));
}

std::string ValueOf(const std::string& line) {
  return str::Trim(line.substr(line.find(':') + 1));
}

StringVector Pieces(const std::string& text, const std::string& separator) {
  return str::Split<StringVector>(text, separator);
}

}  // namespace

// ---- The connection

void Link::Connect(const axo_net::SockAddr& address) {
  socket_ = socket(address.family(), SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (!socket_ || socket_ >= Events::kCapacity) throw std::runtime_error("Failed to open socket");
  error_ = connect(socket_, address.addr(), address.addrsize()) ? errno : 0;
}

void Link::GetEvents(Events& events, bool sending, bool receiving) const {
  if (!socket_) return;
  const int kinds = (sending || error_ ? Events::Out : 0) | (receiving ? Events::In : 0);
  if (kinds) events.Expect(socket_, kinds);
}

Link::Result Link::Process(const Events& events, std::string& out, std::string& in, size_t room) {
  if (error_ == EINPROGRESS) {
    if (!events.HasOut(socket_)) return Open;
    socklen_t size = sizeof(error_);
    if (getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error_, &size)) error_ = errno;
  }
  if (error_) return error_ == ECONNREFUSED || error_ == ENOENT ? Refused : Unreachable;

  bool unsent = false;
  if (!out.empty()) {
    const ssize_t sent = send(socket_, out.data(), out.size(), MSG_NOSIGNAL);
    if (sent >= 0) out.erase(0, static_cast<size_t>(sent));
    unsent = sent < 0 && errno != EAGAIN;
  }
  // One that answers without wanting the rest is still heard.
  if (room && (unsent || events.HasIn(socket_))) {
    char buffer[kPiece];
    const ssize_t got = recv(socket_, buffer, std::min(room, sizeof(buffer)), 0);
    if (got > 0) {
      in.append(buffer, static_cast<size_t>(got));
      return Open;
    }
    if (!got) return Closed;
    if (errno != EAGAIN) return ReceiveFailed;
  }
  if (unsent && room) return SendFailed;
  if (unsent) out.clear();  // or the loop would spin until there is room to read his end
  return Open;
}

// ---- The request

Relay::Relay(const Binding& binding, MHD_Connection* connection, const char* word)
    : Service(binding, connection), word_(word) {
  if (HasHeader(connection, "Transfer-Encoding")) throw HttpError("length", MHD_HTTP_LENGTH_REQUIRED);
  NeverSendAway();
}

void Relay::Begin(const axo_net::SockAddr& address, const std::string& text) {
  link.Connect(address);
  request = text;
  received_.clear();
}

void Relay::ExpectPump(Events& events) {
  link.GetEvents(events, !request.empty() || !outgoing().empty(), AnswerCapacity() > 0);
}

Link::Result Relay::Pump(const Events& events) {
  if (request.size() < kPiece && !outgoing().empty()) {
    ProcessBody(outgoing());
    request += std::exchange(outgoing(), {});
  }
  auto result = link.Process(events, request, received_, AnswerCapacity());
  if (!in_body_) TakeHead();
  if (in_body_) TakeBody();
  // An answer that is whole goes out in one piece, without waiting for the end of its connection.
  if (trusts_length && length_ && taken_ >= length_) result = Link::Closed;
  if (result == Link::Closed) AnswerSetState(chunked_ && !last_chunk_ ? Failed : Complete);
  if (result == Link::SendFailed || result == Link::ReceiveFailed) AnswerSetState(Failed);
  return result;
}

void Relay::TakeHead() {
  const auto end = received_.find("\r\n\r\n");
  if (end == std::string::npos && received_.size() > kLongestHead) throw Failure();
  if (end == std::string::npos) return;
  std::string head = received_.substr(0, end + 2);
  received_.erase(0, end + 4);
  if (!ProcessHead(head)) return;
  in_body_ = true;
  for (const auto& line : Pieces(head, "\n")) {
    const std::string name = NameOf(line);
    if (name == "transfer-encoding") chunked_ = str::Lower(ValueOf(line)).ends_with("chunked");
    if (name == "content-length") {
      length_ = std::strtoul(ValueOf(line).c_str(), nullptr, 10);
    } else if (!line.empty() && !kOwnHeaders.contains(name)) {
      AnswerAdd(line + "\n");
    }
  }
  AnswerAdd("\n");
}

void Relay::TakeBody() {
  if (!chunked_) {
    taken_ += received_.size();
    return AnswerAdd(std::exchange(received_, {}));
  }
  while (!received_.empty() && !last_chunk_) {
    const size_t size = std::min(chunk_left_, received_.size());
    AnswerAdd(received_.data(), size);
    received_.erase(0, size);
    if ((chunk_left_ -= size)) return;
    const auto end = received_.find("\r\n");
    if (end == std::string::npos && received_.size() > kLongestHead) throw Failure();
    if (end == std::string::npos) return;
    chunk_left_ = std::strtoul(received_.substr(0, end).c_str(), nullptr, 16);
    last_chunk_ = end && !chunk_left_;  // an empty line is the end of the chunk before
    received_.erase(0, end + 2);
  }
  received_.clear();
}

// ---- Headers

std::optional<std::string> HeaderOf(const std::string& head, const std::string& name) {
  std::optional<std::string> value;
  for (const auto& line : Pieces(head, "\n"))
    if (NameOf(line) == str::Lower(name)) value = ValueOf(line);
  return value;
}

std::string ForwardedHeaders(MHD_Connection* connection, const StringSet& left_out) {
  std::vector<std::pair<std::string, std::string>> headers;
  const auto collect = [](void* all, MHD_ValueKind, const char* name, const char* value) {
    static_cast<decltype(headers)*>(all)->emplace_back(name, value ? value : "");
    return MHD_YES;
  };
  MHD_get_connection_values(connection, MHD_HEADER_KIND, collect, &headers);
  std::string lines;
  for (auto& [name, value] : headers) {
    const std::string lower = str::Lower(name);
    if (left_out.contains(lower) || kOwnHeaders.contains(lower)) continue;
    if (lower == "cookie") {
      auto cookies = Pieces(value, ";");
      std::erase_if(cookies, [](const auto& cookie) { return str::CGetWord(cookie, '=').ends_with("ses5"); });
      if ((value = str::Join(cookies, "; ")).empty()) continue;
    }
    lines += name + ": " + value + "\r\n";
  }
  return lines;
}

StringVector Cookies(MHD_Connection* connection, const std::string& name) {
  StringVector values;
  for (auto cookie : Pieces(PanelCookies(Header(connection, "Cookie")), ";"))
    if (str::GetWord(cookie, '=') == name) values.push_back(cookie);
  return values;
}

std::optional<std::string> ReadGrant(const std::string& folder, const std::string& name) {
  if (name.size() > NAME_MAX || name.find('/') != std::string::npos) return {};
  const std::string path = folder + "/" + name;
  const axo_file::Info file(path, axo_file::NoFollow | axo_file::IgnoreMissed);
  if (file.IsMissed() || !file.IsFile()) return {};
  return axo_file::ReadE(path);
}
