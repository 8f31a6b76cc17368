// Mail domains and their boxes.
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <tvocommonbase/network.h>

#include "remote5.h"

namespace tvopriv_action_userimport {

using axo_xml::XmlNode;
using str::url::Encode;

namespace {

bool Covers(const axo_xml::Xml& cert, const std::string& host) {
  std::string names = cert.GetRoot().Text("subject_subjectAltName");
  str::inpl::Append(names, cert.GetRoot().Text("subject_CN"), " ");
  const StringSet covered = str::Split<StringSet>(names, " ");
  const std::string name = str::puny::TryDecode(host).value_or(host);  // as the certificate's form shows it
  return covered.contains(name) || covered.contains("*." + name.substr(name.find('.') + 1));
}

class ReplaceMailDomain : public IAInternal {
 public:
  ReplaceMailDomain(ImportCommonTools* owner, const std::shared_ptr<ImportStat>& stat, Session& ses,
                    const StringMap& params, const std::string& name)
      : IAInternal(owner, stat, ses, "emaildomain.edit", params, "userimport", "emaildomain_delete", name) {
    const auto form = Panel().Query("func=emaildomain.edit&backup2=on&elid=?", params.at("elid"));
    for (const char* field :
         {"elid", "secure", "secure_alias", "ssl_name", "dkim", "dkim_selector", "dkim_keylen", "dkim_key"})
      if (const std::string text = form.value(field); !text.empty()) former_[field] = text;
  }

 protected:
  void DoExecute() override {
    try {
      IAInternal::DoExecute();
    } catch (const axo_err::Error&) {
      TakeBack("emaildomain.edit", former_);
      throw;
    }
  }

 private:
  StringMap former_;
};

}  // namespace

bool ImportCommonTools::HasBox(const std::string& domain_id, const std::string& name, const std::string& domain) const {
  const StringMap& boxes = GetLocalList("email&elid=" + Encode(domain_id), "name", "active");
  return boxes.contains(name + "@" + domain) || boxes.contains(name + "@" + domain_id);
}

bool ImportCommonTools::MayMakeMailDomain(Session& ses, const std::string& name, const std::string& id,
                                          const std::string& owner) {
  // A certificate that it uses couldn't be replaced.
  return MayMake(ses, {"Email domain",
                       name,
                       owner,
                       "stat_50emaildomain",
                       "emaildomain_alien",
                       "emaildomain_delete",
                       "emaildomain.edit",
                       {{"elid", id}, {"secure", "off"}, {"sok", "ok"}}});
}

void ImportCommonTools::MakeMailDomain(Session& ses, const StringMap& params, const std::string& name) {
  if (!params.contains("elid"))
    return Call(ses, "stat_50emaildomain", "emaildomain.edit", params, "emaildomain_create", name);
  StringMap call = params;
  call["su"] = user_;
  Plan(std::make_shared<ReplaceMailDomain>(this, GetStatPtr("stat_50emaildomain"), ses, call, name));
}

void ImportCommonTools::FreeAliasesHere(Session& ses, const std::string& id, const StringSet& names) {
  for (const auto& [address, active] : GetLocalList("email&elid=" + Encode(id), "name", "active"))
    if (names.contains(str::CGetWord(address, '@')))
      MayMake(ses, {"mailbox",
                    address,
                    user_,
                    "stat_60email",
                    "",
                    "email_delete",
                    "email.edit",
                    {{"elid", address}, {"aliases", ""}, {"sok", "ok"}}});
}

// ---- From the previous version

void ImportAxo4Tools::PrepareEmailDom(Session& ses, axo_xml::XPath& domains, StringMap& known) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  replaced_.clear();
  if (domains.empty()) return;
  known = GetLocalList("emaildomain", "name", "owner");
  GetStatPtr("stat_50emaildomain");
  static const std::map<std::string, std::pair<const char*, const char*>> actions = {
      {"devnull", {"ignore", ""}}, {"toemail", {"redir_email", "mbox"}}, {"todomain", {"redir_domain", "domain"}}};
  for (const auto& domain : domains) {
    const std::string name = domain.Text("name"), id = InAscii(name);
    const auto here = known.find(id);
    const bool is_here = here != known.end();
    if (!MayMakeMailDomain(ses, name, id, is_here ? here->second : "")) continue;
    StringMap params = {
        {"sok", "ok"}, {"name", name}, {"owner", user_}, {"ipsrc", str::CGetWord(GetIpList("", " "), ' ')}};
    const auto action = actions.find(domain.Text("dtype"));
    params["defaction"] = action == actions.end() ? "error" : action->second.first;
    if (action != actions.end() && *action->second.second) params["redirval"] = domain.Text(action->second.second);
    for (const char* flag : {"greylist", "spamassassin", "avcheck", "dkim"})
      params[flag] = str::OnOff(bool(domain.FindNode(flag)));
    if (is_here) {
      params["elid"] = id;
      known.erase(here);
      replaced_.insert(id);
    }
    MakeMailDomain(ses, params, name);
  }
}

namespace {

/// Where a box's mail lies in what came from the source.
std::string MailOf(const XmlNode& box) {
  for (auto child = box.FirstChild(); child; child = child.Next())
    if (child.IsNode() && child.Name() == "filename" && child.GetProp("type") == "emailhome") return child.Str();
  return {};
}

/// What only forwards gives its name up as an alias of other boxes. Returns the addresses of those that keep mail.
StringSet FreeAliases(const axo_xml::XPath& boxes) {
  StringSet taken, forwarding;
  for (const auto& box : boxes)
    (box.Text("rmlocal") == "on" ? forwarding : taken)
        .insert(str::CGetWord(box.Text("elid"), '@') + "@" + box.Text("domain"));
  for (const auto& box : boxes) {
    const auto aliases = box.FindNode("aliases");
    if (!aliases) continue;
    std::string kept;
    for (const std::string& alias : str::Split<StringVector>(aliases.Str(), " "))
      if (!forwarding.contains(alias + "@" + box.Text("domain"))) str::inpl::Append(kept, alias, " ");
    if (kept == aliases.Str()) continue;
    AXO_DEBUG(logger, "aliases %s", kept.c_str());
    aliases.SetContent(kept);
  }
  return taken;
}

/// Those that no box of the domain has yet; they are taken then.
std::string FreeOf(const std::string& aliases, const std::string& domain, StringSet& taken) {
  StringSet free;
  for (const std::string& word : str::Words(aliases))
    if (taken.insert(word + "@" + domain).second) free.insert(word);
  return str::Join(free, " ");
}

}  // namespace

void ImportAxo4Tools::AddGroup(const XmlNode& boxes, const char* element, const Group& group) {
  const auto box = boxes.AppendChild(element);
  box.AppendChild("elid", group.address);
  box.AppendChild("name", group.name);
  box.AppendChild("size").SetProp("used", "0").SetProp("limit", "0");
  box.AppendChild("domain", group.domain);
  box.AppendChild("forward", group.members);
  box.AppendChild("rmlocal", "on");
}

void ImportAxo4Tools::PrepareEmailBox(Session& ses, axo_xml::XPath& boxes, StringMap& homes, StringVector& files,
                                      const StringMap& domains) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  GetStatPtr("stat_60email");
  StringSet taken = FreeAliases(boxes);
  std::map<std::string, StringSet> names;
  for (const auto& box : boxes) names[InAscii(box.Text("domain"))].insert(str::CGetWord(box.Text("elid"), '@'));
  for (const std::string& id : replaced_)
    if (names.contains(id)) FreeAliasesHere(ses, id, names[id]);
  for (const auto& box : boxes) {
    const std::string address = box.Text("elid"), domain = box.Text("domain"), id = InAscii(domain);
    const std::string name = str::CGetWord(address, '@'), mail = MailOf(box);
    if (!mail.empty()) files.push_back(mail);

    const auto known = domains.find(id);
    // The domain has been told of; nobody's boxes get into another customer's.
    if (known != domains.end() && known->second != user_) continue;
    if (!mail.empty()) homes.emplace(address, mail);  // a box that stays gets the letters that it lacks
    const bool is_here = known != domains.end() && HasBox(id, name, domain);
    if (!MayMake(ses, {"mailbox",
                       address,
                       is_here ? user_ : "",
                       "stat_60email",
                       "",
                       "email_delete",
                       "email.delete",
                       {{"elid", name + "@" + id}}}))
      continue;

    std::string hash = box.Text("passwd");
    if (hash.starts_with('$')) hash.insert(0, "{CRYPT}");  // this version's mail servers want the scheme named
    if (hash.empty())
      AXO_LOG(logger, WARNING, "no password imported for mailbox '%s', creating new one", address.c_str());
    const std::string password = hash.empty() ? userimport::NewPassword() : hash;
    const long size = str::Int(box.Text("quota"));
    StringMap params = {{"sok", "ok"},
                        {"plid", id},
                        {"name", box.Text("name")},
                        {"domainname", domain},
                        {"aliases", FreeOf(box.Text("aliases"), domain, taken)},
                        {"passwd", password},
                        {"confirm", password},
                        {"disablepasswordcheck", "yes"},
                        {"forward", box.Text("forward")},
                        {"dontsave", str::OnOff(bool(box.FindNode("rmlocal")))},
                        {"maxsize", size > 0 ? str::Str(size) : ""},
                        {"greylist", str::OnOff(bool(box.FindNode("greylist")))},
                        {"spamassassin", str::OnOff(bool(box.FindNode("spamassassin")))},
                        {"note", box.Text("note")}};
    if (replaced_.contains(id) && HasBox(id, name, domain)) params["elid"] = name + "@" + id;
    AXO_DEBUG(logger, "import box name %s", params["name"].c_str());
    Call(ses, "stat_60email", "email.edit", params, "email_create", address);
  }
}

// ---- From this version

void ImportAxo5Remote::PrepareEmailDom5(Session& ses, axo_xml::XPath& domains, const StringSet& certificates) {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const StringMap& here = GetLocalList("emaildomain", "name", "owner");
  for (const char* stat : {"stat_50emaildomain", "stat_60email"}) GetStatPtr(stat);
  for (const auto& domain : domains) {
    if (!domain.FindNode("name")) throw axo_err::Error("userimport", "key_missed", "emaildomain->name");
    const std::string name = domain.Text("name"), id = userimport::KeyOf(domain, "name");
    const auto known = here.find(InAscii(id));
    const bool is_here = known != here.end();
    const std::string owner = is_here ? known->second : "";
    const bool make = MayMakeMailDomain(ses, name, InAscii(id), owner);
    if (is_here && owner != user_) continue;
    if (make) {
      StringMap params;
      userimport::FillParamsMap(domain, params, "id,ip,users,tag,elid,ipsrc,active,int_suspend", false);
      params["sok"] = "ok";
      if (is_here) params["elid"] = InAscii(id);
      params["owner"] = user_;
      params["ipsrc"] = str::CGetWord(GetIpList("", " "), ' ');
      // A certificate that didn't come along would cost him the domain with its mailboxes.
      if (params["secure"] == "on" && !certificates.contains(params["ssl_name"])) params["secure"] = "off";
      if (params["secure"] == "on") {
        std::string& alias = params["secure_alias"];
        if (alias.empty() || tvo_api::IsServersName(alias)) alias = tvo_api::MailProgramsName(params["name"]);
        const auto cert =
            TryRemoteQuery(user_auth_id_, "func=sslcert.edit&elid=" + Encode(params["ssl_name"]), "rmissed_ssl");
        if (!Covers(cert, alias)) params["secure"] = "off";
      }
      // A key that can't be taken over would cost him the domain as well. He gets a new one, of the usual length.
      if (params["dkim_key"].empty() || str::Int(params["dkim_keylen"]) > 4096)
        for (const char* field : {"dkim_key", "dkim_keylen"}) params.erase(field);
      // It signs with the key that the world knows, and takes none while it has another.
      if (is_here && !params["dkim_key"].empty())
        Call(ses, nullptr, "emaildomain.edit", {{"elid", InAscii(id)}, {"dkim", "off"}, {"sok", "ok"}},
             "emaildomain_delete", name);
      MakeMailDomain(ses, params, name);
      Rest(ses, domain, "emaildomain", {{"elid", InAscii(id)}});
    }
    PlanMailboxes(ses, name, id, is_here);
  }
}

void ImportAxo5Remote::PlanMailboxes(Session& ses, const std::string& domain, const std::string& domain_id,
                                     bool is_here) {
  // Hashes are for administrators.
  const auto list = TryRemoteQuery(auth_id_, "func=email&elid=" + Encode(domain_id), "rmissed_email");
  const auto rows = list.GetNodes("/doc/elem");
  userimport::Detalize(url_, auth_id_, "email.edit&needhash=on&plid=" + Encode(domain_id), "name", rows);
  StringSet names;
  for (const auto& box : rows) names.insert(box.Text("name"));
  if (replace_ && is_here && !rows.empty()) FreeAliasesHere(ses, InAscii(domain_id), names);
  size_t kept = 0;
  for (const auto& box : rows) {
    const std::string name = box.Text("name");
    const bool stays = is_here && HasBox(InAscii(domain_id), name, domain);
    if (!replace_ && stays) {
      ++GetStatPtr("stat_60email")->skipped;
      continue;
    }
    StringMap params;
    userimport::FillParamsMap(box, params, "id,domain,path,tag,elid,confirm,active", false);
    params["sok"] = "ok";
    params["plid"] = InAscii(domain_id);
    if (params["passwd"].empty()) {
      AXO_LOG(logger, WARNING, "resetting password for mailbox '%s'", name.c_str());
      params["passwd"] = userimport::NewPassword();
    }
    params["confirm"] = params["passwd"];
    params["disablepasswordcheck"] = "yes";
    if (stays) {
      params["elid"] = name + "@" + InAscii(domain_id);
      for (const char* field : {"aliases", "forward", "maxsize", "note"}) params.emplace(field, "");
    }
    Call(ses, "stat_60email", "email.edit", params, "email_create", name);
    const std::string address = name + "@" + InAscii(domain_id);
    PlanMailRules(ses, name + "@" + domain_id, address, stays, kept);
    Rest(ses, box, "email", {{"elid", address}});
  }
}

void ImportAxo5Remote::PlanMailRules(Session& ses, const std::string& there, const std::string& address, bool stays,
                                     size_t& kept) {
  const auto ask = [&](const std::string& func, const std::string& elid) {
    const auto answer = TryRemoteQuery(auth_id_, "func=" + func + "&elid=" + elid, "rmissed_email_rules");
    userimport::Keep(answer, kept);
    return answer;
  };
  const std::string box = Encode(there);
  if (const auto reply = ask("email.responder", box).GetRoot();
      reply.FindNode("arenable") && (stays || !(reply.Text("arsubj") + reply.Text("arbody")).empty())) {
    StringMap params = {{"sok", "ok"}, {"elid", address}};
    for (const char* field : {"arenable", "arsubj", "arbody"}) params[field] = reply.Text(field);
    Call(ses, nullptr, "email.responder", params, "email_rules", address);
  }
  const auto list = ask("email.sorter", box);
  if (stays && list.GetNode("/doc/plid"))  // else the other panel hasn't told any
    for (const auto& [name, id] : GetLocalList("email.sorter&elid=" + Encode(address), "name", "id"))
      Call(ses, nullptr, "email.sorter.delete", {{"elid", id}, {"plid", address}}, "email_rules", address);
  for (const auto& row : list.GetNodes("/doc/elem")) {
    const std::string rule = Encode(row.Text("id")) + "&plid=" + box;
    StringMap params = {{"sok", "ok"}, {"plid", address}};
    const auto form = ask("email.sorter.edit", rule);
    for (const char* field : {"name", "allany", "script"}) params[field] = form.GetRoot().Text(field);
    for (const char* part : {"email.sorter.cond", "email.sorter.action"}) {
      const auto clauses = ask(part, rule);
      long number = 0;
      for (const auto& clause : clauses.GetNodes("/doc/elem")) {
        const std::string place = "_" + str::Str(++number);
        StringMap fields;
        userimport::FillParamsMap(clause, fields, "id,test,value", false);
        for (const auto& [field, value] : fields) params[field + place] = value;
      }
    }
    Call(ses, nullptr, "addsorter", params, "email_rules", address);
  }
}

}  // namespace tvopriv_action_userimport
