#include "source.h"

#include <libaxo/axoclient.h>
#include <libaxo/axoclient_download.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <storage/doubt.h>

#include <algorithm>
#include <cctype>
#include <mutex>

namespace userimport {
namespace {

axo_log::Module logger("userimport", "panvera");

constexpr int Patience = 45;        // seconds for an answer of the other panel
constexpr int LongestAnswer = 600;  // while it says that it needs longer
constexpr int Pause = 20'000;       // milliseconds until it is asked again
constexpr size_t LargestLogin = 1 << 20;
constexpr size_t MostKept = 32 << 20;  // as documents thirty times as much

axo_client::Remote Panel(const std::string& url) {
  axo_client::Remote panel(url);
  panel.SetTimeout(Patience).UnavailableTimeout(LongestAnswer);
  return panel;
}

axo_client::Remote Door(const std::string& url) {
  auto panel = Panel(url);
  panel.SetMaxSize(LargestLogin).UnavailableTimeout(Patience);
  return panel;
}

/// A line that is cut for a while costs only that while.
axo_xml::Xml Ask(const std::string& url, const std::string& query) {
  for (int tries = 4;; axo_proc::Sleep(Pause)) {
    try {
      return Panel(url).Query(query).xml;
    } catch (const axo_err::Error& e) {
      if (e.type() != "client" || e.object() != "unavailable" || --tries == 0) throw;
    }
  }
}

/// Until a second factor's code is there, each answer is an error. Older panels answer with the form for it, which
/// reads like a list without anything in it.
void RequireNoCode(axo_client::Remote& panel, const std::string& id, const std::string& user) {
  axo_xml::Xml answer;
  try {
    answer = panel.Query("func=whoami&auth=?", id).xml;
  } catch (const axo_err::Error& error) {
    if (error.type() == "client") throw;
    if (error.object() == "second_factor") throw axo_err::Error("userimport", "second_factor", user);
    return;  // whoever is refused a function isn't asked for a code
  }
  if (answer.GetRoot().GetProp("func") == "totp.confirm") throw axo_err::Error("userimport", "second_factor", user);
}

std::string NewKey() {
  return str::hex::Encode(str::Random(8));
}

/// With the other server's own client, as its administrator. Its customers see what programs are started with, and the
/// key would let the quickest of them in: a client that can gets it on standard input.
void MakeKey(const Login& login, const std::string& key) {
  std::string command;
  if (login.type == "panvera4_remote") command = "/usr/local/panvera/sbin/axoctl";
  if (login.type == "panvera5_remote") command = "/usr/local/axo5/sbin/axoctl";
  if (command.empty()) throw axo_err::Value("itype", login.type);
  const std::string call =
      command + " -m panvera -o xml session.newkey checkcookie=no " + axo_proc::Escape("username=" + login.user);
  const std::string line = "read -r key; if " + command + " </dev/null 2>&1 | grep -q NAME=@; then echo $key | " +
                           call + " key=@; else " + call + " key=$key; fi";
  auto ssh = Shell(login);
  ssh.SetTimeout(Patience);
  Run(ssh, "sh -c " + axo_proc::Escape(line));
  ssh.In() << key << "\n";
  ssh.CloseIn();
  const std::string answer = ssh.Str(LargestLogin);
  if (ssh.Result() != 0 || !axo_xml::XmlString(answer).GetNode("/doc/ok"))
    throw axo_err::Error("userimport", "newsessionkey", login.user);
}

/// Sessions that were opened by key, by the log-in without anything secret. Each costs a log-in by SSH, and a wizard's
/// pages ask for one after the other.
struct Opened {
  std::mutex lock;
  StringMap ids;
};

bool IsOpen(const std::string& url, const std::string& id) {
  try {
    return Door(url).Query("func=whoami&auth=?", id).xml.GetRoot().GetProp("func") == "whoami";
  } catch (const axo_err::Error&) {
    return false;
  }
}

}  // namespace

std::string PanelAt(const std::string& typed) {
  const std::string url = str::Trim(typed);
  if (url.empty() || url.find('/') != url.npos) return typed;
  const bool port = url.find(':', url.starts_with('[') ? url.find(']') : 0) != url.npos;
  return "https://" + url + (port ? "" : ":1500") + "/panvera";
}

std::string HostOf(std::string url) {
  const size_t scheme = url.find("://");
  if (scheme == std::string::npos) return {};
  url = str::CGetWord(url.substr(scheme + 3), '/');
  if (url.starts_with('[')) return url.substr(1, url.find(']') - 1);
  return str::CGetWord(url, ':');
}

axo_rpc::SSH Shell(const Login& login) {
  axo_rpc::SSH ssh = login.key.empty()
                         ? axo_rpc::SSH(axo_rpc::SSHpass(login.host, login.user, login.password, login.ssh_port))
                         : axo_rpc::SSH(axo_rpc::SSHkey(login.host, login.user, login.key, "", login.ssh_port));
  ssh.EnableVerifyHostKey("etc/known_hosts", axo_rpc::HostKeyAddNew);
  return ssh;
}

axo_rpc::SSH& Run(axo_rpc::SSH& ssh, const std::string& command) {
  const std::string begin = NewKey();
  ssh.Execute("echo " + begin + "; " + command);
  char line[1 << 10];
  int lines = 0;  // it could talk for ever
  while (++lines < 1000 && ssh.Out().getline(line, sizeof line) && !std::string_view(line).ends_with(begin)) {
  }
  return ssh;
}

std::string AsUser(const std::string& user, const std::string& command) {
  return "env -i PATH=\"$PATH\" su -s /bin/sh " + axo_proc::Escape(user) + " -c " + axo_proc::Escape(command);
}

std::string OpenSession(const Login& login) {
  AXO_LOG(logger, INFO, "Authorizing on remote host");
  static Opened opened;
  const std::string place =
      str::Join(StringVector{login.type, login.url, login.host, str::Str(login.ssh_port), login.user}, "\n");
  StringMap params = {{"username", login.user}};
  try {
    if (login.key.empty()) {
      params["password"] = login.password;
    } else {
      std::unique_lock lock(opened.lock);
      const std::string known = opened.ids[place];
      lock.unlock();
      if (!known.empty() && IsOpen(login.url, known)) return known;
      MakeKey(login, params["key"] = NewKey());
    }
    auto panel = Door(login.url);
    std::string id = panel.Query("func=auth", params).value("auth");
    if (id.empty()) throw axo_err::Access("auth", login.user);
    RequireNoCode(panel, id, login.user);
    if (!login.key.empty()) {
      const std::lock_guard lock(opened.lock);
      opened.ids[place] = id;
    }
    return id;
  } catch (const axo_err::Error& error) {  // it is in the log, and only these two tell what to do
    if (error.object() == "peer_key" || error.object() == "second_factor") throw;
    throw axo_err::Error("userimport", "server_connect", login.url);
  }
}

std::string GetAuthID(const std::string& url, const std::string& admin_auth_id, const std::string& user,
                      bool* has_code) {
  AXO_LOG(logger, INFO, "Authorizing user '%s' on remote host", user.c_str());
  const std::string key = NewKey();
  auto panel = Door(url);
  panel.Query("func=session.newkey&checkcookie=no&username=?&key=?&auth=?", user, key, admin_auth_id);
  std::string id = panel.Query("func=auth&username=?&key=?", user, key).value("auth");
  try {
    RequireNoCode(panel, id, user);
    return id;
  } catch (const axo_err::Error& error) {
    if (error.object() != "second_factor") throw;
  }
  // An administrator who goes on as him has typed his own, and isn't asked for another.
  id = panel.Query("func=su&elid=?&auth=?", user, admin_auth_id).value("auth");
  RequireNoCode(panel, id, user);
  if (has_code) *has_code = true;
  return id;
}

axo_xml::Xml RemoteQuery(const std::string& url, const std::string& auth_id, const std::string& query) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  try {
    return Ask(url, query + "&auth=" + str::url::Encode(auth_id));
  } catch (const axo_err::Error& e) {
    if (e.type() != "remote" || e.object() != "query" || e.value() != "Permission denied") throw;
    const size_t func = query.find("func=");
    if (func == std::string::npos) {
      AXO_DEBUG(logger, "no funcpos");
      throw;
    }
    throw axo_err::Error("userimport", "func_access", str::CGetWord(query.substr(func + 5), '&'));
  }
}

void RemoteDownload(const std::string& url, const std::string& auth_id, const std::string& query, std::ostream& file,
                    size_t limit) {
  axo_client::Download(url, query + "&auth=" + str::url::Encode(auth_id), file, limit);
}

std::string KeyOf(const axo_xml::XmlNode& elem, const std::string& key_field) {
  const auto cell = elem.FindNode(key_field);
  if (!cell) return {};
  const std::string orig = cell.GetProp("orig");
  return orig.empty() ? cell.Str() : orig;
}

void Keep(const axo_xml::Xml& form, size_t& kept) {
  kept += form.Str().size();
  if (kept > MostKept) throw axo_client::Fail("bad_response");
}

void Detalize(const std::string& url, const std::string& auth_id, const std::string& form_func,
              const std::string& key_field, const axo_xml::XPath& elems) {
  size_t kept = 0;
  for (const auto& elem : elems) {
    if (!elem.FindNode(key_field))
      throw axo_err::Error("userimport", "key_missed", str::CGetWord(form_func, '&') + "->" + key_field);
    const axo_xml::Xml form = RemoteQuery(
        url, auth_id, "func=" + form_func + "&elid=" + str::url::Encode(KeyOf(elem, key_field)) + "&out=devel");
    StringSet multiple;
    for (const auto& name : form.GetNodes("/doc/metadata//select[@type='multiple']/@name")) multiple.insert(name.Str());
    form.RemoveNodes("/doc/metadata | /doc/messages");
    Keep(form, kept);
    for (auto child = form.GetRoot().FirstChild(); child; child = child.Next()) {
      const std::string name = child.Name();
      if (!child.IsNode()) continue;
      const auto known = elem.FindNode(name);
      if (known && !multiple.contains(name))
        known.SetContent(child.Str());
      else
        elem.AppendChild(child);
    }
  }
}

void FillParamsMap(const axo_xml::XmlNode& element, StringMap& params, const std::string& excluded, bool append) {
  const auto left_out = str::Split<StringSet>(excluded, ",");
  for (auto child = element.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.Name(), text = child.Str();
    if (text.empty() || backup2::NotFromBackups.contains(name) || left_out.contains(name)) continue;
    params[name] = append ? str::Append(params[name], text, ",") : text;
  }
}

StringMap OldLoginRights(const axo_xml::XmlNode& login) {
  StringMap params;
  for (const std::string right :
       {"select", "insert", "update", "delete", "create", "drop", "alter", "index", "grant", "references", "lock"})
    params[right] = str::OnOff(static_cast<bool>(login.FindNode(right + "_priv")));
  // These had no names there. Without them the triggers of a site refuse its rows, and its views fail.
  if (params["create"] == "on")
    for (const char* right :
         {"trigger", "create_view", "show_view", "create_routine", "alter_routine", "execute", "event"})
      params[right] = "on";
  if (login.FindNode("dbuserhost"))
    params.insert({{"remote_access", "on"}, {"addr_list", login.Text("dbuserhostfrom")}});
  return params;
}

bool IsOldSqlHash(const std::string& hash) {
  return hash.size() == 16 && std::ranges::all_of(hash, [](unsigned char c) { return std::isxdigit(c); });
}

std::string NewPassword() {
  return str::hex::Encode(str::Random(6));
}

}  // namespace userimport
