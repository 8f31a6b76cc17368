#pragma once
#include <storage/storage.h>

#include <string>

/// A small file in the folder of a server's storage tells whose backups lie there: two servers with one folder would
/// replace and delete each other's. Customers' own storages have none.
namespace backup2 {

/// Also begins the names of folders in which other servers go on. No user's name has capital letters.
constexpr char ServersOwn[] = "SERVER", MarkFile[] = "SERVER.txt";

struct ServerMark {
  std::string id;    // random; empty without a mark
  std::string name;  // for people
};

/// Throws when the storage doesn't answer.
ServerMark ReadMark(Storage& storage);
void WriteMark(Storage& storage, const ServerMark& mark);

}  // namespace backup2
