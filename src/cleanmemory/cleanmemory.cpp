// Hands a program only memory that is empty: a server that works for all customers in one process loads this library
// first (LD_PRELOAD). MariaDB leaves gaps in a "dynamic column" that somebody has made by hand, and any customer's query
// would show him there what his neighbours have read and written before, such as passwords.
#include <malloc.h>

#include <cstdlib>
#include <cstring>

extern "C" {

void* __libc_realloc(void* memory, size_t size) noexcept;

void* malloc(size_t size) noexcept {
  return calloc(1, size);
}

void* realloc(void* memory, size_t size) noexcept {
  if (!memory) return calloc(1, size);
  const size_t had = malloc_usable_size(memory);
  void* const changed = __libc_realloc(memory, size);
  const size_t has = malloc_usable_size(changed);
  if (has > had) std::memset(static_cast<char*>(changed) + had, 0, has - had);
  return changed;
}

}  // extern "C"
