// Hands a program only memory that is empty: a server that works for all customers in one process loads this library
// first (LD_PRELOAD). MariaDB leaves gaps in a "dynamic column" that somebody has made by hand, and any customer's query
// would show him there what his neighbours have read and written before, such as passwords.
#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace {

/// MariaDB asks for up to 24 MB for each GROUP BY, and hardly uses them. Where tmp_table_size is raised, as many advise,
/// clearing such blocks took ten times as long as the query. The kernel gives a page back empty when it is used.
constexpr size_t Large = 1 << 18;

void Clear(char* begin, size_t size) {
  constexpr size_t page = 4096;
  const size_t before = -reinterpret_cast<std::uintptr_t>(begin) % page;
  const size_t inside = size < Large ? 0 : (size - before) / page * page;
  if (!inside || madvise(begin + before, inside, MADV_DONTNEED)) {
    std::memset(begin, 0, size);
    return;
  }
  std::memset(begin, 0, before);
  std::memset(begin + before + inside, 0, size - before - inside);
}

}  // namespace

extern "C" {

void* __libc_malloc(size_t size) noexcept;
void* __libc_realloc(void* memory, size_t size) noexcept;

void* malloc(size_t size) noexcept {
  if (size < Large) return calloc(1, size);
  void* const memory = __libc_malloc(size);
  if (memory) Clear(static_cast<char*>(memory), malloc_usable_size(memory));
  return memory;
}

void* realloc(void* memory, size_t size) noexcept {
  if (!memory) return malloc(size);
  const size_t had = malloc_usable_size(memory);
  void* const changed = __libc_realloc(memory, size);
  const size_t has = malloc_usable_size(changed);
  if (has > had) Clear(static_cast<char*>(changed) + had, has - had);
  return changed;
}

}  // extern "C"
