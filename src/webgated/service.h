#pragma once
#include <microhttpd.h>

#include <exception>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "binding.h"
#include "events.h"

class Daemon;

/// Why a request fails: the name of the page that tells the user, and the HTTP status. Without a name it is no error.
class HttpError : public std::exception {
 public:
  HttpError(std::string word, int code) : word_(std::move(word)), code_(code) {}

  explicit operator bool() const { return !word_.empty(); }
  operator std::string() const { return word_; }
  int code() const { return code_; }
  const char* what() const noexcept override { return word_.c_str(); }

 private:
  std::string word_;
  int code_;
};

/// One request that a back end answers. Derived classes bring the back end: they send it the request and hand over what
/// it says; this one keeps the client waiting meanwhile, and passes the answer on as fast as he takes it. At most 64
/// KiB wait in either direction.
///
/// It belongs to the client's connection, to the answer that is being sent, and to the daemon's table of long requests;
/// it ends with the last of them. The binding lives longer.
class Service {
 public:
  Service(const Binding& binding, MHD_Connection* connection);
  virtual ~Service();
  Service(const Service&) = delete;
  Service& operator=(const Service&) = delete;

  /// Takes one variable of the request's environment: "NAME=value".
  virtual void SendEnv(const std::string& variable) = 0;
  /// Registers what the back end waits for.
  virtual void GetEvents(Events& events) = 0;
  /// One step of the back end's work, after the wait. Must not block. An HttpError becomes the request's answer.
  virtual void Process(const Events& events) = 0;
  /// Changes the answer's body on its way to the client. Called with an empty text once, at the end.
  virtual std::string ProcessContent(const std::string& text) { return text; }
  /// What a long request's address says behind its question mark.
  virtual std::string BackRequestSuffix() { return {}; }

  void Init(const std::shared_ptr<Service>& self) { self_ = self; }

  // The client's side.

  /// Takes a part of the request's body; returns how much of it.
  size_t Write(const char* data, size_t size);
  /// Gives a part of the answer's body. When there is none: 0 while the back end works, else how it ended.
  long long Read(char* buffer, size_t max);
  /// Stops the connection until there is something to do for it.
  void Suspend(MHD_Connection* connection);
  /// Lets it go on when there is, and once a second. The end of all time lets it go on in any case.
  void Resume(long long now);
  /// The client has sent everything: begins to answer him if the back end did, or lets him wait.
  MHD_Result RequestComplete(Daemon& daemon, MHD_Connection* connection);

  // The loop's side: nothing once the back end has ended.

  void DaemonGetEvents(Events& events);
  void DaemonProcess(const Events& events);

  /// Ends the request with an error, unless its answer has begun.
  void Fail(const HttpError& error) { error_ = error; }
  const HttpError& error() const { return error_; }
  /// Whether the back end has ended well.
  bool IsGood() const { return code_ < 400 && state_ == Complete; }

 protected:
  /// How the back end has ended; 0 while it works.
  enum State : long long { Complete = MHD_CONTENT_READER_END_OF_STREAM, Failed = MHD_CONTENT_READER_END_WITH_ERROR };

  /// Passes the back end's answer on: perhaps a status line, header lines, an empty line, the body.
  void AnswerAdd(const char* data, size_t size);
  void AnswerAdd(const std::string& text) { AnswerAdd(text.data(), text.size()); }
  void AnswerSetState(long long state);
  /// How much more of the answer there is room for.
  size_t AnswerCapacity() const;
  void AddHeader(const std::string& name, const std::string& value);
  /// Describes the request through SendEnv, as CGI does. The url has no slash at its start.
  void SendHttpEnv(MHD_Connection* connection, const std::string& method, const std::string& url);

  /// Nothing changes the answer's body on its way: the length that the back end tells holds.
  void KeepLength() { keeps_length_ = true; }
  /// The back end wants no more of what the client sends; the client may send it all the same.
  void IgnoreBody();

  /// The client waits as long as it takes, and is not told to come back.
  void NeverSendAway() { callback_.clear(); }
  bool IsRequestComplete() const { return complete_; }

  const Binding& binding() const { return binding_; }
  /// What the client has sent and the back end has not taken yet.
  std::string& outgoing() { return outgoing_; }

 private:
  static MHD_Result KeyValueIterator(void* service, MHD_ValueKind kind, const char* name, const char* value);
  void SendTlsEnv(MHD_Connection* connection);

  long long NextLook() const;
  void ParseHead(char c);
  void EndHeadLine();
  MHD_Result Answer(MHD_Connection* connection);
  std::unique_ptr<MHD_Response, decltype(&MHD_destroy_response)> Stream(MHD_Connection* connection);
  MHD_Result Timeout(MHD_Connection* connection, const std::string& url);

  const Binding& binding_;
  std::weak_ptr<Service> self_;

  std::string outgoing_;
  bool complete_ = false;  // the client has sent everything
  bool ignore_body_ = false;
  long long taken_at_ = Events::CurrentTime();  // when we had room for a part of it for the last time

  // The answer. Its head is read line by line.
  int status_ = 0;  // what the client gets, once the head is there
  int code_ = MHD_HTTP_OK;
  std::vector<std::pair<std::string, std::string>> headers_;
  std::string header_name_, header_value_;
  bool at_name_ = true;
  bool keeps_length_ = false;
  std::string answer_;
  long long state_ = 0;
  HttpError error_{"", MHD_HTTP_INTERNAL_SERVER_ERROR};

  MHD_Connection* suspended_ = nullptr;
  long long resume_at_ = 0;
  long long deadline_ = 0;  // then the client is told where to come back to
  std::string callback_;    // how: "error", "java", or the name of a function; none waits for ever
};
