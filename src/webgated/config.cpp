/*
 * Turns the command line, a configuration text or the host's own addresses into bindings, and a
 * binding back into text for the next process. ParseArgs comes first, since it fills the options
 * that a Binding starts from. In a Reader, Block offers each key to Text, Flag and Other in turn,
 * and the one that knows it takes the values from the same stream of words. So a key must consume
 * exactly its own values, or the next one would be read as a key.
 */
#include "config.h"

#include <libaxo/axoargs.h>
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axotoken.h>
#include <sys/socket.h>

#include <iostream>
#include <set>
#include <stdexcept>

namespace {

axo_log::Module logger("main", "core");

// Returns its argument, so that the text can be stored or converted. A caller that passes a
// temporary must use the result in the same statement. 1 and 65534 pass; 0 and 65535 throw.
const std::string& CheckedPort(const std::string& text) {
  const long port = str::Int(text);
  if (port < 1 || port > 65534) throw std::runtime_error("Bad port number '" + text + "'");
  return text;
}

// ---- The configuration file

/// Reads the blocks of one name from a text.
class Reader {
 public:
  Reader(const StringMap& options, std::istream& in, const std::string& section)
      : options_(options), section_(section), tokens_(Rules(), in) {}

  void Read(BindingList& bindings) {
    try {
      while (!tokens_.Eof(false)) {
        if (const std::string token = Next(); token != section_) {
          Skip(token, "'" + section_ + "' expected. Line ignored");
        } else if (Opens()) {
          // Added only when its closing brace has been read, so a block cut off by the end of the
          // text leaves nothing behind.
          bindings.push_back(Block());
        }
      }
    } catch (const axo_token::EEof&) {
      std::cerr << "Unexpected end of config file. Last " << section_ << " can be ignored\n";
    }
  }

 private:
  // Next returns braces as words of their own, while blanks, tabs and line ends only separate. So
  // a line end doesn't end a value: a key without one takes the next line's first word.
  static std::shared_ptr<axo_token::Params> Rules() {
    auto rules = std::make_shared<axo_token::Params>();
    rules->Add(new axo_token::Comment("#", "\n", true));
    rules->Add(new axo_token::CharToken("{}", axo_token::Token::ttText));
    rules->Add(new axo_token::CharToken(" \n\t", axo_token::Token::ttDelimiter));
    return rules;
  }

  std::string Next() {
    tokens_.GetToken(false);
    return tokens_.token();
  }

  std::string RestOfLine() {
    tokens_.GetUntilToken("", false, true);
    return tokens_.token();
  }

  void Skip(const std::string& token, const std::string& reason) {
    std::cerr << "Unexpected token '" << token << "'. " << reason << "\n";
    RestOfLine();
  }

  bool Opens() {
    const std::string token = Next();
    if (token == "{") return true;
    Skip(token, "'{' expected. Line ignored");
    return false;
  }

  Binding Block() {
    Binding binding(options_);
    for (std::string key = Next(); key != "}"; key = Next()) {
      if (!Text(binding, key) && !Flag(binding, key) && !Other(binding, key)) Skip(key, "Line Ignored");
    }
    // Only now, because cert and certkey may stand below the sni blocks.
    if (!binding.sni.empty()) AddFallback(binding);
    return binding;
  }

  // A new text field needs its entry here and its line in ConfigText, or the next process won't
  // get it.
  bool Text(Binding& binding, const std::string& key) {
    static const std::map<std::string, std::string Binding::*> fields = {{"cert", &Binding::cert},
                                                                         {"certkey", &Binding::certkey},
                                                                         {"cacert", &Binding::cacert},
                                                                         {"cgi", &Binding::cgi},
                                                                         {"status", &Binding::status},
                                                                         {"static_path", &Binding::static_path},
                                                                         {"ssl_cipher", &Binding::ssl_cipher}};
    const auto found = fields.find(key);
    if (found == fields.end()) return false;
    binding.*found->second = Next();
    return true;
  }

  bool Flag(Binding& binding, const std::string& key) {
    if (key == "sslauth_require") {
      // A client can't show a certificate over plain HTTP.
      binding.sslauth_require = binding.redirect = true;
    } else if (key == "redirect") {
      binding.redirect = true;
    } else if (key == "nochunked") {
      binding.nochunked = true;
    } else {
      return false;
    }
    return true;
  }

  bool Other(Binding& binding, const std::string& key) {
    if (key == "ip") {
      binding.ip = Next();
      // Replaced before the check, which is for real addresses. A bad one throws past Read, which
      // catches only the end of the text; blocks read before it stay in the list.
      if (binding.ip == "*") binding.ip = "0.0.0.0";
      if (!test::Ip(binding.ip)) throw std::runtime_error("Bad ip '" + binding.ip + "'");
    } else if (key == "port") {
      binding.port = static_cast<int>(str::Int(CheckedPort(Next())));
    } else if (key == "timeout") {
      binding.timeout = Number();
    } else if (key == "fd") {
      binding.fd = Number();
    } else if (key == "allow_origin") {
      binding.allow_origin.push_back(Next());
    } else if (key == "allow_ip" || key == "deny_ip") {
      // The path comes first, then the range: "deny_ip a b" gives path a, range b and Deny.
      // Repeated keys add rules in the file's order.
      const std::string path = Next();
      binding.access_rules.push_back({path, Next(), GetAccessMode(key)});
    } else if (key == "ipmiproxy_startport") {
      binding.ipmiproxy_startport = Number();
      AXO_DEBUG(logger, "WebgatedProxy: Got start port %u from webgated.conf", binding.ipmiproxy_startport);
    } else if (key == "ipmiproxy_endport") {
      binding.ipmiproxy_endport = Number();
      AXO_DEBUG(logger, "WebgatedProxy: Got end port %u from webgated.conf", binding.ipmiproxy_endport);
    } else if (key == "sni") {
      // The key counts as known even without a brace: Opens has reported that and skipped the line
      // already.
      if (Opens()) AddSni(binding);
    } else {
      return false;
    }
    return true;
  }

  int Number() { return static_cast<int>(str::Int(Next())); }

  void AddSni(Binding& binding) {
    const auto sni = std::make_shared<Binding::Sni>();
    std::set<std::string> names;
    for (std::string key = Next(); key != "}"; key = Next()) {
      if (key == "domain_cert") {
        sni->domain_cert = Next();
      } else if (key == "domain_key") {
        sni->domain_key = Next();
      } else if (key == "domains") {
        for (std::string rest = RestOfLine(); !rest.empty();) {
          const std::string name = str::GetWord(rest);
          if (!name.empty()) names.insert(name);
        }
      } else {
        Skip(key, "Line Ignored");
      }
    }
    // Without a name, or with files that don't load, the whole group is dropped and the binding
    // goes on without it.
    if (names.empty() || !sni->Load()) return;
    // All names share one object, so its files are loaded once. A name that a later block repeats
    // gets the later certificate.
    for (const auto& name : names) binding.sni[name] = sni;
  }

  // Clients that ask for none of the names get the binding's own certificate.
  static void AddFallback(Binding& binding) {
    const auto own = std::make_shared<Binding::Sni>();
    own->domain_cert = binding.cert;
    own->domain_key = binding.certkey;
    // Without a cert the default pair is used, whatever certkey says. It must be on disk before
    // Load reads it.
    if (binding.cert.empty()) {
      CreateDefaultCert();
      own->domain_cert = kDefaultCertFile;
      own->domain_key = kDefaultKeyFile;
    }
    if (own->Load()) binding.sni[""] = own;
  }

  // Not a copy: the map must outlive the reader.
  const StringMap& options_;
  const std::string section_;
  axo_token::Tokenizer tokens_;
};

// ---- The text for the next process

/// Writes "key value" lines; a line without a value is left out.
class Lines {
 public:
  explicit Lines(std::string indent) : indent_(std::move(indent)) {}

  // A bare key would make the reader take the next line's key for its value.
  void Value(const std::string& key, const std::string& value) {
    if (!value.empty()) text += indent_ + key + "\t" + value + "\n";
  }
  void Flag(const std::string& key, bool set) {
    if (set) text += indent_ + key + "\n";
  }

  std::string text;

 private:
  std::string indent_;
};

// Turns the map round: names that share an Sni are gathered under its address, so a and b become
// one block with "domains a b", not two that load the same files. The empty name is left out,
// since AddFallback makes it anew from cert and certkey.
std::string SniText(const Binding& binding) {
  std::map<const Binding::Sni*, std::string> groups;
  for (const auto& [name, sni] : binding.sni)
    if (!name.empty()) str::inpl::Append(groups[sni.get()], name, " ");
  std::string text;
  for (const auto& [sni, names] : groups) {
    Lines lines("\t\t");
    lines.Value("domain_cert", sni->domain_cert);
    lines.Value("domain_key", sni->domain_key);
    lines.Value("domains", names);
    text += "\tsni {\n" + lines.text + "\t}\n";
  }
  return text;
}

}  // namespace

bool ParseArgs(int argc, const char* const* argv, StringMap& options, BindingList& bindings) {
  axo_args::Args args("Usage: sbin/webgated [options] [ip] [port]");
  args.AddOption("nodaemon", 'd', "Do not become a daemon")
      .AddOption("redirect", 'r', "Default to redirect. All HTTP queries will be redirected to HTTPS")
      .AddOption("nochunked", 'C', "Do not use chunked response")
      .AddOption("forse", 'f', "Forse to hard webgated restart. All current connection will be dropped")
      .AddOption("kill", 'k', "Just kills current webgated daemon")
      .AddOption("restart", 'R', "Soft restart webgated or start it if it doesn't started")
      .AddOption("cgi", 'c', "path to cgi folder")
      .SetDefault("cgi")
      .AddOption("port", 'P', "Port numder")
      .SetDefault("1500")
      .SetValidator(&test::Numeric)
      .AddOption("timeout", 'T', "Connection timeout")
      .SetDefault("600")
      .SetValidator(&test::Numeric);
  args.Parse(argc, argv);

  std::set<std::string> addresses;
  for (std::string argument : args->Args()) {
    if (test::Numeric(argument)) {
      // Also true after an earlier bare number: with "1500 1600", the second one throws.
      if (args->Has("port")) throw std::runtime_error("Port number already set to " + args["port"]);
      args->SetParam("port", CheckedPort(argument));
    } else if (test::Ip(argument)) {
      addresses.insert(argument);
    } else {
      args.Usage("Unknown param '" + argument + "'");
    }
  }

  for (const char* flag : {"nodaemon", "redirect", "nochunked", "forse", "kill", "restart"})
    if (args->Has(flag)) options[flag] = "";
  for (const char* name : {"cgi", "port", "timeout"}) options[name] = args[name];
  // Only after the loop, because a Binding takes its port from the options, and the port may
  // follow the addresses. The set has dropped repeated ones.
  for (const auto& address : addresses) bindings.emplace_back(options).ip = address;
  return true;
}

void ParseConfig(const StringMap& options, std::istream& in, BindingList& bindings, const std::string& section) {
  Reader(options, in, section).Read(bindings);
}

void GetDefaults(const StringMap& options, BindingList& bindings) {
  StringList addresses;
  axo_net::GetIpList(addresses);
  // Emplacing keeps the first address of a family and ignores later ones. A host with none that
  // qualifies gets no binding.
  std::map<int, std::string> first;
  for (const auto& address : addresses)
    if (const axo_net::Ip ip(address); !ip.IsSpecial()) first.emplace(ip.Family(), ip.Str());
  for (const int family : {AF_INET, AF_INET6})
    if (first.contains(family)) bindings.emplace_back(options).ip = first[family];
}

std::string ConfigText(const Binding& binding, int fd) {
  Lines lines("\t");
  lines.Value("port", std::to_string(binding.port));
  lines.Value("fd", std::to_string(fd));
  lines.Value("ip", binding.ip);
  lines.Value("cert", binding.cert);
  lines.Value("certkey", binding.certkey);
  lines.Value("cacert", binding.cacert);
  lines.Value("cgi", binding.cgi);
  lines.Value("status", binding.status);
  lines.Flag("sslauth_require", binding.sslauth_require);
  lines.Flag("redirect", binding.redirect);
  lines.Flag("nochunked", binding.nochunked);
  for (const auto& origin : binding.allow_origin) lines.Value("allow_origin", origin);
  lines.Value("static_path", binding.static_path);
  lines.Value("ssl_cipher", binding.ssl_cipher);
  for (const auto& rule : binding.access_rules) {
    std::string line = rule.mode == AccessRule::Allow ? "allow_ip" : "deny_ip";
    for (const auto& word : {rule.path, rule.range}) str::inpl::Append(line, word, " ");
    // The rule is a whole line already; Flag writes it as it stands.
    lines.Flag(line, true);
  }
  // The block is called listen whatever section it was read from, so the next reader must ask for
  // that name.
  return "listen {\n" + lines.text + SniText(binding) + "}\n";
}
