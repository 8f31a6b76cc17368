#pragma once
#include <libaxo/axotypes.h>

#include <cstdint>
#include <map>
#include <string>

/// Rights that are kept in the database: of users, and of groups, whose names begin with "#".
namespace tvo_api::rights {

/// What a subject may do with a function, and why.
class AccessRule {
 public:
  enum Bits : std::uint32_t {
    Read = 1,
    Write = 2,
    Create = 4,
    Full = Read | Write | Create,
    Group = 8,
    Direct = 16,
    Default = 32,
    Inherit = 64,
    User = 128
  };

  bool hasRead() const { return bits_ & Read; }
  bool hasWrite() const { return bits_ & Write; }
  bool hasCreate() const { return bits_ & Create; }
  bool hasInherit() const { return bits_ & Inherit; }  // it holds for the functions reached from there too
  bool isUser() const { return bits_ & User; }         // the user's own rule
  bool isGroup() const { return bits_ & Group; }       // merged from rules of groups
  bool isDefault() const { return bits_ & Default; }   // no rule: the subject's policy
  bool isDirect() const { return bits_ & Direct; }     // for this very function
  bool isNone() const { return !(bits_ & Full); }
  bool isFull() const { return (bits_ & Full) == Full; }

  // Who may write or create may read, and who may not read may do nothing. A set right is no default any more.
  void setRead(bool on) { on ? Allow(Read) : Clear(Read | Write); }
  void setWrite(bool on) { on ? Allow(Read | Write) : Clear(Write); }
  void setCreate(bool on) { on ? Allow(Create) : Clear(Full); }
  void setFull() { bits_ |= Full; }
  void setNone() { bits_ &= ~Full; }
  void setInherit() { bits_ |= Inherit; }
  void setDefault() { bits_ |= Default; }
  void setDefault(bool allow) { bits_ = allow ? Default | Full : Default; }
  void setDirect() { bits_ |= Direct; }
  void setGroup() { bits_ |= Group; }
  void setUser() { bits_ |= User; }

  /// The function whose rule this is.
  const std::string& source() const { return source_; }
  void setSource(const std::string& func) { source_ = func; }
  /// The groups that had a say.
  const std::string& groups() const { return groups_; }
  void addGroup(const std::string& name);

  AccessRule& operator+=(const AccessRule& other) {
    bits_ |= other.bits_;
    return *this;
  }

  std::string serialize() const;
  void deserialize(const std::string& text);

 private:
  void Allow(std::uint32_t bits) { bits_ = (bits_ | bits) & ~Default; }
  void Clear(std::uint32_t bits) { bits_ &= ~bits; }

  std::uint32_t bits_ = 0;
  std::string source_;
  std::string groups_;
};

/// Where the rights are kept, and what holds for a subject without a rule.
enum AccessPolicy : int {
  PolicyFiles = 0,    // in configuration files; the database isn't asked
  PolicySubject = 1,  // each subject has a policy of its own
  PolicyAllow = 2,
  PolicyDeny = 3  // and all other numbers
};
AccessPolicy GetGlobalAccessPolicy();
void SetGlobalAccessPolicy(AccessPolicy policy);

/// The subject's own rule, else what its groups allow, else its policy.
AccessRule GetFuncAccess(const std::string& subject, const std::string& func);
/// A default rule removes the stored one.
void SetFuncAccess(const std::string& subject, const std::string& func, const AccessRule& rule);

/// Super users may do everything.
bool GetSuperAccess(const std::string& subject);
void SetSuperAccess(const std::string& subject, bool on);

/// The subject's number; empty when it has no record and none is to be made. A group is named without its "#" here and
/// below.
std::string CheckUser(const std::string& name, bool create);
std::string CheckGroup(const std::string& group, bool create);

/// The groups of a subject, with their "#".
StringVector GetGroups(const std::string& subject);

// For modules outside: nothing in this repository calls these.

/// Whether the subject may do what no rule forbids. It can be set only while each subject has a policy of its own.
bool GetAccessPolicy(const std::string& subject);
void SetAccessPolicy(const std::string& user, bool allow);

/// Fields have no rules in the database: everything is allowed.
struct FieldAccessList {
  AccessRule access;
};
void GetFieldAccess(const std::string& user, int level, const std::string& func, FieldAccessList& list);
void SetFieldAccess(const std::string& user, const std::string& func, const std::string& field, const AccessRule& rule);

void GroupAdd(const std::string& group, int level);
void GroupDelete(const std::string& group);
void GroupRename(const std::string& group, const std::string& new_name);
void GroupAddMember(const std::string& group, const std::string& user);
void GroupDropMember(const std::string& group, const std::string& user);

}  // namespace tvo_api::rights
