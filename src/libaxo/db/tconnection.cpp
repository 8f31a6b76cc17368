#include "libaxo/db/tconnection.h"

#include <utility>

#include "libaxo/axolog.h"
#include "libaxo/axothread.h"

namespace axo_db {
namespace {

axo_log::Module logger("db", "core");

}  // namespace

/// A connection and the provider that it goes back to. Either a thread holds it, or it waits in the pool.
struct TConnection::Binding {
  Pool* owner;
  std::shared_ptr<Connection> connection;
  std::unique_ptr<Binding> next;
};

struct TConnection::Pool {
  axo_thread::Key thread{Free};
  axo_thread::SafeLock lock;
  std::unique_ptr<Binding> idle;  // the newest first

  void Push(std::unique_ptr<Binding> binding) {
    const axo_thread::SafeSection section(lock);
    binding->next = std::move(idle);
    idle = std::move(binding);
  }

  std::unique_ptr<Binding> Pop() {
    const axo_thread::SafeSection section(lock);
    auto binding = std::move(idle);
    if (binding) idle = std::move(binding->next);
    return binding;
  }
};

TConnection::TConnection(const ConnectionParams& params) : params_(params), pool_(std::make_unique<Pool>()) {}

TConnection::~TConnection() {
  delete static_cast<Binding*>(pool_->thread.Get());
  pool_->thread.Set(nullptr);
  // One by one: a long list must not take its links down recursively.
  while (pool_->Pop()) {
  }
}

Connection* TConnection::GetConnection() {
  if (const auto held = static_cast<Binding*>(pool_->thread.Get())) return held->connection.get();
  auto binding = pool_->Pop();
  while (binding && !binding->connection->IsAlive()) binding = pool_->Pop();
  if (!binding) binding.reset(new Binding{pool_.get(), Connect(params_), nullptr});
  pool_->thread.Set(binding.get());
  return binding.release()->connection.get();
}

void TConnection::FreeConnection() {
  const auto held = static_cast<Binding*>(pool_->thread.Get());
  if (!held || held->connection->QueryCount() != 0) return;
  pool_->thread.Set(nullptr);
  Free(held);
}

void TConnection::Free(void* held) {
  if (!held) return;
  std::unique_ptr<Binding> binding(static_cast<Binding*>(held));
  auto& connection = *binding->connection;
  if (connection.QueryCount() != 0) AXO_LOG(logger, ERROR, "There were active queries on thread die");
  try {
    while (connection.TransactionCount() != 0) connection.Rollback();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Connection dropped, its transaction can't be rolled back: %s", e.what());
    return;
  }
  binding->owner->Push(std::move(binding));
}

}  // namespace axo_db
