#include "framing.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace core {
namespace {

constexpr size_t MaxEnvironment = 4 << 20;
constexpr size_t MaxBody = 512 << 20;

std::uint32_t Number(const std::string& data, size_t at) {
  std::uint32_t number;
  std::memcpy(&number, data.data() + at, sizeof(number));
  return number;
}

}  // namespace

Framing::State Framing::Look(const std::string& data, bool closed) {
  if (!in_body_ && !Environment(data)) return broken_ || closed || data.size() > MaxEnvironment ? Broken : More;
  // A body that ends early is the sender's last word; who reads it says so.
  return closed || data.size() - next_ >= body_ ? Complete : More;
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
    if (body_ > MaxBody) broken_ = true;
  }
  if (!data.compare(start, size, "REQUEST_METHOD=POST")) post_ = true;
}

}  // namespace core
