// What the daily picture tells of the panel itself: its plug-ins, its settings, and how many accounts have rights of
// their own.
#include <libaxo/axostr.h>
#include <tvoapi/userconf_file.h>
#include <tvocommonbase/private.h>
#include <tvocommonbase/specstat.h>

namespace specstat {
namespace {

using tvopriv_helpers::logger;

void LogFailure(const char* what, const axo_err::Error& error) {
  AXO_DEBUG(logger, "Failed to collect %s stat. Error: %s", what, error.what());
}

class PluginsSpecStatEvent : public EventSpecStat {
 public:
  PluginsSpecStatEvent() : EventSpecStat("plugins") {}
  void Collect(StatRawData& data) const override {
    try {
      const auto reply = tvo_api::InternalCall("plugin", "out=devel");  // empty where nobody answers it
      StringSet installed;
      for (const auto& name : reply.GetNodes("/doc/list/elem[action/button/@name='delete']/name"))
        installed.insert(name.Str());
      for (const auto& name : reply.GetNodes("/doc/list/elem/name"))
        data.AddData({{"name", name.Str()}, {"installed", installed.contains(name.Str()) ? "yes" : "no"}});
    } catch (const axo_err::Error& error) {
      LogFailure("plugin", error);
    }
  }
};

class ConfigSpecStatEvent : public EventSpecStat {
 public:
  ConfigSpecStatEvent() : EventSpecStat("config") {}
  void Collect(StatRawData& data) const override {
    try {
      for (const char* list : {"param", "option", "path"}) ProcessList(list, data);
    } catch (const axo_err::Error& error) {
      LogFailure("config", error);
    }
  }

 private:
  static void ProcessList(const std::string& list, StatRawData& data) {
    for (const auto& setting : tvo_api::InternalCall(list + "list", "out=xml").GetNodes("/doc/elem/*"))
      if (!IsPersonal(setting.Name()))
        data.AddData({{"type", list}, {"name", setting.Name()}, {"value", setting.Str()}});
  }

  // These tell who somebody is, or let others in.
  static bool IsPersonal(const std::string& name) {
    static const StringSet names = {"DBPassword",
                                    "DBUser",
                                    "DomainContact",
                                    "InternalDomain",
                                    "ProblemsAddressFrom",
                                    "ProblemsAddressTo",
                                    "NsdUser",
                                    "PdnsDBUser",
                                    "RemoteDNSUser",
                                    "SMTPUser",
                                    "WebUser",
                                    "NumarelLogin",
                                    "LastLogin",
                                    "LoginFlash",
                                    "NumarelPassword",
                                    "PdnsDBPassword",
                                    "RemoteDNSPassword",
                                    "SMTPPass",
                                    "InternalAdminName",
                                    "BackupToken",
                                    "SenderName",
                                    "ServerNameParam",
                                    "OpenedNames"};
    return names.contains(name) || str::EndsWith(name, "Pass") || str::EndsWith(name, "Password") ||
           str::EndsWith(name, "Secret");
  }
};

class UserrightsSpecStatEvent : public EventSpecStat {
 public:
  UserrightsSpecStatEvent() : EventSpecStat("userrights") {}
  void Collect(StatRawData& data) const override {
    try {
      for (const std::string list : {"user", "admin"})
        data.AddData({{list + "s_with_rights", str::Str(CountWithRights(list))}});
    } catch (const axo_err::Error& error) {
      LogFailure("userrights", error);
    }
  }

 private:
  static int CountWithRights(const std::string& list) {
    int count = 0;
    for (const auto& name : tvo_api::InternalCall(list, "out=xml").GetNodes("/doc/elem/name"))
      count += user_cf::CursorByUser<user_cf::TableRights>(name.Str())->First();
    return count;
  }
};

}  // namespace

void MakeCollectors() {
  new PluginsSpecStatEvent;
  new ConfigSpecStatEvent;
  new UserrightsSpecStatEvent;
}

}  // namespace specstat
