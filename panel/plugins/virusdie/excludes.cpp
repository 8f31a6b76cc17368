// What a user's scans pass over.
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/virusdie.h>
#include <tvoapi/dbaction.h>
#include <tvodb/tvodb.h>

namespace tvopriv_virusdie {

using plugin_virusdie::VDUserExcludes;
using tvo_api::Session;

namespace {

/// A path in the home, without the dots and slashes that people type. Nothing leads out of there, and the scanner reads
/// one path a line.
std::string CleanPath(const std::string& typed) {
  std::string path;
  for (const auto& name : str::Split<StringVector>(typed, "/")) {
    if (name == ".." || name.find('\n') != std::string::npos) throw axo_err::Value("filename", typed);
    if (!name.empty() && name != ".") path = str::Append(path, name, "/");
  }
  if (path.empty()) throw axo_err::Value("filename", typed);
  return path;
}

}  // namespace

class Virusdie::UserExcludes : public Below<tvo_api::TableIdListAction<VDUserExcludes>> {
 public:
  explicit UserExcludes(const Virusdie* list)
      : Below("userexcludes", axo_access::AccessUser, *tvo_db::GetCache(), list, "users") {}

  std::string TableList(Session& ses, const std::string& table) const override {
    return cache().Sql("SELECT id, filename, is_directory FROM " + table + " vx WHERE users = ?", Subject(ses)->Id);
  }

  void TableFormTune(Session& ses, const Record&) const override {
    const bool own = ses.auth.level() == axo_access::User;
    if (!own && ses.Param("plid").empty()) return;  // a program that has only the record's id
    std::string prefix = own ? "~" : Subject(ses, "plid")->Home.AsString();
    if (!prefix.ends_with('/')) prefix += '/';
    const auto input = ses.xml.GetNode("/doc/metadata/form/field/input[@name='filename']");
    if (!input) return;
    input.SetProp("prefix", "yes");
    ses.NewNode("filename_prefix", prefix);
  }

  // The user whose record it is stays the same.
  void TableSet(Session& ses, const Record& record) const override {
    if (record->IsNew())
      record->User = Subject(ses, "plid")->Id;
    else
      record->User.Set(record->User.OldValue());
    const std::string path = CleanPath(record->FileName);
    const auto same = GetCursor();
    if (same->DbFind("filename=? AND is_directory=? AND users=?", path, record->IsDirectory, record->User))
      throw axo_err::Exists("virusdie_record", path);
    record->FileName = path;
  }
};

void MakeUserExcludes(const Virusdie* list) {
  new Virusdie::UserExcludes(list);
}

}  // namespace tvopriv_virusdie
