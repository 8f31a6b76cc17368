#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <chrono>
#include <concepts>
#include <cstddef>
#include <iosfwd>
#include <memory>
#include <string>

namespace axo_err {

/// A panel elsewhere has been unavailable for longer than the client waits.
class UnavailableTimeout : public Error {
 public:
  UnavailableTimeout() : Error("Remote operation timeout") {}
};

}  // namespace axo_err

// How any program calls a panel function: on a panel of this machine (Local) or of another one (Remote).
namespace axo_client {

/// A client's own failure: the panel can't be reached, is locked, or answers with something that is no answer.
class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object);
  Fail(const std::string& object, const std::string& value);
};

/// A panel's answer.
class Result {
 public:
  /// An answer that holds an error throws it, with the whole error document. With `relocalize` its texts are left out,
  /// so that the one who shows it makes them in his own language. With `waitLocked` a refused request is not thrown but
  /// aborted, to be sent again.
  Result(const axo_xml::Xml& answer, bool relocalize, bool waitLocked);

  /// The answer document.
  axo_xml::Xml xml;

  /// The rows of a list.
  axo_xml::XPath elems() const;
  /// Text of the first element of that name below the root, or an empty text.
  std::string value(const std::string& name) const;
  /// Whether the function reports success; one that only reads doesn't.
  bool is_ok() const;
  bool is_aborted() const { return aborted_; }

 private:
  bool aborted_ = false;
};

/// What both ways to a panel have in common. A query is written like a page's address: "func=user.edit&elid=bob".
/// The language of the thread and the output format XML are added when it names none.
class Client {
 public:
  virtual ~Client() = default;

  /// Parameters for every later query; AddParams takes them ready for an address.
  void AddParams(const std::string& text);
  void AddParam(const std::string& name, const std::string& value);
  void ClearParams();

  /// Leaves the texts of thrown errors to the one who shows them.
  Client& Relocalize(bool flag);
  /// Waits while the panel is locked, instead of failing.
  Client& WaitLocked(bool flag);
  /// How long a remote panel may answer "unavailable"; 0 means for ever.
  Client& UnavailableTimeout(int seconds);

  /// Calls the function and returns its answer. An error answer is thrown as axo_err::Error.
  Result Query(const std::string& query);
  /// Puts the arguments in place of the "?" marks, from the left, encoded.
  Result Query(const std::string& pattern, const StringList& args);
  template <std::convertible_to<std::string>... Args>
  requires(sizeof...(Args) > 0) Result Query(const std::string& pattern, const Args&... args) {
    return Query(pattern, StringList{std::string(args)...});
  }
  /// Adds the parameters, encoded.
  Result Query(const std::string& query, const StringMap& params);

  /// Ends the panel's process and waits until a new one answers.
  void Restart();

  /// Sends a finished query text and reads the answer.
  virtual Result DoQuery(const std::string& query) = 0;

 protected:
  bool relocalize_ = false;
  bool wait_locked_ = false;
  int unavailable_timeout_ = 0;

 private:
  std::string params_;
};

/// A panel of this machine, reached as its administrator over its socket. It is started when it doesn't run.
class Local : public Client {
 public:
  /// `caller` is what the panel sees as the address of the one who asks.
  Local(const std::string& manager, const std::string& caller);
  Result DoQuery(const std::string& query) override;

 private:
  std::string manager_;
  std::string caller_;
};

class Peer;

/// A panel of another machine, reached over HTTPS at the address of its pages: "https://host:1500/panvera".
///
/// Its certificate is signed by a known authority, or it is known by its key, as with SSH: the first contact writes
/// down in etc/known_panels how it proves who it is, and a panel that can't do so any more is refused with Fail
/// "peer_key".
class Remote : public Client {
 public:
  explicit Remote(const std::string& url);
  /// How many seconds one query may take; 0 means for ever.
  Remote& SetTimeout(unsigned long seconds);
  /// How large an answer may be, 16 MiB at first: as a document it takes thirty times as much. A larger one throws Fail
  /// "bad_response".
  Remote& SetMaxSize(size_t bytes);
  std::string url() const { return url_; }
  Result DoQuery(const std::string& query) override;

 private:
  std::string Fetch(const std::string& query, std::chrono::steady_clock::time_point began, Peer& peer) const;

  std::string url_;
  unsigned long timeout_ = 0;
  size_t max_size_ = 16 << 20;
};

/// One request on a panel's socket. First its environment, then its body, then RequestComplete, then the answer.
class Protocol {
 public:
  Protocol();
  ~Protocol();
  Protocol(const Protocol&) = delete;

  void set_in(std::unique_ptr<std::istream> stream);
  void set_out(std::unique_ptr<std::ostream> stream);

  /// Sends raw bytes. Throws Fail("write").
  void SendData(const char* data, size_t size);
  /// Sends "NAME=value"; an empty text ends the environment.
  void SendEnv(const std::string& entry);
  /// Sends a piece of the body.
  void SendRequest(const char* data, size_t size);
  /// Lets the panel know that nothing more comes. The answer can be read from here on.
  void RequestComplete();
  /// Reads a piece of the answer; 0 is its end.
  size_t GetAnswer(char* buffer, size_t size);
  /// Reads all that is left of it.
  std::string GetAnswer();
  /// A whole request: sends the query as a form, and returns the answer. `caller` is what the panel sees as the address
  /// of the one who asks.
  std::string Ask(const std::string& query, const std::string& caller);

  /// The other side: reads what SendEnv wrote. An empty text ends the environment. Throws Fail("get_env").
  std::string GetEnv();

 private:
  bool env_sent_ = false;
  std::unique_ptr<std::istream> in_;
  std::unique_ptr<std::ostream> out_;
};

/// Connects to a panel of this machine, which is started when it doesn't run: to its administrator's socket with
/// `internal`, else to the one for forwarded requests. Throws Fail "locked" while it must not be started, and "open"
/// when it doesn't come up.
std::unique_ptr<Protocol> Connect(const std::string& manager, bool internal);

/// Whether a panel of that name is installed.
bool ManagerRegistered(const std::string& name);

/// The language of the calling thread's queries. A non-empty argument sets it; the former one is returned.
std::string DefaultLang(const std::string& lang = {});

// Parameters whose values no log may show.
void ParamHide(const std::string& name);
bool ParamIsHidden(const std::string& name);
/// The same for one with this value. A login session's id is hidden under whatever name: who has it has the session.
bool ParamIsHidden(const std::string& name, const std::string& value);
/// Whether a query's "value" is that of a field or setting of such a name.
bool ValueIsHidden(const std::string& query);
/// A document's text with "*" for such values.
std::string MaskedText(const axo_xml::Xml& xml);

}  // namespace axo_client
