#pragma once
#include <email/tables.h>
#include <libaxo/axotypes.h>
#include <tvoapi/module.h>
#include <tvodb/user.h>

#include <memory>
#include <string>

/// What back-ends and filters share with the mail module. Their modules depend on "email_interface".
namespace email {

// -- Domains and boxes.

/// By id. Throw axo_err::Missed.
Domain GetDomain(int id);
Box GetBox(int id);

/// Whether it is the server's first address, from which all mail goes out that no line leads elsewhere.
bool IsMainAddress(const std::string& ip);

/// The box's address.
std::string GetEmailName(const Box& box);
std::shared_ptr<tvo_db::User> GetEmailOwner(const Box& box);

/// Puts the cursors on the box with that address, never on one with that alias. Without such a box the domain's cursor
/// is on the address's domain, or at its end.
bool FindByEmailName(const std::string& address, const Box& box, const Domain& domain);
bool FindByEmailName(const std::string& address, const Box& box);

/// A walk over a domain's boxes, oldest first. Boxes may be deleted on the way.
///
///   for (email::BoxesByDomain walk(domain->Id); !walk.Eof(); walk.Next()) Show(walk.box()->Name);
class BoxesByDomain {
 public:
  BoxesByDomain();
  explicit BoxesByDomain(int domain_id) : BoxesByDomain() { Assert(domain_id); }

  /// Begins it.
  void Assert(int domain_id);
  void Next();
  bool Eof() const { return box_->Eof(); }
  const Box& box() const { return box_; }

 private:
  Box box_;
  StringVector left_;  // ids, the next one last
};

/// In the order in which they were given. Aliases have no "@".
StringVector GetAliases(const Box& box);
StringVector GetForwards(const Box& box);
/// Make these the box's rows, each once; they write only when something differs, and tell no server.
void StoreAliases(const Box& box, const StringVector& names);
void StoreForwards(const Box& box, const StringVector& addresses);

/// The element of an alias list that feeds the box's responder, with its quotes. It holds no ":" and no ",".
std::string GetResponderAction(const Box& box);

/// A check of an entry of a white or black list: an IP address, a mail address or a domain. Makes it normal.
bool WListValValid(std::string& value);

// -- Reading the servers' files back.

/// Keeps all other changes of mail, and all passes over its files, waiting until the thread's transaction ends. The
/// module's functions take it before the first hook runs; a filter's own functions take it themselves. Taking it again
/// is free.
void Lock();

/// Whether the file has changed since this pass asked last, be it in the same second; never for a missing one. A yes is
/// remembered with the transaction.
bool FileIsChanged(const std::string& pass, const std::string& path);

/// Marks the rows that one pass has seen. No row has it yet.
int NewTag();

/// Ends a pass: deletes the rows that it hasn't seen and that meet the condition. When it has seen none of several, the
/// file is lost and not what it told of: it throws Fail("file_empty", path).
void DeleteUnseen(axo_db::CustomTable& table, int tag, const std::string& path, const std::string& condition = "1=1");

/// Puts the cursor on the mail domain of that name, or begins a row for the owner of the zone of that name. False when
/// there is neither.
bool FindOrAdoptDomain(const std::string& name, const Domain& domain);

/// Make these the rows of the list, each once.
void StoreWhitelist(const StringVector& entries);
void StoreBlacklist(const StringVector& entries);

namespace domain {

/// Whether another domain, one above, has this one's name as its name for mail programs.
bool IsAliasOfAnother(const Domain& domain);

/// Removes the certificate files that the server "exim" or "dovecot" has for the domain: on "delete", and on "update"
/// when they are no longer those of the row.
void CleenUpCerts(const Domain& domain, const std::string& action, const std::string& server);

/// Lives around a change of a domain's row, made before it: by it "update" knows what the servers hold.
class Changing {
 public:
  explicit Changing(const Domain& domain);
  ~Changing();
  Changing(const Changing&) = delete;
  Changing& operator=(const Changing&) = delete;

  const std::string alias;  // empty when it wasn't secure
  const std::string cert;
};

/// Makes FOLDER/NAME + extension a link to the file, as a job, and returns its path.
std::string CreateSymbLink(const std::string& name, const std::string& folder, const std::string& file,
                           const std::string& extension);

}  // namespace domain

namespace box {

struct DelayedStart {
  /// Whether the panel's start is over, so that long work may run.
  static bool EmailDelay();
};

}  // namespace box

}  // namespace email

namespace tvo_api {

/// Announces an option of domains, with `new` in a module's constructor. The list gets a column of that name, and the
/// form shows its check box: "dkim", "spamassassin", "greylist" and "avcheck" are described there already. The form's
/// value and the option's row are the announcing module's to keep; a request that doesn't send the field gets the
/// stored value before any hook runs.
class MailDomainOptToList {
 public:
  explicit MailDomainOptToList(const std::string& option);
  ~MailDomainOptToList();
  static StringSet All();

 private:
  const std::string option_;
  ModuleGuard guard_{this};
};

/// The same for boxes: "spamassassin" and "greylist".
class MailOptToList {
 public:
  explicit MailOptToList(const std::string& option);
  ~MailOptToList();
  static StringSet All();

 private:
  const std::string option_;
  ModuleGuard guard_{this};
};

}  // namespace tvo_api
