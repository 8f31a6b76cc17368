#pragma once
#include <libaxo/db/connection.h>

#include <concepts>
#include <memory>
#include <string>

namespace axo_db {

/// Gives every thread a connection of its own to one database, and keeps the ones that are free for the next thread.
class TConnection {
 public:
  explicit TConnection(const ConnectionParams& params);
  ~TConnection();
  TConnection(const TConnection&) = delete;
  TConnection& operator=(const TConnection&) = delete;

  ConnectionParams& params() { return params_; }

  /// The calling thread's connection, the same one until FreeConnection. Throws what Connect throws.
  Connection* GetConnection();

  /// Gives it back, unless a result of it still lives. A transaction that is still open is rolled back: nobody may
  /// commit another one's half work. The same happens when the thread ends.
  void FreeConnection();

 private:
  struct Binding;
  struct Pool;
  static void Free(void* binding);

  ConnectionParams params_;
  std::unique_ptr<Pool> pool_;
};

/// A statement with "?" marks, to be run often. It runs on the calling thread's connection, inside the transaction that
/// is open there, if any; it opens none.
class Stmt {
 public:
  Stmt() = default;
  Stmt(TConnection* connections, const std::string& sql) : connections_(connections), sql_(sql) {}

  /// Throws Fail("not_enough_args") when a mark is left without an argument.
  QueryPtr Execute(const StringVector& args) const;
  template <std::convertible_to<std::string>... Args>
  QueryPtr Execute(const Args&... args) const {
    return Execute(StringVector{args...});
  }

 private:
  TConnection* connections_ = nullptr;
  std::string sql_;
};

}  // namespace axo_db
