#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>
#include <tvoapi/convert.h>
#include <tvoapi/sort.h>

#include "../page.h"

#include <string.h>

#include <algorithm>
#include <vector>

namespace core {
namespace {

using axo_xml::XmlNode;

struct Key {
  std::string text;
  double number;
  bool numeric;
};

Key KeyOf(const XmlNode& row, const std::string& column) {
  auto cell = row.FindNode(column);
  if (!cell) cell = row.FindNode(column + "_used");
  const std::string text = cell ? cell.Str() : std::string();
  const bool numeric = !text.empty() && text.find_first_not_of("0123456789.-") == std::string::npos;
  return {str::Lower(text), numeric ? str::Double(text) : 0, numeric};
}

// "2026-12-26 09:37:41", which is no text to be broken.
bool IsDate(const std::string& text) {
  return (text.size() == 10 || (text.size() == 19 && text[10] == ' ')) && text[4] == '-' && text[7] == '-' &&
         text.find_first_not_of("0123456789-: ") == std::string::npos;
}

int Compare(const Key& a, const Key& b) {
  if (a.numeric && b.numeric) return a.number < b.number ? -1 : a.number > b.number;
  return strverscmp(a.text.c_str(), b.text.c_str());  // "site 2" before "site 10"
}

// The least important column first: each sorting keeps the order of equals.
void Sort(std::vector<XmlNode>& rows, StringVector order) {
  for (std::reverse(order.begin(), order.end()); const auto& item : order) {
    std::vector<std::pair<Key, XmlNode>> keyed;
    for (const auto& row : rows) keyed.emplace_back(KeyOf(row, item.substr(1)), row);
    const int sign = item[0] == '-' ? -1 : 1;
    std::stable_sort(keyed.begin(), keyed.end(),
                     [sign](const auto& a, const auto& b) { return Compare(a.first, b.first) * sign < 0; });
    for (size_t i = 0; i < rows.size(); ++i) rows[i] = keyed[i].second;
  }
}

void LinkRows(const axo_xml::Xml& page, const XmlNode& open) {
  std::string key = page.GetNode("/doc/metadata").GetProp("key");
  if (key.empty()) key = "id";
  std::string address = "?func=" + str::url::Encode(open.GetProp("func"));
  if (const auto way = page.GetRoot().FindNode("plid"); way && !way.Str().empty())
    address += "&plid=" + str::url::Encode(way.Str());
  for (const auto& row : page.GetNodes("/doc/elem")) {
    const auto id = row.FindNode(key);
    bool hidden = !id || id.Str().empty() || !row.GetProp("href").empty();
    for (auto rule = open.FirstChild(); rule && !hidden; rule = rule.Next())
      if (rule.Name() == "hide")
        if (const auto value = row.FindNode(rule.GetProp("name"))) hidden = value.Str() == rule.GetProp("value");
    if (hidden) continue;
    const std::string whole = id.GetProp("orig");  // the key, where the cell shows only a part of it
    row.SetProp("href", address + "&elid=" + str::url::Encode(whole.empty() ? id.Str() : whole));
  }
}

// What a row's name leads to: the page that a double click opens too. A list with several kinds of rows has a default
// button for each, which is hidden for the others.
void LinkRows(const axo_xml::Xml& page) {
  const std::string buttons = "/doc/metadata/toolbar//toolbtn[@func and @type!='group']";
  for (const auto& open : page.GetNodes(buttons + "[@default]")) LinkRows(page, open);
  if (page.GetNode(buttons + "[@default]")) return;
  for (const char* kind : {"[@type='edit']", "[@type='list']"})
    if (const auto open = page.GetNode(buttons + kind)) return LinkRows(page, open);
}

}  // namespace

void ArrangeList(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who, const axo_xml::Xml& page) {
  if (!page.GetNode("/doc/metadata[@type='list']")) return;
  // Without its rows the rest of the page is found quickly.
  std::vector<XmlNode> rows;
  for (const auto& row : page.GetNodes("/doc/elem")) rows.push_back(row.Unlink());
  const auto root = page.GetRoot();
  const std::string func = root.GetProp("func");
  std::string order = sort::GetSessionOrder(connection);
  if (order.empty()) order = sort::GetConfigOrder(who.name(), func, false);
  if (order.empty())
    if (const auto first = page.GetNode("/doc/metadata/coldata/col[@sorted]"))
      order = (first.GetProp("sorted") == "desc" ? "-" : "+") + first.GetProp("name");
  StringVector columns;
  str::Split(order, ",", columns);
  // What the list is about stays when it is sorted anew.
  std::string address = "?func=" + str::url::Encode(func);
  for (const std::string name : {"elid", "plid", "path", "action", "p_cnt"})
    if (connection.has_param(name)) address += "&" + name + "=" + str::url::Encode(connection.param(name));
  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col")) {
    col.DropProp("sorted");
    const std::string name = col.GetProp("name");
    std::string sign;
    // Settled here once, and not by the stylesheet for each row.
    const auto label = page.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
    col.SetProp("label", label ? label.Str() : std::string());
    if (col.GetProp("type") == "data" && !col.FirstChild()) col.SetProp("plain", "yes");
    for (const auto& item : columns)
      if (item.substr(1) == name) {
        col.SetProp("sorted", item[0] == '-' ? "descending" : "ascending");
        sign = item.substr(0, 1);
      }
    col.SetProp("href", address + "&p_col=" + str::url::Encode(sign + name));
  }

  Sort(rows, columns);

  std::string size = page::GetSessionPerPageCount(connection);
  if (size.empty()) size = page::GetConfigPerPageCount(who.name(), func);
  const long per_page = std::max(1l, str::Int(size));
  const long count = std::max(1l, (static_cast<long>(rows.size()) + per_page - 1) / per_page);
  const long number = std::clamp(str::Int(connection.param("p_num")), 1l, count);
  if (const std::string chosen = sort::GetSessionOrder(connection); !chosen.empty())
    address += "&p_sort=" + str::url::Encode(columns[0].substr(1)) + (chosen[0] == '-' ? "&p_order=desc" : "");
  root.AppendChild("pages")
      .SetProp("href", address)
      .SetProp("page", str::Str(number))
      .SetProp("count", str::Str(count))
      .SetProp("first", str::Str((number - 1) * per_page + 1))
      .SetProp("last", str::Str(std::min(number * per_page, static_cast<long>(rows.size()))))
      .SetProp("rows", str::Str(static_cast<long>(rows.size())));
  const auto first = static_cast<size_t>((number - 1) * per_page);
  for (size_t i = first; i < std::min(rows.size(), first + static_cast<size_t>(per_page)); ++i)
    root.AppendChild(rows[i]);
  LinkRows(page);
  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col"))
    if (first < rows.size() && IsDate(KeyOf(rows[first], col.GetProp("name")).text)) col.SetProp("date", "yes");

  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col[@convert]")) {
    const auto converter = tvo_api::GetConverter(col.GetProp("convert"), connection.lang());
    for (const auto& cell : page.GetNodes("/doc/elem/*[name()=" + axo_xml::EscapePropValue(col.GetProp("name")) + "]"))
      cell.SetContent(converter->Decode(cell.Str()));
  }
}

}  // namespace core
