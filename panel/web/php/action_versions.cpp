// The list of PHP's versions, and what the statistics take from the pages of PHP.
#include <tvocommonbase/specstat.h>
#include <web/php/action_phpconf.h>
#include <web/php/interface.h>
#include <web/php/log.h>
#include <web/php/php.h>

namespace tvopriv_action_php {
namespace {

using php::logger;

struct ActionPhpVersions : tvo_api::ListAction {
  ActionPhpVersions() : ListAction("phpversions", axo_access::AccessUser) {}

  bool CheckAccess(const Authen& who) const override { return DefaultCheckAccess(who); }

  void List(Session& ses) const override {
    StringMap versions;
    php::GetPHPVersions(versions);
    for (const auto& [key, name] : versions) {
      StringSet duty, modes;
      php::GetDutyByVersion(key, duty);
      GetConfig(ses, key)->GetModes(modes);
      if (duty.empty() || modes.empty()) continue;
      ses.NewElem();
      ses.AddChildNode("key", key);
      ses.AddChildNode("name", name);
      for (const auto& mode : duty) ses.AddChildNode(mode, "on");
    }
  }
};

/// Reports what an administrator sees on a page.
class PageStatEvent : public specstat::EventSpecStat {
 public:
  using EventSpecStat::EventSpecStat;

  void Collect(specstat::StatRawData& data) const override {
    try {
      for (const auto& version : Rows("phpversions", "")) AddVersion(version, data);
    } catch (const axo_err::Error& error) {
      AXO_DEBUG(logger, "Failed to collect config stat. Error: %s", error.what());
    }
  }

 protected:
  using Record = std::vector<std::pair<std::string, std::string>>;

  static axo_xml::XPath Rows(const std::string& list, const std::string& elid) {
    return tvo_api::InternalCall(list, StringMap{{"out", "xml"}, {"elid", elid}}).GetNodes("/doc/elem");
  }

  static Record WithCells(Record record, const axo_xml::XmlNode& row, const StringVector& names) {
    for (const auto& name : names) {
      const auto cell = row.FindNode(name);
      record.emplace_back(name, cell ? cell.Str() : "");
    }
    return record;
  }

 private:
  virtual void AddVersion(const axo_xml::XmlNode& version, specstat::StatRawData& data) const = 0;
};

struct PhpVerSpecStatEvent : PageStatEvent {
  PhpVerSpecStatEvent() : PageStatEvent("php_versions") {}

  void AddVersion(const axo_xml::XmlNode& version, specstat::StatRawData& data) const override {
    data.AddData(WithCells({}, version, {"key", "name", "apache", "cgi", "fpm"}));
  }
};

struct PhpExtSpecStatEvent : PageStatEvent {
  PhpExtSpecStatEvent() : PageStatEvent("php_extensions") {}

  void AddVersion(const axo_xml::XmlNode& version, specstat::StatRawData& data) const override {
    const std::string key = version.Text("key");
    for (const auto& row : Rows("phpextensions", key))
      data.AddData(WithCells({{"php_version", key}}, row, {"name", "enabled", "compiled", "php_distr"}));
  }
};

}  // namespace

void MakeVersionsPage() {
  new ActionPhpVersions;
  new PhpVerSpecStatEvent;
  new PhpExtSpecStatEvent;
}

}  // namespace tvopriv_action_php
