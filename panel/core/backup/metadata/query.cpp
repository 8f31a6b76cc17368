/*
 * Sends the backup's requests to the panel in a user's name, and holds the helpers with which
 * savers and restorers read replies and build elements. Parameters gather in Query::params, and
 * Ask takes them all for one request. Call turns a failure into an error document, while Read
 * notes it in unread and throws. Attempt lets a larger step fail without ending the whole run, but
 * an abort passes through both Call and Attempt.
 */
#include <backup_common/kit/arrival.h>
#include <core/backup/metadata/query.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axothread_state.h>
#include <tvodb/tvodb.h>
#include <tvodb/user.h>

#include <algorithm>

namespace tvopriv_action_metadata {
namespace {

axo_log::Module logger("backup", "panvera");

}  // namespace

// A user who is gone stops the work in either case. One who is suspended stops it only if he runs
// it himself.
bool MayGoOn(const std::string& user_id, bool by_himself) {
  const auto active = tvo_db::GetCache()->Query(tvo_db::Sql("SELECT active FROM users WHERE id=?", user_id));
  return !active->Eof() && (!by_himself || active->Str() == "on");
}

axo_xml::Xml Query::Ask(const std::string& func) {
  // Emptied before anything can throw, so no parameter leaks into the next request. Whoever needs
  // them again must copy them before the call.
  StringMap request = std::exchange(params, {});
  if (!user_id.empty() && !MayGoOn(user_id, by_himself)) throw axo_err::Access("user", user);
  request["filter"] = "off";
  request["backup2"] = "on";
  // The user's own run on a document of ours sends nothing here. Without for_admin, a foreign
  // document sends "off"; with it, the value is "super" or "on", whatever the document.
  if (for_admin || !ours) request["for_admin"] = !for_admin ? "off" : by_super ? "super" : "on";
  if (for_admin && ours) request["given_names"] = servers_name ? "on" : "others";
  request["gone_names"] = gone;
  if (has_zones) request["has_zones"] = "on";
  if (all_rights) request["all_rights"] = "on";
  // Unlike the assignments above, insert keeps what is there: a "su" that the caller has put into
  // params wins over user.
  request.insert({{"su", user}, {"out", "devel"}, {"hash", "on"}});
  // Documents name functions, and a name must not bring a "su" with it.
  return panel_.Relocalize(true).Query("func=" + str::url::Encode(func), request).xml;
}

axo_xml::Xml Query::Call(const std::string& func) {
  try {
    return Ask(func);
  } catch (const axo_thread::Aborted&) {
    // Must come before the handler below, or an abort could end up as an ordinary error reply and
    // the work would go on.
    throw;
  } catch (const axo_err::Error& e) {
    return e.xml();
  }
}

axo_xml::Xml Query::Call(const std::string& func, const StringMap& with) {
  // Replaces params as a whole; what was set there before is lost.
  params = with;
  return Call(func);
}

axo_xml::Xml Query::Read(const std::string& func, const StringMap& with) {
  params = with;
  try {
    return Ask(func);
  } catch (const axo_err::Error& e) {
    const auto elid = with.find("elid");
    // A function that this user may not call is no gap in the backup, so it isn't noted as unread.
    const bool not_his = e.type() == "access" && e.object() == "function";
    if (!not_his) unread.emplace_back(func, elid == with.end() ? "" : elid->second);
    throw;
  }
}

// Gives the first child of that name, or an empty node.
axo_xml::XmlNode GetElemParam(const axo_xml::XmlNode& elem, const std::string& name) {
  for (auto child = elem.FirstChild(); child; child = child.Next())
    if (child.IsNode() && child.GetProp("name") == name) return child;
  return {};
}

// A missing parameter and an empty one both give "". Use GetElemParam where that matters.
std::string ParamText(const axo_xml::XmlNode& elem, const std::string& name) {
  const auto param = GetElemParam(elem, name);
  return param ? param.Str() : "";
}

axo_xml::XmlNode AddParam(const axo_xml::XmlNode& elem, const std::string& name, const std::string& value) {
  return elem.AppendChild("param", value).SetProp("name", name);
}

// Searches from the start after each removal, so repeated parameters of one name all go.
void DropParam(const axo_xml::XmlNode& elem, const std::string& name) {
  while (const auto param = GetElemParam(elem, name)) param.Unlink();
}

void Map2Node(const StringMap& map, const axo_xml::XmlNode& elem) {
  for (const auto& [name, value] : map) AddParam(elem, name, value);
}

void SetStatus(const axo_xml::Xml& form, const axo_xml::XmlNode& elem) {
  // Either field at "on" keeps the element without a mark, even when "active" is "off".
  const bool by_owner = Text(form, "/doc/int_suspend") == "on" || Text(form, "/doc/enabled") == "on";
  if (Text(form, "/doc/active") == "off" && !by_owner) elem.SetProp("active", "off");
}

std::string Text(const axo_xml::Xml& reply, const std::string& xpath) {
  const auto node = reply.GetNode(xpath);
  return node ? node.Str() : "";
}

StringMap FormValues(const axo_xml::Xml& form) {
  StringMap values;
  axo_session::XmlFormInputEnumerator inputs(
      form, [&](axo_session::BaseSession& ses, const std::string& name, axo_xml::XmlNode& input, bool) {
        if (name == "userexperience") return true;
        values[name] = ses.Param(name);
        // An input can name a second parameter in "safevalue"; its value is taken along under that
        // name.
        if (const std::string safe = input.GetProp("safevalue"); !safe.empty()) values[safe] = ses.Param(safe);
        return true;
      });
  inputs.Run();
  return values;
}

StringVector Choices(const axo_xml::Xml& form, const std::string& field) {
  StringVector keys;
  for (const auto& choice : form.GetNodes("/doc/slist[@name=" + axo_xml::EscapePropValue(field) + "]/*")) {
    const std::string key = choice.GetProp("key");
    keys.push_back(key.empty() ? choice.Str() : key);  // one that is translated is its own key
  }
  return keys;
}

// Compares whole keys; a form without such a list offers nothing.
bool Offers(const axo_xml::Xml& form, const std::string& field, const std::string& choice) {
  const StringVector keys = Choices(form, field);
  return std::ranges::find(keys, choice) != keys.end();
}

// A missing folder counts as empty, as does one with nothing but "cgi-bin" and names that begin
// with "webstat".
bool HasFiles(const std::string& user, const std::string& site, const std::string& path) try {
  const auto owner = tvo_db::UserByName(user);
  const auto root =
      tvo_db::GetCache()->Query("SELECT docroot FROM webdomain WHERE name=?", backup2::InAscii(site))->Str();
  const auto folder = owner->GetHome().GetFolder(owner->GetHomeRelPath(axo_file::ConcatPath(root, path)));
  if (!folder) return false;
  for (auto dir = folder.GetDir(); dir.Read();)
    if (dir.name() != "cgi-bin" && !dir.HasPrefix("webstat")) return true;  // the panel's own
  return false;
} catch (const axo_err::Error&) {  // a link on the way leads elsewhere
  // What can't be looked into counts as having files.
  return true;
}

// Wraps the error in a document shaped like a panel reply, so the report takes both in the same
// way.
void AddError(backup2::BackupReport& report, const std::string& name, const std::string& func, const std::string& type,
              const StringMap& params) {
  const axo_xml::Xml reply;
  Map2Node(params, reply.GetRoot().AppendChild("error").SetProp("type", type));
  report.SaveMetadataReport(reply, name, func);
}

// An empty document means success, so callers look for "/doc/error". Nothing is undone: what the
// step added before it failed stays, and the caller must remove it, as SslCertSaver does.
axo_xml::Xml Attempt(const std::function<void()>& step) {
  try {
    step();
    return {};
  } catch (const axo_thread::Aborted&) {
    throw;
  } catch (const axo_err::Error& e) {
    AXO_LOG(logger, WARNING, "Left out: %s", e.what());
    return e.xml();
  } catch (const std::exception& e) {
    AXO_LOG(logger, WARNING, "Left out: %s", e.what());
    return axo_err::Error(e.what()).xml();
  }
}

// Hashes the text as it is written, so two spellings of one address give different digests.
std::string AddressDigest(const std::string& address) {
  return str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(address));
}

// Takes both the name and the public address of each row. If the list can't be read, the set is
// empty.
StringSet GetHashedIps() {
  StringSet digests;
  Attempt([&] {
    for (const auto& name : Query().Call("ipaddrlist").GetNodes("/doc/elem/name|/doc/elem/public"))
      digests.insert(AddressDigest(name.Str()));
  });
  return digests;
}

}  // namespace tvopriv_action_metadata
