#include <conf/config.h>
#include <tvoapi/glance.h>

namespace tvo_api {
namespace {

struct Look {
  int glances = 0;
  std::uint64_t number = 0;
  std::uint64_t changes = 0;
};
thread_local Look look;

}  // namespace

Glance::Glance() {
  if (look.glances++ == 0) ++look.number;
}

Glance::~Glance() {
  --look.glances;
}

std::uint64_t Glance::Now() {
  if (look.glances == 0) return 0;
  if (const auto changes = ConfRef::Changes(); look.changes != changes) {
    look.changes = changes;
    ++look.number;
  }
  return look.number;
}

}  // namespace tvo_api
