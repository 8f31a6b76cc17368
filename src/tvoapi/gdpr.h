#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/table.h>

#include <string>

/// Agreements: documents that users have to see or accept, and what each user did with them. The tables stand in the
/// panel's database; a module that uses them depends on "gdpr_misc".
namespace tvo_api::gdpr {

/// The agreement documents that a user still has to see after he has logged in: those that he hasn't seen, and those
/// that need his agreement as long as he hasn't given it.
axo_db::QueryPtr GetNewGdprDocs(const std::string& user);

/// A kind of document. Its name is the key of the message that people read.
class DocTypeTable : public axo_db::IdTable {
 public:
  DocTypeTable();
  bool FindByName(const std::string& name);

  axo_db::StringField Name;
};
/// Makes the type unless it is there.
void AddDocType(const std::string& name);

class DocTable : public axo_db::IdTable {
 public:
  enum : int { InUse = 0 };  // a document with another status is never offered

  DocTable();

  axo_db::StringField Name;
  axo_db::ReferenceField Type;
  axo_db::StringField Url;
  axo_db::StringField DescCondition;  // stands beside the check box
  axo_db::DateField EntryDate;        // in force from this day on
  axo_db::DateField ChangeDate;
  axo_db::StringField Locale;
  axo_db::BoolField NeedAgree;
  axo_db::BoolField ShowAfterAuth;
  axo_db::BoolField ShowInWarnings;
  axo_db::IntField Status;
};

/// Which documents a user has seen, and whether he accepted them.
class ProcessedDocTable : public axo_db::IdTable {
 public:
  ProcessedDocTable();

  axo_db::ReferenceField Doc;
  axo_db::StringField UserName;
  axo_db::BoolField Accepted;
};

/// What users did with documents. It outlives them.
class JournalTable : public axo_db::IdTable {
 public:
  JournalTable();

  axo_db::ReferenceField ActionObject;
  axo_db::StringField UserName;
  axo_db::IntField ActionType;
  axo_db::StringField Ip;
  axo_db::DateTimeField ActionDate;
  axo_db::BoolField DeletedUser;
  axo_db::DateTimeField DeleteDate;  // NULL when nobody knows
};

/// Marks in the journal all users but these as deleted. A failure is only logged.
void HideDeletedUsersJournal(const StringSet& users);
/// Marks the users of a list of quoted names: "'ann', 'bob'".
void UpdateJournal(const std::string& names, bool clear_cache);

}  // namespace tvo_api::gdpr
