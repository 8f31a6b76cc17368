/*
 * Carries requests to the panel over one client shared by the process. SetPanel has to come first,
 * since Client() throws until it has run. Calls with parameters are encoded into one query string,
 * and all end in ClientQuery.
 */
#include <backup/runner/panel.h>
#include <libaxo/axoerr.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include <memory>

namespace backup_runner {

namespace {

std::unique_ptr<axo_client::Client> client;

// Asked once: everything that a run does with the temporary folder needs it.
std::string Setting(const std::string& name) {
  static StringMap settings;
  // If the call throws, the map stays empty and the next lookup asks again.
  if (settings.empty()) {
    const auto reply = InternalCall("backup.settings");
    for (auto node = reply.GetRoot().FirstChild(); node; node = node.Next())
      if (node.IsNode()) settings[node.Name()] = node.Str();
  }
  // An unknown name gives an empty string and is entered, so even an empty reply isn't asked for
  // twice.
  return settings[str::Lower(name)];
}

}  // namespace

void SetPanel(backup_engine::Host host, const std::string& program) {
  client = std::make_unique<axo_client::Local>(host.name, program);
  // Setting asks through the client, so that is made before the engine gets the host.
  host.param = Setting;
  backup_engine::SetHost(host);
}

axo_client::Client& Client() {
  if (!client) throw axo_err::Error("backup", "no_manager");
  return *client;
}

axo_xml::Xml ClientQuery(const std::string& query) {
  return Client().Query(query).xml;
}

axo_xml::Xml InternalCall(const std::string& func, const StringMap& params) {
  std::string text;
  // Encoding keeps a value such as "a&b" in one piece: username=a%26b.
  for (const auto& [name, value] : params)
    str::inpl::Append(text, str::url::Encode(name) + "=" + str::url::Encode(value), "&");
  return InternalCall(func, text);
}

axo_xml::Xml InternalCall(const std::string& func, const std::string& params) {
  // Without parameters the query just ends in "&", as in "func=backup.settings&".
  return ClientQuery("func=" + str::url::Encode(func) + "&" + params);
}

axo_xml::Xml GetBackupListXml(bool alldata, const std::string& owner) {
  StringMap params;
  if (alldata) params["alldata"] = "on";
  if (!owner.empty()) params.insert({{"filter", "on"}, {"username", owner}});
  return InternalCall("backup.list", params);
}

}  // namespace backup_runner
