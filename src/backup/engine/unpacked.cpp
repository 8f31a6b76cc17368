#include <backup/engine/error.h>
#include <backup/engine/unpacked.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axoproc.h>

namespace backup_engine {

namespace {

using axo_file::safe::Folder;

}  // namespace

void KeepPlain(const std::string& folder, bool links) {
  // By a program that goes as deep as any folder can be.
  StringVector argv{"find", folder, "-mindepth", "1",  "(", "-type", "f", "-perm", "/6000", "-exec", "chmod",
                    "ug-s", "{}",   "+",         "-o", "!", "-type", "f", "!",     "-type", "d"};
  if (links) argv.insert(argv.end(), {"!", "-type", "l"});
  argv.insert(argv.end(), {"-delete", ")"});
  axo_proc::Execute find(argv, axo_proc::Execute::ErrPipe);
  const std::string errors = find.Str();
  if (find.Result() != 0) throw EBackup("extract_error", errors);
}

void MoveOver(const Folder& from, const Folder& to) {
  StringVector names;  // first, since they go on the way
  for (auto dir = from.GetDir(); dir.Read();) names.push_back(dir.name());
  for (const auto& name : names) {
    const auto there = to.Info(name);
    if (!there.IsMissed() && there.IsDir() && from.Info(name).IsDir()) {
      MoveOver(from.GetFolder(name), to.GetFolder(name));
      continue;
    }
    to.Remove(name, true);
    from.Move(name, to, name);
  }
  from.Info().GetAttrs().Set(to.fd());
}

}  // namespace backup_engine
