// sbin/websettings --http2 on|off: changes the sites' files that the panel has listed, all or none, and tells it so.
#include <launcher/tvomain.h>
#include <libaxo/axoclient.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <iostream>

namespace {

/// A `listen` line for TLS with the word or without it; any other line as it is.
std::string WithHttp2(const std::string& line, bool on) {
  const size_t begin = line.find_first_not_of(" \t"), end = line.find(';');
  if (end == std::string::npos) return line;
  StringVector words = str::Words(line.substr(begin, end - begin));
  if (std::ranges::count(words, "ssl") == 0 || words.front() != "listen") return line;
  if (const bool had = std::erase(words, "http2"); had == on) return line;
  if (on) words.push_back("http2");
  return line.substr(0, begin) + str::Join(words, " ") + line.substr(end);
}

/// A file job would have the old file out of its place for a moment, and after a kill nobody brings it back here.
class PutBack : public axo_job::SafeJob {
 public:
  PutBack(std::string file, std::string text) : file_(std::move(file)), text_(std::move(text)) {}

 private:
  void onRollback() override {
    const auto attrs = axo_file::Info(file_).GetAttrs();
    axo_file::Replace(file_, text_, &attrs);
  }

  const std::string file_, text_;
};

void Rewrite(const std::string& file, bool on) {
  if (!axo_file::Exists(file)) return;
  const std::string old = axo_file::Read(file);
  std::string text;
  for (std::string rest = old; !rest.empty();) text += WithHttp2(str::GetWord(rest, '\n'), on) + "\n";
  if (text == old) return;
  const auto attrs = axo_file::Info(file).GetAttrs();
  new PutBack(file, old);
  axo_file::Replace(file, text, &attrs);
}

/// The panel's requests and reloads wait for this lock, so it must not be called meanwhile.
void RewriteAll(bool on) {
  axo_file::Lock lock;
  lock.DoLock("var/webconfig.lock", true);
  try {
    for (std::string list = axo_file::Read("var/nginx_http2_configs"); !list.empty();) {
      std::string live = str::GetWord(list, '\n');
      if (str::GetWord(live, ' ').empty()) continue;
      Rewrite(live, on);
      // The real file of a suspended site.
      const auto [folder, name] = axo_file::SplitPath(live);
      Rewrite("var/usrtmp/panvera/" + axo_file::Name(folder) + "/nginx/" + name, on);
    }
    // The test opens the logs of all sites at once.
    axo_proc::Execute test("ulimit -n 1048576 2>/dev/null || ulimit -n \"$(ulimit -Hn)\"; "
                           "LD_PRELOAD=\"$PWD/lib/lateaddress.so\" nginx -t",
                           axo_proc::Execute::OutAndErr);
    if (const std::string output = test.Str(); test.Result() != 0) throw axo_err::Error("web", "configtest", output);
  } catch (...) {
    axo_job::Rollback();
    throw;
  }
  axo_job::Commit();
}

}  // namespace

int tvomain(int argc, char** argv) {
  const std::string value = argc == 3 && argv[1] == std::string("--http2") ? argv[2] : "";
  if (value != "on" && value != "off") {
    std::cerr << "Usage: websettings --http2 on|off\n";
    return 1;
  }
  axo_log::Init("websettings", axo_log::INFO);
  RewriteAll(value == "on");
  axo_client::Local panel("panvera", "websettings");
  panel.Query("func=nginx.http2.final&http2=?", value);
  panel.Query("func=nginx.restart");
  return 0;
}
