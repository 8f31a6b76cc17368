#include <core/backup/metadata/restorer.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <storage/doubt.h>

#include <algorithm>

namespace tvopriv_action_metadata {
namespace {

using axo_xml::Xml;
using axo_xml::XmlNode;

axo_log::Module logger("backup", "panvera");

/// Fields with addresses, and the choice of addresses in the object's form.
struct AddressField {
  const char *func, *param, *slist;
};
const AddressField AddressFields[] = {
    {"webdomain.edit", "ipaddrs", "ipaddrs"},
    {"emaildomain.edit", "ipsrc", "ipsrc"},
    {"domain.edit", "ip", "ip_existing"},
};

/// The converters of foreign backups make up what those don't have, such as passwords.
void ReportGenerated(const Xml& saved, const std::string& elid, const std::string& func,
                     backup2::BackupReport& report) {
  const Xml reply;
  for (const auto& param : saved.GetNodes("/doc/param[@generated='yes']"))
    AddParam(reply.GetRoot().AppendChild("error").SetProp("type", "backup2_load_change_field"), "field",
             param.GetProp("name"))
        .SetProp("type", "msg");
  report.SaveMetadataReport(reply, elid, func);
}

}  // namespace

bool DummyRestorer::RestoreElem(const std::string&, const std::string&, XmlNode, bool, backup2::BackupReport&) {
  return false;
}

void DummyRestorer::RestoreList(const std::string&, const std::string&, XmlNode, backup2::BackupReport&) {}

bool BaseRestorer::RestoreObjectExist(const Xml& list, const std::string& elid) {
  const auto metadata = list.GetNode("/doc/metadata");
  const std::string key = metadata ? metadata.GetProp("key") : "", value = axo_xml::EscapePropValue(elid);
  return !key.empty() && list.GetNode("/doc/elem[" + key + "=" + value + " or " + key + "[@orig=" + value + "]]");
}

Xml BaseRestorer::Send(const std::string& name, const Xml&) {
  return query.Call(name);
}

void BaseRestorer::RestoreList(const std::string& elid, const std::string& plid, XmlNode list,
                               backup2::BackupReport& report) {
  const Xml present = query.Call(func, {{"plid", plid}, {"elid", elid}, {"p_disable", "on"}});
  const std::string parent = Text(present, "/doc/plid");
  for (auto elem = list.FirstChild(); elem; elem = elem.Next()) {
    if (!elem.IsNode()) continue;
    const std::string key = elem.GetProp("elid"), name = elem.GetProp("name");
    report.SaveMetadataReport(
        Attempt([&] {
          GetRestorer(query, name)->RestoreElem(key, parent, elem, RestoreObjectExist(present, key), report);
        }),
        key, name);
  }
}

bool BaseRestorer::RestoreElem(const std::string& elid, const std::string& plid, XmlNode elem, bool exists,
                               backup2::BackupReport& report) {
  AXO_LOG(logger, TRACE, "%s %s '%s'", __func__, func.c_str(), elid.c_str());
  if (!elem || elem.GetProp("norestore") == "yes") return false;
  for (const auto& field : AddressFields)
    if (func == field.func && elem.GetProp("placed") != "yes") UpdateIpAddress(query, elem, field.param, field.slist);
  // Further names that it has got since stay: one that was another's then would be nobody's.
  if (const auto names = GetElemParam(elem, "aliases"); names && exists)
    names.SetContent(names.Str() + " " +
                     Text(query.Call(elem.GetProp("name"), {{"elid", elid}, {"plid", plid}}), "/doc/aliases"));

  Children children;
  const Xml saved = FillParams(elem, query, children);
  if (exists) query.params["elid"] = elid;
  // What a converter has made up takes the place of nothing that was in use.
  if (exists && elem.GetProp("made") != "yes")
    for (const auto& param : saved.GetNodes("/doc/param[@generated='yes']")) {
      query.params.erase(param.GetProp("name"));
      param.Unlink();
    }
  query.params["sok"] = "ok";
  query.params["plid"] = plid;
  const std::string name = elem.GetProp("name");
  const Xml reply = Send(name, saved);
  report.SaveMetadataReport(reply, elid, name);
  if (reply.GetNode("/doc/error")) {
    // One that is here stays as it is, with its own settings. But a site's files come all the same, and need the
    // passwords that are listed below it.
    std::erase_if(children, [](const auto& child) { return child.first.Name() != "list"; });
    if (exists && elem.GetProp("norestorechild") != "yes") RestoreChildren(children, elid, plid, report);
    return false;
  }
  query.answer = reply;
  ReportGenerated(saved, elid, name, report);

  if (!exists && elem.GetProp("active") == "off") {
    std::string list = name;
    str::RGetWord(list, ".edit");
    query.Call(list + ".suspend", {{"elid", axo_session::AppendElid("", elid)}, {"plid", plid}});
  }
  if (elem.GetProp("norestorechild") == "yes") return true;
  RestoreChildren(children, elid, plid, report);
  return true;
}

void RestoreChildren(const Children& children, const std::string& elid, const std::string& plid,
                     backup2::BackupReport& report) {
  for (const auto& [child, restorer] : children) {
    if (child.Name() == "list")
      restorer->RestoreList(elid, plid, child, report);
    else
      restorer->RestoreElem(child.GetProp("elid"), plid, child, true, report);
  }
}

Xml FillParams(const XmlNode& elem, Query& query, Children& children) {
  const Xml saved;
  for (auto child = elem.FirstChild(); child; child = child.Next()) {
    if (!child.IsNode()) continue;
    const std::string name = child.GetProp("name");
    if (child.Name() == "list" || child.Name() == "elem") {
      children.emplace_back(child, GetRestorer(query, name));
      continue;
    }
    const bool own_language = name == "lang" && elem.GetProp("name") == "usrparam";
    if (backup2::NotFromBackups.contains(name) && !own_language) continue;
    query.params[name] = child.Str();
    const XmlNode param = saved.GetRoot().AppendChild("param", child.Str());
    StringList props;
    child.AllProps(props);
    for (const auto& prop : props) param.SetProp(prop, child.GetProp(prop));
  }
  return saved;
}

void UpdateIpAddress(Query& query, const XmlNode& elem, const std::string& param, const std::string& slist) {
  const XmlNode field = GetElemParam(elem, param);
  if (!field) return;
  const StringVector known = Choices(query.Call(elem.GetProp("name")), slist.empty() ? param : slist);
  if (known.empty()) return;

  const std::string saved = str::Replace(field.Str(), ",", " ");  // a form's field with several values has these
  if (saved.empty()) {
    field.SetContent(known.front());
    return;
  }
  const auto wanted = str::Split<StringSet>(saved, " ");
  StringVector ip4, ip6;  // what can take the place of an address
  for (std::string address : known) {
    if (wanted.contains(address)) continue;
    if (test::Ip4(address))
      ip4.push_back(address);
    else if (test::Ip6(address))
      ip6.push_back(address);
  }

  std::string addresses;
  for (std::string rest = saved; !rest.empty();) {
    std::string word = str::GetWord(rest);
    if (std::ranges::find(known, word) == known.end()) {
      StringVector* spare = test::Ip4(word) ? &ip4 : test::Ip6(word) ? &ip6 : nullptr;
      if (!spare || spare->empty()) continue;
      word = spare->front();
      spare->erase(spare->begin());
    }
    str::inpl::Append(addresses, word, " ");
  }
  if (addresses.empty()) addresses = !ip4.empty() ? ip4.front() : !ip6.empty() ? ip6.front() : "";
  if (!addresses.empty()) field.SetContent(addresses);
}

bool HasGoodCertificate(Query& query, const std::string& form, const std::string& elid, const std::string& field) {
  const Xml present = query.Call(form, {{"elid", elid}});
  if (Text(present, "/doc/secure") != "on") return false;
  const std::string name = axo_xml::EscapePropValue(Text(present, "/doc/" + field));
  const XmlNode row = query.Call("sslcert").GetNode("/doc/elem[name=" + name + " and type!='ssl_selfsigned']");
  return row && row.Text("valid_after") >= axo_date::Date().AsDate();
}

bool SortRecordType(const Children::value_type& a, const Children::value_type& b) {
  const auto place = [](const XmlNode& record) {
    return !GetElemParam(record, "rtype") ? 0 : ParamText(record, "rtype") != "ns" ? 1 : 2;
  };
  return place(a.first) < place(b.first);
}

}  // namespace tvopriv_action_metadata
