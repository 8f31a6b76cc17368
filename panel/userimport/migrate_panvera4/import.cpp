#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include "apachesplit.h"
#include "done.h"
#include "mailfiles.h"
#include "messages.h"
#include "newserver.h"
#include "oldpanel.h"
#include "phases.h"
#include "restorers.h"
#include "store.h"

namespace migrate {
namespace {

axo_log::Module logger("userimport", "panvera");

constexpr char BackupsSwitched[] = "var/panvera4data/oldbackup";  // stands while the import has the option on

/// Only then the panel has the functions of the older backups.
void SwitchOldBackups(axo_client::Client& panel, bool on) {
  const char* word = on ? "on" : "off";
  try {
    if (on) {
      const auto options = panel.Query("func=optionlist&elid=EnableOldBackup");
      const auto option = options.xml.GetNode("/doc/elem/EnableOldBackup");
      if (option && option.Str() == "on") return;
      axo_file::Write(BackupsSwitched, "");
    } else if (!axo_file::Exists(BackupsSwitched)) {
      return;  // it was on before
    }
    if (panel.Query(std::string("func=optionlist.edit&sok=ok&value=") + word + "&elid=EnableOldBackup").is_ok())
      panel.Restart();
    else
      AXO_LOG(logger, WARNING, "Failed to switch %s old backups. optionlist.edit is not ok", word);
    if (!on) axo_file::RemoveFile(BackupsSwitched);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to switch %s old backups: %s", word, error.what());
  }
}

void CopySkeletons(Done& done) {
  const struct {
    const char *old, *now;
  } folders[] = {{"etc/home.skel", "etc/user.skel"}, {"etc/www.skel", "etc/www.skel"}};
  for (const auto& folder : folders) {
    const std::string source = axo_file::ConcatPath(OldPanelDir, folder.old);
    if (axo_file::Exists(source)) done.Once(folder.now, [&] { axo_file::Copy(source, folder.now); });
  }
}

/// A row's text for the log, without what is secret.
std::string Shown(const axo_xml::XmlNode& row) {
  std::string text;
  for (auto field = row.FirstChild(); field; field = field.Next()) {
    const std::string name = field.Name();
    if (name != "password" && name != "passwd" && name != "key") text += field.Str();
  }
  return text;
}

StringMap Params(const axo_xml::XmlNode& row) {
  StringMap params;
  for (auto field = row.FirstChild(); field; field = field.Next())
    if (field.IsNode()) str::inpl::Append(params[field.Name()], field.Str(), ", ");
  return params;
}

/// Sends the store's rows to the panel, one request for each.
class Replay {
 public:
  Replay(const axo_xml::Xml& store, axo_client::Client& panel, Done& done)
      : store_(store), panel_(panel), done_(done), server_(store, panel) {}

  /// Returns how many rows failed.
  int Run() {
    int place = 0;
    for (const auto& data : store_.GetNodes("/doc/data")) Send(data, std::to_string(++place));
    return errors_;
  }

 private:
  void Send(const axo_xml::XmlNode& data, const std::string& place) {
    const std::string type = data.GetProp("type"), name = data.GetProp("name");
    AXO_LOG(logger, TRACE, "%s data type = '%s' name = '%s'", "DoImport", type.c_str(), name.c_str());
    if (type == "email" || (type == "custom" && name == "userrights")) return;
    const bool call = type == "func";
    const std::string function = call ? name : "injection";
    int number = 0;
    for (auto row = data.FirstChild(); row; row = row.Next()) {
      if (row.Name() != "elem") continue;
      ++number;
      AXO_DEBUG(logger, "elem '%s'", Shown(row).c_str());
      if (!call && type != "db") continue;
      StringMap params = Params(row);
      params[call ? "sok" : "elid"] = call ? "ok" : name;
      try {
        done_.Once(place + "/" + std::to_string(number), [&] {
          if (!server_.Fit(name, params)) return;
          Ask(function, params);
          server_.Made(name, params);
        });
      } catch (const axo_err::Error& error) {
        if (error.type() == "missed" && error.object() == "function" && error.value() == function) {
          OutLogError("Panvera 5 has no function '%s' here: what belongs to it is left out", function.c_str());
          return;
        }
        ++errors_;
        server_.Refused(name, params);
        Report(function, call ? "" : name, params, error);
      }
    }
  }

  void Ask(const std::string& function, const StringMap& params) {
    const auto reply = panel_.Query("func=" + function, params);
    if (function != "webreconfigure.restore") return;
    for (const auto& site : str::Split<StringVector>(reply.value("renewed_domains"), " "))
      if (const std::string file = migrate4::GetConfName(site); axo_file::Exists(file))
        OutLogError("Apache refuses the old settings of '%s', kept in '%s'. It has new ones", site.c_str(),
                    file.c_str());
    if (const auto bad = reply.xml.GetNode("/doc/bad_domains"))
      OutLogError("Error restoring www domains: %s\nPlease check www domain list in Panvera 5.\n", bad.Str().c_str());
  }

  static void Report(const std::string& function, const std::string& table, const StringMap& params,
                     const axo_err::Error& error) {
    std::string what = "'" + function + "'";
    if (!table.empty()) what += " type '" + table + "'";
    if (const auto name = params.find("name"); name != params.end()) what += " with arg 'name'='" + name->second + "'";
    OutLogError("Error executing %s\n%s\n", what.c_str(), error.what());
  }

  const axo_xml::Xml& store_;
  axo_client::Client& panel_;
  Done& done_;
  NewServer server_;
  int errors_ = 0;
};

/// Whoever was suspended there has only the mark by now. What is his is here, and rests with him once he is suspended
/// anew. Returns how many are open.
int SuspendUsers(const axo_xml::Xml& store, axo_client::Client& panel, Done& done) {
  int errors = 0;
  for (const auto& name : store.GetNodes("/doc/data[@type='db'][@name='users']/elem[level='16'][active='off']/name")) {
    try {
      done.Once("suspended user " + name.Str(), [&] {
        for (const char* change : {"resume", "suspend"})
          panel.Query(std::string("func=user.") + change, {{"elid", name.Str()}, {"sok", "ok"}});
      });
    } catch (const axo_err::Error& error) {
      ++errors;
      OutLogError("User '%s' was suspended, and what belongs to him is open here\n%s\n", name.Str().c_str(),
                  error.what());
    }
  }
  return errors;
}

}  // namespace

void DoImport() {
  const axo_xml::Xml store = LoadStore();
  axo_client::Local panel("panvera", "installer");
  Done done;
  SwitchOldBackups(panel, true);
  CopySkeletons(done);
  // Without mail in the store nothing would take the place of what they hold.
  if (store.GetNode("/doc/data[@type='email']")) {
    DeleteVirtualUsers(store);
    EmptyMailFiles(store);
  }
  int errors = Replay(store, panel, done).Run();
  errors += EmailRestore(store, panel, done);
  errors += BrandRestore(done);
  errors += UserRightsRestore(store, panel, done);
  errors += BackupRestore(store, panel, done);
  errors += SuspendUsers(store, panel, done);
  SwitchOldBackups(panel, false);
  if (errors)
    OutError("*** Metadata import finished with errors. Please check error log at 'var/migrate_errors.log' ***\n");
}

}  // namespace migrate
