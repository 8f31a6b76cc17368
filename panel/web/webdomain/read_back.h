#pragma once
#include <web/webdomain/action_webdomain.h>

#include <string>

/// What somebody has changed by hand in a site's files comes into its row when its form opens. The plug-ins' hooks run
/// between the two events here, and read the files. Each leaves the internal parameters SERVER_filled, and
/// SERVER_value_filled_FIELD for every field that it has found.
namespace tvopriv_action_webdomain {

/// Gives them the site's `owner` and `active`, and the internal `dbvalue_filled`, without which they do nothing. The
/// parameter `nodbcheck` and the option DisableWebDBReadConf leave it at that.
struct EventWebFillDbValuesOnGet : tvo_api::Event {
  EventWebFillDbValuesOnGet() : Event("webdomain.edit", "webdomain.edit.fill_db_to_ses", After, "") {}
  void BeforeExecute(Session& ses) const override;
};

/// Stores what differs, and names those fields in the form. Where both servers have a value, that of nginx counts.
class EventWebWriteDbValuesOnGet : public tvo_api::Event {
 public:
  EventWebWriteDbValuesOnGet()
      : Event("webdomain.edit", "webdomain.edit.write_db_to_ses", After, "webdomain.edit.fill_db_to_ses#300") {}
  void BeforeExecute(Session& ses) const override;

 private:
  struct EnvDesc;
  struct ValueDesc;
  /// Whether an empty value in a file clears the field.
  enum class EmptyTolerance { Off, On };

  bool CouldChange(const EnvDesc& env, const std::string& field, ValueDesc& values) const;
  void CheckAndUpdate(const EnvDesc& env, const std::string& field, StringSet& changed, EmptyTolerance tolerance) const;
};

}  // namespace tvopriv_action_webdomain
