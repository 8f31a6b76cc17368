#pragma once
#include <libaxo/axofile_attrs.h>

#include <memory>
#include <string>

/// Changes of the server that a failed request takes back.
///
/// A change is made at once, by the constructor of a job that knows how to undo it:
///
///   new axo_job::CreateFile("/etc/app/site.conf", text, nullptr);
///
/// The job then belongs to the calling thread. Who began the work ends it there: with Commit when it succeeded, with
/// Rollback from the handler that caught the failure.
namespace axo_job {

/// Makes all pending changes of this thread final, oldest first. Never throws.
void Commit() noexcept;
/// Undoes them, newest first. Never throws.
void Rollback() noexcept;

/// A change that can be undone. Jobs are made with `new` and left to the thread.
///
/// A constructor that fails takes back what it had done and lets its error out; jobs that it made are undone before.
class Job {
 public:
  Job(const Job&) = delete;
  Job& operator=(const Job&) = delete;
  virtual ~Job();

  /// Exactly one of them is called, once. A job that they make is ended in the same run.
  virtual void Commit() noexcept {}
  virtual void Rollback() noexcept {}

 protected:
  Job();

  /// For the destructor of a job that has something to take back: true once when the job is destroyed because a
  /// constructor of it failed. Newer jobs are undone then.
  bool IsFailed() noexcept;
};

/// A job for everything else than files: override what is to be done at the end. Errors there are logged, and the other
/// jobs go on.
class SafeJob : public Job {
 public:
  void Commit() noexcept override;
  void Rollback() noexcept override;

 protected:
  virtual void onCommit() {}
  virtual void onRollback() {}
};

// File jobs. What they remove or replace waits under a hidden name beside its old place (".NAME.todelete.N" or
// "NAME.todelete.XXXXXX") until the commit. They throw axo_file::Fail, and everything is then as it was.

/// Moves a file, a link or a folder. A folder fills up one that is there, anything else is replaced. Does nothing when
/// the source is missing.
class MoveFile : public Job {
 public:
  MoveFile(const std::string& source, const std::string& destination);
  ~MoveFile() override;
  void Commit() noexcept override;
  void Rollback() noexcept override;

 protected:
  /// Sets the path aside, if anything is there.
  explicit MoveFile(const std::string& path);
  /// Makes the folders above the path. They go with a rollback, unless somebody uses them by then.
  void MakeParents(const std::string& path, const axo_file::Attrs* attrs);

 private:
  struct Data;
  explicit MoveFile(std::unique_ptr<Data> data);

  std::unique_ptr<Data> data_;
};

/// Removes a path; nothing there is no error. A rollback also takes away what was made there since. All the jobs below
/// begin like this.
class RemoveFile : public MoveFile {
 public:
  explicit RemoveFile(const std::string& path) : MoveFile(path) {}
};

/// A new file in place of whatever stands there, for the owner only unless the attributes say otherwise.
class CreateFile : public RemoveFile {
 public:
  CreateFile(const std::string& path, const std::string& content, const axo_file::Attrs* attrs = nullptr);
};

/// A copy of a file, link or folder in place of whatever stands there. A missing source leaves nothing there; one that
/// lies there itself is refused.
class CopyFile : public RemoveFile {
 public:
  CopyFile(const std::string& source, const std::string& target, const axo_file::Attrs* attrs = nullptr);
};

/// A new, empty folder in place of whatever stands there; missing parents are made too.
class CreateDir : public RemoveFile {
 public:
  explicit CreateDir(const std::string& path, const axo_file::Attrs* attrs = nullptr);
};

/// A symbolic link in place of whatever stands there.
class SymLink : public RemoveFile {
 public:
  SymLink(const std::string& target, const std::string& path);
};

}  // namespace axo_job
