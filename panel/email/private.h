#pragma once
#include <email/email.h>
#include <libaxo/axolog.h>
#include <tvoapi/filter.h>
#include <tvodb/tvodb.h>

#include <functional>
#include <map>
#include <string>

/// What the files of the mail module share among themselves.
namespace tvopriv_email {

using email::Box;
using email::Domain;
using tvo_api::Session;
using UserCursor = std::shared_ptr<tvo_db::User>;

inline axo_log::Module logger("email", "panvera");

/// What a domain gets that is made without the form, as far as it is installed: whoever chose a filter wants it to work.
inline const StringMap Usual = {
    {"dkim", "on"}, {"dmarc", "on"}, {"spamassassin", "on"}, {"greylist", "on"}, {"avcheck", "on"}};

/// The first column of a query.
template <class... Args>
StringVector Column(const std::string& sql, const Args&... args) {
  return tvo_db::GetCache()->Column(sql, args...);
}
/// The id of the user who has that name in another module's table; empty also where that module isn't loaded.
std::string OwnerIn(const std::string& table, const std::string& name);

// Checks: names that mean nothing else in a server's table, in a path or on a shell's line.
bool IsDomain(std::string& value);
bool IsAddress(std::string& value);

// -- Requests (request.cpp).

/// Whether the caller has any use for the pages of mail.
bool MayHaveMail(const tvo_api::Authen& who);
/// An SQL condition on "users u": those whose mail the caller manages.
std::string Managed(const Session& ses);
UserCursor GetOwner(const Domain& domain);

/// By a name in any spelling. Throw axo_err::Missed for a stranger's too: he must not learn that it exists.
Domain VisibleDomain(const Session& ses, const std::string& name);
/// By its address, or by its name in the domain "plid".
Box VisibleBox(const Session& ses, const std::string& address);

/// What the request says of a field; the stored value when it says nothing.
std::string Sent(const Session& ses, const std::string& field, const std::string& stored);
/// Whether the request wants only rows deleted, and may.
bool OnlyRows(const Session& ses);

/// Whether the request is one that changes something.
bool Changes(const Session& ses);
/// Tells of a slip in an address here to which letters are sent on: its owner would wait for them in vain.
void WarnOfNobody(Session& ses, const StringVector& targets, const UserCursor& owner);

/// A list's filter with the choice of an owner.
struct OwnerFilter : tvo_api::DbFilterAction {
  using DbFilterAction::DbFilterAction;
  void FormTune(Session& ses) const override;
};

// Forms.
void RemoveField(Session& ses, const std::string& name);
void LockField(Session& ses, const std::string& name);

/// The options that are on, by the id of their domain or box.
using Options = std::map<std::string, StringVector>;
Options ReadOptions(const std::string& table, const std::string& column, const StringSet& announced);
/// Gives the check boxes that weren't sent their stored values: the filters take a missing one for "off".
void KeepOptions(Session& ses, tvo_db::OptionsTable& table, const std::string& id, const StringSet& announced);

/// The first hook of a function that changes mail. The hooks of other modules act on names in the request, so these are
/// checked here and get their stored form. Then it takes the mail lock, and afterwards lets the server finish.
class Guard : public tvo_api::Event {
 public:
  using Prepare = std::function<void(Session&)>;
  explicit Guard(const std::string& func, Prepare prepare = {});
  void BeforeExecute(Session& ses) const override;
  void AfterExecute(Session& ses) const override;

 private:
  const Prepare prepare_;
};

/// While it lives, the functions that are called leave it to the caller's guard to let the server finish.
struct LeaveUnfinished {
  LeaveUnfinished();
  ~LeaveUnfinished();
};

/// Guards a list's "delete", "suspend" and "resume". `stored` gives an element's stored name, or throws.
void GuardGroups(const std::string& list, std::string (*stored)(const Session&, const std::string&));

// -- A domain's own certificate (certificates.cpp).

/// The choice "ssl_name": a new self-signed one, and all that the user has. One who may use none sees no such fields.
void OfferCertificates(Session& ses, const std::string& owner);
/// Takes "secure", "secure_alias" and "ssl_name" into the row, and makes a self-signed certificate where none is named.
void SetCertificate(const Session& ses, const Domain& domain);

struct CertificateFiles {
  std::string cert, key;  // paths; the certificate with its chain
  StringSet names;        // that it covers, as people read them
};
/// Throws the store's error.
CertificateFiles GetCertificateFiles(const Domain& domain);

// -- Sorting rules (sorter/).

/// Makes the box's scripts agree with its rows.
void WriteRules(const Box& box);
/// The same for one of many boxes: one without rules is left alone, and what its owner has put in the way is only
/// logged.
void RestoreRules(const Box& box);

/// Switches the option "dmarc" as the zones on this server have it.
void ReadDmarc();

// -- The servers (server.cpp). Rows are stored before; each step notes its object on disk.

/// The folder with a domain's boxes.
std::string DomainFolder(const Domain& domain);
/// A path that was given by hand may hold other things than mail.
bool HasOwnFolder(const Box& box);

void AddDomain(const Domain& domain);
void ChangeDomain(const Domain& domain, const email::domain::Changing& before);
/// Only the mail server's lines.
void WriteDomain(const Domain& domain);
/// Gives the servers the certificate of a secure domain.
void ShowCertificate(const Domain& domain);
/// Follows a change of its `active`.
void SwitchDomain(const Domain& domain);
/// Once its boxes are gone, and while its row is still there.
void RemoveDomain(const Domain& domain);

struct BoxChange {
  bool size = false;
  bool password = false;
  StringVector dropped_aliases;
};
void AddBox(const Box& box);
void ChangeBox(const Box& box, const BoxChange& change);
void SwitchBox(const Box& box);
/// With all its mail, while its row is still there.
void RemoveBox(const Box& box);

void ChangeResponder(const email::Responder& responder);
/// Gives the server the entry as the rows of the white and the black list have it.
void WriteSender(const std::string& entry);

/// Takes the mail lock. A mail server whose tables are new first gets all that the rows hold.
void BeginChange();

// -- What the module's constructor makes.

void MakeDomains();
void MakeBoxes();
void MakeResponder(const tvo_api::Action* boxes);
void MakeSorter();
void MakeCertificateHooks();
void MakeDmarc();
void MakeWizardStep();
void MakeLists();
void MakeZoneHooks();
void MakeRecache();
void MakeAccountHooks();
void MakeBackup();
void MakeRepairs();

/// The file from which the responder takes the box's answer: written, or removed when there is none to give.
void WriteAnswer(const std::string& address, const email::Responder& responder);

}  // namespace tvopriv_email
