#pragma once
#include <libaxo/axoxml.h>

#include <map>
#include <string>

namespace aps_common {

/// Which versions of an application a rule means.
enum class RuleKind { Newest, Definite, Earliest };

/// Which of the enabled versions is the default.
struct VerRuleDesc {
  RuleKind kind = RuleKind::Newest;
  std::string version;
};

/// Which versions a refresh enables.
struct UpdRuleDesc : VerRuleDesc {
  int quantity = 1;
  bool forced = false;  // also when some are enabled already
};

}  // namespace aps_common

namespace tvopriv_action_aps {

/// What the administrator says in etc/templates/aps_settings.xml. A file that is missing or broken says nothing.
///
///   <doc>
///     <imagemapping defimg="aps.png"><apsimg name="Blog">blog.png</apsimg></imagemapping>
///     <updaterules><onupdate name="Blog" type="earliest" quantity="2" force="yes"/></updaterules>
///     <defverrules><defver name="Blog" type="definite">1.0-1</defver></defverrules>
///   </doc>
class ApsSettings {
 public:
  ApsSettings();

  // Each fills its table, once.
  void CacheImages();
  void CacheRules();
  void CacheVerRules();

  std::string GetImage(const std::string& name);
  aps_common::VerRuleDesc GetVerRule(const std::string& name);

  std::map<std::string, aps_common::UpdRuleDesc> rules;

 private:
  axo_xml::Xml document_;
  StringMap images_;
  std::string default_image_ = "aps.png";
  std::map<std::string, aps_common::VerRuleDesc> ver_rules_;
  bool has_images_ = false;
  bool has_rules_ = false;
  bool has_ver_rules_ = false;
};

}  // namespace tvopriv_action_aps
