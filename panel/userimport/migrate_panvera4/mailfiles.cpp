#include "mailfiles.h"

#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <libaxo/axouser.h>

#include "oldpanel.h"
#include "store.h"
#include "wholecopy.h"

namespace migrate {
namespace {

StringSet FileNames(const axo_xml::Xml& store) {
  StringSet names;
  if (!GetStoredParam(store, "MTA").empty())
    names = {"accessdb",         "aliases",           "exim-passwd",     "exim-virtualdomains",
             "exim-whitelist",   "exim-blacklist",    "genericsdomains", "genericstable",
             "local-host-names", "spamassassin.conf", "virtusertable",   "postgrey_clients"};
  if (!GetStoredParam(store, "POP3").empty()) names.insert("dovecot.passwd");
  return names;
}

/// The server's own aliases without those of mailboxes: root's letters still have to reach somebody.
std::string OwnAliases(std::string text) {
  std::string kept;
  bool keep = true;
  while (!text.empty()) {
    const std::string line = str::GetWord(text, '\n');
    const bool continues = line.starts_with(' ') || line.starts_with('\t');
    if (!continues) keep = true;
    if (Holds(line, "virtuser_")) keep = false;
    if (keep) kept += line + "\n";
  }
  return kept;
}

void Empty(const std::string& path) {
  const std::string saved = path + ".panvera4.bak", saving = path + ".panvera4.saving";
  if (axo_file::Exists(saved)) return;
  // The copy gets its name when the file is empty: a run that was cut off goes on where it was.
  if (!axo_file::Exists(saving)) CopyWhole(path, saving);
  axo_file::Write(path, path == "/etc/aliases" ? OwnAliases(axo_file::Read(saving)) : "");
  axo_file::Move(saving, saved);
}

}  // namespace

void DeleteVirtualUsers(const axo_xml::Xml& store) {
  const std::string server = GetStoredParam(store, "MTA");
  if (server != "sendmail" && server != "postfix") return;
  std::string table = axo_file::ReadE(GetStoredPath(store, "virtusertable"));
  while (!table.empty()) {
    std::string address = str::Trim(str::GetWord(table, '\n'));
    const std::string target = str::RGetWord(address);
    str::inpl::Trim(address);
    if (target.starts_with("virtuser_") && test::Email(address) && axo_user::Exists(target) &&
        axo_user::Uid(target) != 0)
      axo_proc::Execute({"userdel", "-f", target}, axo_proc::Execute::OutAndErr).Str();
  }
}

void EmptyMailFiles(const axo_xml::Xml& store) {
  const StringSet names = FileNames(store);
  for (const auto& path : store.GetNodes("/doc/storelist[@type='pathlist']/elem/*"))
    if (names.contains(path.Name()) && axo_file::Exists(path.Str())) Empty(path.Str());
}

}  // namespace migrate
