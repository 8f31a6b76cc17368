#pragma once
#include <functional>
#include <string>

namespace axo_access {

/// Whether a page of another site made the browser send this request: it sends the user's session along wherever a link
/// comes from. Programs are never foreign.
///
/// `header` gives a header of the request by its CGI name, such as "HTTP_ORIGIN". With `asked` the user confirms the
/// request anyway, and what can't be told for sure is taken for his own.
bool IsForeignSite(const std::function<std::string(const char*)>& header, bool asked);

}  // namespace axo_access
