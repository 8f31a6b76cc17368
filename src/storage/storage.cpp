/*
 * Chooses the storage class for a token and holds what all kinds share: encryption around the raw
 * transfer, clean-up after a failed upload, and the checks of names and paths. Get and Put decide
 * by SkipEncrypt whether the bytes pass through a Cipher process, and leave the transfer to the
 * kind's GetArch and PutArch. On a fetch the bytes go through Incoming, which can refuse more of
 * them; since a stream only knows that it has failed, Get asks Incoming for the reason afterwards.
 */
#include <dlfcn.h>
#include <fcntl.h>
#include <libaxo/axofile.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostream.h>
#include <storage/beside.h>
#include <storage/crypt.h>
#include <storage/kinds/local.h>
#include <storage/kinds/ssh.h>
#include <storage/names.h>
#include <storage/patience.h>
#include <storage/storage.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <stdexcept>
#include <streambuf>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

/// The kinds that speak other protocols have a library of their own. What it needs takes as long to load as a whole
/// program, and several start for each backup.
StoragePtr MakeOther(const BackupToken& token) {
  // The static is set up once in a process, at the first token that needs it, and the library
  // stays loaded. If the set-up throws, the static remains unset and the next call tries again.
  static const auto make = [] {
    void* library = dlopen("backupnetwork.so", RTLD_NOW | RTLD_LOCAL);
    void* entry = library ? dlsym(library, "MakeNetworkStorage") : nullptr;
    if (!entry) throw std::runtime_error(dlerror());
    return reinterpret_cast<void (*)(const BackupToken&, StoragePtr&)>(entry);
  }();
  StoragePtr storage;
  make(token, storage);
  return storage;
}

/// What a server sends, on its way into a file. It may be a customer's own, which could fill the disk, or trickle for
/// years while others wait.
class Incoming : public std::streambuf {
 public:
  Incoming(std::ostream& to, const std::string& file) : to_(to), file_(file) {}
  /// Throws the reason when it has refused to take more.
  void Check() const {
    if (!refusal_.empty()) throw std::runtime_error(refusal_);
  }

 protected:
  std::streamsize xsputn(const char* data, std::streamsize size) override {
    // A count smaller than the size makes the std::ostream above set its bad bit; that is how
    // GetArch can notice a refusal.
    return Takes(size) && to_.write(data, size) ? size : 0;
  }
  int_type overflow(int_type letter) override {
    const char byte = traits_type::to_char_type(letter);
    return xsputn(&byte, 1) ? traits_type::not_eof(letter) : traits_type::eof();
  }

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::streamsize Much = 1 << 20;

  bool Takes(std::streamsize size) {
    // The disk is looked at once for each mebibyte that has come, not at each write. With writes
    // of 600000 bytes the first leaves come_ at 600000; the second makes it 1200000, over 1048576,
    // so the disk is checked, and count and clock start again. Only a write that leaves the
    // mebibyte unfinished is held against the clock. refusal_ is never cleared, so after one
    // refusal all later writes fail too.
    if ((come_ += size) >= Much) {
      if (axo_file::IsFull(file_)) refusal_ = "There is no room left for backups on this server";
      come_ = 0;
      last_ = Clock::now();
    } else if (Clock::now() - last_ > patience_) {
      refusal_ = "The storage is too slow";
    }
    return refusal_.empty();
  }

  std::ostream& to_;
  const std::string file_;
  const std::chrono::seconds patience_{Patience()};
  std::streamsize come_ = 0;
  Clock::time_point last_ = Clock::now();
  std::string refusal_;
};

}  // namespace

StoragePtr GetStorage(const BackupToken& token) {
  const std::string type = token.Type();
  if (type == "local") return std::make_shared<LocalStorage>(token);
  if (type == "sftp") return std::make_shared<SftpStorage>(token);
  if (type == "node") return std::make_shared<RemoteStorage>(token);
  // Each type not named above goes to the library, which answers with an empty pointer for one
  // that it doesn't make.
  if (StoragePtr other = MakeOther(token)) return other;
  throw std::runtime_error("Unknown storage type '" + type + "'");
}

bool IsS3Type(const std::string& type) {
  return type == "s3" || type == "amazon";
}

bool IsSafeName(const std::string& name) {
  // The character is unsigned because bytes from 0x80 on, as in UTF-8 names, could be negative as
  // plain char and would then count as control characters.
  const auto bad = [](unsigned char c) { return c == '/' || c < ' ' || c == 0x7f; };
  return !name.empty() && name != "." && name != ".." && std::none_of(name.begin(), name.end(), bad);
}

bool IsInPlace(const BackupToken& token, const std::string& name, const std::string& local) {
  if (!token.IsLocal()) return false;
  const std::string stored = axo_file::ConcatPath(token.GetParam("path"), name);
  // Folders are compared by what the file system tells of them, not by their text. The "." at the
  // end leads through a symbolic link to the folder itself.
  const auto folder = [](const std::string& path) {
    return axo_file::Info(axo_file::ConcatPath(axo_file::SplitPath(path).first, "."), axo_file::IgnoreMissed);
  };
  return axo_file::Name(stored) == axo_file::Name(local) && folder(stored).IsSame(folder(local));
}

Storage::Storage(const BackupToken& token)
    : token_(token), password_(str::base64::Decode(token.GetParam("arch_password"))) {}

void Storage::Get(const std::string& name, const std::string& local) {
  MakeBeside(local, [&](const std::string& fresh) {
    const auto fetch = [&](std::ostream& to) {
      Incoming incoming(to, fresh);
      std::ostream out(&incoming);
      try {
        GetArch(name, out);
      } catch (...) {
        // A refusal is the real cause, so its reason goes out in place of the error that GetArch
        // made of the failed stream. The check after the block is for a GetArch that returns
        // without having noticed.
        incoming.Check();
        throw;
      }
      incoming.Check();
    };
    if (SkipEncrypt(name)) {
      // There is no O_CREAT: the file must exist by now, made by MakeBeside.
      const ResHandle handle(open(fresh.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
      axo_stream::Stream file(axo_stream::Stream::Desc{handle}, std::ios_base::out);
      if (!file) throw axo_file::Fail("open_w", fresh);
      fetch(file);
      file.Close();
      // A network disk tells only at the closing that it is full.
      if (!file || close(dup(handle)) != 0) throw axo_file::Fail("write", fresh);
      return;
    }
    // Here the cipher writes the fresh file, and the fetched bytes go to its input. Closing the
    // input tells it that no more will come, so that has to happen before Finish.
    Cipher cipher(Cipher::Decrypt, password_, "", fresh, axo_proc::Execute::InPipe);
    fetch(cipher.process.In());
    cipher.process.CloseIn();
    cipher.Finish();
  });
}

bool Storage::Put(const std::string& name, const std::string& local) {
  // Half a file must not stay under the name of a whole one.
  const auto check = [&](auto finish) {
    try {
      finish();
    } catch (...) {
      Delete(name);
      throw;
    }
  };
  if (SkipEncrypt(name)) {
    axo_stream::InStream file(local);
    if (!file.IsOpen() || !axo_file::Info(local).IsFile()) throw axo_file::Fail("open_r", local);
    const bool stored = PutArch(name, file);
    check([&] {
      // The end of the file doesn't set the bad bit, only a failed read does. Without this check a
      // file read halfway would count as stored.
      if (file.bad()) throw axo_file::Fail("read", local);
    });
    return stored;
  }
  Cipher cipher(Cipher::Encrypt, password_, local, "", axo_proc::Execute::OutPipe);
  const bool stored = PutArch(name, cipher.process.Out());
  cipher.process.CloseOut();  // it must not wait for a reader who has stopped
  // When there was no room, PutArch may have stopped reading early and the cipher may have failed
  // for that alone, so its result is asked for only after a full upload.
  if (stored) check([&] { cipher.Finish(); });
  return stored;
}

void Storage::Clear() {
  AXO_LOG(logger, WARNING, "Clear is not implemented for this storage");
}

void Storage::DropToken() {}

void Storage::MkDir(const std::string& path) {
  const std::string full = axo_file::ConcatPath(token_.GetParam("path"), path);
  // insert tells whether the path is new to this object, so repeated calls for one folder cost one
  // request.
  if (made_dirs_.insert(full).second) RealMkDir(full);
}

bool Storage::SkipEncrypt(const std::string& name) const {
  return password_.empty() || !IsEncrypted(name);
}

std::string Storage::GetValidPath(const std::string& path) const {
  const std::string good = axo_file::GoodPath(path);
  if (!good.empty() && good != "/") return good;
  AXO_LOG(logger, WARNING, "Invalid path '%s'", path.c_str());
  return {};
}

std::optional<std::string> Storage::FolderAbove(const std::string& path) {
  const auto [parent, name] = axo_file::SplitPath(axo_file::GoodPath(path));
  // A parent that is an empty text is still a value; only the empty optional means that the path
  // was refused.
  if (IsSafeName(name)) return parent;
  AXO_LOG(logger, WARNING, "Invalid path '%s'", path.c_str());
  return {};
}

std::int64_t Storage::Size(const std::string& local) const {
  const std::int64_t size = axo_file::Info(local).Size();
  // For an encrypted file the size goes down to the nearest number that is one more than a
  // multiple of 32. For 100 bytes, 131 % 32 is 3, which gives 97; all sizes from 97 to 128 give
  // 97, and 129 stays 129.
  return SkipEncrypt(local) ? size : size - (size + 31) % 32;
}

std::string Storage::GetFileInfo(const std::string& local) const {
  const std::string path = GetPath(GetName(token_, local));
  // Trim takes off the last space when the hash is empty.
  return str::Trim(path + " " + std::to_string(Size(local)) + " " + token_.Hash());
}

}  // namespace backup2
