/*
 * Reads the server's time zone from the target of the /etc/localtime link, offers the zones found
 * under the zoneinfo folder, and saves a choice by handing the new link to a job. Get splits the
 * zone into region and location and has SetValues list the locations; Set joins the two again and
 * checks the result before it creates a job.
 */
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/action_kinds.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>

#include <ctime>

// What holds for the whole server: its time zone, and its mail.
namespace core {
namespace {

axo_log::Module logger("settings", "core");

using tvo_api::Session;

const std::string Zones = "/usr/share/zoneinfo/";

// The name becomes part of a path, so ".." and a leading slash are refused. It must also be a
// file: "Europe/Berlin" passes, "Europe" is only a folder.
bool IsZone(const std::string& name) {
  return !name.empty() && name.find("..") == std::string::npos && name.front() != '/' &&
         axo_file::Info(Zones + name, axo_file::IgnoreMissed).IsFile();
}

// A link to /usr/share/zoneinfo/Europe/Berlin gives "Europe/Berlin". Where the file is missing, or
// is a copy and not a link, the answer is "UTC".
std::string Zone() {
  const std::string path = axo_file::Exists("/etc/localtime") ? axo_file::RealPath("/etc/localtime") : "";
  return str::StartsWith(path, Zones) ? path.substr(Zones.size()) : "UTC";
}

class ActionServerParams : public tvo_api::FormAction {
 public:
  ActionServerParams() : FormAction("srvparam", axo_access::AccessSuper) {}

  void Get(Session& ses, const std::string&) const override {
    std::string zone = Zone();
    // "Etc" isn't among the regions offered below.
    if (zone == "Etc/UTC") zone = "UTC";
    ses.NewNode("timezone", zone);
    // GetWord cuts the region off, so zone holds only the location from here on: "Berlin", or
    // nothing for "UTC".
    const std::string region = str::GetWord(zone, '/');
    ses.NewNode("region", region);
    if (!zone.empty()) ses.NewNode("location", zone);
    ses.NewSelect("region");
    for (const char* name : {"UTC", "Africa", "America", "Antarctica", "Arctic", "Asia", "Atlantic", "Australia",
                             "Europe", "Indian", "Pacific"})
      ses.AddChildNode("val", name);
    SetValues(ses, "region", region);
  }

  void SetValues(Session& ses, const std::string& field, const std::string& region) const override {
    if (field != "region") return;
    ses.NewSelect("location");
    if (region.find('/') != std::string::npos || region == ".." || region == "UTC") return;
    StringSet names;
    AddZones(Zones + region, "", names);
    for (const auto& name : names) ses.AddChildNode("val", name);
  }

  void Set(Session& ses, const std::string&) const override {
    if (!ses.Has("region") && !ses.Has("location")) return ses.Ok();
    tvo_api::KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
    const std::string region = ses.Param("region"), location = ses.Param("location");
    const std::string zone = region == "UTC" ? region : region + "/" + location;
    if (!IsZone(zone)) throw axo_err::Value(region == "UTC" ? "region" : "location", zone);
    if (zone != Zone()) {
      AXO_LOG(logger, INFO, "The time zone is now %s", zone.c_str());
      new axo_job::SymLink(Zones + zone, "/etc/localtime");
      const axo_file::Attrs readable(0644);
      if (axo_file::Exists("/etc/timezone")) new axo_job::CreateFile("/etc/timezone", zone + "\n", &readable);
      tzset();
    }
    ses.Ok();
  }

 private:
  // The prefix grows with each folder: under America, a file in the folder Argentina becomes
  // "Argentina/Buenos_Aires", the form in which Set puts it behind the region.
  static void AddZones(const std::string& folder, const std::string& prefix, StringSet& names) {
    for (axo_file::Dir dir(folder, axo_file::IgnoreMissed); dir.Read();) {
      if (dir.Info(0).IsDir()) {
        AddZones(dir.FullName(), prefix + dir.name() + "/", names);
      } else {
        names.insert(prefix + dir.name());
      }
    }
  }
};

TVO_MODULE(srvparam, "") {
  // The mail server for the panel's own mails, their sender, and the names by which people reach the panel. What nobody
  // has made known isn't read from the file.
  for (const char* name : {"SMTPServer", "SMTPUser", "SMTPPass", "SenderName", "ServerNameParam"})
    axo_cf::AddParam(name, "");
  axo_cf::AddParam("SMTPPort", "25");
  new ActionServerParams;
}

}  // namespace
}  // namespace core
