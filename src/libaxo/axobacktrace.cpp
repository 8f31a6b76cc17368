/*
 * Records the calling thread's return addresses once and names them later. The constructor fills
 * the shared Data, Next moves its position, and the other methods describe the frame just before
 * that position. Names come from the loader at each question, so making a walk costs no lookups.
 */
#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <libaxo/axobacktrace.h>

#include <cstdlib>

namespace axo_backtrace {
namespace {

constexpr char Unknown[] = "???";
constexpr int Own = 2;  // the walk's constructor, and the function that made it

}  // namespace

struct BtWalk::Data {
  // Of a deeper stack only the innermost 128 frames are kept.
  void* frames[128];
  int count = 0;
  int next = Own;

  // What the loader says of the current frame; asked only when somebody wants to know.
  Dl_info Info() const {
    Dl_info info{};
    if (next > Own && frames[next - 1]) dladdr(frames[next - 1], &info);
    return info;
  }
};

BtWalk::BtWalk() : data_(std::make_shared<Data>()) {
  data_->count = backtrace(data_->frames, std::size(data_->frames));
}

void BtWalk::First() {
  data_->next = Own;
}

bool BtWalk::Next() {
  // At the end the position stays, so the last frame remains the current one.
  if (data_->next >= data_->count) return false;
  ++data_->next;
  return true;
}

std::string BtWalk::FuncName() const {
  const Dl_info info = data_->Info();
  if (!info.dli_sname) return Unknown;
  int status = 0;
  const std::unique_ptr<char, decltype(&std::free)> name(abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, &status),
                                                         std::free);
  return status == 0 && name ? name.get() : Unknown;
}

std::string BtWalk::ModuleName() const {
  const Dl_info info = data_->Info();
  return info.dli_fname ? info.dli_fname : Unknown;
}

void* BtWalk::FuncAddr() const {
  return data_->next > Own ? data_->frames[data_->next - 1] : nullptr;
}

std::uint64_t BtWalk::Offset() const {
  const Dl_info info = data_->Info();
  if (!info.dli_fname) return 0;
  const char* start = static_cast<const char*>(info.dli_saddr);
  // The loader may know the module but no symbol for the address; then there is no start to count
  // from.
  return start ? static_cast<const char*>(FuncAddr()) - start : 0;
}

}  // namespace axo_backtrace
