/*
 * Gets a list page ready to be shown: sorts its rows, keeps those of the current page and writes
 * the links of columns, paging and rows into the XML. ArrangeList is the entry and changes the
 * document in place; a page whose metadata is not of type list stays as it is. The rows are taken
 * out of the document, sorted, cut and appended again, and only then linked, for LinkRows searches
 * the document. Cells are converted last, so that sorting, hide and show rules and keys work with
 * the raw values.
 */
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/auth.h>
#include <tvoapi/connection.h>
#include <tvoapi/convert.h>
#include <tvoapi/sort.h>

#include "../page.h"

#include <algorithm>
#include <vector>

namespace core {
namespace {

using axo_xml::XmlNode;

// Some cells exist only under the column's name with "_used" added. With neither there the text is
// empty, so such a row can still be sorted.
std::string CellOf(const XmlNode& row, const std::string& column) {
  auto cell = row.FindNode(column);
  if (!cell) cell = row.FindNode(column + "_used");
  return cell ? cell.Str() : std::string();
}

// "2026-12-26 09:37:41", which is no text to be broken.
bool IsDate(const std::string& text) {
  // The size is tested first, which keeps the positions 4, 7 and 10 inside the text.
  return (text.size() == 10 || (text.size() == 19 && text[10] == ' ')) && text[4] == '-' && text[7] == '-' &&
         text.find_first_not_of("0123456789-: ") == std::string::npos;
}

// The least important column first: each sorting keeps the order of equals.
void Sort(std::vector<XmlNode>& rows, StringVector order) {
  // An item is one sign character and a column's name. With {"+name", "-size"} the rows are sorted
  // by size descending, then by name, so equal names stay in the order of size.
  for (std::reverse(order.begin(), order.end()); const auto& item : order) {
    std::vector<std::pair<sort::Key, XmlNode>> keyed;
    // The key is made once for a row, not at each comparison.
    for (const auto& row : rows) keyed.emplace_back(CellOf(row, item.substr(1)), row);
    const int sign = item[0] == '-' ? -1 : 1;
    std::stable_sort(keyed.begin(), keyed.end(),
                     [sign](const auto& a, const auto& b) { return sort::Compare(a.first, b.first) * sign < 0; });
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
    // A row that has a link keeps it, so of several default buttons the first that fits wins.
    bool hidden = !id || id.Str().empty() || !row.GetProp("href").empty();
    for (auto rule = open.FirstChild(); rule && !hidden; rule = rule.Next()) {
      if (rule.Name() != "hide" && rule.Name() != "show") continue;
      const auto value = row.FindNode(rule.GetProp("name"));
      // A missing cell counts as unequal. For value "a" and a cell "b", "show" gives false ==
      // false and hides the button, while "hide" gives false == true and leaves it.
      hidden = (value && value.Str() == rule.GetProp("value")) == (rule.Name() == "hide");
    }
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
  // Default buttons rule out the search below, even if some rows got no link from them.
  if (page.GetNode(buttons + "[@default]")) return;
  for (const char* kind : {"[@type='edit']", "[@type='list' or @type='editlist']"})
    if (const auto open = page.GetNode(buttons + kind)) return LinkRows(page, open);
}

}  // namespace

void ArrangeList(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who, const axo_xml::Xml& page) {
  if (!page.GetNode("/doc/metadata[@type='list']")) return;
  // Buttons that are about no row.
  for (const auto& button :
       page.GetNodes("/doc/metadata/toolbar//toolbtn[@type='new' or @type='filter' or @type='func']"))
    button.SetProp("always", "yes");
  // Without its rows the rest of the page is found quickly.
  std::vector<XmlNode> rows;
  for (const auto& row : page.GetNodes("/doc/elem")) rows.push_back(row.Unlink());
  const auto root = page.GetRoot();
  const std::string func = root.GetProp("func");
  const StringVector columns = sort::GetOrder(connection, who.name(), page);
  // What the list is about stays when it is sorted anew.
  std::string address = "?func=" + str::url::Encode(func);
  for (const std::string name : {"elid", "plid", "path", "action"})
    if (connection.has_param(name)) address += "&" + name + "=" + str::url::Encode(connection.param(name));
  // Kept apart from the address, because the "whole" link brings its own p_cnt.
  const std::string count =
      connection.has_param("p_cnt") ? "&p_cnt=" + str::url::Encode(connection.param("p_cnt")) : "";
  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col")) {
    col.DropProp("sorted");
    const std::string name = col.GetProp("name");
    std::string sign;
    // Settled here once, and not by the stylesheet for each row.
    const auto label = page.GetNode("/doc/messages/msg[@name=" + axo_xml::EscapePropValue(name) + "]");
    col.SetProp("label", label ? label.Str() : std::string());
    if (col.GetProp("type") == "data" && !col.FirstChild()) col.SetProp("plain", "yes");
    // The link repeats the column's present sign, such as "-size"; a column outside the order
    // sends its bare name.
    for (const auto& item : columns)
      if (item.substr(1) == name) {
        col.SetProp("sorted", item[0] == '-' ? "descending" : "ascending");
        sign = item.substr(0, 1);
      }
    // The address has no p_sort yet: that is added further down, for the paging links only.
    col.SetProp("href", address + count + "&p_col=" + str::url::Encode(sign + name));
  }

  Sort(rows, columns);

  // A long list has built only the rows of this page.
  const std::string all_rows = root.GetProp("all_rows");
  // With all_rows the document holds just this page's rows, so the attribute gives the total and
  // nothing is cut.
  const auto all = all_rows.empty() ? rows.size() : static_cast<size_t>(str::Int(all_rows));
  root.DropProp("all_rows");
  const page::Place place(connection, who.name(), func, all);
  if (all_rows.empty()) rows = {rows.begin() + place.first, rows.begin() + place.end};
  if (const std::string chosen = sort::GetSessionOrder(connection); !chosen.empty())
    address += "&p_sort=" + str::url::Encode(columns[0].substr(1)) + (chosen[0] == '-' ? "&p_order=desc" : "");
  const std::string whole = address + "&p_cnt=" + str::Str(static_cast<long>(place.rows));
  // Place counts from zero and excludes its end: 20 and 40 become first 21 and last 40.
  root.AppendChild("pages")
      .SetProp("href", address + count)
      .SetProp("whole", whole)
      .SetProp("page", str::Str(place.number))
      .SetProp("count", str::Str(place.count))
      .SetProp("first", str::Str(static_cast<long>(place.first + 1)))
      .SetProp("last", str::Str(static_cast<long>(place.end)))
      .SetProp("rows", str::Str(static_cast<long>(place.rows)));
  for (const auto& row : rows) root.AppendChild(row);
  LinkRows(page);
  // Done before the filter check, so a banner added here is renamed there too.
  if (place.rows < all && !page.GetNode("/doc/banner[@id='recordlimit']"))
    root.AppendChild("banner").SetProp("id", "recordlimit").SetProp("status", "2");
  // A list that has no filter can't advise to use it.
  if (!page.GetNode("/doc/metadata/toolbar//toolbtn[@type='filter']"))
    for (const auto& cut : page.GetNodes("/doc/banner[@id='recordlimit']"))
      cut.SetProp("id", "recordlimit_rows")
          .AppendChild("param", str::Str(static_cast<long>(place.rows)))
          .SetProp("name", "rows");
  // The first row speaks for the whole column; if its cell is empty, the column gets no mark.
  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col"))
    if (!rows.empty() && IsDate(CellOf(rows[0], col.GetProp("name")))) col.SetProp("date", "yes");

  for (const auto& col : page.GetNodes("/doc/metadata/coldata/col[@convert]")) {
    const auto converter = tvo_api::GetConverter(col.GetProp("convert"), connection.lang());
    // Only the exact name matches here, without the "_used" fallback of CellOf.
    for (const auto& cell : page.GetNodes("/doc/elem/*[name()=" + axo_xml::EscapePropValue(col.GetProp("name")) + "]"))
      cell.SetContent(converter->Decode(cell.Str()));
  }
}

}  // namespace core
