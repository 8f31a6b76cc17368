#include <libaxo/axostr.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/dbms.h>
#include <tvocommonbase/private.h>

namespace dbms {
namespace {

using tvopriv_helpers::logger;

constexpr char ClientFile[] = "/root/.my.cnf";

}  // namespace

std::string Escape(const std::string& value) {
  return "'" + str::Replace(value, {{"'", "\\'"}, {"\"", "\\\""}, {"\\", "\\\\"}, {"\n", "\\n"}}) + "'";
}

std::string Unescape(const std::string& stored) {
  if (stored.size() < 2 || stored.front() != '\'' || stored.back() != '\'') return stored;
  std::string value;
  for (size_t at = 1, end = stored.size() - 1; at < end; ++at) {
    const bool escaped = stored[at] == '\\' && at + 1 < end;
    if (escaped) ++at;
    value += escaped && stored[at] == 'n' ? '\n' : stored[at];
  }
  return value;
}

bool FindPasswordCursor(Cursor<misc_cf::Section>& cursor) {
  cursor = misc_cf::INIFile::Get<misc_cf::Section>(ClientFile, true);  // a missing file reads as an empty one
  if (!cursor->Find("client")) {
    AXO_DEBUG(logger, "\tNo 'client' section in root cfg. Skip");
    return false;
  }
  if (!cursor->lines.Find("password")) {
    AXO_DEBUG(logger, "\tNo 'password' field in 'client' section in root cfg. Skip");
    return false;
  }
  return true;
}

std::string GetMycnfPassword() {
  Cursor<misc_cf::Section> client;
  return FindPasswordCursor(client) ? Unescape(client->lines.value.Str()) : std::string();
}

void SetMycnfPassword(const std::string& password) {
  Cursor<misc_cf::Section> client;
  if (!FindPasswordCursor(client)) return;
  client->lines.Set("password", Escape(password));
  client->File().Save();
}

std::string NameInAllowedCase(const std::string& name) {
  return axo_cf::FindOption("DbAllowUpperCase") ? name : str::Lower(name);
}

}  // namespace dbms
