// /mancgi/backup2_admin_load: an administrator brings in backups of any users.
#include <backup_common/kit/import.h>
#include <backup_common/kit/report.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <backup_mintu/import.h>
#include <launcher/tvomain.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotask.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>
#include <storage/doubt.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <unistd.h>

#include "existing.h"

namespace {

axo_log::Module logger("main", "panvera");

class AdminImport : public backup_import::Import {
 public:
  explicit AdminImport(const tvo_cgi::Cgi& cgi) : Import(cgi, "backup2.superlist.import", "low_importlevel") {}

 private:
  using Step = std::function<void(const std::string&)>;

  void Admit() const override { AdmitFrom(axo_access::Admin); }
  void AdmitFrom(int level) const {
    if (cgi_.auth().level < level) throw axo_err::Error("backup2_admin_load", "access_denied");
  }

  std::string Prefix() const override {
    return axo_file::ConcatPath(backup2::Settings("panvera", "", "").local_dir(), ".allfiles");
  }
  std::string FileName() const override { return importer_->date() + ".source_file.tgz"; }

  bool IsForPanel(const std::string& type) const override {
    return type == "panvera4_remote" || type == "panvera4_arc" || type == "panvera5_remote";
  }

  /// An archive, or a folder with some. Backups of this panel among them stay as they are. One file of these stands for
  /// all of its user's.
  void FromServer() override {
    AdmitFrom(axo_access::Super);
    const std::string given = cgi_.Param("local");
    if (given.empty() || !axo_file::Exists(given)) throw axo_err::Error("file_not_found", "", given);
    const std::string chosen = axo_file::RealPath(given);
    const bool whole = axo_file::Info(chosen).IsDir();
    const std::string name = axo_file::Name(chosen);
    const std::string path = whole ? chosen : backup2::GetLocalBackupPath(chosen);
    StringVector archives;
    if (axo_file::Info(path).IsDir()) {
      const bool closed = backup2::IsForRootAlone(path);
      StringVector infos;
      StringSet owners;
      for (axo_file::Dir dir(path); dir.Read();) {
        if (!IsVisibleFile(dir)) continue;
        const bool is_info = backup2::IsInfoFile(dir);
        if (is_info && !closed) throw axo_err::Error("backup2_foreign_folder", "", path);
        const std::string owner = Owner(dir);
        if (!whole && owner != backup2::GetUserName(name)) continue;
        owners.insert(owner);
        if (is_info) infos.push_back(dir.name());
      }
      // One answer for many can't say of each who he is.
      const bool same = AreSame() && owners.size() == 1;
      const StringSet known =
          backup_import::PutBackups(infos, {path, cgi_.Param("local_password"), cgi_.auth().name, same});
      if (!whole && !known.contains(name)) archives.push_back(chosen);
      for (axo_file::Dir dir(path); whole && dir.Read();)
        if (!known.contains(dir.name()) && IsVisibleFile(dir)) archives.push_back(dir.FullName());
      several_ = !infos.empty() && !archives.empty();
      if (archives.empty() && infos.empty()) importer_->Refuse();  // such as a folder of folders
      if (archives.empty()) {                                      // else the restore ends the report
        backup2::SaveFileReport(cgi_.auth().name, cgi_.auth().name, "", 0);
        backup2::FinalizeReport(cgi_.auth().name, "listed");
      }
    } else {
      archives.push_back(path);
    }
    Each(archives, [&](const std::string& archive) {
      const std::string own = InPlace(axo_file::Name(archive));
      if (link(archive.c_str(), own.c_str()) != 0) {  // it lies on another disk
        backup_import::CheckRoom(InPlace(""), static_cast<std::uintmax_t>(axo_file::Info(archive).Size()));
        axo_file::CopyFile(archive, own);
      }
      Take(own);
      axo_file::RemoveFile(own);
    });
  }

  static bool IsVisibleFile(const axo_file::Dir& entry) {
    return !entry.HasPrefix(".") && entry.Info(axo_file::NoFollow).IsFile();
  }
  /// Whose a file in a folder of backups is. A side file is taken over for the one whom it names.
  static std::string Owner(const axo_file::Dir& file) {
    const std::string last = backup2::IsInfoFile(file) ? backup2::GetLastSliceLocalPath(file.FullName()) : "";
    return last.empty() ? backup2::GetUserName(file.name()) : str::CGetWord(last, '/');
  }

  void FromPanel() override {
    LogIn([](long long level) { return level >= axo_access::Admin; });
    const std::string url = cgi_.Param("manager");
    Each(str::Split<StringVector>(cgi_.Param("users"), ","), [&](const std::string& user) {
      if (!backup2::IsSafeName(user)) throw axo_err::Value("users", user);
      const std::string archive = InPlace(importer_->date() + "." + user + ".tgz");
      if (!backup2::FetchRemoteManager(url, cgi_.Param("user"), cgi_.Param("password"), user, archive))
        throw axo_err::Access("manager", user);
      Take(archive);
      axo_file::RemoveFile(archive);
    });
  }

  void Take(const std::string& archive) override {
    const backup_import::Source source = importer_->Recognize(archive);
    const StringVector owners = source.program.empty() ? importer_->Owners(archive) : source.owners;
    if (owners.empty()) importer_->Refuse();
    Each(owners, [&](const std::string& owner) {
      std::string user = source.panel == "Plesk" ? NameOf(owner) : backup2::TruncateName(owner);
      const bool is_here = CheckUser(user);
      importer_->Store(source, archive, user, owner, is_here && several_);
      str::inpl::Append(reply_["restore_user"], user, ",");
    });
  }

  /// Customers log in there by numbers, too, and several by addresses that begin with "info@". Who has come by his
  /// whole address keeps that name: the short one is somebody else's.
  std::string NameOf(const std::string& owner) const {
    std::string name = str::Lower(backup2::TruncateName(owner));
    if (test::Numeric(name)) return "u" + name;
    const std::string whole = str::Lower(backup2::TruncateName(str::Replace(owner, "@", "-")));
    return taken_.contains(name) || Opens("user.edit", whole) ? whole : name;
  }

  /// Of several, one that fails doesn't stop the others: the report tells of it.
  void Each(const StringVector& items, const Step& step) {
    several_ |= items.size() > 1;
    size_t failed = 0;
    for (const std::string& item : items) try {
        step(item);
      } catch (const axo_err::Error& error) {
        if (++failed == items.size()) {
          backup2::FinalizeReport(cgi_.auth().name, "import");  // with those before it
          throw;
        }
        AXO_LOG(logger, ERROR, "'%s' is not processed: %s", item.c_str(), error.what());
        backup_import::Report(axo_file::Name(item), cgi_.auth().name, error);
      }
  }

  /// Whether the caller knows that the users who are here are those of the backups.
  bool AreSame() const {
    const std::string mode = cgi_.Param("overwrite_mode");
    return mode == "append" || mode == "replace";
  }

  /// An archive can name anybody as its owner, also root. He may be nobody yet, or a hosting user whom the caller has
  /// chosen to take for the same one: then it is true.
  bool CheckUser(std::string& name) {
    if (!test::UnixUserName(name)) importer_->Refuse();
    if (axo_task::IsRuning("sbin/restore2", name, "restore2")) throw axo_err::Error("account_busy", "", name);
    // Somebody of that name was in an archive before this one, and isn't made yet.
    if (!taken_.insert(name).second) throw axo_err::Error("account_taken", "", name);
    if (Opens("user.edit", name)) {
      if (AreSame()) return true;
      throw axo_err::Error("account_taken", "", name);
    }
    if (axo_user::Exists(name) || Opens("admin.edit", name) || Opens("reseller.edit", name))
      throw axo_err::Exists("user", name);
    return false;
  }
  bool Opens(const std::string& form, const std::string& name) const {
    try {
      axo_client::Local("panvera", "backup2_load").Query("func=" + form, {{"elid", name}, {"su", cgi_.auth().name}});
      return true;
    } catch (const axo_err::Error&) {
      return false;
    }
  }

  StringSet taken_;       // by archives of this import
  bool several_ = false;  // then one answer can't say of each who he is
};

}  // namespace

extern "C" int tvomain(int, char** argv) {
  return backup_import::Import::Answer(argv[0], [](const auto& cgi) { return std::make_unique<AdminImport>(cgi); });
}
