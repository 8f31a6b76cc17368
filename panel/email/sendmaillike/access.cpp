// The access table. A key may have two lines there, the mark of a suspension and the verdict of a list. Neither kind
// touches the other, or whoever suspends and resumes a domain would lift its ban.
#include <email/email.h>
#include <email/sendmaillike/sendmaillike.h>
#include <libaxo/axofile.h>

namespace email {
namespace {

const std::string White = "OK", Black = "REJECT", Suspension = "550 Account disabled";

bool FindSuspension(SourceTarget& line, const std::string& key) {
  for (bool found = line.source.Locate(key); found; found = line.source.LocateNext(key))
    if (line.target.Str() == Suspension) return true;
  return false;
}

}  // namespace

void SendmailLikeInterface::MarkSuspended(const std::string& key) const {
  const auto line = AccessLines(), first = AccessLines();
  if (FindSuspension(*line, key)) return;
  line->AppendRecord(key);
  line->target.Set(Suspension);
  // The servers go by the first line of a key.
  first->Find(key) ? line->Post(*first) : line->Post();
}

void SendmailLikeInterface::UnmarkSuspended(const std::string& key) const {
  for (const auto line = AccessLines(); FindSuspension(*line, key);) line->Delete();
}

StringSet SendmailLikeInterface::Suspended() const {
  StringSet keys;
  const auto line = AccessLines();
  for (line->First(); !line->Eof(); line->Next())
    if (line->target.Str() == Suspension) keys.insert(line->source.Str());
  return keys;
}

// Also under another spelling of its key: whatever is read back as the entry.
bool SendmailLikeInterface::FindListed(SourceTarget& line, const std::string& entry) {
  const std::string key = ToListVal(entry);
  for (line.First(); !line.Eof(); line.Next()) {
    if (line.target.Str() != White && line.target.Str() != Black) continue;
    if (line.source.Str() == key || FromListVal(line.source.Str()) == entry) return true;
  }
  return false;
}

void SendmailLikeInterface::AddListed(const std::string& entry, const std::string& verdict) {
  const auto line = AccessLines();
  if (!FindListed(*line, entry)) line->AppendRecord(ToListVal(entry));
  line->target.Set(verdict);
  line->Post();
}

void SendmailLikeInterface::DeleteListed(const std::string& entry) {
  for (const auto line = AccessLines(); FindListed(*line, entry);) line->Delete();
}

StringVector SendmailLikeInterface::Listed(const std::string& verdict) {
  StringVector entries;
  const auto line = AccessLines();
  for (line->First(); !line->Eof(); line->Next())
    if (line->target.Str() == verdict) entries.push_back(FromListVal(line->source.Str()));
  return entries;
}

void SendmailLikeInterface::AddToWhitelist(const std::string& entry) {
  AddListed(entry, White);
}

void SendmailLikeInterface::AddToBlacklist(const std::string& entry) {
  AddListed(entry, Black);
}

void SendmailLikeInterface::CacheWhitelist() {
  if (FileIsChanged("whitelist", accessdb_)) StoreWhitelist(Listed(White));
}

void SendmailLikeInterface::CacheBlacklist() {
  if (axo_file::Exists(accessdb_)) StoreBlacklist(Listed(Black));
}

}  // namespace email
