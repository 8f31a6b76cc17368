/*
 * Gives access to each user's own settings file through the cached configuration. UserConf
 * registers the kinds of records, and ByUser checks the user's name, makes the folder if needed
 * and returns the file. The functions that follow open it by user and read or change one kind of
 * record. For the record limit and the rows per page, a value for the single list goes before the
 * one for all lists, and a fixed default comes last.
 */
#include <libaxo/axoerr.h>
#include <tvoapi/sort.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/stdconfig_file.h>
#include <tvoapi/tvoapi.h>
#include <tvoapi/userconf.h>

#include <algorithm>

namespace user_cf {
namespace {

const char* const Folder = "var/userconf/";

const str::Enum TopParams("PerPageCount", "StartPage", "RecordLimit", "ButtonView", "HintView", "FavoriteMenu",
                          "PopularMenu", "PinMenu", "UserExperience", "Policy", "CheckUnsaved", "Email", "GeoIpRegion",
                          "NoticeEmail", "NoticeLogon", nullptr);

// Writes a record, and names a value that the file can't hold in the caller's words.
template <class Refuse>
void PostOr(ConfDataSet& set, Refuse refuse) {
  // Only a refused value is put in other words; other errors pass as they are. The refuse function
  // has to throw, or the caller would take the record for written.
  try {
    set.Post();
  } catch (const axo_err::Value&) {
    refuse();
  }
}

}  // namespace

// "//" begins a comment outside quotes.
UserConf::UserConf() : AxoCachedConfig({.quotes = "\"", .comments = {{"//", "\n"}}}) {
  Add<Params>();
  Add<Table>();
  Add<Access>();
  Add<FormDefaults>();
  Add<DefaultDeny>();
  Add<TableFilter>();
  Add<HardTableFilter>();
  Add<TableRights>();
  Add<Tips>();
  Add<axo_cf::Option>();
}

std::string UserConf::PathOf(const std::string& user) {
  // The character is unsigned so that letters outside ASCII pass: the byte 0xC3 is 195 here, but
  // as a signed char it would be -61 and count as a control character.
  const auto is_bad = [](unsigned char c) { return c == '/' || c < ' '; };
  if (std::any_of(user.begin(), user.end(), is_bad)) throw axo_err::Missed("user", user);
  return Folder + tvo_api::GetAxoName() + "." + user;
}

ConfRef UserConf::ByUser(const std::string& user) {
  // Comes first, so a bad name is refused before a folder is made.
  const std::string path = PathOf(user);
  // Not as a job: the folder is everybody's, and stays when this request fails.
  if (!axo_file::Exists(Folder)) {
    const axo_file::Attrs attrs(0700);
    axo_file::MkDir(Folder, &attrs);
  }
  return Config(path, true);
}

// Parameters.

bool Params::NameIsValid(const std::string& name) const {
  // Only the listed names are parameters, so a new one has to be added to TopParams before it can
  // be used.
  return TopParams.Has(name);
}

std::string Params::Get(const std::string& name, const std::string& otherwise) {
  // The other value is for a missing record only. One that is there but empty gives an empty text,
  // which is why GetButtonView and GetHintView test for that themselves.
  return Find(name) ? value.Str() : otherwise;
}

std::string Params::GetRecordLimit() {
  return Get("RecordLimit", "5000");
}
std::string Params::GetCheckUnsaved() {
  return Get("CheckUnsaved", "off");
}
std::string Params::GetPerPageCount() {
  return Get("PerPageCount", "1000");
}
std::string Params::GetUserEmail() {
  return Get("Email", "");
}

std::string Params::GetButtonView() {
  const std::string view = Get("ButtonView", "");
  return view.empty() ? axo_cf::GetParam("DefaultButtonView") : view;
}
std::string Params::GetHintView() {
  const std::string view = Get("HintView", "");
  return view.empty() ? axo_cf::GetParam("DefaultHintView") : view;
}

// Records with more to say.

void Tips::Add(const std::string& tip) {
  Create(tip);
  Post();
}

void FormDefaults::Post() {
  PostOr(*this, [this] { throw axo_err::Access("defaults", field.Str()); });
}

void FilterField::Post() {
  PostOr(*this, [this] { throw axo_err::Access("filter", name.Str()); });
}

void BaseTableFilter::Post() {
  PostOr(*this, [] { throw axo_err::Error("filter", "data"); });
}

std::string TableFilter::KeyVal(const RecordPtr& record) const {
  const std::string table = record.Get(name.index());
  // A copy has its filter's name in the key, the table's own filter hasn't: a copy "big" for
  // "user" is "user#big", the other is just "user".
  return record.Get(Copy.index()).empty() ? table : table + "#" + record.Get(FilterName.index());
}

bool TableFilter::FindByName(const std::string& table, const std::string& filter) {
  // Looks for a copy first, then for the table's own filter if it has that name. The cursor may
  // have moved to the table's own filter even when the answer is false.
  return Find(table + "#" + filter) || (Find(table) && FilterName.Str() == filter);
}

// What most callers ask.

std::string GetRecordLimit(const std::string& user, const std::string& func) {
  const ConfRef file = UserConf::ByUser(user);
  const auto tables = file.Get<Table>();
  // A limit of zero or less for the list counts as none, and the user's general limit holds.
  if (tables->Find(func) && str::Int(tables->RecordLimit.Str()) > 0) return tables->RecordLimit.Str();
  return file.Get<Params>()->GetRecordLimit();
}

bool HasTip(const std::string& user, const std::string& tip) {
  return CursorByUser<Tips>(user)->Find(tip);
}

void AddTip(const std::string& user, const std::string& tip) {
  CursorByUser<Tips>(user)->Add(tip);
}

StringVector GetAccessIps(const std::string& user) {
  StringVector ips;
  const auto access = CursorByUser<Access>(user);
  for (access->First(); !access->Eof(); access->Next()) {
    std::string range = access->ip.Str();
    // Entries that aren't a valid range are left out, so the result can be shorter than the list
    // in the file, or empty.
    if (test::IpRange(range)) ips.push_back(range);
  }
  return ips;
}

bool FindOption(const std::string& user, const std::string& option) {
  return CursorByUser<axo_cf::Option>(user)->Find(option);
}

bool SetOption(const std::string& user, const std::string& option, bool on) {
  const auto options = CursorByUser<axo_cf::Option>(user);
  // Find also puts the cursor on the option, and that is the record that Delete removes below.
  if (options->Find(option) == on) return false;
  if (on) {
    options->AppendRecord(option);
    options->Post();
  } else {
    options->Delete();
  }
  return true;
}

}  // namespace user_cf

// How he likes his lists.

namespace sort {

std::string GetConfigOrder(const std::string& user, const std::string& func, bool dashboard) {
  const auto tables = user_cf::CursorByUser<user_cf::Table>(user);
  if (!tables->Find(dashboard ? "dashboard#" + func : func)) return {};
  const std::string column = tables->SortCol.Str();
  if (!column.empty()) {
    // Older files have one column and its direction.
    tables->SortOrder.Set((tables->SortOrder.Str() == "desc" ? "-" : "+") + column);
    // The old column has to go together with the change of SortOrder. If it stayed, the next call
    // would find "-name" instead of "desc" and turn a falling order into "+name". So the first
    // reading of an old record writes the file, and later ones don't.
    tables->SortCol.Erase();
    tables->Post();
  }
  return tables->SortOrder.Str();
}

}  // namespace sort

namespace page {

std::string GetConfigPerPageCount(const std::string& user, const std::string& func) {
  const ConfRef file = user_cf::UserConf::ByUser(user);
  const auto tables = file.Get<user_cf::Table>();
  // Zero stands for no choice, be it that the list has no record or that its count isn't above
  // zero.
  const long count = tables->Find(func) ? str::Int(tables->PerPageCount.Str()) : 0;
  return count > 0 ? str::Str(count) : file.Get<user_cf::Params>()->GetPerPageCount();
}

}  // namespace page
