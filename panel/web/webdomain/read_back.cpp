#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/read_back.h>
#include <web/webdomain/request.h>

#include <optional>

namespace tvopriv_action_webdomain {
namespace {

// The site whose form opens; none when that will refuse the caller.
SiteCursor ShownSite(const Session& ses) {
  if (!ses.IsGet() || ses.Param("elid").empty()) return nullptr;
  const auto site = tvo_db::GetCache()->Get<Domain>();
  const bool found = site->Name.Lookup(str::puny::Encode(ses.Param("elid")));
  return found && site->CheckAccess(ses.auth.level(), ses.auth.ext("id")) ? site : nullptr;
}

std::optional<std::string> Configured(const Session& ses, const std::string& server, const std::string& field) {
  const std::string param = server + "_value_filled_" + field;
  return ses.IHas(param) ? std::optional(ses.IParam(param)) : std::nullopt;
}

void Tell(Session& ses, const StringSet& changed) {
  ses.NewNode("has_changed_fields", changed.empty() ? "" : "on");
  if (changed.empty()) return;
  const tvo_api::Messages messages(ses.conn.lang(), "webdomain.edit", true);
  const auto text = [&messages](const std::string& name, const std::string& otherwise) {
    return messages.Has(name) ? messages.Msg(name) : otherwise;
  };
  std::string labels;
  for (const auto& field : changed) {
    str::inpl::Append(labels, '"' + text(field, field) + '"', ", ");
    ses.NewNode("web_dbvalue_updated", field);
  }
  ses.NewNode("cont_changed_fields",
              text("descr_changed_fields", "The values of following fields have changed: ") + labels);
}

const char* Word(bool yes) {
  return yes ? "true" : "false";
}

}  // namespace

void EventWebFillDbValuesOnGet::BeforeExecute(Session& ses) const {
  if (ses.Checked("nodbcheck") || axo_cf::FindOption("DisableWebDBReadConf")) return;
  const SiteCursor site = ShownSite(ses);
  if (!site) return;
  const UserCursor owner = GetOwner(site);
  ses.SetParam("owner", owner->Name);
  ses.SetIParam("owner", owner->Id);
  ses.SetParam("active", site->Active);
  ses.SetIParam("dbvalue_filled", "on");
}

struct EventWebWriteDbValuesOnGet::EnvDesc {
  const Session& ses;
  SiteCursor site;
  bool apache_filled = ses.IHas("apache_filled");
  bool nginx_filled = ses.IHas("nginx_filled");
};

struct EventWebWriteDbValuesOnGet::ValueDesc {
  std::optional<std::string> current, apache, nginx;
};

bool EventWebWriteDbValuesOnGet::CouldChange(const EnvDesc& env, const std::string& field, ValueDesc& values) const {
  if (env.ses.Has(field)) {
    AXO_DEBUG(logger, "Skip db fill for '%s'. It is explicitly defined in session", field.c_str());
    return false;
  }
  if (const axo_db::Field* column = env.site->FieldByName(field); !column->IsNull())
    values.current = column->AsString();
  values.apache = Configured(env.ses, "apache", field);
  values.nginx = Configured(env.ses, "nginx", field);

  AXO_DEBUG(logger, "Values for '%s'", field.c_str());
  AXO_DEBUG(logger, "\tApache used '%s'", Word(env.apache_filled));
  AXO_DEBUG(logger, "\tNginx used '%s'", Word(env.nginx_filled));
  for (const auto& [where, value] :
       {std::pair{"Current", &values.current}, {"Apache", &values.apache}, {"Nginx", &values.nginx}})
    AXO_DEBUG(logger, "\t%s filled '%s', value '%s'", where, Word(value->has_value()), value->value_or("").c_str());
  AXO_DEBUG(logger, "%s", "----------------------------------------");

  const auto differs = [&values](const auto& value) { return value && *value != values.current.value_or(""); };
  return (env.apache_filled && differs(values.apache)) || (env.nginx_filled && differs(values.nginx));
}

void EventWebWriteDbValuesOnGet::CheckAndUpdate(const EnvDesc& env, const std::string& field, StringSet& changed,
                                                EmptyTolerance tolerance) const {
  AXO_DEBUG(logger, "Check value for '%s'", field.c_str());
  ValueDesc values;
  if (!CouldChange(env, field, values)) return;
  AXO_LOG(logger, EXTINFO, "Value for '%s' possibly changed", field.c_str());

  std::string value = values.nginx.value_or(values.apache.value_or(""));
  // A stored value that a save refuses would fail all of them, also those that nobody sits in front of.
  const bool storable = value.empty() ? tolerance == EmptyTolerance::On : IsValidValue(field, value);
  if (!storable || value == values.current.value_or("")) return;
  env.site->FieldByName(field)->Set(value);
  changed.insert(field);
}

void EventWebWriteDbValuesOnGet::BeforeExecute(Session& ses) const {
  if (!ses.IHas("dbvalue_filled")) return;
  const EnvDesc env{ses, ShownSite(ses)};
  if (!env.site || !(env.apache_filled || env.nginx_filled)) return;

  StringSet changed;
  for (const std::string field : {"charset", "dirindex", "ssl_port", "cgi_ext", "log_access", "log_error", "ssi",
                                  "srv_gzip", "gzip_level", "srv_cache", "expire_period", "expire_times"}) {
    const bool is_list = field == "dirindex" || field == "cgi_ext";
    CheckAndUpdate(env, field, changed, is_list ? EmptyTolerance::On : EmptyTolerance::Off);
  }
  env.site->Post();
  Tell(ses, changed);
}

}  // namespace tvopriv_action_webdomain
