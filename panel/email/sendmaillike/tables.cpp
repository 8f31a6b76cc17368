#include <email/backend.h>
#include <email/sendmaillike/tables.h>
#include <libaxo/axoproc.h>

namespace email {
namespace {

/// The rest of the line; false when nothing stands there.
bool ParseTarget(Cf& cf, const dd::Field& target) {
  cf.Rest();
  cf.CacheField(target);
  return !cf.token().empty();
}

}  // namespace

bool SourceTarget::Parse(Cf& cf) const {
  if (!cf.AtLineStart()) return false;
  cf.CacheField(source);
  return ParseTarget(cf, target);
}

bool VirtualDomains::Parse(Cf& cf) const {
  if (!cf.AtLineStart() || !cf.token().starts_with('@') || cf.token().size() == 1) return false;
  // The name is kept without its "@": of the 10 characters in "@a.example", the last 9.
  cf.CacheField(name, 1, cf.token().size() - 1);
  return ParseTarget(cf, target);
}

bool VirtualEmails::Parse(Cf& cf) const {
  const size_t at = cf.token().find('@');
  if (!cf.AtLineStart() || at == std::string::npos || at == 0 || at + 1 == cf.token().size()) return false;
  cf.CacheField(name);
  return ParseTarget(cf, target);
}

bool Aliases::Parse(Cf& cf) const {
  if (!cf.AtLineStart()) return false;
  cf.CacheField(name);
  // The colon may be missing: "root: ann" and "root ann" both give "ann". Unlike the other tables,
  // an entry with nothing behind it is accepted.
  if (cf.NextInLine() && cf.token() != ":") cf.BackToken();
  cf.Rest();
  cf.CacheField(alias);
  return true;
}

void RunAfterSave(const std::string& object, const std::string& command) {
  axo_proc::Execute program(command, axo_proc::Execute::OutAndErr);
  const std::string output = program.Str();
  if (program.Result() != 0) throw Fail(object, output);
}

void MakeMap(const std::string& object, const std::string& table, const std::string& line) {
  // The line of shell is escaped as a whole, so that its "$table" reaches the script unexpanded.
  RunAfterSave(object, "etc/features/mail/map.sh " + axo_proc::Escape(table) + " " + axo_proc::Escape(line));
}

}  // namespace email
