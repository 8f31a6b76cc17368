#include <libaxo/axostr.h>
#include <tvoapi/session.h>
#include <tvodb/limit_registry.h>
#include <tvodb/tvodb.h>

#include <map>

namespace tvopriv_tvolimit {
namespace {

void SetNode(tvo_api::Session& ses, const std::string& name, const std::string& text) {
  if (const auto node = ses.xml.GetRoot().FindNode(name)) {
    node.SetContent(text);
  } else {
    ses.NewNode(name, text);
  }
}

// "1,1000" becomes "1,20" for a reseller who has 20.
void LowerBound(const axo_xml::XmlNode& input, const Limit& limit, const std::string& own) {
  input.SetProp("required", "yes");
  if (input.GetProp("check") != "int") return;
  std::string upper = input.GetProp("checkargs");
  const std::string lower = str::GetWord(upper, ',');
  if (!upper.empty() && !limit.IsLess(own, lower)) input.SetProp("checkargs", lower + "," + own);
}

}  // namespace

void ResFormTune(const UserCursor& reseller, tvo_api::Session& ses) {
  const bool redraw = ses.IsSetValues(), first = ses.IsGet();
  const std::string mark = redraw ? "sv_res_form_tune" : "get_res_form_tune";
  if ((first || redraw) && ses.Has(mark)) return;
  if (first || redraw) ses.SetParam(mark, "");
  const std::string changed = ses.Param("sv_field");
  const bool bounds = first || (redraw && (changed == "owner" || changed == "preset"));
  const bool restricted = ses.auth.level() == axo_access::Reseller || ses.Has("elid");

  std::map<std::string, axo_xml::XmlNode> inputs;
  for (const auto& input : ses.xml.GetNodes("/doc/metadata//input[@type='text' and @name and @unlimit]"))
    inputs.emplace(input.GetProp("name"), input);

  const auto props = tvo_db::GetCache()->Get<tvo_db::UserProps>();
  for (const auto& [key, limit] : Registry().limits) {
    if (!limit->IsValidFor(axo_access::Reseller)) continue;
    const bool granted = !reseller->Eof() && props->Find(PropKey(reseller->Id, key));
    const std::string own = granted ? props->Value.AsString() : std::string();
    const auto shown = ses.xml.GetRoot().FindNode(key);
    if (bounds && granted && own.empty()) {
      if (redraw && changed == "owner" && !ses.Has(key) && !shown) ses.NewNode(key, "");
    } else if (const auto input = inputs.find(key);
               bounds && granted && own != "on" && own != "off" && input != inputs.end()) {
      if (limit->IsResource() && (!shown || shown.Str().empty())) SetNode(ses, key, own);
      if (restricted) LowerBound(input->second, *limit, own);
    }

    if (reseller->Eof() || reseller->Level != axo_access::Reseller) {
      SetNode(ses, key + "_inaccess", "");
      continue;
    }
    const auto value = ses.xml.GetRoot().FindNode(key);
    if (granted && !IsNothing(value ? value.Str() : ses.Param(key))) {
      SetNode(ses, key + "_enabled", "on");
      SetNode(ses, key + "_inaccess", "");
    } else {
      if (const auto enabled = ses.xml.GetRoot().FindNode(key + "_enabled")) enabled.SetContent("");
      if (!granted) SetNode(ses, key + "_inaccess", "on");
    }
  }
}

}  // namespace tvopriv_tvolimit
