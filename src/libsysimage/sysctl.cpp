#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libsysimage/simple_config.h>
#include <libsysimage/ssh_utils_file.h>
#include <libsysimage/str_utils.h>
#include <libsysimage/sysctl.h>

static axo_log::Module logger("sysctl", "core");

namespace sysctl {

namespace {

constexpr char Path[] = "/etc/sysctl.conf";

class ConnectionLocal : public ConnectionBase {
 public:
  std::string ReadConf() override { return axo_file::Read(Path); }
  void WriteConf(const std::string& content) override { utils::ReplaceText(Path, content); }
  void ExecSysctl() override { axo_proc::Execute("sysctl -p", 0).Result(); }
};

class ConnectionRemote : public ConnectionBase {
 public:
  explicit ConnectionRemote(axo_rpc::SSH ssh) : ssh_(std::move(ssh)) {}
  std::string ReadConf() override {
    return ssh_utils::file::IsMissing(ssh_, Path) ? "" : ssh_utils::file::Read(ssh_, Path);
  }
  void WriteConf(const std::string& content) override { ssh_utils::file::Replace(ssh_, Path, content); }
  void ExecSysctl() override { ssh_.Execute("sysctl -p").Result(); }

 private:
  axo_rpc::SSH ssh_;
};

// The parameter that a line sets, or would set: a setting may be commented out behind blanks.
std::string NameOf(const std::string& line) {
  const std::string name = str::Trim(str::CGetWord(line, '='));
  return name.starts_with('#') ? name.substr(name.rfind('#') + 1) : name;
}

}  // namespace

std::shared_ptr<ConnectionBase> Local() {
  return std::make_shared<ConnectionLocal>();
}

std::shared_ptr<ConnectionBase> Remote(axo_rpc::SSH ssh) {
  return std::make_shared<ConnectionRemote>(std::move(ssh));
}

Conf::Conf(std::shared_ptr<ConnectionBase> connection) : connection_(std::move(connection)) {
  try {
    old_ = connection_->ReadConf();
  } catch (const axo_err::Error& e) {
    AXO_DEBUG(logger, "no copy for a rollback: %s", e.what());  // Run will say so
  }
}

Conf& Conf::SetParamValue(const std::string& name, int value) {
  return SetParamValue(name, str::Str(value));
}

Conf& Conf::SetParamValue(const std::string& name, const std::string& value) {
  if ((name + value).find('\n') != std::string::npos) throw axo_err::Value(name, value);
  pending_[name] = value;
  return *this;
}

void Conf::Run() {
  std::string text;
  const auto add = [&text](const std::string& name, const std::string& value) { text += name + " = " + value + "\n"; };
  for (const auto& line : str::Lines(connection_->ReadConf())) {
    const auto value = line.empty() || line[0] == '#' ? pending_.end() : pending_.find(NameOf(line));
    if (value == pending_.end()) {
      text += line + "\n";
      continue;
    }
    add(value->first, value->second);
    pending_.erase(value);
  }
  for (const auto& [name, value] : pending_) add(name, value);
  changed_ = true;
  connection_->WriteConf(text);
  connection_->ExecSysctl();
}

void Conf::onRollback() {
  if (changed_ && old_) connection_->WriteConf(*old_);
}

}  // namespace sysctl
