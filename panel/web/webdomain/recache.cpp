#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvocommonbase/network.h>
#include <tvodb/tvodb.h>
#include <web/webdomain/repairs.h>
#include <web/webdomain/request.h>
#include <web/webdomain/site_lists.h>

#include <algorithm>

namespace tvopriv_action_webdomain {
namespace {

using axo_xml::XmlNode;

std::string SiteOf(const XmlNode& node) {
  return str::Str(str::Int(node.Parent().GetProp("id")));
}

/// Adds a row with these values, and the further ones, unless one has them. Returns its id, or nothing.
template <class Table>
std::string AddMissing(const StringMap& values, StringMap further = {}) {
  const auto row = tvo_db::GetCache()->Get<Table>();
  std::string condition;
  for (const auto& [column, value] : values) str::inpl::Append(condition, tvo_db::Sql(column + " = ?", value), " AND ");
  if (row->DbFind(condition)) return {};
  further.insert(values.begin(), values.end());
  const auto fits = [&row](const auto& entry) {
    const auto& column = row->FieldByName(entry.first)->info();
    return column.type != axo_db::FieldType::String || entry.second.size() <= column.size;
  };
  if (!std::ranges::all_of(further, fits)) return {};
  row->New();
  for (const auto& [column, value] : further) row->FieldByName(column)->Set(value);
  row->Post();
  return row->Id;
}

void AddName(const XmlNode& node) {
  const std::string star = node.Str().starts_with("*.") ? "*." : "";
  std::string name = node.Str().substr(star.size());
  const auto alias = tvo_db::GetCache()->Get<Alias>();
  if (!test::Domain(name) || name.find('/') != std::string::npos || alias->Name.Lookup(star + name)) return;
  alias->New();
  alias->Name = star + name;
  alias->WebDomain.Set(SiteOf(node));
  alias->Post();
}

// Behind nginx Apache knows only its own loopback address.
void AddAddress(const XmlNode& node, const StringVector& of_server) {
  std::string address = node.Str();
  std::erase_if(address, [](char c) { return c == '[' || c == ']'; });
  if (test::Ip(address) && std::ranges::count(of_server, address))
    AddMissing<IPAddr>({{"webdomain", SiteOf(node)}, {"value", address}});
}

void AddErrorPage(const XmlNode& node) {
  std::string code = node.Text("code"), uri = node.Text("uri");
  // Any other word is a text for Apache to show, and no page.
  const bool is_page = uri.starts_with('/') || test::Const<test::Url>(uri);
  if (is_page && IsErrorCode(code) && IsErrorUri(uri))
    AddMissing<Error>({{"webdomain", SiteOf(node)}, {"code", code}, {"uri", uri}});
}

void AddRedirect(const XmlNode& node) {
  std::string status = node.Text("status"), path = node.Text("path"), url = node.Text("url");
  if (IsRedirectStatus(status) && IsRedirectPath(path) && IsRedirectUrl(url))
    AddMissing<Redirect>({{"webdomain", SiteOf(node)}, {"status", status}, {"path", path}, {"url", url}});
}

void AddFolder(const XmlNode& node) {
  const std::string path = node.Text("auth_dir").empty() ? "/" : node.Text("auth_dir");
  if (!IsQuotablePath(path)) return;
  const std::string dir = AddMissing<AccessDir>({{"webdomain", SiteOf(node)}, {"path", path}});
  if (dir.empty()) return;
  for (auto user = node.FirstChild(); user; user = user.Next()) {
    if (user.Name() != "user") continue;
    std::string name = user.Text("name"), hash = user.Text("pwhash");
    if (IsAccessName(name) && IsAccessHash(hash))
      AddMissing<AccessUsers>({{"webdomain_access_dir", dir}, {"name", name}}, {{"pwhash", hash}, {"active", "on"}});
  }
}

}  // namespace

void ActionRecacheWebdomain::Execute(Session& ses) const {
  StringVector addresses;
  tvo_api::GetIpAddrList(addresses);
  for (const auto& node : ses.xml.GetNodes("/doc/webdomain/alias")) AddName(node);
  for (const auto& node : ses.xml.GetNodes("/doc/webdomain/ipaddr")) AddAddress(node, addresses);
  for (const auto& node : ses.xml.GetNodes("/doc/webdomain/error")) AddErrorPage(node);
  for (const auto& node : ses.xml.GetNodes("/doc/webdomain/redirect")) AddRedirect(node);
  for (const auto& node : ses.xml.GetNodes("/doc/webdomain/diraccess")) AddFolder(node);
}

}  // namespace tvopriv_action_webdomain
