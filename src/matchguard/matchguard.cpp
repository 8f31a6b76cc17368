// Keeps customers' regular expressions from what a server has in memory: the server loads this library first
// (LD_PRELOAD). By "\K" in a group that a look ahead calls, PCRE2 tells of a match that begins behind its end. nginx takes
// the difference for a text's length, and sent whoever had that in a page megabytes with all sites' keys. MariaDB ended,
// with everybody's databases.
#include <dlfcn.h>

#include <cstddef>
#include <cstdint>

namespace {

template <class Function>
Function* Find(const char* name) {
  return reinterpret_cast<Function*>(dlsym(dlopen("libpcre2-8.so.0", RTLD_LAZY), name));
}

}  // namespace

extern "C" int pcre2_match_8(const void* pattern, const unsigned char* text, size_t size, size_t start,
                             std::uint32_t options, void* data, void* context) {
  static auto* const match = Find<decltype(pcre2_match_8)>("pcre2_match_8");
  static auto* const places = Find<size_t*(void*)>("pcre2_get_ovector_pointer_8");
  constexpr int nothing = -1;
  const int found = match(pattern, text, size, start, options, data, context);
  if (found < 0) return found;
  const size_t* const place = places(data);
  return place[0] < start || place[0] > place[1] ? nothing : found;
}
