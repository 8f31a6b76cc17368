#include <libaxo/axoaccess_site.h>
#include <libaxo/axostr.h>

namespace axo_access {

// Users keep sites of their own on the same server. Browsers say so themselves; programs don't. Over plain HTTP they
// tell less: of a GET at most the page from which it comes, and a page can forbid them that.
bool IsForeignSite(const std::function<std::string(const char*)>& header, bool asked) {
  const std::string site = header("HTTP_SEC_FETCH_SITE");
  // "none" is an address that somebody has typed, also where the site behind it has sent him on to this one.
  if (!site.empty() && (site != "none" || asked)) return site != "same-origin" && site != "none";
  std::string sender = header("HTTP_ORIGIN");
  if (sender.empty()) {
    if (asked || !header("HTTP_USER_AGENT").starts_with("Mozilla/")) return false;
    sender = header("HTTP_REFERER");
  }
  str::GetWord(sender, std::string("://"));
  return str::GetWord(sender, '/') != header("HTTP_HOST");
}

}  // namespace axo_access
