#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <tvoapi/ses_connection.h>
#include <tvocommonbase/web_actions.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace common_web_actions {

std::string EscapeDbSet(std::string names) {
  StringVector values;
  while (!names.empty()) values.push_back(str::GetWord(names, ", "));
  return tvo_db::Sql("?", values);
}

bool IsHomeDefault(const std::string& names) {
  const auto cache = tvo_db::GetCache();
  const auto moved =
      cache->Query("SELECT COUNT(*) FROM webdomain w INNER JOIN users u ON w.users = u.id WHERE w.name IN (" +
                   EscapeDbSet(names) + ") AND w.docroot <> " + cache->ConcatValues("u.home", "w.name", "/www/"));
  return moved->AsInt(0) == 0;
}

bool IsNotUsedByAnotherDomain(const std::string& names) {
  const auto cache = tvo_db::GetCache();
  const std::string set = EscapeDbSet(names);
  const auto inside = cache->Query("SELECT COUNT(*) FROM webdomain w1 INNER JOIN webdomain w2 ON w1.name IN (" + set +
                                   ") AND w2.name NOT IN (" + set + ") AND w2.docroot LIKE " +
                                   cache->ConcatValues("w1.docroot", "'%'", ""));
  return inside->AsInt(0) == 0;
}

namespace {

/// The sites that stay, and whose files lie in the folder of one of these, or are led there by a link.
std::string SitesInside(const tvo_api::Session& ses, const std::string& names) {
  const std::string set = EscapeDbSet(names);
  StringVector going;
  StringMap staying;
  std::string sql = "SELECT docroot, name IN (" + set + "), name FROM webdomain WHERE " +
                    "users IN (SELECT users FROM webdomain WHERE name IN (" + set + "))";
  // Whoever names another's site doesn't learn what else that one has.
  if (ses.auth.level() == axo_access::User)
    sql += tvo_db::Sql(" AND users = (SELECT id FROM users WHERE name=?)", ses.auth.name());
  for (auto site = tvo_db::GetCache()->Query(sql); !site->Eof(); site->Next()) {
    const std::string folder = axo_file::RealPath(site->AsString(0)) + "/";
    site->AsInt(1) ? going.push_back(folder) : void(staying[site->AsString(2)] = folder);
  }
  std::string inside;
  for (const auto& [name, folder] : staying)
    if (std::ranges::any_of(going, [&](const std::string& above) { return folder.starts_with(above); }))
      str::inpl::Append(inside, str::puny::TryDecode(name).value_or(name), ", ");
  return inside;
}

}  // namespace

void DomainDelConfirm::Get(tvo_api::Session& ses, const std::string& elid) const {
  const std::string inside = elid.empty() ? "" : SitesInside(ses, elid);
  const bool harmless = !elid.empty() && IsHomeDefault(elid) && IsNotUsedByAnotherDomain(elid) && inside.empty();
  if (!inside.empty()) ses.NewBanner("sites_inside", tvo_api::Session::Banner::Warning).SetParam("names", inside);
  ses.NewNode("remove_directory", str::OnOff(harmless));
  std::string title;
  for (std::string names = elid; !names.empty();) {
    const std::string name = str::GetWord(names, ", ");
    str::inpl::Append(title, str::puny::TryDecode(name).value_or(name), ", ");
  }
  ses.NewNode("sites", title);
}

void DomainDelConfirm::Set(tvo_api::Session& ses, const std::string&) const {
  const auto& deletion = tvo_api::GetAction("webdomain.delete");
  tvo_api::SessionConnection request(ses);
  request.set_param("func", deletion.name());  // several sites may each get a request of their own, made from this one
  const auto reply = tvo_api::InternalCall(request, ses.auth, deletion);
  // A call inside the process that is refused gives an empty reply.
  if (!reply.GetRoot().FirstChild())
    throw axo_err::Access("function", deletion.name()).add_message("msgval", deletion.name());
  // When one of several sites fails the others still go, and only these tell of it.
  for (const auto& note : reply.GetNodes("/doc/warning | /doc/banner")) ses.xml.GetRoot().AppendChild(note);
}

}  // namespace common_web_actions
