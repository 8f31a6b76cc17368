/*
 * Keeps notices as small files and shows them as banners. Pending picks the caller's files by
 * their content and takes kind and subject from their names; EventBackupBanners makes one banner
 * of each kind after a list was opened. Files go when a user dismisses the banner, or, for errors,
 * when the list of tasks is opened. Writers and readers share nothing but the form of the file
 * names.
 */
#include <backup/engine/plan.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/banner.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <map>

namespace backup_pages::Banner {

using tvo_api::Session;

namespace {

// Both a file's name and the id that a browser sends must match one of these before anything is
// done with them.
const char* const Kinds[] = {"backup_error", "backup_success", "restore_error", "restore_success"};

bool IsKind(const std::string& name) {
  return std::find(std::begin(Kinds), std::end(Kinds), name) != std::end(Kinds);
}

/// For the caller, by kind: what they are about.
std::map<std::string, StringList> Pending(const Session& ses) {
  std::map<std::string, StringList> pending;
  // Administrators read as "", which matches the empty files that tell of killed runs.
  const std::string reader = ses.auth.level() >= axo_access::Admin ? "" : ses.auth.name();
  for (axo_file::Dir dir(BannerDir(), axo_file::IgnoreMissed); dir.Read();) {
    if (axo_file::ReadE(dir.FullName()) != reader) continue;
    std::string subject = dir.name();
    // GetWord cuts the word off its argument: "backup_error_my_plan" gives the kind "backup_error"
    // and leaves "my_plan", so a subject may hold underscores.
    const std::string about = str::GetWord(subject, '_'), kind = about + "_" + str::GetWord(subject, '_');
    if (!IsKind(kind)) continue;
    // A plan that is gone is shown by what the file name says.
    if (about == "backup" && backup_engine::Plan::Exists(subject)) subject = backup_engine::Plan(subject).name();
    pending[kind].push_back("'" + subject + "'");
  }
  return pending;
}

}  // namespace

std::string BannerDir() {
  return axo_file::ConcatPath(backup_engine::GetBackupTmpDir(), "banners");
}

void AddSuccess(const std::string& kind, const std::string& name, const std::string& user) {
  const axo_file::Attrs closed(0750);
  axo_file::MkDir(BannerDir(), &closed);
  axo_file::Replace(axo_file::ConcatPath(BannerDir(), kind + "_success_" + name), user);
}

void AddBackupSuccess(const std::string& user, const std::string& plan) {
  AddSuccess("backup", plan, user);
}

void AddRestoreSuccess(const std::string& user, const std::string& backup) {
  AddSuccess("restore", backup, user);
}

// An empty prefix would match every notice, so callers pass a whole kind.
void RemoveBanner(const std::string& prefix) {
  for (axo_file::Dir dir(BannerDir()); dir.Read();)
    if (dir.HasPrefix(prefix)) axo_file::Remove(dir.FullName());
}

void BannerDismiss::BeforeExecute(Session& ses) const {
  // The function is open to strangers too, who must not take away what tells of failed backups.
  if (ses.auth.level() < (GetBuild().machines ? axo_access::Admin : axo_access::User)) return;
  std::string id = ses.Param("id");
  // Undoes what AfterAction put before the id: "many_backup_error" becomes "backup_error".
  if (id.starts_with("many")) str::GetWord(id, '_');
  if (IsKind(id)) RemoveBanner(id);
}

void EventBackupBanners::AfterAction(Session& ses) const {
  if (ses.conn.isInternal() || ses.action.type() != "list" || !axo_file::Exists(BannerDir())) return;
  try {
    for (const auto& [kind, subjects] : Pending(ses)) {
      const bool error = kind.ends_with("_error");
      if (error && ses.action.name() == "longtask") {
        RemoveBanner(kind);  // the list tells more
        continue;
      }
      // With several subjects the id changes, so that the text can speak of more than one.
      const std::string id = subjects.size() > 1 ? "many_" + kind : kind;
      auto banner = ses.NewBanner(id, error ? Session::Banner::Error : Session::Banner::Info);
      banner.SetParam("id", str::Join(subjects, ", "));
      if (error) {
        banner.SetLink("longtask", Session::Banner::Func);
      } else {
        // Only successes can be closed; errors lead to the list of tasks, and opening that removes
        // them.
        ses.xml.GetLastNode("/doc/banner").SetProp("dismiss", "yes");
      }
    }
  } catch (const axo_err::Error& error) {
    // A notice that can't be read must not spoil the list that the user opened.
    AXO_LOG(logger, WARNING, "Notices of backups are not shown: %s", error.what());
  }
}

}  // namespace backup_pages::Banner
