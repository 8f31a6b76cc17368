/*
 * Asks twice a second until the task has ended, then throws with its result if the status is
 * "ERR"; any other status counts as success.
 */
#include "set_up.h"

#include <libaxo/axoproc.h>
#include <libaxo/axotask.h>

#include <stdexcept>

namespace backup2 {

void AwaitSetUp() {
  constexpr char program[] = "sbin/feature", id[] = "again", queue[] = "feature";
  while (axo_task::IsRuning(program, id, queue)) axo_proc::Sleep(500);
  auto task = axo_task::GetInfo(program, id, queue);
  if (task["status"] == "ERR") throw std::runtime_error("The services could not be set up again. " + task["result"]);
}

}  // namespace backup2
