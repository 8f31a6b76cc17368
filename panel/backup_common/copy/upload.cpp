#include "upload.h"

#include <backup_common/kit/side_files.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <storage/storage_mark.h>
#include <unistd.h>

#include <cerrno>
#include <stdexcept>

#include "frame.h"
#include "node.h"

namespace backup2_copy {
namespace {

axo_log::Module logger("main", "panvera");

}  // namespace

Upload::~Upload() {
  if (thread_.joinable()) thread_.join();
}

void Upload::Run() {
  thread_ = axo_thread::Handle(axo_thread::RunIt_t(*this));
}

void Upload::Join() {
  if (thread_.joinable()) thread_.join();
  if (failed_) throw std::runtime_error(str::Append("Failed upload", reason_, ": "));
}

void Upload::PutLast() {
  Put();
  if (failed_) throw std::runtime_error(str::Append("Failed upload", reason_, ": "));
}

void Upload::Put() {
  const auto [folder, name] = axo_file::SplitPath(file_.name);
  const auto put = [&, &folder = folder] {
    node_.connections().Use([&](backup2::Storage& storage) {
      // Its disk can go while the night runs. What is stored then would fill the one on which it was mounted.
      if (node_.token().IsLocal()) storage.CheckServer();
      storage.MkDir(folder);
      while (!storage.Put(file_.name, file_.local)) node_.MakeRoom();
    });
  };
  // Else a disk that is full or missing would hold up the night by minutes for each user. One on the network that
  // doesn't answer may be back soon.
  const auto is_hopeless = [this] {
    if (!node_.token().IsLocal()) return false;
    const std::string path = node_.token().GetParam("path");
    const bool is_marked = !node_.token().GetParam("server").empty();
    return axo_file::IsFull(path) ||
           (is_marked && access(axo_file::ConcatPath(path, backup2::MarkFile).c_str(), F_OK) && errno == ENOENT);
  };
  try {
    Retry("Cant upload", name, put, is_hopeless);
    RemoveLocal();
    failed_ = false;
  } catch (...) {
    reason_ = Reason();
    AXO_LOG(logger, ERROR, "Upload of '%s' failed: %s", file_.name.c_str(), reason_.c_str());
    try {
      if (!axo_file::Exists(file_.local + ".attempts")) backup2::CreateAttemptsFile(file_.local);
      RemoveLocal();
    } catch (...) {
      AXO_LOG(logger, WARNING, "%s", Reason().c_str());
    }
  }
}

void Upload::RemoveLocal() {
  // In a local storage it can be the stored file itself.
  if (file_.remove && !backup2::IsInPlace(node_.token(), file_.name, file_.local)) axo_file::RemoveFile(file_.local);
}

}  // namespace backup2_copy
