// /mancgi/backup2_load: a customer's own account gets a backup that was made elsewhere.
#include <backup_common/kit/import.h>
#include <backup_common/kit/settings.h>
#include <backup_common/kit/side_files.h>
#include <backup_mintu/import.h>
#include <launcher/tvomain.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile_home.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <stdexcept>

namespace {

axo_log::Module logger("main", "panvera");

class CustomerImport : public backup_import::Import {
 public:
  explicit CustomerImport(const tvo_cgi::Cgi& cgi) : Import(cgi, "backup2.list.import", "importlevel") {}

 private:
  std::string Caller() const { return cgi_.auth().name; }

  /// Some at once, for another server can be slow. More would fill the memory.
  void Admit() const override {
    if (cgi_.auth().level != axo_access::User) throw axo_err::Error("fileaxo", "access_denied");
    for (const char* turn : {"1", "2", "3"})
      if (turn_.TryLock("tmp/backup2_load." + Caller() + "." + turn, true)) return;
    throw std::runtime_error("Other imports of yours are still running. Please wait until one of them has ended");
  }

  /// On the disk of the home folders, for files that are there already.
  std::string Prefix() const override { return axo_file::ConcatPath(axo_file::SplitPath(Root()).first, ".allfiles"); }
  std::string Root() const { return axo_file::GoodPath(backup2::Settings("panvera", Caller(), "").root()); }
  std::string FileName() const override { return importer_->date() + "." + Caller() + ".tar.gz"; }

  bool IsForPanel(const std::string& type) const override { return type == "panvera4_arc"; }

  /// A file in his home. It isn't copied, and nothing outside is reached.
  void FromServer() override {
    const std::string data = axo_file::ConcatPath(Root(), "data"), given = axo_file::GoodPath(cgi_.Param("local"));
    if ((given + "/").find("../") != std::string::npos) throw axo_err::Error("invalid_format");
    const std::string path = given.starts_with(data + "/") ? given.substr(data.size() + 1) : given;
    const auto [above, name] = axo_file::SplitPath(axo_file::GoodPath("/" + path));

    const auto home = axo_file::safe::OpenHome(Caller(), data);
    const auto folder = above.empty() ? home : home.GetFolder(above);
    if (!folder || folder.Info(name).IsMissed()) throw axo_err::Error("file_not_found", "", path);
    const axo_file::Info info = folder.Info(name);
    if (!info.IsFile() || info.HardLinkCount() != 1) throw axo_err::Error("invalid_format");
    folder.GetFile(name).MkHardLink(axo_file::safe::Folder(InPlace("")), FileName());
    Take(InPlace(FileName()));
  }

  void FromPanel() override {
    const std::string url = cgi_.Param("manager");
    const auto log_in = [&] { return LogIn([](long long level) { return level == axo_access::User; }); };
    try {
      backup2::FetchBackup(url, log_in, InPlace(FileName()), Largest());
    } catch (const axo_err::Error& error) {
      if (error.type() == "backup2_admin_load") throw axo_err::Error("fileaxo", "fetch_failed", url);
      throw;
    }
    Take(InPlace(FileName()));
  }

  /// The storage deletes others' older backups to make room for it, so its size depends on what he can have here. And
  /// while it comes it takes the room of all, for as long as his own server likes.
  std::uintmax_t Largest() const override {
    const auto user = axo_client::Local("panvera", "backup2_load").Query("func=user.edit&elid=?", Caller());
    const long long limit = str::Int64(user.value("limit_quota")) << 20;
    // It holds his databases too, which don't count there.
    return limit ? static_cast<std::uintmax_t>(2 * limit) : UINTMAX_MAX;
  }

  /// Whoever it belonged to, it becomes his.
  void Take(const std::string& archive) override {
    if (!IsStillHere()) throw axo_err::Missed("user", Caller());
    const backup_import::Source source = importer_->Recognize(archive);
    CheckSize(source.size);
    if (source.owners.size() > 1) throw axo_err::Error("archive_many_users");
    try {
      importer_->Store(source, archive, Caller());
    } catch (const axo_err::Error& error) {
      if (error.type() != backup_import::CantConvert) throw;
      AXO_LOG(logger, ERROR, "Cant convert external backup");
      importer_->Refuse();
    }
  }

  mutable axo_file::Lock turn_;
};

}  // namespace

extern "C" int tvomain(int, char** argv) {
  return backup_import::Import::Answer(argv[0], [](const auto& cgi) { return std::make_unique<CustomerImport>(cgi); });
}
