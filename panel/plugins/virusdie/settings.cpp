#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc_json.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/settings.h>
#include <plugins/virusdie/tables.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <sstream>

namespace plugin_virusdie {
namespace {

const std::string ConfigFile = ScannerDir + "/config.json";

}  // namespace

std::string GetPropValue(const std::string& name, const std::string& otherwise) {
  const auto settings = tvo_db::GetCache()->Get<VDSettings>();
  return settings->DbFind("name=?", name) ? settings->Value.AsString() : otherwise;
}

void SetPropValue(const std::string& name, const std::string& value) {
  tvo_db::GetCache()->Get<VDSettings>()->Set(name, value);
}

bool IsPostNotifyEnabled() {
  return GetPropValue("sendvdemail", "") == "on";
}

bool IsAdminNotifyEnabled() {
  return GetPropValue("send_admin_reports", "") == "on";
}

bool VirusdieInstalled() {
  return axo_cf::FindOption("Virusdie");
}

std::string GetConfigValueStr(const std::string& key) {
  if (!axo_file::Exists(ConfigFile)) {
    AXO_LOG(logger, WARNING, "Config is missed '%s'", ConfigFile.c_str());
    return {};
  }
  return axo_rpc::JsonMember(axo_rpc::ParseJson(axo_file::Read(ConfigFile)), key.c_str());
}

void SetConfigValueStr(const std::string& key, const std::string& value) {
  AXO_LOG(logger, DEBUG, "Set the scanner's parameter '%s'", key.c_str());
  const auto refuse = [&key](const char* reason) {
    AXO_LOG(logger, WARNING, "%s (%s). Parameter '%s' value is not set", reason, ConfigFile.c_str(), key.c_str());
  };
  if (!axo_file::Exists(ConfigFile)) return refuse("Config is missed");
  Json::Value config;
  try {
    Json::CharReaderBuilder reader;  // keeps the comments
    std::istringstream text(axo_file::Read(ConfigFile));
    if (!Json::parseFromStream(reader, text, &config, nullptr)) return refuse("Bad config data");
  } catch (const Json::Exception&) {
    return refuse("Bad config data");
  }
  if (config.empty()) return refuse("Empty config data");
  if (!config.isObject()) return refuse("Bad config data");
  if (config[key] == Json::Value(value)) {
    AXO_DEBUG(logger, "Parameter '%s' is up to date", key.c_str());
    return;
  }
  config[key] = value;
  axo_file::Write(ConfigFile, config.toStyledString());
}

}  // namespace plugin_virusdie
