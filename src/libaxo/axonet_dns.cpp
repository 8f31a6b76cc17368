/*
 * Sends one DNS question over TCP and turns the answers into text records. GetDomainRecords builds
 * the query with Question, then hands each message to one Answers object, which appends to the
 * caller's list until an SOA record tells it to stop. Answers makes a fresh Cache for every
 * message, since a compressed name points to a place in its own message, and gives the data of
 * each record a Reader that ends where the record does. A read beyond such an end throws Fail and
 * so ends the query. From message to message only the sum of text and the mark for the first SOA
 * are kept.
 */
#include "libaxo/axonet_dns.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <ctime>
#include <map>
#include <string_view>

#include "libaxo/axolog.h"
#include "libaxo/axonet_host.h"
#include "libaxo/axostr.h"
#include "libaxo/axostr_codec.h"
#include "libaxo/axostr_random.h"

namespace axo_net {
namespace {

axo_log::Module logger("libaxo", "core");

using Clock = std::chrono::steady_clock;
constexpr std::chrono::minutes Patience(1);  // with a server that trickles: for a message, and for an SOA record

// Two bytes each for the id, the flags and four counts; questions and records start behind them.
constexpr std::size_t HeaderSize = 12;
constexpr std::size_t LongestName = 255;
constexpr std::size_t LongestLabel = 63;
// GetCached and ReadLabels call each other once per pointer, so this bounds the depth of the stack
// as well.
constexpr int MostJumps = 128;                            // of one name, from pointer to pointer
constexpr std::size_t MostText = std::size_t{256} << 20;  // of all answers: a zone of some million records

class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("dns", object) { set_report(); }
};

std::string NameRecordType(int number) {
  static const std::map<int, const char*> names = {
      {1, "A"},      {2, "NS"},          {5, "CNAME"},  {6, "SOA"},   {12, "PTR"},     {15, "MX"},   {16, "TXT"},
      {28, "AAAA"},  {33, "SRV"},        {39, "DNAME"}, {43, "DS"},   {46, "RRSIG"},   {47, "NSEC"}, {48, "DNSKEY"},
      {50, "NSEC3"}, {51, "NSEC3PARAM"}, {252, "AXFR"}, {257, "CAA"}, {65401, "ALIAS"}};
  const auto found = names.find(number);
  return found == names.end() ? "" : found->second;
}

/// Reads a message, or a part of it, from front to back, and nothing beyond its end.
class Reader {
 public:
  // Both bounds count from the start of the whole message, so at() is the same offset that
  // pointers and the Cache use, even in a Reader for the data of one record.
  Reader(std::string_view message, std::size_t begin, std::size_t end) : message_(message), at_(begin), end_(end) {
    if (begin > end || end > message.size()) throw Fail("packet");
  }

  std::size_t at() const { return at_; }
  std::size_t Left() const { return end_ - at_; }

  std::string_view Bytes(std::size_t size) {
    // Compared with what is left, not added to at_ first, so no size can overflow. As at_ never
    // passes end_, Left() can't wrap around.
    if (size > Left()) throw Fail("packet");
    at_ += size;
    return message_.substr(at_ - size, size);
  }
  std::string Rest() { return std::string(Bytes(Left())); }

  // Most significant byte first, four bytes at most: 0x01 0x2C gives 1 << 8 | 44 = 300. The loop
  // variable is unsigned, or bytes from 0x80 up would count as negative.
  std::uint32_t Number(int bytes) {
    std::uint32_t number = 0;
    for (const unsigned char byte : Bytes(bytes)) number = number << 8 | byte;
    return number;
  }
  /// The same in decimal, with a blank behind it.
  std::string Word(int bytes) { return str::Str(static_cast<long>(Number(bytes))) + " "; }

  /// A pointer stands for the rest of a name that is written elsewhere in the message.
  bool AtPointer() const { return Left() > 0 && (message_[at_] & 0xC0) == 0xC0; }

 private:
  std::string_view message_;
  std::size_t at_;
  std::size_t end_;
};

/// The names of one message, each decoded once.
class Cache {
 public:
  explicit Cache(std::string_view packet) : packet_(packet) {}

  // Moves the reader past the name as it is written here: two bytes for a pointer, else the labels
  // up to a zero byte or through the first pointer.
  std::string Get(Reader& reader) {
    if (reader.AtPointer()) return GetCached(reader, 0);
    // The reference stays valid while ReadLabels adds other places, because a std::map doesn't
    // move its elements.
    auto& name = names_[reader.at()];
    // An earlier name may have pointed ahead to this place and filled it. The labels are read
    // again to move the reader, and as ReadLabels appends, the text would double without this.
    name.clear();
    ReadLabels(reader, name, 0);
    return name;
  }

 private:
  // A place that is still being decoded is in the map already: who comes back to it gets what is there, and ends.
  std::string GetCached(Reader& reader, int jumps) {
    // The top two bits only mark the pointer, the other 14 are an offset in the message: 0xC00C
    // leads to 12, right behind the header.
    const std::size_t target = reader.Number(2) & 0x3FFF;
    if (target >= packet_.size() || jumps > MostJumps) throw Fail("packet");
    const auto [place, fresh] = names_.try_emplace(target);
    if (fresh) {
      Reader there(packet_, target, packet_.size());
      ReadLabels(there, place->second, jumps);
    }
    return place->second;
  }

  // Appends labels, each with a dot, until a zero byte or a pointer, which is the last part of a
  // name.
  void ReadLabels(Reader& reader, std::string& name, int jumps) {
    while (!reader.AtPointer()) {
      const auto size = reader.Number(1);
      if (size == 0) {
        // The root has no labels, yet its text must end in a dot too.
        if (name.empty()) name = ".";
        return;
      }
      name.append(reader.Bytes(size)).append(".");
      if (name.size() > LongestName) throw Fail("packet");
    }
    // With a label "a" at 12 and then a pointer back to 12, the map holds "a." by now, so the name
    // becomes "a.a." and the loop ends.
    name += GetCached(reader, jumps + 1);
    if (name.size() > LongestName) throw Fail("packet");
  }

  std::string_view packet_;
  std::map<std::size_t, std::string> names_;
};

// inet_ntop isn't told how many bytes it may read: callers must pass 4 for AF_INET and 16 for
// AF_INET6, as ReadValue does.
std::string Address(int family, std::string_view bytes) {
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(family, bytes.data(), text, sizeof text) ? text : "";
}

// 14 digits, as zone files have it.
std::string time_convert(std::uint32_t seconds) {
  // Seconds since 1970, shown in UTC: 86400 gives 19700102000000.
  const time_t time = seconds;
  tm parts;
  gmtime_r(&time, &parts);
  char text[32];
  return std::string(text, strftime(text, sizeof text, "%Y%m%d%H%M%S", &parts));
}

// The data is a row of strings, each behind a length byte, and they are joined with nothing in
// between: 2 "ab" 1 "c" gives "abc".
std::string TxtValue(Reader& data) {
  std::string value;
  while (data.Left() > 0) {
    const auto size = data.Number(1);
    // A length beyond the data ends the value with what was gathered so far; Bytes would throw and
    // end the whole query.
    if (size > data.Left()) break;
    value += data.Bytes(size);
  }
  return value;
}

// Takes the fields in the order of the wire, as each read moves the data on. The signature has no
// length of its own: it is all that remains behind the signer.
std::string RrsigValue(Reader& data, Cache& names) {
  std::string value = NameRecordType(data.Number(2)) + " ";
  for (const int size : {1, 1, 4}) value += data.Word(size);  // algorithm, labels, original TTL
  value += time_convert(data.Number(4)) + " ";
  value += time_convert(data.Number(4)) + " ";
  value += data.Word(2);  // key tag
  std::string signer = names.Get(data);
  if (!str::EndsWith(signer, ".")) signer += ".";
  return value + signer + " " + str::base64::Encode(data.Rest());
}

std::string CaaValue(Reader& data) {
  const std::string flags = data.Word(1);
  const std::size_t size = data.Number(1);
  // A tag length beyond the data is cut to what is left, and the value is empty then.
  const std::string tag(data.Bytes(std::min(size, data.Left())));
  std::string value = data.Rest();
  // Text with an escaped semicolon is taken as escaped throughout; another pass would put a second
  // backslash before it.
  if (value.find("\\;") == std::string::npos) str::inpl::Replace(value, ";", "\\;");
  // Text with a quote at either end, or shorter than two characters, stays as it is.
  if (value.size() > 1 && value.front() != '"' && value.back() != '"') value = '"' + value + '"';
  return flags + tag + " " + value;
}

// False for a type that has no text form here.
bool ReadValue(DomainRecord& record, Reader& data, Cache& names) {
  std::string& value = record.value;
  switch (static_cast<DomainRecordType>(record.type)) {
    case DomainRecordType::A:
      value = Address(AF_INET, data.Bytes(4));
      return true;
    case DomainRecordType::Aaaa:
      value = Address(AF_INET6, data.Bytes(16));
      return true;
    case DomainRecordType::Mx:
      // Behind the priority an MX record holds just a name, like the types below.
      record.priority = static_cast<std::uint16_t>(data.Number(2));
      [[fallthrough]];
    case DomainRecordType::Ns:
    case DomainRecordType::Cname:
    case DomainRecordType::Ptr:
    case DomainRecordType::Dname:
    case DomainRecordType::Alias:
      value = names.Get(data);
      return true;
    case DomainRecordType::Txt:
      value = TxtValue(data);
      return true;
    case DomainRecordType::Srv:
      record.priority = static_cast<std::uint16_t>(data.Number(2));
      // One read per statement: the operands of + may be evaluated in any order, and weight and
      // port could change places.
      value = data.Word(2);   // weight
      value += data.Word(2);  // port
      value += names.Get(data);
      return true;
    case DomainRecordType::Soa:
      value = names.Get(data) + " ";
      value += names.Get(data);
      // Serial, refresh, retry, expire and minimum TTL.
      for (int i = 0; i < 5; ++i) value += " " + str::Str(static_cast<long>(data.Number(4)));
      return true;
    case DomainRecordType::Ds:
      for (const int size : {2, 1, 1}) value += data.Word(size);  // key tag, algorithm, digest type
      value += str::hex::Encode(data.Rest());
      return true;
    case DomainRecordType::Dnskey:
      for (const int size : {2, 1, 1}) value += data.Word(size);  // flags, protocol, algorithm
      value += str::base64::Encode(data.Rest());
      return true;
    case DomainRecordType::Rrsig:
      value = RrsigValue(data, names);
      return true;
    case DomainRecordType::Nsec3param: {
      for (const int size : {1, 1, 2}) value += data.Word(size);  // hash algorithm, flags, iterations
      // The salt stands behind its own length byte.
      const auto size = data.Number(1);
      value += str::hex::Encode(std::string(data.Bytes(size)));
      return true;
    }
    case DomainRecordType::Caa:
      value = CaaValue(data);
      return true;
    default:
      return false;
  }
}

/// Gathers the records of all answers to one query.
class Answers {
 public:
  Answers(DomainRecordType asked, std::list<DomainRecord>& records) : asked_(asked), records_(records) {}

  /// True when nothing more is to come.
  bool Read(std::string_view message) {
    Count(sizeof(DomainRecord) + message.size());  // also one without records, or a server could go on for ever
    Cache names(message);
    Reader reader(message, HeaderSize, message.size());
    // Starts behind the id and the flags, so the first two counts are those of questions and
    // answers. The two behind them are not read, and neither are the records they count.
    Reader counts(message, 4, HeaderSize);
    for (auto questions = counts.Number(2); questions > 0; --questions) {
      // Questions are read only to get past them: a name, then two bytes each for type and class.
      names.Get(reader);
      reader.Bytes(4);
    }
    auto count = counts.Number(2);
    AXO_DEBUG(logger, "Recieved %d records", static_cast<int>(count));
    for (; count > 0; --count) {
      DomainRecord record;
      record.name = names.Get(reader);
      record.type = static_cast<std::uint16_t>(reader.Number(2));
      reader.Bytes(2);
      record.ttl = reader.Number(4);
      const auto size = reader.Number(2);
      // The value is read through a Reader of its own while the outer one steps over the declared
      // size. So data that is left unread, or a type without text form, can't shift the next
      // record.
      Reader data(message, reader.at(), reader.at() + size);
      reader.Bytes(size);
      AXO_DEBUG(logger, "rr '%s' type %d (%s)", record.name.c_str(), record.type, record.stype().c_str());
      if (Take(record, data, names)) return true;
    }
    return false;
  }

 private:
  // True ends the query. A transfer of SOA, NS, A, SOA appends three records: the first SOA sets
  // started_, the second ends it and is left out. If an SOA was asked for, the first one is
  // appended and ends it at once.
  bool Take(DomainRecord& record, Reader& data, Cache& names) {
    const auto type = static_cast<DomainRecordType>(record.type);
    const bool soa = type == DomainRecordType::Soa;
    if (soa && started_) return true;
    // Passed over without the warning that unknown types get.
    if (type == DomainRecordType::Nsec || type == DomainRecordType::Nsec3) return false;
    if (!ReadValue(record, data, names)) {
      AXO_LOG(logger, WARNING, "DTest: parsing unknown record");
      return false;
    }
    // A few bytes of an answer can stand for long names: a server must not fill this one's memory.
    Count(sizeof record + record.name.size() + record.value.size());
    records_.push_back(std::move(record));
    started_ = started_ || soa;
    return soa && asked_ == DomainRecordType::Soa;
  }

  void Count(std::size_t size) {
    text_ += size;
    if (text_ > MostText) throw Fail("packet");
  }

  const DomainRecordType asked_;
  std::list<DomainRecord>& records_;
  bool started_ = false;  // the first SOA was met
  std::size_t text_ = 0;
};

// High byte first: 300 goes out as 1 and 44. Only the low 16 bits are written.
void PutNumber(std::string& message, unsigned number) {
  message += static_cast<char>(number >> 8);
  message += static_cast<char>(number);
}

// Empty when the name can't be asked for.
std::string Question(std::string domain, DomainRecordType type) {
  // Each label goes behind its length: example.org becomes 7 "example" 3 "org" 0, followed by type
  // and class.
  std::string question;
  while (!domain.empty()) {
    const std::string label = str::GetWord(domain, '.');
    // An empty label anywhere else would write a zero length, which ends the name too early.
    if (label.empty() && domain.empty() && question.empty()) break;  // "." is the root
    // The top two bits of a length byte mark pointers, which leaves six for the length: 63 is the
    // largest.
    if (label.empty() || label.size() > LongestLabel) return "";
    question += static_cast<char>(label.size()) + label;
  }
  question += '\0';
  // Measured with length bytes and closing zero, but before type and class are added.
  if (question.size() > LongestName) return "";
  PutNumber(question, static_cast<unsigned>(type));
  PutNumber(question, 1);  // Internet
  return question;
}

}  // namespace

std::string DomainRecord::stype() const {
  return NameRecordType(type);
}

// A stream may hand over fewer bytes than asked for, hence the loop. The time limit of the socket,
// where one is set, ends the wait for a silent peer, and Patience the one for a peer that sends a
// byte now and then. Size 0 succeeds without reading.
bool Receive(const ResHandle& socket, void* buffer, std::size_t size) {
  auto* to = static_cast<char*>(buffer);
  const auto end = Clock::now() + Patience;
  while (size > 0) {
    if (Clock::now() > end) return false;
    const auto got = recv(socket, to, size, 0);
    // A signal is no failure, but the clock is looked at again before the next try.
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    to += got;
    size -= got;
  }
  return true;
}

bool GetDomainRecords(const std::string& ip, const std::string& domain, DomainRecordType type,
                      std::list<DomainRecord>& records, const std::string& source) {
  AXO_LOG(logger, TRACE, "%s ip = '%s', domain = '%s', type = %d, sourse = '%s'", __func__, ip.c_str(), domain.c_str(),
          static_cast<int>(type), source.c_str());
  const SockAddr server(ip, 53);
  const ResHandle socket = ::socket(server.family(), SOCK_STREAM | SOCK_CLOEXEC, 0);
  if (!socket) return false;
  if (!source.empty()) {
    // Port 0 lets the system choose one. The bind must come before connect, which would otherwise
    // pick the address itself.
    const SockAddr own(source, 0);
    if (bind(socket, own.addr(), own.addrsize()) != 0) return false;
  }
  const std::string question = Question(domain, type);
  if (question.empty()) {
    AXO_LOG(logger, WARNING, "'%s' can't be the name of a domain", domain.c_str());
    return false;
  }
  const timeval patience{5, 0};
  for (const int direction : {SO_SNDTIMEO, SO_RCVTIMEO})  // the first bounds the connection too
    setsockopt(socket, SOL_SOCKET, direction, &patience, sizeof patience);
  if (connect(socket, server.addr(), server.addrsize()) != 0) return false;

  const std::string id = str::Random(2);
  std::string message;
  // Over TCP a message stands behind its length, which doesn't count its own two bytes:
  // example.org gives 12 + 13 + 4 = 29.
  PutNumber(message, static_cast<unsigned>(HeaderSize + question.size()));
  // Flags of zero make it a plain query without a wish for recursion; of the four counts only that
  // of questions is 1. The explicit 10 is needed because the text holds zero bytes.
  message += id + std::string("\0\0\0\1\0\0\0\0\0\0", 10) + question;
  // Without MSG_NOSIGNAL a connection closed by the server would raise SIGPIPE, which by default
  // ends the process.
  if (send(socket, message.data(), message.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(message.size())) return false;
  AXO_LOG(logger, EXT, "DNS request sent");

  Answers answers(type, records);
  const auto end = Clock::now() + Patience;
  // Only an SOA query has a limit for the whole, as a zone may take long. The others go on until
  // Read meets a closing SOA, Receive gives up or something throws.
  while (type != DomainRecordType::Soa || Clock::now() < end) {
    unsigned char size[2];
    if (!Receive(socket, size, sizeof size)) return false;
    // At most 65535 bytes. Length 0 passes Receive and fails the check of the header.
    message.resize(size[0] << 8 | size[1]);
    if (!Receive(socket, message.data(), message.size())) return false;
    AXO_LOG(logger, EXT, "DNS got answer");
    // The size comes first, so that bytes 2 and 3 exist. The bit 0x80 tells an answer from a
    // query, and the low four bits of byte 3 are the response code, 0 for success.
    const bool answer = message.size() >= HeaderSize && message.starts_with(id) && message[2] & 0x80;
    if (!answer || (message[3] & 0x0F) != 0) return false;
    if (answers.Read(message)) return true;
  }
  return false;
}

}  // namespace axo_net
