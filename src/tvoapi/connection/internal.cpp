/*
 * Makes connections for function calls inside the process. The parameters come from a query
 * string, while environment, body, theme, language and the administrator's right are asked of a
 * base request if there is one. Session id, cookie and uploaded files are not passed on. With
 * inherit, parameters that the query lacks are looked up in the base too.
 */
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/xmlcache.h>

namespace tvo_api {
namespace {

class _InternalConnection : public BaseConnection {
 public:
  _InternalConnection(const BaseConnection* base, const std::string& func, const std::string& query, bool inherit)
      : base_(base) {
    // Comes first because the parser stores into the data it makes. Within this constructor the
    // virtual RealInit is already the empty one below.
    Init();
    // Query "a=1" and function "f" give "a=1&func=f".
    ParseQueryString(func.empty() ? query : query + "&func=" + func);
    set_format(GetFormat(has_param("out") ? param("out") : "xml"));
    // Set last, so that "out" above is looked for in the query alone and the base's output format
    // isn't taken over.
    inherit_ = inherit;
  }

  std::string env(const std::string& name) const override { return base_ ? base_->env(name) : std::string(); }
  std::string postdata() const override { return base_ ? base_->postdata() : std::string(); }
  std::string theme() const override { return base_ ? base_->theme() : std::string(); }
  bool isAdmin() const override { return base_ && base_->isAdmin(); }
  std::string file(const std::string&) const override { return {}; }
  std::string authId() const override { return {}; }
  bool hasCookie() const override { return false; }
  bool isInternal() const override { return true; }

  void GetEnv(StringVector& names) const override {
    if (base_) base_->GetEnv(names);
  }
  // With a base, a "lang" in the query has no say here; without one it goes before the default.
  std::string lang() const override {
    if (base_) return base_->lang();
    return has_param("lang") ? param("lang") : GetDefaultLang();
  }
  // The query wins: with "a=1&b=2" in the base and "b=3" in the query, a is 1 and b is 3. The base
  // is asked at each call, nothing is copied.
  std::string param(const std::string& name) const override {
    return Inherits(name) ? base_->param(name) : BaseConnection::param(name);
  }
  bool has_param(const std::string& name) const override {
    return BaseConnection::has_param(name) || (Inherits(name) && base_->has_param(name));
  }

 protected:
  void RealInit() override {}

 private:
  // Names BaseConnection explicitly: the override of has_param calls this method, and the two
  // would call each other without end.
  bool Inherits(const std::string& name) const { return inherit_ && base_ && !BaseConnection::has_param(name); }

  // Not owned. It is null for a call without a request, which then has an empty environment and no
  // administrator's right.
  const BaseConnection* base_;
  bool inherit_ = false;
};

}  // namespace

std::shared_ptr<BaseConnection> InternalConnection(const std::string& func, const std::string& query) {
  return std::make_shared<_InternalConnection>(nullptr, func, query, false);
}

std::shared_ptr<BaseConnection> InternalConnection(const BaseConnection& base, const std::string& func,
                                                   const std::string& query) {
  return std::make_shared<_InternalConnection>(&base, func, query, false);
}

std::shared_ptr<BaseConnection> InheritedConnection(const BaseConnection& base, const std::string& func,
                                                    const std::string& query) {
  return std::make_shared<_InternalConnection>(&base, func, query, true);
}

}  // namespace tvo_api
