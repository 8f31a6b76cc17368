/*
 * Keeps the list of watched services in an XML file, and tests whether their processes live and
 * their ports answer. A ServMonitor takes the lock file as it is built, reads the file into a map,
 * and Add and Remove write the whole map back, so other holders of the lock never see half a
 * change. Update gives the lock up before it starts to examine.
 */
#include <core/services/discovery.h>
#include <core/services/monitored.h>
#include <core/services/probes.h>
#include <libaxo/axostr.h>

namespace services::monitoring {
namespace {

constexpr char File[] = "var/srvmon_cache.xml";
constexpr char LockFile[] = "var/srvmon_cache.lock";  // the file itself is replaced

Service ReadEntry(const axo_xml::XmlNode& node) {
  const auto text = [&](const char* name) {
    const auto child = node.FindNode(name);
    return child ? child.Str() : "";
  };
  Service entry;
  entry.name = node.Name() == "service" ? text("service_name") : node.Name();  // the latter is an older layout
  entry.process_name = text("process_name");
  entry.ip = text("ip");
  entry.pid_file = text("pid_file");
  // A missing port leaves the default -1, which WriteEntry leaves out again.
  if (!text("port").empty()) entry.port = static_cast<int>(str::Int(text("port")));
  entry.type = fromString(text("type"));
  // Any text counts as "on"; a paused entry is written without this element.
  entry.enable = !text("enable").empty();
  return entry;
}

void WriteEntry(const axo_xml::XmlNode& node, const Service& entry) {
  node.AppendChild("service_name", entry.name);
  node.AppendChild("process_name", entry.process_name);
  if (entry.port != -1) node.AppendChild("port", str::Str(entry.port));
  if (!entry.ip.empty()) node.AppendChild("ip", entry.ip);
  if (entry.enable) node.AppendChild("enable", "on");
  if (!entry.pid_file.empty()) node.AppendChild("pid_file", entry.pid_file);
  node.AppendChild("type", toString(entry.type));
}

State Examine(const Service& entry, const Processes& processes) {
  const Condition condition = interface() ? interface()->ConditionOf(entry.name) : Condition::Untold;
  // Any user can give a process the name of a daemon.
  if (condition == Condition::Failed) return Stopped;
  const State state = processes.StateOf(entry.process_name, entry.pid_file);
  // Where the processes can't tell, only a manager that says Active saves the service from
  // counting as Stopped; Untold isn't enough.
  if (state == Stopped || (state == StateUnknown && condition != Condition::Active)) return Stopped;
  // Without a protocol or a port from 1 to 65535 there is nobody to ask, and a living process is
  // enough. The default port -1 ends here.
  if (entry.type == Unknown || !check::IsPort(entry.port)) return Running;
  return check::GetValidator(entry.type)(entry.ip, entry.port) ? Running : NotResponding;
}

}  // namespace

State Examine(const Service& entry) {
  return Examine(entry, Processes());
}

ServMonitor::ServMonitor() {
  Load();
}

void ServMonitor::Hold() {
  // Load and Save both call this, so an object that holds the lock already must not take it again.
  if (!lock_) lock_.DoLock(LockFile, true);
}

void ServMonitor::Load() {
  Hold();
  entries_.clear();
  const std::string text = axo_file::Exists(File) ? str::Trim(axo_file::Read(File)) : "";
  if (text.empty()) return;
  const axo_xml::XmlString xml(text);
  for (const auto& node : xml.GetNodes("/*/*")) {
    const Service entry = ReadEntry(node);
    entries_.emplace(entry.name, entry);
  }
}

void ServMonitor::Save() {
  Hold();
  const axo_xml::Xml xml;
  const auto root = xml.SetRoot("services");
  for (const auto& [name, entry] : entries_) WriteEntry(root.AppendChild("service"), entry);
  const std::string text = xml.Str();
  // What no document can hold stands there as this sign: such a name would find no process.
  if (text.find("\uFFFD") != std::string::npos) throw axo_err::Error("monitoring", "badtext");
  const axo_file::Attrs attrs(0640);
  axo_file::Replace(File, text, &attrs);
}

bool ServMonitor::Add(const std::string& name) {
  Service entry;
  entry.name = name;
  return Add(entry);
}

bool ServMonitor::Add(const Service& service) {
  // An entry of the same name stays as it was, even if the other fields differ.
  if (!entries_.emplace(service.name, service).second) return false;
  Save();
  return true;
}

bool ServMonitor::Remove(const std::string& name) {
  if (!entries_.erase(name)) return false;
  Save();
  return true;
}

bool ServMonitor::Find(const std::string& name, iterator& where) {
  where = entries_.find(name);
  return where != entries_.end();
}

void ServMonitor::Update(ServiceMap& failed) {
  Load();
  // Probes can take seconds, and others wait for this lock. From here on the map may lag behind
  // the file until the next Load.
  lock_.Release();
  failed.clear();
  const Processes processes;
  // A copy on purpose: the state goes into `failed`, and entries_ stays as it was read.
  for (auto [name, entry] : entries_) {
    entry.state = Examine(entry, processes);
    if (entry.state != Running) failed.emplace(name, entry);
  }
}

}  // namespace services::monitoring
