/*
 * Keeps one line per running copy in the file .cleanup: escaped token, tab, date, dot, user, and
 * "#" when marked. The constructor adds the line and RemoveItem takes it out, both under the
 * file's lock.
 */
#include <backup_common/kit/journal.h>
#include <libaxo/axodate.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <sys/stat.h>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

}  // namespace

Cleanup::Cleanup(const std::string& dir, const std::string& token, const std::string& user, const std::string& date,
                 bool hash)
    : path_(axo_file::ConcatPath(dir, ".cleanup")),
      entry_(str::badchars::Escape(token, "\t\\", '\\') + "\t" + date + "." + user + (hash ? "#\n" : "\n")) {
  AXO_LOG(logger, TRACE, "%s path = %s", __func__, dir.c_str());
  const axo_file::Attrs closed(0700);
  axo_file::MkDir(dir, &closed);
  lock_.DoLock(path_, true);
  if (fchmod(lock_.GetResHandle(), 0600) != 0) throw axo_file::Fail("chmod", path_);  // tokens are secrets
  // Whatever the log-in was then.
  is_again_ = lock_.Read().find(entry_.substr(entry_.rfind('\t'))) != std::string::npos;
  // Added after the search, or the entry would find itself there.
  lock_.Append(entry_);
  lock_.Release();
}

void Cleanup::RemoveItem() {
  // Another process may have noted the same backup: its own line stays.
  const std::string text = "\n" + lock_.DoLock(path_, true).Read();
  // The line break put in front lets the first line match as well, and only whole lines do.
  const size_t at = text.find("\n" + entry_);
  if (at != std::string::npos) lock_.Write(text.substr(1, at) + text.substr(at + 1 + entry_.size()));
}

// On failure the text stays as it was, since it is assigned only after parsing.
bool CheckDate(std::string& date) {
  if (date == "custom") return true;
  try {
    date = axo_date::Date(date).AsDate();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace backup2
