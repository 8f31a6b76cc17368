#include <dns/change.h>
#include <dns/tools/tvodns_dnssec.h>
#include <libaxo/axoenv.h>
#include <libaxo/axojob.h>
#include <libaxo/axoproc.h>
#include <libaxo/axouser.h>

axo_log::Module dns_logger("dns", "core");

namespace {

constexpr int Patience = 1800;  // seconds

class Undo : public axo_job::SafeJob {
 public:
  explicit Undo(std::function<void()> step) : step_(std::move(step)) {}

 protected:
  void onRollback() override { step_(); }

 private:
  const std::function<void()> step_;
};

}  // namespace

ToolResult RunTool(const StringVector& argv, bool with_errors) {
  axo_proc::Execute tool(argv, with_errors ? axo_proc::Execute::OutAndErr : axo_proc::Execute::OutPipe);
  std::string output = tool.SetUser(tvo_dns::AccountOf(argv[0])).SetTimeout(Patience).Str();
  return {tool.Result() == 0, std::move(output)};
}

std::string FindTool(const std::string& name, const char* error) {
  const std::string path = axo_file::GetFullPath(name);
  if (path.empty()) throw axo_err::Error(error);
  return path;
}

void OnRollback(std::function<void()> step) {
  new Undo(std::move(step));
}

std::shared_ptr<axo_db::Connection> PanelDatabase(axo_client::Local& client) {
  static std::weak_ptr<axo_db::Connection> open;
  auto connection = open.lock();
  if (!connection) open = connection = axo_db::Connect(client);
  return connection;
}

std::unique_ptr<DnssecDomain> GetDnssecDomain(axo_client::Local& client, const std::string& domain,
                                              const std::string& view, const std::string& driver) {
  if (driver == "named") return std::make_unique<NamedDnssecDomain>(client, domain, view);
  if (driver == "pdns") return std::make_unique<PdnsDnssecDomain>(client, domain, view);
  throw axo_err::Error("wrong_driver_name", driver);
}

std::string NamedUser() {
  return axo_user::Exists("bind") ? "bind" : axo_user::Exists("named") ? "named" : "";
}

void ReloadNamed() {
  // A request may have taken out statements that it will put back when it fails. BIND would have dropped those zones.
  axo_file::Lock lock;
  lock.DoLock(tvo_dns::ZonesLock, true);
  const char* name = axo_env::IsDebianFamily(axo_env::GetOsType()) ? "bind9" : "named";
  // Without systemd Debian knows it by its new name only.
  if (const auto reload = RunTool({"service", name, "reload"}); !reload.ok && !RunTool({"rndc", "reload"}).ok)
    AXO_LOG(dns_logger, WARNING, "Reload: '%s'", reload.output.c_str());
}

std::optional<StringSet> LookUpDs(const std::string& resolver, const std::string& zone) {
  const std::string dig = FindTool("dig", "fail_to_find_dig");
  // Where the way to the resolver is closed, new zones come faster than dig would give up by itself.
  ToolResult answer =
      RunTool({dig, zone, "DS", '@' + resolver, "+time=2", "+tries=2", "+noall", "+answer", "+short"}, false);
  const auto lines = str::Split<StringVector>(answer.output, "\n");
  StringSet records;
  for (std::string line : lines) {
    if (line.empty() || !std::isdigit(static_cast<unsigned char>(line[0]))) continue;
    std::string numbers;
    for (int i = 0; i < 3; ++i) numbers += str::GetWord(line) + ' ';
    if (!line.empty()) records.insert(str::Lower(numbers + str::Replace(line, " ", "")));
  }
  // A resolver that fails or refuses looks like one that has found nothing.
  if (answer.ok && records.empty()) {
    const std::string head = RunTool({dig, zone, "DS", '@' + resolver, "+noall", "+comments"}, false).output;
    answer.ok = head.find("status: NOERROR") != head.npos || head.find("status: NXDOMAIN") != head.npos;
  }
  if (answer.ok) return records;
  AXO_LOG(dns_logger, ERROR, "Fail to dig DS-records for '%s'", zone.c_str());
  return {};
}
