#pragma once
#include <tvoapi/connection.h>

namespace tvo_api {

class Session;

/// A connection for calling another function with nearly the same request: the running session's, with parameters set
/// and deleted here on top. The session must outlive it.
class SessionConnection : public BaseConnection {
 public:
  explicit SessionConnection(const Session& session);

  void set_param(const std::string& name, const std::string& value);
  void del_param(const std::string& name);

  std::string env(const std::string& name) const override;
  std::string postdata() const override;
  std::string param(const std::string& name) const override;
  bool has_param(const std::string& name) const override;
  std::string file(const std::string& name) const override;
  std::string authId() const override;
  std::string theme() const override;
  std::string lang() const override;
  bool hasCookie() const override;
  bool isAdmin() const override;
  bool isInternal() const override { return true; }
  void GetEnv(StringVector& names) const override;
  void GetParams(StringVector& names) const override;

 protected:
  void RealInit() override {}

 private:
  const Session& session_;
  StringSet deleted_;
};

}  // namespace tvo_api
