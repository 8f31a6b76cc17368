#include "unpack.h"

#include <backup_common/kit/arrival.h>
#include <libaxo/axofile/raw.h>
#include <libaxo/axofile_room.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <csignal>
#include <ctime>
#include <fstream>
#include <stdexcept>
#include <string_view>

namespace restore2 {
namespace {

/// A user can halt what runs as him. He must not hold up the restores of the others.
constexpr std::int64_t LongestRun = 48 * 60 * 60;
constexpr std::int64_t LeastSpeed = 1'000'000;  // bytes a second, which a very large backup may need beyond that
constexpr std::chrono::minutes LongestEnd{15};  // when all has come
/// What is kept of its words: he can write there too.
constexpr size_t LongestText = 1 << 16;
constexpr size_t LongestName = 4 * PATH_MAX;  // each character as "\\ooo"

/// An archive of a few kilobytes can make it say gigabytes, and no quota of his holds them.
constexpr std::int64_t UsualWords = 64 << 20, MostWords = 4LL << 30;
constexpr std::chrono::milliseconds Look{100};

/// A name as tar shows it.
std::string Unquoted(const std::string& text) {
  constexpr std::string_view letters = "abfnrtv", characters = "\a\b\f\n\r\t\v";
  const auto is_octal = [](char c) { return c >= '0' && c <= '7'; };
  std::string name;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] != '\\' || i + 1 == text.size()) {
      name += text[i];
    } else if (const size_t which = letters.find(text[++i]); which != letters.npos) {
      name += characters[which];
    } else if (const std::string code = text.substr(i, 3); code.size() == 3 && std::ranges::all_of(code, is_octal)) {
      name += static_cast<char>(std::stoi(code, nullptr, 8));
      i += 2;
    } else {
      name += text[i];
    }
  }
  return name;
}

/// What the tars say that work now, and those that were killed: files USER#NUMBER, each locked while its tar lives.
const std::string Words = "restore2_words";

struct Output {
  std::time_t since = 0;
  std::string last;  // that it has begun to write
  std::string failed, said;
  StringSet cut;
};

std::string PathOf(const axo_file::safe::File& words) {
  return axo_file::ConcatPath("var", Words, words.name());
}

Output Read(const axo_file::safe::File& words) {
  Output result;
  std::ifstream output(PathOf(words));
  output >> result.since;
  output.ignore();
  std::string& last = result.last;
  const auto add = [](std::string& text, const std::string& line) {
    if (text.size() + line.size() < LongestText) text += line + "\n";
  };
  for (std::string line; backup2::NextLine(output, line);) {
    if (!line.starts_with("tar: ")) {
      last = line;
      continue;
    }
    line.erase(0, 5);
    if (line.starts_with("Read checkpoint ")) continue;
    if (line.ends_with(": skipping existing file")) {
      last.clear();
      continue;
    }
    const size_t name = std::min(line.rfind(": Cannot "), line.rfind(": Wrote only "));
    const bool ended = line.starts_with("Unexpected EOF") && !last.empty();
    if (name != std::string::npos || ended) {
      const std::string file = ended ? last : line.substr(0, name), why = ended ? "" : line.substr(name);
      add(result.failed, file);
      const bool cut = ended || why.starts_with(": Wrote only ") || why.starts_with(": Cannot write");
      if (cut && file.size() <= LongestName) backup2::NoteCut(result.cut, Unquoted(file));
    } else if (!line.starts_with("Exiting with failure")) {
      add(result.said, line);
    }
  }
  return result;
}

}  // namespace

Unpacker::Unpacker(const std::string& user, const std::string& folder, Trust trust, std::int64_t size,
                   const std::string& umask, bool keep)
    : user_(user), folder_(folder) {
  const auto all = axo_file::safe::Folder("var").MkFolder(Words);
  const auto lock = [&](const std::string& name) {
    return all.GetFileLocked(name, axo_file::safe::Exclusive | axo_file::safe::NoWait);
  };
  for (auto dir = all.GetDir(); dir.Read();) {
    if (!dir.HasPrefix(user + "#")) continue;
    const auto words = lock(dir.name());
    if (!words) continue;
    const Output left = Read(words);
    const std::time_t end = words.Info().Time() + backup2::LongestPause;
    backup2::RemoveLeft(user, folder, left.cut, Unquoted(left.last), left.since, end);
    backup2::RemoveWords(user, PathOf(words));
  }
  for (int i = 0; !words_; ++i) words_ = lock(user + "#" + str::Str(i));
  if (!axo_file::raw::WriteAll(words_.fd(), str::Str(std::time(nullptr)) + "\n"))
    throw axo_file::raw::Failed("write", words_.name());
  StringVector line{"sh",
                    "-c",
                    "umask \"$0\"; exec \"$@\"",
                    umask,
                    "tar",
                    "-xvC",
                    folder,
                    "--keep-directory-symlink",
                    "--warning=no-timestamp",
                    "--checkpoint=100",
                    "-f",
                    "-"};
  if (trust == Ours) line.push_back("-p");
  // Else a running site has an empty file in the place of each link that leads upwards, until all has come. What a
  // customer's own tar follows leads nowhere that he has no right to.
  if (trust == Ours && user != "root") line.push_back("-P");
  if (trust == Foreign) line.insert(line.end(), {"--no-same-owner", "--no-same-permissions"});
  if (keep) {
    line.insert(line.end(), {"--skip-old-files", "--delay-directory-restore"});
  } else if (user != "root") {
    const std::string later = std::string("flags=rh;s|/dovecot-uidlist$|/") + backup2::WaitingList + "|";
    line.insert(line.end(), {"--transform=" + later, "--show-transformed-names"});
  }
  axo_proc::Pipe pipe;
  tar_ = axo_proc::Execute(line, 0);
  if (user != "root") tar_.SetUser(user);
  const auto seconds = std::min(LongestRun + size / LeastSpeed, 30 * LongestRun);  // a stranger may have told the size
  tar_.SetTimeout(static_cast<int>(seconds)).SetEnv({{"LANG", "C.UTF-8"}}).RedirectInTo(pipe.move_read_side());
  tar_.RedirectOutTo(words_.fd()).RedirectErrTo(words_.fd()).Run();
  in_ = pipe.move_write_side();
  result_ = std::async(std::launch::async, [this] { return tar_.Result(); }).share();
  full_ = std::async(std::launch::async, [this, trust, result = result_] {
    while (result.wait_for(Look) == std::future_status::timeout) {
      const std::int64_t said = words_.Info().Size();
      if (said < UsualWords) continue;
      if ((trust == Ours || said < MostWords) && !axo_file::IsFull(axo_file::ConcatPath("var", Words))) continue;
      kill(tar_.Pid(), SIGKILL);
      return true;
    }
    return false;
  });
}

std::string Unpacker::Finish(bool whole) {
  // Only then: in a file that was cut off it would be taken for content.
  if (whole) axo_file::raw::WriteAll(in_, std::string(1024, '\0'));
  in_.Close();
  if (result_.wait_for(LongestEnd) == std::future_status::timeout) kill(tar_.Pid(), SIGKILL);
  const int result = result_.get();
  Output output = Read(words_);
  cut_ = output.cut;
  if (full_.get()) {
    if (!output.last.empty()) cut_.insert(Unquoted(output.last));
    CleanUp(true);
    throw std::runtime_error("There is no room left on this server for the names of all these files");
  }
  if (result == 0) return {};
  const bool killed = result < 0;
  if (whole && (killed || output.failed.empty()))
    throw std::runtime_error("The files can't be unpacked. " + str::Trim(output.said));
  if (killed && !output.last.empty()) {
    output.failed += output.last + "\n";
    cut_.insert(Unquoted(output.last));
  }
  return output.failed;
}

void Unpacker::CleanUp(bool remove) {
  if (remove) backup2::RemoveCut(user_, folder_, cut_);
  backup2::RemoveWords(user_, PathOf(words_));
}

}  // namespace restore2
