#pragma once
#include <libaxo/axolog.h>
#include <tvoapi/body.h>
#include <tvoapi/connection.h>

#include <map>

namespace tvo_api {

struct BaseConnection::Data {
  int restarts = 0;
  StringMap env;
  Body postdata;
  StringMap params;
  std::map<std::string, Body> files;
  bool has_cookie = false;
  std::string theme;
  std::string lang;
  std::string auth_id;
  const OutputFormat* format = nullptr;
  std::map<std::string, double> weights;
};

namespace conn {

extern axo_log::Module logger;

class Fail : public axo_err::Error {
 public:
  explicit Fail(const std::string& object) : Error("connection", object) { set_report(); }
  Fail(const std::string& object, const std::string& value) : Error("connection", object, value) { set_report(); }
};

/// Whether no log may show that parameter's value.
bool IsSecret(const std::string& param, const std::string& value);
/// A query or a form's body with "*" in place of secrets.
std::string HideSecrets(const std::string& query);

}  // namespace conn
}  // namespace tvo_api
