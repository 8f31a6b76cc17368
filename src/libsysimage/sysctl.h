#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axotypes.h>

#include <memory>
#include <optional>
#include <string>

/// Parameters of the kernel that stay, here or on another machine:
///
///   auto& conf = *new sysctl::Conf(sysctl::Local());
///   conf.SetParamValue("net.ipv4.ip_forward", 1).Run();
namespace sysctl {

/// Where the file is.
class ConnectionBase {
 public:
  virtual std::string ReadConf() = 0;
  virtual void WriteConf(const std::string& content) = 0;
  /// Gives the kernel what the file says.
  virtual void ExecSysctl() = 0;
  virtual ~ConnectionBase() = default;
};

std::shared_ptr<ConnectionBase> Local();
/// There a missing file reads as an empty one.
std::shared_ptr<ConnectionBase> Remote(axo_rpc::SSH ssh);

/// A change of the file, which a failed request takes back. What the kernel was given by then stays.
class Conf : public axo_job::SafeJob {
 public:
  explicit Conf(std::shared_ptr<ConnectionBase> connection);

  Conf& SetParamValue(const std::string& name, int value);
  /// Throws axo_err::Value for a text with a line end.
  Conf& SetParamValue(const std::string& name, const std::string& value);
  /// Writes the values and gives them to the kernel. When the file can't be read nothing is written.
  void Run();

 protected:
  void onRollback() override;

 private:
  std::shared_ptr<ConnectionBase> connection_;
  StringMap pending_;
  std::optional<std::string> old_;  // as it was; none when it couldn't be read
  bool changed_ = false;
};

}  // namespace sysctl
