#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axosession_form.h>
#include <libaxo/axostr.h>
#include <tvoapi/connection.h>
#include <tvoapi/convert.h>
#include <tvoapi/filter.h>

namespace tvo_api {
namespace {

axo_log::Module logger("filter", "core");

axo_xml::XmlNode Option(const Session& ses, const std::string& field, const std::string& key) {
  const std::string list = "/doc/doc/slist[@name=" + axo_xml::EscapePropValue(field) + "]/val";
  const std::string wanted = axo_xml::EscapePropValue(key);  // a choice without a key is its own text
  return ses.xml.GetNode(key.empty() ? list : list + "[@key=" + wanted + " or not(@key) and .=" + wanted + "]");
}

std::string OptionText(const Session& ses, const std::string& field, const std::string& key) {
  const auto option = Option(ses, field, key);
  return option ? option.Str() : std::string();
}

// Whether the field says nothing: the first choice of a select stands for all.
bool IsDefault(const Session& ses, const axo_xml::XmlNode& field, const std::string& name, const std::string& value) {
  if (value.empty()) return true;
  if (field.Name() != "select") return false;
  if (field.GetProp("period") == "yes") return value == "nodate";
  if (field.GetProp("type") == "multiple") return false;
  const auto first = Option(ses, name, "");
  return first && first.GetProp("key") == value;
}

std::string ValueText(const Session& ses, const axo_xml::XmlNode& field, const std::string& name,
                      const std::string& value) {
  if (field.Name() == "select") {
    if (field.GetProp("period") == "yes" && value == "other")
      return "(" + ses.Param(name + "start") + " - " + ses.Param(name + "end") + ")";
    if (field.GetProp("type") != "multiple") return OptionText(ses, name, value);
    const auto keys = str::Split<StringVector>(value, ",");
    std::string text;
    for (const auto& key : keys) str::inpl::Append(text, OptionText(ses, name, key), " | ");
    return text;
  }
  const auto converter = GetConverter(field.GetProp("convert"), ses.conn.lang());
  if (field.GetProp("zoom").empty()) return converter->Decode(value);
  std::string text;
  for (std::string words = str::Trim(value); !words.empty();)
    str::inpl::Append(text, converter->Decode(str::GetWord(words)), " | ");
  return text;
}

std::pair<std::string, std::string> Days(const std::string& period) {
  axo_date::Date first, last;
  if (period == "today") {
  } else if (period == "lastday") {
    first.AddDays(-1);
    last.AddDays(-1);
  } else if (period == "currentweek" || period == "lastweek") {
    first.AddDays(-first.weekday() - (period == "lastweek" ? 7 : 0));
    last = first;
    last.AddDays(6);
  } else if (period == "currentmonth" || period == "lastmonth") {
    first.AddDays(1 - first.day());
    if (period == "lastmonth") first.AddMonth(-1);
    last = first;
    last.AddMonth(1).AddDays(-1);
  } else if (period == "currentyear" || period == "lastyear") {
    const std::string year = str::Str(first.year() - (period == "lastyear"));
    return {year + "-01-01", year + "-12-31"};
  } else if (period == "week") {
    first.AddDays(-6);
  } else if (period == "month" || period == "quarter" || period == "halfyear" || period == "year") {
    first.AddMonth(period == "month" ? -1 : period == "quarter" ? -3 : period == "halfyear" ? -6 : -12).AddDays(1);
  } else {
    return {};
  }
  return {first.AsDate(), last.AsDate()};
}

}  // namespace

FilterAction::FilterAction(const ListAction* list) : FormAction("filter", list->access(), list) {}

void FilterAction::FormTune(Session&) const {}

std::string FilterAction::AfterSet(Session&, std::string&) const {
  return {};
}

void FilterAction::Get(Session& ses, const std::string&) const {
  const std::string action = ses.Param("faction");
  if (action.empty() || action == "save") FormTune(ses);
}

void FilterAction::Set(Session& ses, const std::string&) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (ses.Checked("drop")) return;
  const auto filter = ses.NewNode("filter");
  std::string words, data;
  const auto store = [&](Session&, const std::string& name, axo_xml::XmlNode& field, bool hidden) {
    std::string value = ses.Param(name);
    if (hidden || IsDefault(ses, field, name, value)) return true;
    str::inpl::Trim(value);
    str::inpl::Append(words, OnSetValue(ses, data, field, name, value), ", ");
    filter.AppendChild("param", value).SetProp("name", name);
    AXO_DEBUG(logger, "Add filter value '%s' = '%s'", name.c_str(), value.c_str());
    return true;
  };
  axo_session::FormInputEnumerator(ses, store).Run();
  str::inpl::Append(words, AfterSet(ses, data), ", ");
  filter.AppendChild("human", words);
  filter.AppendChild("data", data);
}

std::string FilterAction::OnSetValue(Session& ses, std::string&, const axo_xml::XmlNode& field, const std::string& name,
                                     const std::string& value) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  std::string delimiter, text;
  if (field.Name() == "input" && field.GetProp("type") == "checkbox") {
    AXO_LOG(logger, EXTINFO, "Ignore checkbox '%s' in filter", name.c_str());
  } else {
    delimiter = field.GetProp("delimiter");
    if (delimiter.empty()) field.SetProp("delimiter", delimiter = " = ");
    if (field.Name() != "select" && field.GetProp("period") == "yes") {
      AXO_DEBUG(logger, "Ignore period value '%s'", name.c_str());
      return {};
    }
    text = ValueText(ses, field, name, value);
    if (text.empty() && !field.GetProp("zoom").empty()) return {};
  }
  const auto label =
      ses.xml.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(field.Parent().GetProp("name")) + "]");
  const std::string title = label ? label.Str() : std::string();
  AXO_LOG(logger, EXTINFO, "Set filter '%s' '%s' %s '%s'", ses.action.name().c_str(), title.c_str(), delimiter.c_str(),
          text.c_str());
  return title + delimiter + text;
}

bool FilterAction::IsSet(const Session& ses) {
  return ses.Checked("filter");
}

bool FilterAction::CheckValue(const Session& ses, const std::string& param, const std::string& value) {
  return !ses.Has(param) || ses.Param(param) == value;
}

bool FilterAction::FindValue(const Session& ses, const std::string& param, const std::string& text) {
  return !ses.Has(param) || text.find(ses.Param(param)) != std::string::npos;
}

bool FilterAction::CheckPeriod(Session& ses, const std::string& param, const std::string& date) {
  if (!ses.Has(param)) return true;
  const std::string period = ses.Param(param);
  if (period == "nodate") return true;
  const std::string start = param + "start", end = param + "end";
  if (period != "other") {
    // From here on the request asks for these days, so that the next row needs no calendar.
    const auto [first, last] = Days(period);
    AXO_DEBUG(logger, "Check filter (%s) '%s' <= '%s' <= '%s'", period.c_str(), first.c_str(), date.c_str(),
              last.c_str());
    ses.SetParam(param, "other");
    ses.SetParam(start, first);
    ses.SetParam(end, last);
  }
  const std::string first = ses.Param(start), last = ses.Param(end);
  return (!ses.Has(start) || date.substr(0, first.size()) >= first) &&
         (!ses.Has(end) || date.substr(0, last.size()) <= last);
}

}  // namespace tvo_api
