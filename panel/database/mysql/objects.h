#pragma once
#include <database/mysql/server.h>

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

/// Views, triggers, routines and events. They run with the rights of their definer, and the server can neither move
/// them nor give them another one: they have to be created again.
namespace tvopriv_dbms_mysql {

/// Of a connection, after one on which an object was created with its own.
inline constexpr char UsualSettings[] = "SET NAMES utf8mb4, sql_mode = DEFAULT, time_zone = DEFAULT";

/// Others wait behind a request that changes their neighbour's database, and he could hold a lock there for a day.
inline constexpr char ShortWait[] = "SET lock_wait_timeout = 10";

struct Object {
  /// Tells it from the others of its database.
  std::string Key() const { return kind + " " + name; }

  std::string kind;  // as in SHOW CREATE
  std::string name;
  std::string user;  // the definer
  std::string host;

  std::string head;  // the statement between CREATE and the definer
  std::string tail;  // and behind him
  std::string settings;
  bool broken = false;     // a view of something that is gone
  bool forbidden = false;  // a view of what the database's owner may not read
};
using Objects = std::vector<Object>;

/// The server can't show, dump or build on a view whose definer is missing: suspended, renamed or dropped. While this
/// lives, each such definer has an account that may read the database, and in which nobody can log in.
class StandIns {
 public:
  StandIns(const Server& server, const std::string& db, const Objects& objects);
  ~StandIns() { Drop(); }
  StandIns(const StandIns&) = delete;
  StandIns& operator=(const StandIns&) = delete;

 private:
  void Add(const std::string& db, const std::string& user, const std::string& host);
  void Drop() noexcept;

  // Dumps run side by side, and their views can lack the same definer.
  static inline std::mutex mutex_;
  static inline std::map<std::pair<std::string, std::string>, int> in_use_;  // by server and user

  const Server& server_;
  StringSet users_;
};

/// An expression for how a database's or a table's name stands in the server's lists of its files; on MariaDB also in
/// their paths. MySQL before 8 lists those with special signs otherwise.
std::string InPath(const Server& server, const std::string& name);

/// What the views select, by their names.
StringMap ViewTexts(const Server& server, const std::string& db);
/// Those that this connection's account couldn't create: they name what is gone, or what it may not read. With
/// `or_definers` also those that don't work because the definer of a function lacks a right.
StringMap ForbiddenViews(const Server& reader, const std::string& db, bool or_definers);

/// The databases in which something runs in the user's name, also what somebody has locked.
StringSet DefinedBy(const Server& server, const std::string& user);

/// Only kinds, names and definers, in an order in which they can be created. What a customer has locked for more than
/// five seconds is missing.
Objects ListObjects(const Server& server, const std::string& db);
/// Adds the rest.
void ReadObjects(const Server& server, const std::string& db, Objects& objects);
/// In place of those with the same names. A broken view that can't be created is logged with its text and left out.
/// `former` is the name by which the panel still knows a database that is being renamed.
void CreateObjects(const Server& server, const std::string& db, const Objects& objects, const std::string& former = {});
/// Of each trigger its settings, and in the next line the statement that creates it.
StringVector TriggerTexts(const Server& server, const std::string& db);
/// Creates those that are missing. One that can't be created is logged with its text, unless only a lock is in the way:
/// then this fails, and can be tried again.
void AddTriggers(const Server& server, const std::string& db, const StringVector& texts);
void DropTriggers(const Server& server, const std::string& db);

/// Drops the MERGE tables through which other databases than these read and write this one, or the next of its name.
/// They hold no rows of their own.
void DropWindows(const Server& server, const std::string& db, const StringSet& databases = {});

/// A job that gives objects other definers. `choose` changes an object's user and host, or leaves them.
void Redefine(const Server& server, const std::string& db, const std::function<void(Object&)>& choose);

/// Gives objects that have lost their definer to a user who can run them as well: one who may write and call routines,
/// or who may read, for views that call none. Others wait for the next user. What somebody has defined himself stays
/// his, also when he loses his rights: it would do as he likes with another one's.
std::function<void(Object&)> GiveTo(const Server& server, const std::string& db, const std::string& user);

}  // namespace tvopriv_dbms_mysql
