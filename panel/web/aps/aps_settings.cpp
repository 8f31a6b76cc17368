#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <web/aps/aps_settings.h>
#include <web/aps/common.h>

#include <utility>

namespace tvopriv_action_aps {
namespace {

using aps_common::logger;
using aps_common::RuleKind;

const char SettingsFile[] = "etc/templates/aps_settings.xml";

// A second element for the same application changes only what it names.
void ReadRule(const axo_xml::XmlNode& element, aps_common::VerRuleDesc& rule) {
  rule.version = element.Str();
  if (element.GetProp("type") == "definite") rule.kind = RuleKind::Definite;
  if (element.GetProp("type") == "earliest") rule.kind = RuleKind::Earliest;
}

}  // namespace

ApsSettings::ApsSettings() {
  if (!axo_file::Exists(SettingsFile)) return;
  AXO_DEBUG(logger, "APS settings file found. Load it.");
  try {
    document_.LoadFromFile(SettingsFile);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Failed to load aps settings: %s", error.what());
  }
}

void ApsSettings::CacheImages() {
  if (std::exchange(has_images_, true)) return;
  AXO_DEBUG(logger, "Cache image mappings from APS settings");
  if (const auto image = document_.GetNode("/doc/imagemapping[1]/@defimg[. != '']")) default_image_ = image.Str();
  for (const auto& image : document_.GetNodes("/doc/imagemapping/apsimg[@name != '' and . != '']"))
    images_[str::Lower(image.GetProp("name"))] = image.Str();
}

void ApsSettings::CacheRules() {
  if (std::exchange(has_rules_, true)) return;
  AXO_DEBUG(logger, "Cache update rules from APS settings");
  for (const auto& element : document_.GetNodes("/doc/updaterules/onupdate[@name != '']")) {
    auto& rule = rules[element.GetProp("name")];
    ReadRule(element, rule);
    if (const long quantity = str::Int(element.GetProp("quantity")); quantity >= 2 && quantity <= 99)
      rule.quantity = quantity;
    if (element.GetProp("force") == "yes") rule.forced = true;
  }
}

void ApsSettings::CacheVerRules() {
  if (std::exchange(has_ver_rules_, true)) return;
  AXO_DEBUG(logger, "Cache versioning rules from APS settings");
  for (const auto& element : document_.GetNodes("/doc/defverrules/defver[@name != '']"))
    ReadRule(element, ver_rules_[element.GetProp("name")]);
}

std::string ApsSettings::GetImage(const std::string& name) {
  CacheImages();
  const auto image = images_.find(str::Lower(name));
  return image == images_.end() ? default_image_ : image->second;
}

aps_common::VerRuleDesc ApsSettings::GetVerRule(const std::string& name) {
  CacheVerRules();
  return ver_rules_[name];
}

}  // namespace tvopriv_action_aps
