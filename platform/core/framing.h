#pragma once
#include <cstddef>
#include <string>

namespace core {

/// Tells where a request on a socket ends: records of its environment, an empty one, and as much body as it announces.
/// Nothing of it is taken apart here; that is the request's own business.
class Framing {
 public:
  /// Large: the environment is there, and behind it comes a body that doesn't belong into memory.
  enum State { More, Large, Complete, Broken };

  /// `data` is all that has come so far.
  State Look(const std::string& data);

  bool has_environment() const { return in_body_; }
  // Where the body begins then, and how much of it is announced.
  size_t begin() const { return next_; }
  size_t body() const { return body_; }

 private:
  bool Environment(const std::string& data);
  void Record(const std::string& data, size_t start, size_t size);

  size_t next_ = 0;   // where the next record begins, then the body
  size_t width_ = 0;  // of a record's length, once it is known
  size_t body_ = 0;
  bool post_ = false;
  bool in_body_ = false;
  bool broken_ = false;
};

}  // namespace core
