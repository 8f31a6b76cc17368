/*
 * Wraps a libcurl easy handle for the clients built on it and masks secrets in text meant for the
 * log. A Transfer is reset, given options and takers, and then performed; libcurl calls back into
 * the static hooks, which find their Transfer through the data pointer set beside each callback.
 * What a hook throws is parked in caught_ while the hooks answer with their stop values, and comes
 * out through Rethrow or Caught. So whoever calls Perform has to look at both its code and the
 * parked exception.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>
#include <libaxo/axothread.h>
#include <libaxo/axothread_state.h>
#include <sys/fsuid.h>
#include <sys/socket.h>

#include <cstring>
#include <istream>

namespace axo_rpc {

axo_log::Module logger("rpc", "core");

namespace {

const char LineEnd[] = "\r\n";
const char Authorities[] = "/etc/ssl/certs";
const char AllAuthorities[] = "/etc/ssl/certs/ca-certificates.crt";

// The static lets the first caller do this once while other threads that arrive meanwhile wait.
// Should it throw, the next caller tries again.
void StartUp() {
  static const bool done = [] {
    axo_thread::Init([] {
      axo_crypto::Init();
      curl_global_init(CURL_GLOBAL_ALL);
    });
    return true;
  }();
  static_cast<void>(done);
}

// Finds the words anywhere in the name, whatever its case: "X-Auth-Token" is a secret, and so is
// "author".
bool IsSecret(const std::string& name) {
  if (axo_client::ParamIsHidden(name)) return true;
  const auto lower = str::Lower(name);
  for (const char* word : {"auth", "cookie", "token", "passw", "secret", "signature", "key"})
    if (lower.find(word) != std::string::npos) return true;
  return false;
}

// Where the word begins that ends before `end`.
size_t WordBegin(const std::string& text, size_t end) {
  while (end > 0 && (isalnum(static_cast<unsigned char>(text[end - 1])) || strchr("-_", text[end - 1]))) --end;
  return end;
}

// Answers to a mail server's challenge are bare words, as these are.
bool IsAnswer(const std::string& line) {
  static const str::Enum commands("DATA", "QUIT", "STARTTLS", "PWD", "PASV", "NLST", "LIST", "NOOP", nullptr);
  return line.find(' ') == std::string::npos && !commands.Has(line);
}

void Trace(curl_infotype type, const std::string& piece) {
  // Behind CURLINFO_HEADER_OUT the enum goes on with bodies and TLS records, which stay out of the
  // log.
  if (type > CURLINFO_HEADER_OUT || !logger.Check(axo_log::DEBUG)) return;
  const auto text = str::Trim(piece);
  if (text.empty()) return;
  const bool hidden = type == CURLINFO_HEADER_OUT && IsAnswer(text);
  AXO_DEBUG(logger, "%s", hidden ? "*" : WithoutSecrets(text).c_str());
}

}  // namespace

curl_socket_t OpenSocket(void*, curlsocktype, curl_sockaddr* address) {
  constexpr uid_t nobody = 65534;
  // setfsuid returns the user in force before, which is put back below. The kernel makes the
  // file-system user the owner of a new socket, so the switch has to last only for the call of
  // socket().
  const auto own = static_cast<uid_t>(setfsuid(nobody));  // this thread's
  const int handle = socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  setfsuid(own);
  return handle;
}

Fail::Fail(const std::string& object, const std::string& reason)
    : Error("rpc", object, str::Append(object, reason, ": ")) {}

std::string UrlPart(const std::string& url, CURLUPart part, unsigned flags) {
  const Owner<CURLU, curl_url_cleanup> parts(curl_url());
  char* text = nullptr;
  if (curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), CURLU_GUESS_SCHEME) != CURLUE_OK ||
      curl_url_get(parts.get(), part, &text, flags) != CURLUE_OK)
    return "";
  const Owner<char, curl_free> owner(text);
  return text;
}

std::string WithoutSecrets(const std::string& text) {
  std::string result;
  size_t done = 0;
  const auto hide = [&](size_t begin, const char* ends) {
    result.append(text, done, begin - done) += '*';
    done = std::min(text.find_first_of(ends, begin), text.size());
  };
  for (size_t at = 0; (at = text.find_first_of(":= ", at)) != std::string::npos; at = std::max(at + 1, done)) {
    const size_t begin = WordBegin(text, at);
    const auto word = text.substr(begin, at - begin);
    if (text[at] == ' ') {
      if (word == "PASS" || word == "AUTH") hide(at + 1, LineEnd);
    } else if (text.compare(at, 3, "://") == 0) {
      const size_t host = text.find_first_of("/?# \r\n", at + 3), sign = text.rfind('@', host);
      const size_t colon = text.find(':', at + 3);
      if (sign != std::string::npos && colon < sign) {
        hide(colon + 1, "@");
        // A password may hold an "@" itself: in "joe:a@b@host" hide stops at the first one, and
        // this goes on to the last.
        done = sign;
      }
    } else if (IsSecret(word)) {
      if (text[at] == ':')
        hide(at + 1, LineEnd);
      else if (begin == 0 || strchr("?& '\"", text[begin - 1]))
        hide(at + 1, "&# '\"\r\n");
    }
  }
  return result.append(text, done);
}

struct Transfer::Hooks {
  // What a hook returns, or `stop` when it threw or another one has.
  template <class Result, class Step>
  static Result Guard(Transfer* transfer, Result stop, Step step) {
    if (transfer->caught_) return stop;
    try {
      return step();
    } catch (...) {
      transfer->caught_ = std::current_exception();
      return stop;
    }
  }

  template <Taker Transfer::*Member>
  static size_t Take(char* data, size_t size, size_t count, void* self) {
    const auto transfer = static_cast<Transfer*>(self);
    return Guard(transfer, size_t{CURL_WRITEFUNC_ERROR},
                 [=] { return (transfer->*Member)(data, size * count) ? size * count : CURL_WRITEFUNC_ERROR; });
  }

  static size_t Read(char* buffer, size_t size, size_t count, void* self) {
    const auto transfer = static_cast<Transfer*>(self);
    return Guard(transfer, size_t{CURL_READFUNC_ABORT}, [=]() -> size_t {
      std::istream& in = *transfer->in_;
      // Set before reading, so it tells that libcurl asked for data even if the stream then fails.
      // Ftp::Put deletes the remote half only in this case.
      transfer->has_read_ = true;
      if (in.eof() && !in.bad()) return 0;
      axo_thread::SetStateC("curl_read");
      in.read(buffer, static_cast<std::streamsize>(size * count));
      // Only the stream's end is the upload's end: anything else would store a part as if it were all.
      return in.bad() || (in.fail() && !in.eof()) ? CURL_READFUNC_ABORT : static_cast<size_t>(in.gcount());
    });
  }

  static int Progress(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return Guard(static_cast<Transfer*>(self), 1, [] {
      axo_thread::SetStateC("curl");
      return 0;
    });
  }

  static int Debug(CURL*, curl_infotype type, char* data, size_t size, void* self) {
    // libcurl wants 0 from this hook, so its exception waits until another one answers with a stop
    // value; Progress does so about once a second even when no data flows.
    return Guard(static_cast<Transfer*>(self), 0, [=] {
      Trace(type, std::string(data, size));
      return 0;
    });
  }
};

Transfer::Transfer() {
  StartUp();
  curl_.reset(curl_easy_init());
  if (!curl_) throw Fail("init").set_report();
  Reset();
}

void Transfer::Check(CURLcode code) {
  if (code != CURLE_OK) throw Fail("init", curl_easy_strerror(code)).set_report();
}

void Transfer::Reset() {
  curl_easy_reset(curl_.get());
  caught_ = nullptr;
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_OPENSOCKETFUNCTION, OpenSocket);
  Set(CURLOPT_TCP_KEEPALIVE, 1L);
  Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
  Set(CURLOPT_LOW_SPEED_TIME, Patience);
  Set(CURLOPT_NOPROGRESS, 0L);
  Set(CURLOPT_XFERINFOFUNCTION, Hooks::Progress);
  Set(CURLOPT_XFERINFODATA, this);
  // They are read for each connection. The folder, which libcurl would take, holds every one of them three times.
  if (axo_file::Exists(AllAuthorities)) {
    Set(CURLOPT_CAINFO, AllAuthorities);
    Set(CURLOPT_CAPATH, nullptr);
  }
  // What follows is set only while debug logging is on; options that each transfer needs belong
  // above.
  if (!logger.Check(axo_log::DEBUG)) return;
  Set(CURLOPT_VERBOSE, 1L);
  Set(CURLOPT_DEBUGFUNCTION, Hooks::Debug);
  Set(CURLOPT_DEBUGDATA, this);
}

// CAINFO replaces the system's bundle, so the folder is named again to keep the system's
// authorities beside the given file.
void Transfer::Trust(const std::string& authority) {
  Set(CURLOPT_CAINFO, authority);
  Set(CURLOPT_CAPATH, Authorities);
}

void Transfer::OnHeader(Taker taker) {
  header_ = std::move(taker);
  Set(CURLOPT_HEADERFUNCTION, Hooks::Take<&Transfer::header_>);
  Set(CURLOPT_HEADERDATA, this);
}

void Transfer::OnData(Taker taker) {
  data_ = std::move(taker);
  Set(CURLOPT_WRITEFUNCTION, Hooks::Take<&Transfer::data_>);
  Set(CURLOPT_WRITEDATA, this);
}

// Only a pointer is kept: the stream must live until the transfer has ended.
void Transfer::ReadFrom(std::istream& in) {
  in_ = &in;
  has_read_ = false;
  ExpectSpeed();
  Set(CURLOPT_UPLOAD, 1L);
  Set(CURLOPT_READFUNCTION, Hooks::Read);
  Set(CURLOPT_READDATA, this);
}

CURLcode Transfer::Perform() {
  return curl_easy_perform(curl_.get());
}

void Transfer::Rethrow() {
  // Caught empties caught_, so the exception is thrown once and doesn't stop the hooks of a later
  // Perform.
  if (const auto caught = Caught()) std::rethrow_exception(caught);
}

}  // namespace axo_rpc
