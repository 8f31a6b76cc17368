/*
 * Connects straight to systemd's own socket, calls ListUnits on its manager object and copies four
 * strings from each row of the answer into a vector. Every step passes through Check, so the
 * caller gets either a complete list or an exception.
 */
#include <core/services/loaded_units.h>
#include <libaxo/axoerr.h>
#include <systemd/sd-bus.h>

#include <memory>

namespace tvopriv_services_linux {
namespace {

// sd-bus reports a failure as a negative errno: -5 is thrown as system error 5 of the named step.
void Check(int result, const char* step) {
  if (result < 0) throw axo_err::System(step, -result);
}

}  // namespace

std::vector<LoadedUnit> GetLoadedUnits() {
  sd_bus* opened = nullptr;
  Check(sd_bus_new(&opened), "sd_bus_new");
  const std::unique_ptr<sd_bus, decltype(&sd_bus_close_unref)> bus(opened, sd_bus_close_unref);
  Check(sd_bus_set_address(opened, "unix:path=/run/systemd/private"), "sd_bus_set_address");
  Check(sd_bus_start(opened), "sd_bus_start");

  sd_bus_message* received = nullptr;
  // The destination is null because no bus daemon stands between that would route by name.
  Check(sd_bus_call_method(opened, nullptr, "/org/freedesktop/systemd1", "org.freedesktop.systemd1.Manager",
                           "ListUnits", nullptr, &received, ""),
        "ListUnits");
  const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> reply(received, sd_bus_message_unref);
  Check(sd_bus_message_enter_container(received, 'a', "(ssssssouso)"), "ListUnits");
  std::vector<LoadedUnit> units;
  for (;;) {
    const char *name, *load, *active, *sub;
    // Left out: its description, whom it follows, its path and its job.
    const int more = sd_bus_message_read(received, "(ssssssouso)", &name, nullptr, &load, &active, &sub, nullptr,
                                         nullptr, nullptr, nullptr, nullptr);
    Check(more, "ListUnits");
    if (more == 0) return units;
    // The pointers lead into the message, so the strings are copied while reply still holds it.
    units.push_back({name, load, active, sub});
  }
}

}  // namespace tvopriv_services_linux
