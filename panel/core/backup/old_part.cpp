/*
 * Puts one object of an older backup back by way of the panel's forms, and lists objects for such
 * a backup with retries. An OldPart copies the request's parameters into `fields` and binds
 * `panel_` to one caller; the methods then work through these two. DropVersions and Restore take
 * entries out of `fields`, so DropVersions has to run before Restore to affect what is put back.
 */
#include <core/backup/metadata/restorer.h>
#include <core/backup/old_part.h>
#include <libaxo/axostr.h>
#include <storage/doubt.h>
#include <tvoapi/error.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

namespace backup2 {
namespace {

std::string Customer(const tvo_api::Session& ses) {
  const std::string name = OldPart::Owner(ses);
  // The level counts besides the name: an administrator is found too, yet is refused as missed.
  if (const auto user = tvo_db::GetCache()->Get<tvo_db::User>();
      !user->Name.Lookup(name) || user->Level != axo_access::User)
    throw axo_err::Missed("owner", name);
  return name;
}

}  // namespace

void ListUnlessGone(tvo_api::Session& ses, const std::function<void()>& list) {
  const auto root = ses.xml.GetRoot();
  // Marks what the reply held before: a failed try is unlinked back to here, so that the next one
  // leaves no duplicates.
  const auto last = root.LastChild();
  // Again, for it may only have been a part of it.
  for (int tries = 3; tries > 0; --tries) try {
      return list();
    } catch (const axo_err::Error& error) {
      const std::string what = error.object();
      // Type "missed" is enough with whatever object, and so are these two objects with whatever
      // type. After a third such failure the loop just ends, with nothing added and no error.
      if (error.type() != "missed" && what != "elid" && what != "usernotfound") throw;
      while (!(root.LastChild() == last)) root.LastChild().Unlink();
    }
}

OldPart::OldPart(const tvo_api::Session& ses) : OldPart(ses, Customer(ses)) {
  // Without "for_admin" both this and by_super become true; "on" clears only by_super, "off" only
  // the three here.
  panel_.for_admin = panel_.ours = panel_.all_rights = ses.Param("for_admin") != "off";
  panel_.by_super = ses.Param("for_admin") != "on";
  panel_.servers_name = ses.Param("given_names") != "others";
  panel_.gone = ses.Param("gone_names");
}

OldPart::OldPart(const tvo_api::Session& ses, const std::string& caller) : panel_(caller) {
  StringVector names;
  ses.GetParams(names);
  for (const auto& name : names)
    if (!NotFromBackups.contains(name) && name != "elid" && name != "plid") fields[name] = ses.Param(name);
  fields["sok"] = "ok";
  fields.try_emplace("hash", "off");  // else passwords would be taken for hashes
}

axo_xml::Xml OldPart::Restore(tvo_api::Session& ses, const std::string& list, const std::string& key,
                              const StringMap& above, const std::string& form) {
  using namespace tvopriv_action_metadata;
  const std::string func = form.empty() ? list + ".edit" : form;
  const auto present = Send(list, above);
  const axo_xml::Xml saved;
  const auto elem = saved.GetRoot().AppendChild("elem").SetProp("name", func).SetProp("placed", "yes");
  // What was shut with its owner goes by him now.
  if (fields["active"] == "off" && fields["int_suspend"] != "on" && fields["enabled"] != "on")
    elem.SetProp("active", "off");
  fields.erase("active");  // some forms take it
  // What an administrator has written into a site's files runs as root, and whoever brings a backup could have written
  // it: the report says that it is left out.
  if (fields.erase("nginx_data") + fields.erase("apache_data") > 0)
    elem.AppendChild("elem").SetProp("name", "webdomain.plain").SetProp("elid", key);
  // Both file texts must be out of `fields` by now. The sum above runs both erases, where || would
  // skip the second after a hit.
  Map2Node(fields, elem);
  BackupReport report;
  const bool made =
      GetRestorer(panel_, func)
          ->RestoreElem(key, Text(present, "/doc/plid"), elem, BaseRestorer::RestoreObjectExist(present, key), report);
  const auto errors = report.errors();
  // Errors stop the restore only if nothing was made; otherwise they become the lines of
  // "refused".
  if (!made && errors) throw axo_err::Error(errors.back());
  std::string refused;
  for (const auto& node : errors) {
    const axo_err::Error error(node);
    tvo_api::FillupErrorXml(ses.auth.level(), error, ses.conn.lang(), func);
    str::inpl::Append(refused, tvo_api::GetErrorMessage(ses.auth.level(), error, ses.conn.lang()), "\n");
  }
  if (!refused.empty()) ses.NewNode("refused", refused);
  return panel_.answer;
}

axo_xml::Xml OldPart::Send(const std::string& func) {
  // Takes `fields` as they are at this moment, earlier removals included.
  return Send(func, fields);
}

axo_xml::Xml OldPart::Send(const std::string& func, const StringMap& params) {
  const auto reply = panel_.Call(func, params);
  if (const auto error = reply.GetNode("/doc/error")) throw axo_err::Error(error);
  return reply;
}

std::string OldPart::DropVersions(const axo_xml::Xml& form, const StringVector& names) {
  StringSet missing;
  for (const auto& name : names) {
    const auto field = fields.find(name);
    if (field == fields.end() || field->second.empty() || field->second == "native") continue;
    if (tvopriv_action_metadata::Offers(form, name, field->second)) continue;
    // With "7.4" not offered, this adds "PHP 7.4"; two fields with that version share one line. It
    // must precede the erase, which ends `field`.
    missing.insert("PHP " + field->second);
    fields.erase(field);
  }
  return str::Join(missing, "\n");
}

bool OldPart::Has(const std::string& list, const std::string& key) {
  // Unlike Send, this doesn't look for an error in the reply.
  return tvopriv_action_metadata::BaseRestorer::RestoreObjectExist(panel_.Call(list), key);
}

}  // namespace backup2
