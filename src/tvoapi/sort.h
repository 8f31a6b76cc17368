#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/connection.h>

#include <cstddef>
#include <cstdint>
#include <string>

namespace axo_xml {
class Xml;
}
namespace tvo_api {
class BaseConnection;
class Session;
}  // namespace tvo_api

/// In which order a list is shown: "+name,-size", the most important column first. Empty means none.
namespace sort {

/// What the request asks for: a column's header was clicked.
std::string GetSessionOrder(const tvo_api::BaseConnection& connection);
/// What the user chose the last time, for the list itself or for its copy on the dashboard.
std::string GetConfigOrder(const std::string& user, const std::string& func, bool dashboard);
/// The one that holds for this reply: asked for, chosen, or else that of the list's page.
StringVector GetOrder(const tvo_api::BaseConnection& connection, const std::string& user, const axo_xml::Xml& reply);

/// What rows are compared by: numbers as such, and "site 2" before "site 10".
struct Key {
  explicit Key(const std::string& cell);
  std::string text;
  double number;
  bool numeric;
};
int Compare(const Key& a, const Key& b);

}  // namespace sort

/// A person sees a list page by page.
namespace page {

// How many rows a page has, as a text.
std::string GetSessionPerPageCount(const tvo_api::BaseConnection& connection);
std::string GetConfigPerPageCount(const std::string& user, const std::string& func);

/// How many rows of a list are put in order at most. The page has the first of them: as many as the user wants to see.
/// Hosting users have fewer: they can make some lists as long as they like, and each row takes two kilobytes meanwhile.
inline constexpr std::uint32_t MostSorted = 100000, MostSortedForUsers = 10000;

/// The page that the request asks for, out of a list of that many rows.
struct Place {
  Place(const tvo_api::BaseConnection& connection, const std::string& user, const std::string& func, std::size_t all);
  std::size_t rows;  // that the user sees, on all pages
  long number, count;
  std::size_t first, end;  // its rows
};

// A list of thousands of rows builds only those of the page: first it reads their keys and the one column that orders
// them, then the chosen rows. The reply may have them in any order, and tells with "all_rows" how many there are.

/// That column; empty when the whole list is needed, for programs and for an order by several columns.
std::string GetColumn(tvo_api::Session& ses);
/// The keys of the page's rows, from a query for key and column of all rows. One with TableListAction::AddLimit reads
/// no more than are put in order.
StringVector Choose(tvo_api::Session& ses, axo_db::Query& rows);

}  // namespace page
