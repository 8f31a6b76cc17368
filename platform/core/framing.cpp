#include "framing.h"

#include <tvoapi/body.h>

#include <cstdint>
#include <cstring>

namespace core {
namespace {

constexpr size_t MaxEnvironment = 4 << 20;
constexpr size_t SmallBody = 64 << 10;

std::uint32_t Number(const std::string& data, size_t at) {
  std::uint32_t number;
  std::memcpy(&number, data.data() + at, sizeof(number));
  return number;
}

}  // namespace

Framing::State Framing::Look(const std::string& data) {
  if (!in_body_ && !Environment(data)) return broken_ || data.size() > MaxEnvironment ? Broken : More;
  if (data.size() - next_ >= body_) return Complete;
  return body_ > SmallBody ? Large : More;
}

// Whether the environment is there as a whole.
bool Framing::Environment(const std::string& data) {
  while (!broken_ && data.size() - next_ >= 4) {
    const size_t size = Number(data, next_);
    if (!width_ && size) {
      if (data.size() < 8) return false;
      // The front server's lengths have 8 bytes: the upper half is where the other senders' first name begins.
      width_ = Number(data, 4) ? 4 : 8;
    }
    const size_t width = width_ ? width_ : 4;
    if (size > MaxEnvironment) broken_ = true;
    if (broken_ || data.size() - next_ < width + size) return false;
    next_ += width;
    if (!size) {
      in_body_ = true;
      if (!post_) body_ = 0;
      return true;
    }
    Record(data, next_, size);
    next_ += size;
  }
  return false;
}

void Framing::Record(const std::string& data, size_t start, size_t size) {
  static const std::string length = "CONTENT_LENGTH=";
  if (size > length.size() && !data.compare(start, length.size(), length)) {
    const long long announced = std::atoll(data.substr(start + length.size(), size - length.size()).c_str());
    body_ = announced > 0 ? static_cast<size_t>(announced) : 0;
    // Nobody waits for more than may be sent: the request says so.
    if (body_ > tvo_api::Body::Max) body_ = 0;
  }
  if (!data.compare(start, size, "REQUEST_METHOD=POST")) post_ = true;
}

}  // namespace core
