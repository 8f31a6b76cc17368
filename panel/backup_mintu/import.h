#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axotypes.h>
#include <sys/types.h>
#include <tvocgi/tvocgi.h>

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <string>

#include "archive.h"

/// Backups made elsewhere come in by a form. A program of the front server makes them custom backups, and the form's
/// function in the panel restores those.
namespace backup_import {

/// A folder for one import. Those of imports that were killed go when the next one begins.
class Place {
 public:
  explicit Place(const std::string& prefix);
  std::string path() const { return folder_->path; }

 private:
  std::unique_ptr<axo_file::TmpDir> folder_;
  axo_file::Lock alive_;
};

/// There is no room for a backup of that size in the folder of an import: throws std::runtime_error with words for the
/// user.
void CheckRoom(const std::string& folder, std::uintmax_t size);

/// The report of `caller` tells, in the words of the pages, why something wasn't imported.
void Report(const std::string& name, const std::string& caller, const std::exception& error);

/// What both programs do. The rest is what makes them different.
class Import {
 public:
  virtual ~Import() = default;
  Import(const Import&) = delete;
  Import& operator=(const Import&) = delete;

  using Make = std::function<std::unique_ptr<Import>(const tvo_cgi::Cgi&)>;
  /// Answers the request, and returns the program's status.
  static int Answer(const char* program, const Make& make);

 protected:
  /// `form` is the panel's function that goes on; `low_level` is the error for a login of another panel that may not
  /// give its backups.
  Import(tvo_cgi::Cgi cgi, std::string form, std::string low_level)
      : cgi_(std::move(cgi)), form_(std::move(form)), low_level_(std::move(low_level)) {}

  /// Throws for a caller who may not import.
  virtual void Admit() const = 0;
  /// The size of the largest backup that the caller may bring.
  virtual std::uintmax_t Largest() const { return UINTMAX_MAX; }
  /// What the import's folder begins with.
  virtual std::string Prefix() const = 0;
  /// What an archive is called in there.
  virtual std::string FileName() const = 0;
  /// Whether the panel itself takes backups of that kind.
  virtual bool IsForPanel(const std::string& type) const = 0;
  virtual void FromServer() = 0;
  virtual void FromPanel() = 0;
  /// Imports an archive in the import's folder.
  virtual void Take(const std::string& archive) = 0;

  std::string InPlace(const std::string& name) const { return axo_file::ConcatPath(place_->path(), name); }
  /// Throws for a backup that is larger than that.
  void CheckSize(std::uintmax_t size) const;
  /// Whether the caller's name is still his. He may have been deleted while a server of his own was sending.
  bool IsStillHere() const;
  /// Logs in on the panel from which the backups come, and returns the session. Throws for one that doesn't have
  /// that level.
  std::string LogIn(const std::function<bool(long long level)>& suits) const;

  tvo_cgi::Cgi cgi_;
  std::unique_ptr<Importer> importer_;
  StringMap reply_;  // what the form's function gets

 private:
  /// The reply tells when nothing was imported, and why.
  void Run(const std::function<void()>& all_read);
  void Begin();
  void FromAddress();
  void Explain(const axo_err::Error& error);
  /// He may have less than the rights of his level. Only the panel knows.
  void CheckRight() const;
  /// The form's function goes on; returns its answer.
  std::string HandOver() const;
  /// The same when nobody can read the answer: his report has what it would tell.
  void HandOverAlone() const;

  const std::string form_, low_level_;
  std::string answerable_;  // an administrator can have begun it as the caller
  uid_t account_ = 0;       // the caller's when it began
  std::unique_ptr<Place> place_;
};

}  // namespace backup_import
