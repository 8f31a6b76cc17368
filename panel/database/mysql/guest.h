#pragma once
#include <database/mysql/server.h>

#include <future>

/// A connection on which a customer's code can do no harm.
namespace tvopriv_dbms_mysql {

/// Ends a connection when it has been at work for so long in all. A customer's function that it runs can sleep, and
/// lift the server's own limits, while others wait for the end of our request.
class Patience {
 public:
  Patience(const Server& server, const Server& watched, int seconds);
  ~Patience() { over_.set_value(); }

 private:
  std::promise<void> over_;
  std::future<void> watch_;  // its end waits for the thread
};

/// The server runs some of a view's functions while it only looks at the view, and with the rights of whoever looks. So
/// views are read, measured and created on a connection whose account reaches nothing but what the owner does. It
/// vanishes with this object.
class Guest {
 public:
  /// To read, it also reaches what else the owner may read; to create, it also names any definer if the server has a
  /// DefinerRight. A dump may take its time, and gets others by ShowOthers.
  enum Task { Look, Read, Dump, Create };

  /// `name` is one of TemporaryUserName.
  Guest(const Server& server, const StringSet& databases, Task task,
        const std::string& name = dbms::TemporaryUserName());
  ~Guest() { Drop(); }
  Guest(const Guest&) = delete;
  Guest& operator=(const Guest&) = delete;

  /// The administrator's own connection if there are no databases.
  const Server& operator*() const { return guest_ ? *guest_ : server_; }

 private:
  void Make(const StringSet& databases, Task task, const std::string& name);
  void Drop() noexcept;

  const Server& server_;
  StringVector accounts_;
  std::unique_ptr<Server> guest_;
  std::unique_ptr<Patience> patience_;
};

/// All accounts of the user who has the database in the panel.
StringSet OwnersAccounts(const Server& server, const std::string& db);

/// Views may name what their owner reaches. So a temporary user may read all of his databases, and those of others that
/// his own accounts may read. With `db` only those that its views read: whoever is let into this one alone can write a
/// view with a function that the server runs when somebody looks at it, as each dump does.
void ShowOthers(const Server& server, const std::string& owner_id, const std::string& user, const std::string& db = {});

}  // namespace tvopriv_dbms_mysql
