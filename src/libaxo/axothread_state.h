#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axotypes.h>

#include <cstdint>
#include <string>

namespace axo_date {
class AccurateDateTime;
}

/// What a thread does now, and how another one stops it.
///
/// A thread that registers under an id names each of its steps. Every step that can take long, all over the libraries,
/// begins with such a word; a thread that FailIt has marked stops there with Aborted. It does not while it passes an
/// exception on, nor inside a NoFail.
namespace axo_thread {

/// An error of type "request_failed": somebody asked this thread to stop.
class Aborted : public axo_err::Error {
 public:
  Aborted() : Error("request_failed") {}
};

/// What was known of a thread at one moment.
class State {
 public:
  axo_date::AccurateDateTime Started() const;
  axo_date::AccurateDateTime Changed() const;  // when it took up its current step
  const std::string& Word() const { return word_; }
  bool Failed() const { return failed_; }     // it was asked to stop
  bool MayFail() const { return may_fail_; }  // it would stop now
  const StringMap& Info() const { return info_; }

  std::string GetInfo(const std::string& name) const;
  /// Sets the item here and in the calling thread.
  void SetInfo(const std::string& name, const std::string& value);

 private:
  friend State GetState(const std::string& id);
  std::int64_t started_ = 0;  // nanoseconds since the epoch
  std::int64_t changed_ = 0;
  std::string word_;
  bool failed_ = false;
  bool may_fail_ = false;
  StringMap info_;
};

/// Registers the calling thread. When the id is taken the thread stays unregistered, and all of this passes it by.
void InitState(const std::string& id, const std::string& word);

/// Name the next step. The text for the first one must stay for as long as the thread runs, as a literal does.
void SetStateC(const char* word);
void SetStateS(const std::string& word);
/// Names a step that nothing may cut short, nor any after it.
void SetFailState(const std::string& word);
void SetNoFail();

/// Lets a scope finish in a thread that was asked to stop: undoing, cleaning up, telling about an error.
class NoFail {
 public:
  NoFail();
  ~NoFail();
  NoFail(const NoFail&) = delete;
  NoFail& operator=(const NoFail&) = delete;

 private:
  bool before_;
};

/// Asks a thread to stop.
void FailIt(const std::string& id);
/// Asks the calling thread. Of all this, a signal's handler may only do that.
void FailSelf() noexcept;

/// The word is "finished" when no such thread runs.
State GetState(const std::string& id);

/// Items of the calling thread, such as the user for whom it works.
std::string GetInfo(const std::string& name);
void SetInfo(const std::string& name, const std::string& value);

}  // namespace axo_thread
