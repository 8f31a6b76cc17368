#pragma once
#include <backup_common/kit/stored.h>
#include <tvocgi/tvocgi.h>

#include <functional>
#include <string>

/// What the programs share that send a browser, or another panel, a backup.
namespace backup2 {

struct Download {
  std::string user;
  std::string date;  // empty: his newest one
  bool own = true;   // from the storage that is the user's, else from the panel's
  ChosenPaths paths;
};

/// The caller's own backups; root's lie in the panel's storage. Throws when he, or whoever acts as him, may not open
/// that form of the panel.
Download OwnBackup(const tvo_cgi::Cgi& cgi, const std::string& form);

/// Answers the request with one tar.gz: the panel's data first, then the files as they were that day. Before the first
/// byte a failure becomes a page that explains it; later the archive breaks off. With "nodownload" the answer only says
/// whether the backup can be had. Returns the program's status.
int AnswerDownload(const char* program, const std::function<Download(const tvo_cgi::Cgi&)>& what);

}  // namespace backup2
