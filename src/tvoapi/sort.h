#pragma once
#include <string>

namespace tvo_api {
class BaseConnection;
}

/// In which order a list is shown: "+name,-size", the most important column first. Empty means none.
namespace sort {

/// What the request asks for: a column's header was clicked.
std::string GetSessionOrder(const tvo_api::BaseConnection& connection);
/// What the user chose the last time, for the list itself or for its copy on the dashboard.
std::string GetConfigOrder(const std::string& user, const std::string& func, bool dashboard);

}  // namespace sort

/// How many rows a page of a list has, as a text.
namespace page {

std::string GetSessionPerPageCount(const tvo_api::BaseConnection& connection);
std::string GetConfigPerPageCount(const std::string& user, const std::string& func);

}  // namespace page
