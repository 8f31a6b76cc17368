/*
 * Asks a panel, here or on another machine, where its webgated listens, and has it change that or
 * restart the service. The constructor picks one of two Impl classes: Local queries through a
 * client on this machine, Remote goes over SSH. Questions go through List, which fetches the list
 * anew for each, so two of them in a row can see different states. Delete and Add call functions
 * of the panel, while Restart runs a service command.
 */
#include <libaxo/axoclient.h>
#include <libaxo/axoenv.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libsysimage/ssh_utils.h>
#include <libsysimage/webgatedctl.h>

static axo_log::Module logger("utils", "core");

namespace {

constexpr char Panel[] = "panvera";
constexpr char RestartCommand[] = "service webgated restart";
constexpr int DefaultPort = 1500;

// An empty AXO_NAME gives the usual name. Only Local asks for it; Remote names Panel whatever this
// process is called.
std::string RunningPanel() {
  const std::string name = axo_env::GetEnv("AXO_NAME");
  return name.empty() ? Panel : name;
}

class Local : public WebgatedCtl::Impl {
 public:
  void Restart() override { axo_proc::Execute(RestartCommand, 0).Result(); }
  axo_xml::Xml Call(const std::string& function, const StringMap& params) override {
    return client_.Query("func=" + function, params).xml;
  }

 private:
  axo_client::Local client_{RunningPanel(), "webgatedctl"};
};

class Remote : public WebgatedCtl::Impl {
 public:
  explicit Remote(axo_rpc::SSH ssh) : ssh_(std::move(ssh)) {}
  void Restart() override { ssh_.Execute(RestartCommand).Result(); }
  axo_xml::Xml Call(const std::string& function, const StringMap& params) override {
    return ssh_utils::AxoCtl(ssh_, axo_file::GetCurrentDir(), Panel, function, params);
  }

 private:
  axo_rpc::SSH ssh_;
};

// As it stands in the list.
std::string InList(std::string address) {
  // Without the brackets an IPv6 address would never equal a listed one: "::1" with port 1500 has
  // to become "[::1]:1500".
  return test::Ip6(address) ? "[" + address + "]" : address;
}

}  // namespace

WebgatedCtl::WebgatedCtl() : impl_(std::make_shared<Local>()) {}
WebgatedCtl::WebgatedCtl(axo_rpc::SSH ssh) : impl_(std::make_shared<Remote>(std::move(ssh))) {}

std::pair<std::string, std::string> WebgatedCtl::SplitPort(std::string address) {
  const std::string host = str::GetWord(address, ':');
  return {host, address};
}

axo_xml::Xml WebgatedCtl::List() {
  const axo_xml::Xml list = impl_->Call("webgated", {});
  AXO_LOG(logger, EXTINFO, "webgated: \n%s", list.Str(true).c_str());
  return list;
}

bool WebgatedCtl::HasError() {
  return static_cast<bool>(List().GetNode("/doc/elem/error"));
}

std::string WebgatedCtl::ErrorPort() {
  // The path steps from the error back to its own element, so the port is that of the entry that
  // failed.
  const auto port = List().GetNode("/doc/elem/error/../port");
  return port ? port.Str() : "";
}

bool WebgatedCtl::Listening(std::string address, int port) {
  const std::string wanted = InList(std::move(address)) + ":" + str::Str(port);
  for (const auto& node : List().GetNodes("/doc/elem/port"))
    if (node.Str() == wanted) return true;
  return false;
}

bool WebgatedCtl::Listening(std::string address, std::vector<int>& ports) {
  ports.clear();
  const std::string wanted = InList(std::move(address));
  for (const auto& node : List().GetNodes("/doc/elem/port")) {
    const std::string text = node.Str();
    // SplitPort cuts at the first colon, which in IPv6 lies inside the address. So only what
    // follows the bracket is split: "[::1]:1500" leaves ":1500", which gives an empty host and
    // "1500", and the host is then set to "[::1]".
    const auto bracket = text.starts_with('[') ? text.find(']') : std::string::npos;
    auto [host, port] = SplitPort(bracket == std::string::npos ? text : text.substr(bracket + 1));
    if (bracket != std::string::npos) host = text.substr(0, bracket + 1);
    // An entry without a port counts as one on DefaultPort.
    if (host == wanted) ports.push_back(port.empty() ? DefaultPort : static_cast<int>(str::Int(port)));
  }
  return !ports.empty();
}

void WebgatedCtl::Delete(const std::string& id) {
  impl_->Call("webgated.delete", {{"elid", id}});
}

void WebgatedCtl::Add(const std::string& address, int port, bool sslauth, bool sslonly) {
  impl_->Call("webgated.edit", {{"ip", address},
                                {"port", str::Str(port)},
                                {"sok", "ok"},
                                {"sslauth", str::OnOff(sslauth)},
                                {"sslonly", str::OnOff(sslonly)}});
}

void WebgatedCtl::Restart() {
  impl_->Restart();
}
