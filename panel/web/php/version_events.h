#pragma once
#include <tvoapi/action.h>

#include <string>

// The choices between versions of PHP, on pages.
namespace tvo_api {

/// Marks in the list of versions what the caller may use, which one is chosen, and which he can choose: the
/// administrator for Apache's module, a user for his pool.
struct AltPhpVersionsEvent : Event {
  AltPhpVersionsEvent() : Event("phpversions", "setbuttons.alt", After, "") {}
  void AfterExecute(Session& ses) const override;
};

/// Offers all versions in a field of a form.
class PhpCgiLimitFillEvent : public Event {
 public:
  PhpCgiLimitFillEvent(const std::string& function, const std::string& field)
      : Event(function, function + ".php_cgi_limit", After, ""), field_(field) {}
  void BeforeExecute(Session& ses) const override;

 private:
  std::string field_;
};

/// Offers those with PHP-FPM in the field "limit_php_fpm_version".
struct PhpFpmLimitFillEvent : Event {
  explicit PhpFpmLimitFillEvent(const std::string& function)
      : Event(function, function + ".php_fpm_limit", After, "") {}
  void BeforeExecute(Session& ses) const override;
};

}  // namespace tvo_api
