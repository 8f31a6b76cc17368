/*
 * Moves zone statements between two BIND files and proves that the server's configuration is the
 * same afterwards. MoveZones changes both files within one job, compares what Effective returns
 * before and after, and then commits or rolls back everything.
 */
#include "zones.h"

#include <dns/statements.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>

#include <algorithm>

#include "messages.h"
#include "store.h"

namespace migrate {
namespace {

constexpr char PanelsFile[] = "/etc/bind/named.conf.local";

struct Statements : AxoCachedConfig<Statements> {
  Statements()
      : AxoCachedConfig({.marks = "{};", .quotes = "\"", .comments = {{"#", "\n"}, {"//", "\n"}, {"/*", "*/"}}}) {
    Add<tvo_dns::ZoneStatement>();
  }
};

/// All that BIND reads, whatever file it stands in. Throws when it refuses that.
StringVector Effective() {
  axo_proc::Execute check({"named-checkconf", "-p"}, axo_proc::Execute::OutAndErr);
  const std::string text = check.SetTimeout(60).Str();
  if (check.Result() != 0) throw axo_err::Error("dns", "server", text);
  // A moved zone is printed at another place, so the lines are sorted and only their contents are
  // compared.
  auto lines = str::Split<StringVector>(text, "\n");
  std::ranges::sort(lines);
  return lines;
}

}  // namespace

void MoveZones(const axo_xml::Xml& store) {
  std::string main = GetStoredPath(store, "named.conf");
  if (main.empty()) main = "/etc/bind/named.conf";
  if (!axo_file::Exists(main) || !axo_file::Exists(PanelsFile) || axo_file::RealPath(main) == PanelsFile) return;
  try {
    const auto from = Statements::Get<tvo_dns::ZoneStatement>(main, false);
    const auto to = Statements::Get<tvo_dns::ZoneStatement>(PanelsFile, false);
    StringVector before;
    for (const auto& zone : store.GetNodes("/doc/data[@name='load_dns_zone']/elem/name")) {
      // The store may have capitals or national letters, while the lookup uses the lower-case
      // punycode form.
      const std::string name = str::Lower(str::puny::Encode(zone.Str()));
      if (!from->Find(name)) continue;
      if (!to->Find(name)) {  // else a kill came between these two
        // Taken once, ahead of the first insertion, as later it would include the changes.
        if (before.empty()) before = Effective();
        to->InsertRaw(from->RawRead());
      }
      // Comes after the insertion, so a kill between them leaves the zone in both files and not in
      // neither.
      from->Delete();
    }
    if (!before.empty() && Effective() != before) throw axo_err::Error("dns", "server", "other zones would be served");
    axo_job::Commit();
  } catch (const axo_err::Error& error) {
    // Covers a refusal by named-checkconf as well as a difference: both files return to their old
    // state and the import goes on.
    axo_job::Rollback();
    OutLogError("The zones of '%s' can't be moved to '%s', where the panel looks for them\n%s", main.c_str(),
                PanelsFile, error.what());
  }
}

}  // namespace migrate
