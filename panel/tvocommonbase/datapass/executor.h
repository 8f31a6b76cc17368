#pragma once
#include <libaxo/axofile_safe.h>
#include <tvoapi/action.h>
#include <tvocommonbase/datapass/pass.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

namespace datapass {

enum class SesCheckFlag { Always = 0, Submitted = 1 };

/// Makes a type of objects passable. Its module depends on "datapass" and makes one in its constructor.
///
/// The objects of a transfer are prepared one by one: Process, then CheckProcessing for as long as the answer is
/// Running. Each of these is a request of its own at level 30, and the object still is the old owner's and in use. Then
/// ONE request runs OnCommit for all of them; if one fails, all that they did is taken back. When the transfer is given
/// up, OnRollback is run for each object whose Process has succeeded, after CancelProcessing if that still runs.
///
/// What is written while an object's files are copied isn't lost. Before the commit their folder in the old home is
/// shut and the copy made the same. It stays shut until the servers have followed, and goes then.
///
/// Meanwhile TYPE.edit and TYPE.delete refuse the object to all but repairs and the steps, which call them with their
/// session: `InternalCall(ses, ...)`. Its row in the list TYPE has "datapass" = "on", and the new owner in
/// "datapass_to".
class EventProcessDatapass : public tvo_api::Event {
 public:
  struct DatapassParams {
    std::string obj_type, obj_elid, queue, action, new_owner, old_owner, trynum;

    /// Throws an error "pass_value" with the name of an empty one; `action` may be empty.
    void Validate() const;
  };

  /// The type is the name of the objects' list.
  explicit EventProcessDatapass(const std::string& type);
  void BeforeExecute(tvo_api::Session& ses) const override;

  /// The pass's key of an object as requests and lists name it; by default the same.
  virtual std::string FromSesToObjElid(tvo_api::Session& ses, const std::string& value) const;
  /// The list's key column; by default "name".
  virtual std::string GetListKey(tvo_api::Session& ses) const;

  // The steps. By default they are Done at once.
  virtual PassResult Process(tvo_api::Session& ses, const DatapassParams& params) const;
  virtual PassResult OnCommit(tvo_api::Session& ses, const DatapassParams& params) const;
  virtual PassResult OnRollback(tvo_api::Session& ses, const DatapassParams& params) const;
  virtual PassResult CheckProcessing(tvo_api::Session& ses, const DatapassParams& params) const;
  virtual void CancelProcessing(tvo_api::Session& ses, const DatapassParams& params) const;

  /// Where the object's files lie below its owner's home; empty for one without files. Asked before the commit and
  /// after.
  virtual std::string GetRelPath(tvo_api::Session& ses, const DatapassParams& params) const;
  /// Whether the folders in the object's own are mailboxes, and so closed to each other: then links between them stay
  /// behind too, and so do the scripts that sort their mail.
  virtual bool HasClosedFolders() const { return false; }
  /// Held while the old files are shut, for that lets changes fail which are half done. An object whose programs would
  /// make them once more waits for them here, and keeps others from beginning.
  virtual ResHandle HoldChanges(const DatapassParams&) const { return {}; }
  /// Just before the commit, for what has to be right when the new owner's programs first read it. Nobody else reaches
  /// the copy yet.
  virtual void OnCopied(const DatapassParams&, const std::string& /*relpath*/,
                        const axo_file::safe::Folder& /*copy*/) const {}
  /// The last step of an object with files, seconds after the commit and just before the old ones are deleted. It is
  /// repeated while the answer is Running, and after a kill.
  virtual PassResult OnLeave(tvo_api::Session& ses, const DatapassParams& params) const;

  std::string GetDataType() const { return type_; }

  // For an object with files, which lie at `relpath` in the old home and will lie there in the new one. They are copied
  // to a hidden folder beside the new home. All but root's files, and the old user's group, become the new one's,
  // without set-id bits. No link is followed, and those that lead out of the path stay behind: the new owner's programs
  // would follow them into his other files. The transfer's page names them. A missing user is Missed; the rest are
  // PassErrors.

  std::string GetDefaultLongtaskName() const { return "sbin/datapass_mv"; }
  std::string GetDefaultLongtaskQueue() const { return "datapass"; }
  std::string GetDefaultLongtaskId(const DatapassParams& params) const;

  /// For Process, which then answers Running: the copying starts when the request has succeeded. Refuses a path at
  /// which the new owner has more than an empty folder.
  void CreateDefaultLongtask(const DatapassParams& params, const std::string& relpath) const;
  /// For CheckProcessing: Done only when the copy is whole and on the disk.
  PassResult CheckDefaultLongtask(const DatapassParams& params) const;
  /// For CancelProcessing.
  void KillDefaultLongtask(const DatapassParams& params) const;
  /// For OnCommit, as jobs of its request: the copy goes into the new home, and is open to its owner from the commit
  /// on. The paths of one transfer may lie in each other. After a kill the files are with the owner whom the database
  /// names.
  void DefaultLongtaskCommitMove(const DatapassParams& params, const std::string& relpath) const;
  /// For OnLeave: takes over what was still written to the original. Running while a program writes there, until some
  /// minutes after the commit.
  PassResult DefaultLongtaskBringLate(const DatapassParams& params, const std::string& relpath) const;
  /// Deletes the original as a job. The last step does it by itself.
  void DefaultLongtaskCommitRemoveOld(const DatapassParams& params, const std::string& relpath) const;
  /// For OnRollback: removes the copy.
  PassResult DefaultLongtaskRollback(const DatapassParams& params) const;

 private:
  class EventPassTypeAction;
  class EventPassTypeList;
  PassResult RunStep(tvo_api::Session& ses) const;
  PassResult RunFileStep(tvo_api::Session& ses, const DatapassParams& params, const std::string& step) const;
  StringVector CopierParams(const DatapassParams& params, const std::string& relpath, const StringVector& step) const;
  PassResult RunCopier(const DatapassParams& params, const std::string& relpath, const StringVector& step) const;
  PassResult ShutOld(const DatapassParams& params, const std::string& relpath) const;

  std::string type_;
};

/// A certificate's new name where the new owner has another one under the old name. Modules ask for it at the commit,
/// for what uses the certificate. It is forgotten when the transfer ends; without one the name stays.
void SetNewName(const std::string& queue, const std::string& name, const std::string& new_name);
std::string NewName(const std::string& queue, const std::string& name);

/// The hidden folder beside a user's home, and the name of a pass's folder in it.
std::string GetSecureDatapass(const std::shared_ptr<tvo_db::User>& user);
std::string GetQueuePathPart(const EventProcessDatapass::DatapassParams& params);

/// Goes down the folders of `relpath` in both trees, and makes those that the target lacks like the source's, as jobs.
/// Afterwards both stand at the parent of the path's last name, and `relpath` is that name.
void JobCreateOddDir(axo_file::safe::Folder& source, axo_file::safe::Folder& target, std::string& relpath);

/// What goes along with the site at an absolute path. Of programs such as Laravel and Symfony only the pages lie in the
/// site's own folder, and all else around it. By its name alone: each step of a transfer has to find the same.
std::string FolderOfProgram(const std::shared_ptr<tvo_db::User>& owner, const std::string& docroot);

/// A site of that owner's, none of `others`, that would lose its files with the folder at an absolute path. Empty when
/// there is none.
std::string FindSiteWithin(const std::shared_ptr<tvo_db::User>& owner, const std::string& path,
                           const StringSet& others = {});

/// The size of all that lies at an absolute path, and of what the user owns of it; 0 for a missing path. No link is
/// followed. Throws the error "datapass" "getsize".
SizeDescr GetSize(const std::string& owner, const std::string& path);

}  // namespace datapass
