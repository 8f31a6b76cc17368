#include <core/accounts/backup_list.h>
#include <core/backup/metadata/settings.h>
#include <core/backup/old_part.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/action.h>
#include <tvoapi/userconf_file.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace backup_list {

using axo_xml::Xml;
using axo_xml::XmlNode;
using tvo_api::Session;

XmlNode AddPart(Session& ses, const std::string& type, const std::string& name, const std::string& part) {
  const auto backup = ses.NewNode("elem").AppendChild("backup");
  backup.AppendChild("type", type);
  backup.AppendChild("name", name);
  backup.AppendChild("partname", part);
  return backup;
}

void AddData(Session& ses, const XmlNode& part, const std::string& form, const XmlNode& row) {
  // The rows hold password hashes: they are only for those who may change the accounts.
  if (!tvo_api::GetAction(form).Authorize(ses.auth)) return;
  const auto data = part.Parent().AppendChild("data");
  const Xml values = tvo_api::InternalCall(ses, form, "elid=" + str::url::Encode(row.Str()));
  for (const auto& value : values.GetNodes("/doc/*[not(*)]")) {
    if (value.Name() == "elid") continue;
    data.AppendChild(value);
    if (value.Name() == "home" && form == "user.edit") part.AppendChild("path", value.Str());
  }
  const auto secrets = row.Parent().FindNode("backup_params");
  if (!secrets) return;
  for (auto secret = secrets.FirstChild(); secret; secret = secret.Next()) data.AppendChild(secret);
}

void TakeSettings(Session& ses, bool of_admin) {
  const std::string name = ses.Param("name");
  const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
  if (!user->Name.Lookup(name) || (user->Level >= axo_access::Admin) != of_admin) throw axo_err::Missed("users", name);
  const auto has_rights = [&] { return bool(user_cf::CursorByUser<user_cf::TableRights>(name)->First()); };
  const bool had_rights = has_rights();
  const std::string text = axo_file::Read(ses.Param("file"));
  for (const auto& [list, reply] : tvopriv_action_metadata::TakeOwnFile(name, text, false))
    if (const auto error = reply.GetNode("/doc/error")) throw axo_err::Error(error);
  if (had_rights || has_rights()) ses.NewNode("rights", "on");
}

Xml Restore(Session& ses, const std::string& form) {
  backup2::OldPart record(ses, ses.Param("owner"));
  record.fields.erase("owner");
  StringMap now;
  if (ses.Has("elid")) {
    now["elid"] = record.fields["elid"] = ses.Param("elid");
    record.fields.erase("active");  // who was suspended since stays so, and who has paid since stays awake
  }
  // The account's lock goes by his state. In the row it would outlast that, and lock him out of a later copy.
  const auto hash = record.fields.find("safepasswd");
  if (hash != record.fields.end() && ses.Param("active") == "off" && hash->second.starts_with("!$"))
    hash->second.erase(0, 1);
  const StringVector versions = {"limit_php_cgi_version", "limit_php_fpm_version"};
  ses.NewNode("refused", record.DropVersions(record.Send(form, now), versions));
  try {
    return record.Send(form);
  } catch (const axo_err::Error& error) {
    if (!error.type().starts_with("limit") || !ses.Has("elid")) throw;
  }
  // He may have more by now than he had then, and uses it.
  std::erase_if(record.fields,
                [](const auto& field) { return field.first.starts_with("limit_") || field.first == "preset"; });
  return record.Send(form);
}

}  // namespace backup_list
