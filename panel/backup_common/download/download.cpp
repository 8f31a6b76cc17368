#include "download.h"

#include <backup_common/kit/journal.h>
#include <backup_common/kit/report.h>
#include <backup_common/kit/settings.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axoenv.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axoxml.h>
#include <storage/names.h>
#include <storage/storage.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <iostream>
#include <memory>
#include <stdexcept>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr long long LargestRequest = 1 << 16;

std::string NewestBackup(const std::string& local_dir, const std::string& user) {
  StringVector files;
  GetInfoFiles(files, local_dir, false, user, "");
  std::string newest;
  for (const std::string& file : files) {
    const StringMap info = GetInfo(file);
    const std::string date = GetDate(axo_file::Name(file));
    // An imported one may be of any age.
    if (info.contains("finished") && IsHis(info) && date != "custom") newest = std::max(newest, date);
  }
  if (newest.empty()) throw axo_err::Missed("backup", user);
  return newest;
}

/// Where pieces of the archive lie while they are sent.
std::string fetched;

/// Whoever breaks a download off leaves none of them on the disk: the front server ends this program then.
void CleanUp(int) {
  execl("/bin/rm", "rm", "-rf", fetched.c_str(), nullptr);
}

std::unique_ptr<StoredBackup> Open(Download& what) {
  if (!IsSafeName(what.user) || what.user.find('#') != std::string::npos) throw axo_err::Value("elid", what.user);
  const Settings settings("panvera", what.user, what.own, "");
  SetStorageEnv(settings, "");
  if (what.date.empty()) what.date = NewestBackup(settings.local_dir(), what.user);
  if (!CheckDate(what.date)) throw axo_err::Value("date", what.date);
  if (what.own) CheckOwner(settings.local_dir(), what.user, what.date);
  auto backup = std::make_unique<StoredBackup>(settings.local_dir(), what.user, what.date);
  fetched = backup->folder();
  std::signal(SIGTERM, CleanUp);
  backup->Probe();
  return backup;
}

void Send(StoredBackup& backup, const ChosenPaths& paths) {
  axo_proc::Pipe pipe;
  axo_proc::Execute pack({"pigz", "-p2"}, 0);  // a browser takes no more
  pack.SetPriority(10).SetEnv({{"LANG", "C.UTF-8"}}).RedirectInTo(pipe.move_read_side());
  pack.RedirectOutTo(dup(STDOUT_FILENO)).Run();
  ResHandle out = pipe.move_write_side();
  try {
    const auto wanted = [&](std::string_view line) { return paths.Has(StoredBackup::PathOf(line)); };
    backup.PassSystem(wanted, out);
    backup.PassFiles(wanted, out);
    if (!axo_file::raw::WriteAll(out, std::string(1024, '\0'))) throw std::runtime_error("The archive can't be packed");
  } catch (...) {
    pack.Terminate();  // while its input is open: what is cut must not look whole
    throw;
  }
  out.Close();
  if (pack.Result() != 0) throw std::runtime_error("The archive wasn't taken to its end");
}

std::string FileName(const Download& what) {
  std::string name = what.user + "-" + what.date + ".tar.gz";
  std::replace_if(
      name.begin(), name.end(), [](char c) { return c == '"' || c == '\\' || c < ' '; }, '_');
  return name;
}

}  // namespace

Download OwnBackup(const tvo_cgi::Cgi& cgi, const std::string& form) {
  if (cgi.auth().level >= axo_access::Super) return {"root", "", false, {}};
  // That he has none of that date is ours to say.
  const axo_xml::XmlString answer(cgi.Query(StringMap{{"func", form}, {"out", "xml"}}));
  if (const auto error = answer.GetNode("/doc/error[@type='access']")) throw axo_err::Error(error);
  return {cgi.auth().name, "", true, {}};
}

int AnswerDownload(const char* program, const std::function<Download(const tvo_cgi::Cgi&)>& what) {
  std::signal(SIGPIPE, SIG_IGN);  // a browser that has gone
  const tvo_cgi::Cgi cgi(program, "panvera");
  cgi.CheckContentLength(LargestRequest);  // nobody knows yet who sends it
  const bool only_ask = cgi.Param("nodownload") == "on";
  Download download;
  std::unique_ptr<StoredBackup> backup;
  std::string reason = "ok";
  try {
    cgi.Authorize(tvo_cgi::Cgi::AuthInfo::Any);
    download = what(cgi);
    backup = Open(download);
  } catch (const std::exception& error) {
    reason = error.what();
    AXO_LOG(logger, WARNING, "No download: %s", reason.c_str());
  }
  if (only_ask) {
    std::cout << "Content-Type: text/xml; charset=UTF-8\r\n\r\n" << DecorateAnswer(reason) << std::flush;
    return 0;
  }
  if (!backup) {
    StringMap page = FillDownloadError(reason);
    try {
      page["auth"] = cgi.auth().session;                      // else the panel only asks whether he meant it
      axo_env::SetEnv("HTTP_SEC_FETCH_SITE", "same-origin");  // it is we who name it, whatever page has led him here
      std::cout << cgi.Query(page) << std::flush;
    } catch (const std::exception&) {
      std::cout << "Status: 403 Forbidden\r\nContent-Type: text/html; charset=UTF-8\r\n\r\n"
                   "<!DOCTYPE html><title>Backup</title>Please <a href=\"/panvera\">log in</a> first."
                << std::flush;
    }
    return 0;
  }
  std::cout
      << "Content-Type: application/gzip\r\nCache-Control: no-store\r\nContent-Disposition: attachment; filename=\""
      << FileName(download) << "\"\r\n\r\n"
      << std::flush;
  try {
    Send(*backup, download.paths);
    return 0;
  } catch (const std::exception& error) {
    AXO_LOG(logger, ERROR, "The download broke off: %s", error.what());
    return 1;
  }
}

}  // namespace backup2
