#include <tvoapi/sort.h>

#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <tvoapi/connection.h>

#include <algorithm>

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
    clicked[0] = clicked[0] == '-' ? '+' : '-';
    return clicked;
  }

  if (has_sign) {
    AXO_LOG(logger, WARNING, "Col '%s' has order type, but it should not", clicked.c_str());
    clicked.erase(0, 1);
  }
  StringVector order;
  str::Split(current, ",", order);
  const bool rising = std::find(order.begin(), order.end(), "+" + clicked) != order.end();
  const auto before = std::find(order.begin(), order.end(), (rising ? "+" : "-") + clicked);
  if (before != order.end()) order.erase(before);
  order.push_back((rising ? "-" : "+") + clicked);
  return str::Join(order, ",");
}

}  // namespace sort

namespace page {

std::string GetSessionPerPageCount(const tvo_api::BaseConnection& connection) {
  return connection.param("p_cnt");
}

}  // namespace page
