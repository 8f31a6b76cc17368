#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <iostream>
#include <optional>
#include <sstream>
#include <stdexcept>

#include "commands.h"
#include "draft.h"
#include "pieces.h"
#include "pipe.h"

namespace tvotar {
namespace {

/// Takes a tar stream, and hands its compressed pieces on.
class Archive {
 public:
  explicit Archive(const axo_args::Result& args)
      : pieces_(args.Param("create"), SizeOf(args.Param("slice")), args.Param("execute")),
        pigz_(Pack()),
        is_told_(args.Has("size")),
        room_(is_told_ ? std::stoll(args.Param("size")) : std::int64_t{10} << 30) {  // files grow
    axo_proc::Pipe in = WidePipe(), out = WidePipe();
    in_ = in.move_write_side(O_NONBLOCK);
    out_ = out.move_read_side(O_NONBLOCK);
    pigz_.RedirectInTo(in.move_read_side()).RedirectOutTo(out.move_write_side()).Run();
  }

  void Write(std::string_view data) {
    waiting_ += data;
    if (waiting_.size() >= Much) Exchange();
    if ((packed_ += data.size()) < Gigabyte) return;
    packed_ = 0;
    if (const unsigned left = alarm(0)) alarm(left + SecondsForGigabyte);  // a home of many terabytes may need a week
  }

  /// Files of that size are packed next. A customer can change them meanwhile, and what his tar tells of them: without
  /// a bound his archive could fill the storage, where everybody's older backups would make room for it.
  void Expect(std::int64_t size) { room_ += is_told_ ? 0 : 3 * size; }

  void Finish() {
    waiting_.append(1024, '\0');  // the end mark
    Exchange();
    in_.Close();
    while (out_) Exchange();
    if (pigz_.Result() != 0) throw std::runtime_error("The compression has failed");
    pieces_.Finish();
  }

 private:
  static constexpr std::size_t Much = 1 << 20, Gigabyte = 1 << 30;
  static constexpr unsigned SecondsForGigabyte = 1000;

  /// Hands all that waits to the compression, and takes what comes out of it meanwhile.
  void Exchange() {
    std::string_view rest = waiting_;
    do {
      pollfd ends[] = {{out_.fd(), POLLIN, 0}, {rest.empty() ? -1 : in_.fd(), POLLOUT, 0}};
      if (poll(ends, 2, -1) < 0) continue;
      if (ends[0].revents) Take();
      if (!ends[1].revents) continue;
      const ssize_t size = write(in_, rest.data(), rest.size());
      if (size < 0 && errno != EAGAIN) throw axo_err::System("write", errno);
      rest.remove_prefix(static_cast<std::size_t>(std::max<ssize_t>(size, 0)));
    } while (!rest.empty());
    waiting_.clear();
  }

  void Take() {
    buffer_.resize(Much);
    const ssize_t size = read(out_, buffer_.data(), buffer_.size());
    if (size == 0) out_.Close();
    if (size <= 0) return;
    if ((room_ -= size) < 0) throw std::runtime_error("The archive gets far larger than the files are");
    pieces_.Write({buffer_.data(), static_cast<std::size_t>(size)});
  }

  Pieces pieces_;
  axo_proc::Execute pigz_;
  ResHandle in_, out_;
  std::string waiting_, buffer_;
  std::size_t packed_ = 0;
  const bool is_told_;  // how large it may get
  std::int64_t room_;
};

class Creation {
 public:
  explicit Creation(const axo_args::Result& args)
      : args_(args),
        date_(DateOf(args.Param("save-listing"))),
        folder_(FolderOf(args.Param("create"))),
        archive_(args) {}

  void Run() {
    Tree tree{args_.Param("root"), {}, args_.Param("user")};
    if (tree.user == "root") tree.user.clear();
    for (const std::string& given : args_.Args()) {
      const std::string entry = axo_file::GoodPath(given);
      if (entry.starts_with('/')) {
        AddOwn(entry);
      } else {
        tree.entries.push_back(entry);
      }
    }
    if (!tree.entries.empty()) AddFiles(tree);

    // The listing first: with the last piece the backup is complete for whoever takes it.
    std::optional<PackedFile> listing;
    if (args_.Has("save-listing")) {
      listing.emplace(args_.Param("save-listing"));
      WriteListing(*listing);
      listing->Close();
    }
    archive_.Finish();
    if (listing) listing->Publish();
  }

 private:
  /// Files that change while they are read would be torn: they are packed again, and the last one counts.
  static constexpr int Tries = 3;

  bool Add(const Tree& tree, std::istream* base, const StringVector& excluded, int most_tries = Tries) {
    Look look = Walk(tree, excluded);
    drafts_.emplace_back(*look.lines, base, date_, folder_);
    CheckLook(look);
    archive_.Expect(drafts_.back().sizes().real);
    const Sink sink = [&](std::string_view data) {
      if (tree.user.empty()) archive_.Expect(std::ssize(data));  // nobody else changes those
      archive_.Write(data);
    };
    const bool misses = drafts_.back().sizes().gone, has_all = drafts_.back().Pack(tree, sink) && !misses;
    for (int tries = 1; tries < most_tries && (drafts_.back().HasFiles() || misses); ++tries) {
      // What has gone meanwhile may have another name now, as a letter that was read, or a site that was updated.
      Look again = has_all || tries > 1 ? LookAgain(tree, drafts_.back()) : Walk(tree, excluded, &drafts_.back());
      Draft changed(*again.lines, nullptr, date_, folder_);
      CheckLook(again);
      if (!changed.HasFiles()) break;
      archive_.Expect(changed.sizes().real);
      changed.Pack(tree, sink);
      drafts_.push_back(std::move(changed));
    }
    return has_all;
  }

  static void CheckLook(Look& look) {
    if (look.process.Result() != 0) throw std::runtime_error("Not all files could be looked at");
  }

  void AddFiles(const Tree& tree) {
    StringVector excluded;
    for (int index = 0; index < args_.ParamCount("exclude"); ++index) {
      std::string pattern = axo_file::GoodPath(args_.Param("exclude", index));
      if (pattern.starts_with('/')) pattern.erase(0, 1);
      if (!pattern.empty()) excluded.push_back(pattern);
    }
    if (!args_.Has("base")) {
      Add(tree, nullptr, excluded);
      return;
    }
    Unpacked base(args_.Param("base"));
    Add(tree, &base.in(), excluded);
    for (std::string rest; NextLine(base.in(), rest);) {
    }
    // No harm: what can't be found in it is packed.
    if (!base.IsWhole()) std::cerr << "tvotar: damaged: " << args_.Param("base") << '\n';
  }

  /// What the panel has made for this backup, stored under its last name. All of it must get in.
  void AddOwn(const std::string& path) {
    const auto [folder, name] = axo_file::SplitPath(path);
    if (args_.Has("backup-hook") && axo_file::GoodPath(args_.Param("backup-hook")) == name) return AddDumps(path, name);
    AddWhole({folder.empty() ? "/" : folder, {name}, ""});
  }

  void AddWhole(const Tree& tree, int most_tries = Tries) {
    if (!Add(tree, nullptr, {}, most_tries)) throw std::runtime_error("Not all of it was packed: " + tree.root);
  }

  /// For each marker of the folder what the hook makes of it, one after another: they can be large.
  void AddDumps(const std::string& markers, const std::string& name) {
    StringVector names;
    for (axo_file::Dir dir(markers); dir.Read();) names.push_back(dir.name());
    std::sort(names.begin(), names.end());
    StringMap lines;  // each pack has the folder too
    for (const std::string& marker : names) {
      const axo_file::TmpDir place(axo_file::ConcatPath(folder_, ".tvotar"));
      const std::string folder = axo_file::ConcatPath(place.path, name), path = axo_file::ConcatPath(folder, marker);
      axo_file::MkDir(folder);
      axo_proc::Execute hook =
          StartHook(FillHook(args_.Param("backup-hook-execute"), path, {{'c', "dump"}, {'e', ""}, {'n', ""}}));
      CheckHook(hook, marker);
      const std::size_t before = drafts_.size();
      AddWhole({place.path, {name}, ""}, 1);  // nobody writes to it any more
      for (; drafts_.size() > before; drafts_.pop_back())
        for (DraftLines draft(drafts_.back()); draft.Next();)
          lines.emplace(Key(draft.line()), draft.line().substr(0, draft.line().rfind('\t')));
    }
    std::string told;
    for (const auto& [key, line] : lines) (told += line) += '\n';
    std::istringstream stream(told);
    drafts_.emplace_back(stream, nullptr, date_, folder_);
  }

  /// Of a path that several drafts have, the last one that was packed counts.
  void WriteListing(PackedFile& out) const {
    std::vector<std::unique_ptr<DraftLines>> sources;
    const auto next = [](std::unique_ptr<DraftLines>& source) {
      while (source->Next())
        if (source->mark() != Draft::Lost) return;
      source.reset();
    };
    for (const Draft& draft : drafts_) next(sources.emplace_back(std::make_unique<DraftLines>(draft)));
    for (;;) {
      const DraftLines* first = nullptr;
      for (const auto& source : sources)
        if (source && (!first || Key(source->line()) <= Key(first->line()))) first = source.get();
      if (!first) return;
      out.Write(first->line());
      out.Write("\n");
      const std::string key(Key(first->line()));
      for (auto& source : sources)
        if (source && Key(source->line()) == key) next(source);
    }
  }

  const axo_args::Result& args_;
  const std::string date_;
  const std::string folder_;  // for what lies on the disk meanwhile
  Archive archive_;
  std::vector<Draft> drafts_;
};

}  // namespace

void Create(const axo_args::Result& args) {
  Creation(args).Run();
}

}  // namespace tvotar
