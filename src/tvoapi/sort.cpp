/*
 * Works out in which order a list is shown and which of its rows make up the requested page. An
 * order is a text of signed columns, taken from the request first, then from the user's settings,
 * then from the reply's own metadata. When a single column orders an HTML list, GetColumn names
 * it, and Choose takes a query for key and column, sorts the rows only as far as the end of the
 * page, and returns the page's keys.
 */
#include <tvoapi/sort.h>

#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>
#include <tvoapi/action.h>
#include <tvoapi/connection.h>
#include <tvoapi/output.h>
#include <tvoapi/session.h>
#include <tvoapi/userconf.h>

#include <string.h>

#include <algorithm>
#include <vector>

namespace {

axo_log::Module logger("core_decoration", "core");

}  // namespace

namespace sort {

std::string GetSessionOrder(const tvo_api::BaseConnection& connection) {
  const std::string column = connection.param("p_sort");
  if (!column.empty()) return (connection.param("p_order") == "desc" ? "-" : "+") + column;

  std::string clicked = connection.param("p_col");
  if (clicked.empty()) return {};
  const bool has_sign = clicked[0] == '-' || clicked[0] == '+';
  const std::string current = connection.param("p_current");
  if (current.empty()) {
    if (!has_sign) return "+" + clicked;
    // A signed column without p_current is turned round: "-size" becomes "+size".
    clicked[0] = clicked[0] == '-' ? '+' : '-';
    return clicked;
  }

  if (has_sign) {
    AXO_LOG(logger, WARNING, "Col '%s' has order type, but it should not", clicked.c_str());
    clicked.erase(0, 1);
  }
  // The clicked column moves to the end, as the least important. From "+name,-size", a click on
  // "name" gives "-size,-name", and one on "size" gives "+name,+size". A column that wasn't there
  // is added as rising.
  auto order = str::Split<StringVector>(current, ",");
  const bool rising = std::find(order.begin(), order.end(), "+" + clicked) != order.end();
  const auto before = std::find(order.begin(), order.end(), (rising ? "+" : "-") + clicked);
  if (before != order.end()) order.erase(before);
  order.push_back((rising ? "-" : "+") + clicked);
  return str::Join(order, ",");
}

StringVector GetOrder(const tvo_api::BaseConnection& connection, const std::string& user, const axo_xml::Xml& reply) {
  std::string order = GetSessionOrder(connection);
  if (order.empty()) order = GetConfigOrder(user, reply.GetRoot().GetProp("func"), false);
  if (order.empty())
    if (const auto first = reply.GetNode("/doc/metadata/coldata/col[@sorted]"))
      order = (first.GetProp("sorted") == "desc" ? "-" : "+") + first.GetProp("name");
  return str::Split<StringVector>(order, ",");
}

Key::Key(const std::string& cell)
    : text(str::Lower(cell)),
      number(0),
      // Neither a date nor an IP address is one.
      numeric(!cell.empty() && cell.find_first_not_of("0123456789.", cell[0] == '-') == std::string::npos &&
              cell.find('.') == cell.rfind('.')) {
  if (numeric) number = str::Double(cell);
}

int Compare(const Key& a, const Key& b) {
  if (a.numeric && b.numeric) return a.number < b.number ? -1 : a.number > b.number;
  return strverscmp(a.text.c_str(), b.text.c_str());
}

}  // namespace sort

namespace page {

std::string GetSessionPerPageCount(const tvo_api::BaseConnection& connection) {
  return connection.param("p_cnt");
}

Place::Place(const tvo_api::BaseConnection& connection, const std::string& user, const std::string& func, size_t all)
    : rows(std::min(all, static_cast<size_t>(str::Int(user_cf::GetRecordLimit(user, func))))) {
  std::string size = GetSessionPerPageCount(connection);
  if (size.empty()) size = GetConfigPerPageCount(user, func);
  const auto per_page = static_cast<size_t>(std::max(1l, str::Int(size)));
  // Rounds up, and even an empty list has one page. With 95 rows and 20 per page, (95 + 19) / 20
  // gives 5 pages. A p_num of 9 becomes 5, so first is 80 and end is 95.
  count = std::max(1l, static_cast<long>((rows + per_page - 1) / per_page));
  number = std::clamp(str::Int(connection.param("p_num")), 1l, count);
  first = (number - 1) * per_page;
  end = std::min(rows, first + per_page);
}

std::string GetColumn(tvo_api::Session& ses) {
  if (!ses.conn.format().IsHtml() || ses.GetRecordLimit() == 0) return {};
  const StringVector order = sort::GetOrder(ses.conn, ses.auth.name(), ses.xml);
  return order.size() == 1 ? order[0].substr(1) : std::string();
}

StringVector Choose(tvo_api::Session& ses, axo_db::Query& rows) {
  struct Row {
    sort::Key cell;
    std::string key;
    size_t place;
  };
  std::vector<Row> all;
  for (; !rows.Eof(); rows.Next()) all.push_back({sort::Key(rows.AsString(1)), rows.AsString(0), all.size()});
  const Place place(ses.conn, ses.auth.name(), ses.action.name(), all.size());
  // This needs an order of at least one column, so call Choose only when GetColumn has returned a
  // name.
  const bool falling = sort::GetOrder(ses.conn, ses.auth.name(), ses.xml)[0][0] == '-';
  const auto end = all.begin() + static_cast<long>(place.end);
  std::partial_sort(all.begin(), end, all.end(), [falling](const Row& a, const Row& b) {
    const int order = sort::Compare(a.cell, b.cell);
    // Equal cells keep the order of the query, whether rising or falling. partial_sort isn't
    // stable, so without place such rows could change pages between two requests.
    return order == 0 ? a.place < b.place : (order < 0) != falling;
  });
  StringVector keys;
  for (auto row = all.begin() + static_cast<long>(place.first); row != end; ++row) keys.push_back(row->key);
  ses.xml.GetRoot().SetProp("all_rows", str::Str(static_cast<long>(all.size())));
  return keys;
}

}  // namespace page
