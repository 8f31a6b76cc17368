#include <core/services/loaded_units.h>
#include <libaxo/axoerr.h>
#include <libaxo/reshandle.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <utility>

// The protocol is D-Bus, without its daemon in between. Numbers are in the machine's own order.
namespace tvopriv_services_linux {
namespace {

constexpr sockaddr_un Systemd = {AF_UNIX, "/run/systemd/private"};
constexpr timeval Patience = {25, 0};
constexpr char Order = __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__ ? 'l' : 'B';
constexpr char Call = 1, Reply = 2, Refusal = 3;
constexpr std::uint32_t LongestReply = 64 << 20;

// ---- Writing

void Align(std::string& message, size_t unit) {
  message.resize((message.size() + unit - 1) / unit * unit);
}

void Add(std::string& message, std::uint32_t number) {
  Align(message, sizeof number);
  message.append(reinterpret_cast<const char*>(&number), sizeof number);
}

/// A field of a message's head, whose value is a text.
void Add(std::string& fields, char field, char type, const std::string& text) {
  Align(fields, 8);
  fields += {field, 1, type, 0};
  Add(fields, static_cast<std::uint32_t>(text.size()));
  fields += text + '\0';
}

std::string Question() {
  std::string fields;
  Add(fields, 1, 'o', "/org/freedesktop/systemd1");
  Add(fields, 2, 's', "org.freedesktop.systemd1.Manager");
  Add(fields, 3, 's', "ListUnits");
  std::string message = {Order, Call, 0, 1};
  for (const std::uint32_t number : {std::uint32_t{0}, std::uint32_t{1}, static_cast<std::uint32_t>(fields.size())})
    Add(message, number);  // no body, the first message
  message += fields;
  Align(message, 8);
  return message;
}

void Send(const ResHandle& socket, const std::string& text) {
  if (send(socket, text.data(), text.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(text.size()))
    throw axo_err::System("send", errno);
}

// ---- Reading

std::string Receive(const ResHandle& socket, size_t size) {
  std::string text(size, '\0');
  for (size_t got = 0; got < size;) {
    const ssize_t more = recv(socket, text.data() + got, size - got, MSG_WAITALL);
    if (more < 0 && errno == EINTR) continue;
    if (more <= 0) throw axo_err::System("recv", more == 0 ? ECONNRESET : errno);
    got += more;
  }
  return text;
}

std::string ReceiveLine(const ResHandle& socket) {
  std::string line;
  while (!line.ends_with("\r\n")) line += Receive(socket, 1);
  return line;
}

class Reader {
 public:
  explicit Reader(const std::string& text) : text_(text) {}

  bool AtEnd() const { return at_ >= text_.size(); }
  void Align(size_t unit) { at_ = (at_ + unit - 1) / unit * unit; }
  std::uint32_t Number() {
    Align(4);
    std::uint32_t number = 0;
    std::memcpy(&number, Take(sizeof number), sizeof number);
    return number;
  }
  std::string Text() {
    const std::uint32_t size = Number();
    return {Take(size + size_t{1}), size};
  }

 private:
  const char* Take(size_t size) {
    if (at_ > text_.size() || size > text_.size() - at_) throw axo_err::Error("systemd", "answer");
    return text_.data() + std::exchange(at_, at_ + size);
  }

  const std::string& text_;
  size_t at_ = 0;
};

/// The body of the answer. News that systemd sends to everybody may come before it.
std::string Answer(const ResHandle& socket) {
  for (;;) {
    const std::string head = Receive(socket, 16);
    Reader numbers(head);
    numbers.Number();
    const std::uint32_t body = numbers.Number();
    numbers.Number();
    const std::uint32_t fields = numbers.Number();
    if (body > LongestReply || fields > LongestReply) throw axo_err::Error("systemd", "answer");
    Receive(socket, (fields + 7) / 8 * 8);
    std::string text = Receive(socket, body);
    if (head[1] == Refusal) throw axo_err::Error("systemd", "refused", Reader(text).Text());
    if (head[1] == Reply) return text;
  }
}

}  // namespace

std::vector<LoadedUnit> GetLoadedUnits() {
  const ResHandle socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  for (const int way : {SO_RCVTIMEO, SO_SNDTIMEO}) setsockopt(socket, SOL_SOCKET, way, &Patience, sizeof Patience);
  if (connect(socket, reinterpret_cast<const sockaddr*>(&Systemd), sizeof Systemd) != 0)
    throw axo_err::System("connect", errno);
  // "30" is root's number, as text in hexadecimal. A question that came with the greeting would stay unread.
  Send(socket, std::string(1, '\0') + "AUTH EXTERNAL 30\r\nBEGIN\r\n");
  if (const std::string line = ReceiveLine(socket); !line.starts_with("OK "))
    throw axo_err::Error("systemd", "refused", line);
  Send(socket, Question());

  const std::string answer = Answer(socket);
  Reader reader(answer);
  std::vector<LoadedUnit> units;
  for (reader.Number(), reader.Align(8); !reader.AtEnd(); reader.Align(8)) {
    LoadedUnit& unit = units.emplace_back();
    unit.name = reader.Text();
    reader.Text();  // the description
    for (std::string* word : {&unit.load, &unit.active, &unit.sub}) *word = reader.Text();
    for (int path = 0; path < 2; ++path) reader.Text();  // whom it follows, and its own
    reader.Number();
    for (int job = 0; job < 2; ++job) reader.Text();
  }
  return units;
}

}  // namespace tvopriv_services_linux
