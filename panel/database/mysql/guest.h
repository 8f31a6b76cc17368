#pragma once
#include <database/mysql/server.h>

/// A connection on which a customer's code can do no harm.
namespace tvopriv_dbms_mysql {

/// MariaDB runs some of a view's functions while it only looks at the view, and with the rights of whoever looks. So
/// views are read, measured and created on a connection whose account reaches nothing but the owner's databases. It
/// vanishes with this object.
class Guest {
 public:
  enum Task { Look, Create };  // to create, it also reaches the owner's other databases, and may name any definer

  Guest(const Server& server, const StringSet& databases, Task task);
  ~Guest() { Drop(); }
  Guest(const Guest&) = delete;
  Guest& operator=(const Guest&) = delete;

  /// The administrator's own connection where the server doesn't know such accounts.
  const Server& operator*() const { return guest_ ? *guest_ : server_; }

 private:
  void Make(const StringSet& databases, Task task);
  void Drop() noexcept;

  const Server& server_;
  StringVector accounts_;
  std::unique_ptr<Server> guest_;
};

}  // namespace tvopriv_dbms_mysql
