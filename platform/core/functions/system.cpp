/*
 * Gathers facts about the machine from /proc and system calls, anew for each request, and shows
 * them in two lists. Disks serves both: the summary takes only the root from it, the list below
 * shows every entry. Two further actions restart the server, through a job, and hand out the
 * parameters of the core's database connection.
 */
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <sys/statvfs.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stddb.h>
#include <unistd.h>

#include <fstream>
#include <set>

namespace core {
namespace {

axo_log::Module logger("system", "core");

using tvo_api::Session;

// ---- What the machine is and does

struct Disk {
  std::string device, mount;
  int64_t used = 0, total = 0;  // MiB
};

std::vector<Disk> Disks() {
  std::vector<Disk> disks;
  std::set<std::string> seen;
  std::ifstream mounts("/proc/mounts");
  for (std::string line; std::getline(mounts, line);) {
    Disk disk;
    disk.device = str::GetWord(line);
    // Spaces separate the fields of /proc/mounts, so one within a path is written as \040. Left
    // that way, statvfs would not find the folder.
    disk.mount = str::Replace(str::GetWord(line), "\\040", " ");
    // The root counts whatever it lies on; of the others only what is on a device, once. "//host/share" is another
    // server's: while that is away, whoever asks for its room waits for minutes.
    const bool own = disk.device.starts_with('/') && !disk.device.starts_with("//");
    if (disk.mount != "/" && (!own || seen.contains(disk.device))) continue;
    struct statvfs info;
    if (statvfs(disk.mount.c_str(), &info) || !info.f_blocks) continue;
    // Noted only after statvfs has answered, so a device whose first mount fails can still be
    // counted at a later one.
    seen.insert(disk.device);
    // Blocks are counted in units of f_frsize: 262144 blocks of 4096 bytes are 1024 MiB.
    const auto mib = [&info](uint64_t blocks) { return static_cast<int64_t>(blocks * info.f_frsize >> 20); };
    disk.total = mib(info.f_blocks);
    disk.used = mib(info.f_blocks - info.f_bfree);
    disks.push_back(disk);
  }
  return disks;
}

// The value behind a name in a file such as /proc/meminfo.
std::string Fact(const std::string& path, const std::string& name) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // GetWord leaves what follows the colon in line. Names are trimmed because /proc/cpuinfo pads
    // them with tabs; it also repeats them for each processor, and the first match wins.
    const std::string key = str::Trim(str::GetWord(line, ':'));
    if (key == name) return str::Trim(line);
  }
  return {};
}

std::string Usage(const std::string& total, const std::string& free) {
  // The file counts in kB. With 8388608 in total and 6291456 free, the result is "2048 / 8192
  // MiB".
  const auto mib = [](const std::string& name) { return str::Int(Fact("/proc/meminfo", name)) / 1024; };
  return str::Str(mib(total) - mib(free)) + " / " + str::Str(mib(total)) + " MiB";
}

std::string Uptime() {
  const long seconds = str::Int(str::CGetWord(axo_file::Read("/proc/uptime"), '.'));
  const std::string days = str::Str(seconds / 86400) + " d", hours = str::Str(seconds / 3600 % 24) + " h",
                    minutes = str::Str(seconds / 60 % 60) + " min";
  // Shows the two largest units: 93784 seconds become "1 d 2 h", 7384 become "2 h 3 min", and less
  // than an hour is given in minutes alone.
  return seconds < 3600 ? minutes : seconds < 86400 ? hours + " " + minutes : days + " " + hours;
}

class ActionSysInfo : public tvo_api::ListAction {
 public:
  ActionSysInfo() : ListAction("sysinfo", axo_access::AccessAdmin) {}

  void List(Session& ses) const override {
    const auto add = [&ses](const std::string& name, const std::string& value) {
      ses.NewElem();
      ses.AddChildNode("name", name);
      ses.AddChildNode("type", name);
      ses.AddChildNode("value", value);
      ses.AddChildNode("detail", name == "disk" ? "yes" : "no");
    };
    char host[256] = "";
    // A name that is cut short may come without its final zero; the last byte of the zeroed buffer
    // is kept back for that.
    gethostname(host, sizeof host - 1);
    add("host", host);
    add("os", axo_env::GetOs() + " " + axo_env::GetOsArch());
    add("cpu", str::Str(sysconf(_SC_NPROCESSORS_ONLN)) + " x " + Fact("/proc/cpuinfo", "model name"));
    std::string load = axo_file::Read("/proc/loadavg");
    // Each call takes the next word off load, so the order of these three matters.
    const std::string one = str::GetWord(load), five = str::GetWord(load), fifteen = str::GetWord(load);
    add("avg", one + " " + five + " " + fifteen);
    // MemAvailable includes cache that the kernel can give back, so that cache isn't shown as
    // used.
    add("mem", Usage("MemTotal", "MemAvailable"));
    add("swap", Usage("SwapTotal", "SwapFree"));
    for (const auto& disk : Disks())
      if (disk.mount == "/") add("disk", str::Str(disk.used) + " / " + str::Str(disk.total) + " MiB");
    add("uptime", Uptime());
  }
};

class ActionDisks : public tvo_api::ListAction {
 public:
  explicit ActionDisks(const Action* parent) : ListAction("disk", axo_access::AccessAdmin, parent) {}

  void List(Session& ses) const override {
    for (const auto& disk : Disks()) {
      ses.NewElem();
      ses.AddChildNode("name", disk.device);
      ses.AddChildNode("mount", disk.mount);
      ses.NewIndicator("value", disk.used, disk.total);
    }
  }
};

/// Restarts the server, if that is confirmed.
class ActionReboot : public tvo_api::FormAction {
 public:
  ActionReboot() : FormAction("reboot_confirm", axo_access::AccessSuper) {}

  void Set(Session& ses, const std::string&) const override {
    AXO_LOG(logger, WARNING, "The server is restarted by %s", ses.auth.name().c_str());
    struct Reboot : axo_job::SafeJob {
      // The restart waits for the commit; done in Set itself, it could cut the request off before
      // its answer.
      void onCommit() override { axo_proc::Reboot(); }
    };
    new Reboot;
    ses.Ok(Session::OkTop);
  }
};

/// How the programs beside the core reach its database. They ask as root.
class ActionDbParams : public tvo_api::ConstAction {
 public:
  ActionDbParams() : ConstAction("db.params", axo_access::AccessSuper) {}

  void Execute(Session& ses) const override {
    // The reply contains the database password, so the access level alone isn't enough: the
    // connection must be an administrative or internal one too.
    if (!ses.conn.isAdmin() && !ses.conn.isInternal()) throw axo_err::Access("function", name());
    const auto& params = tvo_api::GetDb()->params();
    ses.NewNode("type", params.type);
    // They may run in another folder than the core.
    ses.NewNode("db", params.type == "sqlite" ? axo_file::RealPath(params.db) : params.db);
    ses.NewNode("host", params.host);
    ses.NewNode("user", params.user);
    ses.NewNode("password", params.password);
    ses.NewNode("socket", params.socket);
  }
};

TVO_MODULE(core_system, "") {
  new ActionDisks(new ActionSysInfo);
  new ActionReboot;
  new ActionDbParams;
}

}  // namespace
}  // namespace core
