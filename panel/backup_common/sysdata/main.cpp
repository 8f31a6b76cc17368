// sbin/backup2_sysdata: while an archive is made, puts what the panel knows in the place of a marker. ../README.md
// shows the markers. Status 0: it lies there, or the object has gone meanwhile. Else the reason stands on standard
// error.
#include <backup_common/kit/ask.h>
#include <libaxo/axoargs.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axoxml.h>
#include <sqlite3.h>
#include <storage/names.h>
#include <sys/stat.h>

#include <iostream>
#include <memory>
#include <stdexcept>

namespace {

/// A copy by SQLite itself: what a file copy takes of a database in use is none.
void CopyDatabase(const std::string& from, const std::string& to) {
  sqlite3* opened = nullptr;
  const int status = sqlite3_open_v2(from.c_str(), &opened, SQLITE_OPEN_READWRITE, nullptr);
  const std::unique_ptr<sqlite3, int (*)(sqlite3*)> base(opened, sqlite3_close);
  const auto check = [&](bool good) {
    if (!good) throw std::runtime_error(from + ": " + sqlite3_errmsg(base.get()));
  };
  check(status == SQLITE_OK);
  sqlite3_busy_timeout(base.get(), 60'000);
  sqlite3_stmt* prepared = nullptr;
  check(sqlite3_prepare_v2(base.get(), "VACUUM INTO ?", -1, &prepared, nullptr) == SQLITE_OK);
  const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)> copy(prepared, sqlite3_finalize);
  check(sqlite3_bind_text(copy.get(), 1, to.c_str(), -1, SQLITE_TRANSIENT) == SQLITE_OK);
  check(sqlite3_step(copy.get()) == SQLITE_DONE);
}

/// Lets the panel's function for that kind of data write the file.
void Ask(const std::string& manager, const std::string& kind, const StringMap& params) {
  backup2::Ask(manager, "func=backup2." + kind + "&command=dump", params);
  if (!axo_file::Exists(params.at("filename"))) throw std::runtime_error("The panel has written no " + kind);
}

/// Whole lists that the document lacks, such as all sites while their part of the panel doesn't run: nobody would look
/// for that before a restore. Single objects are told then.
void TellUnread(const std::string& document) {
  try {
    for (const auto& list : axo_xml::XmlFile(document).GetNodes("/doc/unread[not(@elid)]"))
      std::cerr << backup2::Unsaved << list.GetProp("name") << ": The panel can't read these settings" << std::endl;
  } catch (const axo_err::Error& error) {  // his files are saved all the same
    std::cerr << backup2::Unsaved << "All settings: " << str::Replace(error.what(), "\n", " ") << std::endl;
  }
}

/// A customer can drop a database at night, or break it, and costs himself no backup of the rest. One that can't be
/// dumped leaves the reason in its place.
void AskForDatabase(const std::string& manager, const std::string& user, const std::string& item,
                    const std::string& file) {
  try {
    Ask(manager, "db", {{"user", user}, {"elid", item}, {"filename", file}});
  } catch (const axo_err::Error& error) {
    if (!error.xml().GetNode("/doc/error[@external='yes']")) throw;  // the panel itself fails
    axo_file::RemoveFile(file);
    if (error.type() == "missed" && error.object() == "database") {
      std::cerr << "Gone meanwhile: " << error.value() << std::endl;
      return;
    }
    const std::string reason = str::Trim(error.what());
    axo_file::Write(axo_file::ConcatPath(axo_file::SplitPath(file).first, backup2::Unsaved + item), reason);
    std::cerr << backup2::Unsaved << item << ": " << str::Replace(reason, "\n", " ") << std::endl;
  }
}

void Dump(const axo_args::Result& args) {
  const auto [folder, name] = axo_file::SplitPath(GetArgPath(args.Args(0)));
  std::string rest = name;
  const std::string type = str::GetWord(rest, '.'), user = args.Param("user"), manager = args.Param("manager");
  const std::string file = axo_file::ConcatPath(folder, name);
  if (type == "xml") {
    const std::string document = axo_file::ConcatPath(folder, rest + ".xml");
    Ask(manager, rest, {{"user", user}, {"filename", document}});
    TellUnread(document);
  } else if (type == "db") {
    AskForDatabase(manager, user, rest, file);
  } else if (type == "sqlite") {
    CopyDatabase(axo_file::ConcatPath("etc", rest), file);
  } else {
    throw std::runtime_error("Nobody knows what this marker stands for: " + name);
  }
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  try {
    axo_args::Args args("Writes what the panel knows into a backup");
    args.AddOption("dump", ' ', "write what the marker FOLDER/NAME stands for into that folder");
    args.AddOption("user", ' ', "whose backup it is").SetParam().SetRequired();
    args.AddOption("manager", ' ', "the panel to ask").SetDefault("panvera");
    if (args.Parse(argc, argv) != 1 || !args->Has("dump")) args.Usage("");
    umask(077);  // passwords and customers' data
    Dump(*args.GetResult());
    return 0;
  } catch (const std::exception& error) {
    std::cerr << "backup2_sysdata: " << error.what() << std::endl;
    return 1;
  }
}
