#pragma once
#include <libaxo/axojob.h>
#include <libaxo/axorpc_ssh.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

/// The addresses on which a panel's front server listens, here or on another machine. The panel there knows and changes
/// them; what it refuses is thrown as its own error. Copies share the connection.
class WebgatedCtl {
 public:
  class Impl {
   public:
    virtual ~Impl() = default;
    virtual void Restart() = 0;
    virtual axo_xml::Xml Call(const std::string& function, const StringMap& params) = 0;
  };

  WebgatedCtl();
  /// The panel over there is installed in the folder in which this process works here.
  explicit WebgatedCtl(axo_rpc::SSH ssh);

  /// Cuts at the first colon.
  static std::pair<std::string, std::string> SplitPort(std::string address);

  /// Whether some address can't be listened on, and the first one with its port.
  bool HasError();
  std::string ErrorPort();

  bool Listening(std::string address, int port);
  /// Finds all ports of an address.
  bool Listening(std::string address, std::vector<int>& ports);

  void Delete(const std::string& id);
  /// `sslauth`: browsers must have a certificate. `sslonly`: plain requests are sent on to the encrypted pages.
  void Add(const std::string& address, int port, bool sslauth, bool sslonly);
  void Restart();

 private:
  axo_xml::Xml List();

  std::shared_ptr<Impl> impl_;
};

/// Restarts a front server once the request has succeeded.
class WebgatedRestartJob : public axo_job::SafeJob {
 public:
  explicit WebgatedRestartJob(WebgatedCtl control) : control_(std::move(control)) {}

 protected:
  void onCommit() override { control_.Restart(); }

 private:
  WebgatedCtl control_;
};
