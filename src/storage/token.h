#pragma once
#include <libaxo/axotypes.h>

#include <string>

namespace backup2 {

/// Where backups are kept, how to get there, and the password of the archives: the one form in which a storage travels
/// between pages, settings and programs. As text it is "path=/var/backup;type=local". The text holds secrets: never log
/// it.
class BackupToken {
 public:
  explicit BackupToken(const std::string& text);

  /// Reads the kept text again, or a new one. What was set since then is lost.
  void Init();
  void Reset(const std::string& text);
  void Erase();

  /// Whether it names a storage at all.
  explicit operator bool() const { return !Type().empty(); }
  /// Empty when there is none.
  std::string GetParam(const std::string& name) const;
  std::string Type() const { return GetParam("type"); }
  bool IsLocal() const { return Type() == "local"; }
  bool IsEncrypted() const { return !GetParam("arch_password").empty(); }
  /// Tells archive passwords apart without showing them; empty without one.
  std::string Hash() const;
  /// Sorted, each parameter once.
  std::string Str() const;
  operator std::string() const { return Str(); }
  /// Whether all parameters of this one are the same there, whatever the archive password.
  bool operator==(const BackupToken& other) const;

  /// An empty value changes nothing. One that would add parameters of its own, or break the line, is refused with
  /// axo_err::Value(name).
  BackupToken& SetParam(const std::string& name, const std::string& value);
  void DropParam(const std::string& name);

 private:
  std::string text_;
  StringMap params_;
};

/// The ending of archives that are written with this token.
std::string GetExtByToken(const BackupToken& token);

/// A private key in one line, as a token carries it, and as ssh reads it.
std::string EscapeKey(std::string text);
std::string UnescapeKey(std::string text);

// For modules outside: nothing in this repository calls these.

/// A local storage lies on no other node: the map stays as it is.
void GetLocalTokenNodes(const BackupToken& token, StringMap& nodes);

}  // namespace backup2
