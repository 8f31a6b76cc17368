/*
 * Keeps the progress of each slave server in a file per zone and server, where a later call
 * replaces the earlier status.
 */
#include <dns/server.h>
#include <dns/slave_status.h>
#include <libaxo/axofile.h>
#include <libaxo/axotest.h>

namespace tvo_dns {

std::string SlaveStatusDir(const std::string& domain) {
  return "var/slavestatus/" + FileName(ZoneName(domain));
}

void SetStatus(const std::string& domain, SlaveStatus status, const std::string& slave_id) {
  // The id becomes a file name, so digits alone keep it within the folder.
  if (!test::Const<&test::NotEmptyAnd<&test::Numeric>>(slave_id)) throw axo_err::Value("slave_id", slave_id);
  const std::string folder = SlaveStatusDir(domain);
  axo_file::MkDir(folder);
  axo_file::Replace(folder + '/' + slave_id, str::Str(static_cast<long>(status)));
}

}  // namespace tvo_dns
