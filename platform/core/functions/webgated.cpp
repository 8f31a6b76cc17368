#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/module.h>

// Where the panel's front server listens. Whoever changes it restarts the front server, once the request is through.
namespace core {
namespace {

using tvo_api::Session;

constexpr char Path[] = "etc/webgated.conf";
// What a new installation has. A first block of one's own would otherwise take the default address away.
constexpr char Initial[] = "listen {\n\tip *\n\tport 1500\n\tredirect\n}\n";

/// One "listen" block and its place in the text. Settings of inner blocks aren't among its own.
struct Block {
  std::size_t begin = 0, end = 0;
  StringMap settings;

  std::string Ip() const {
    const auto ip = settings.find("ip");
    return ip == settings.end() || ip->second == "*" ? "0.0.0.0" : ip->second;
  }
  long Port() const {
    const auto port = settings.find("port");
    return port == settings.end() ? 1500 : str::Int(port->second);
  }
  std::string Id() const { return axo_net::QuoteIp(Ip()) + ":" + str::Str(Port()); }
};

std::vector<Block> Blocks(const std::string& text) {
  std::vector<Block> blocks;
  Block block;
  std::string last, before;
  int depth = 0;
  for (std::size_t at = 0; at < text.size();) {
    if (text[at] == '#') {
      at = std::min(text.find('\n', at), text.size());
    } else if (text[at] == ' ' || text[at] == '\t' || text[at] == '\n') {
      ++at;
    } else {
      const bool brace = text[at] == '{' || text[at] == '}';
      const std::size_t end = brace ? at + 1 : std::min(text.find_first_of(" \t\n{}#", at), text.size());
      const std::string token = text.substr(at, end - at);
      if (depth == 0 && token == "listen") block = Block{at, 0, {}};
      if (depth == 1 &&
          (before == "ip" || before == "port" || before == "cert" || before == "certkey" || before == "cacert"))
        block.settings[before] = token;
      if (token == "{") ++depth;
      if (token == "}" && depth > 0 && --depth == 0) {
        block.end = end;
        blocks.push_back(block);
      }
      before = token;
      at = end;
    }
  }
  return blocks;
}

std::string Load() {
  const std::string text = axo_file::ReadAny(Path);
  return Blocks(text).empty() ? text + Initial : text;
}

void Save(const std::string& text) {
  const axo_file::Attrs attrs = axo_file::Exists(Path) ? axo_file::Info(Path).GetAttrs() : axo_file::Attrs(0600);
  new axo_job::CreateFile(Path, text, &attrs);
}

bool IsBusy(const std::string& ip, long port) {
  return axo_net::SockAddr(ip, static_cast<int>(port)).IsBusy(axo_net::SockAddr::Tcp);
}

class ActionWebgated : public tvo_api::StdListAction {
 public:
  ActionWebgated() : StdListAction("webgated", axo_access::AccessSuper) {}

  void List(Session& ses) const override {
    for (const auto& block : Blocks(Load())) {
      ses.NewElem();
      ses.AddChildNode("id", block.Id());
      ses.AddChildNode("port", block.Id());
      std::string ip = block.Ip();
      const bool valid = test::Ip(ip) && block.Port() > 0 && block.Port() < 65535;
      if (!valid || !IsBusy(ip, block.Port())) ses.AddChildNode("error", "closed");
    }
  }

  void Get(Session&, const std::string& elid) const override {
    if (!elid.empty()) throw axo_err::Value("elid", elid);  // entries are added and removed, not changed
  }

  void Set(Session&, const std::string& elid) const override { throw axo_err::Value("elid", elid); }

  // The front server doesn't start at all with an address or port that it can't have.
  void New(Session& ses) const override {
    std::string ip = ses.Param("ip") == "*" ? "0.0.0.0" : axo_net::ClearIp(ses.Param("ip"));
    std::string port = ses.Param("port");
    if (!test::Ip(ip)) throw axo_err::Value("ip", ip);
    if (!test::Numeric(port) || port.size() > 5 || str::Int(port) < 1 || str::Int(port) > 65534)
      throw axo_err::Value("port", port);
    if (IsBusy(ip, str::Int(port))) throw axo_err::Value("port", port);  // taken, or no address of this server

    const std::string text = Load();
    const auto blocks = Blocks(text);
    std::string block = "listen {\n\tip " + ip + "\n\tport " + port + "\n";
    for (const auto& [name, value] : blocks.front().settings)
      if (name.find("cert") != std::string::npos) block += "\t" + name + " " + value + "\n";
    if (ses.Param("sslauth") == "on") {
      // Without an authority to check them by, every client would be refused.
      if (!blocks.front().settings.contains("cacert")) throw axo_err::Value("sslauth", "on");
      block += "\tsslauth_require\n";
    }
    if (ses.Param("sslonly") == "on") block += "\tredirect\n";
    Save(text + (text.ends_with('\n') ? "" : "\n") + block + "}\n");
  }

  void Del(Session&, const std::string& elid) const override {
    std::string text = Load();
    const auto blocks = Blocks(text);
    for (const auto& block : blocks) {
      if (block.Id() != elid) continue;
      if (blocks.size() == 1) throw axo_err::Value("elid", elid);  // nobody would reach the panel any more
      Save(text.erase(block.begin, block.end - block.begin));
      return;
    }
    throw axo_err::Missed("webgated", elid);
  }
};

TVO_MODULE(webgated, "") {
  new ActionWebgated;
}

}  // namespace
}  // namespace core
