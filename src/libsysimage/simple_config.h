#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axorpc_ssh.h>
#include <libsysimage/ssh_utils_file.h>

#include <map>
#include <memory>
#include <string>

/// Small settings files with a key, a separator and a value in each line, here or on another machine.
namespace utils {

/// Puts a new file in place of the old one, or of the one that a link leads to; owner and permissions stay.
void ReplaceText(const std::string& path, const std::string& text);

/// One such file, locked for as long as the object lives. Each call reads it again, and a change puts a new file in
/// its place: that one isn't locked. Failures are an axo_err::Error "pkg" with "file_not_exists" or "file_open".
class SimpleConfig {
 public:
  /// Lines that begin with one of the comment characters are left alone. `quote` stands around the values that Set
  /// writes. Throws axo_file::Lock::LockFail when another one has the file for longer than 3 seconds.
  SimpleConfig(const std::string& path, bool create, const std::string& comment, const std::string& separator,
               const std::string& quote);

  bool Exists(const std::string& key) const;
  /// The first line's value without its comment, and without this quote at either end. Empty when there is none.
  std::string Get(const std::string& key, const std::string& quote) const;
  /// Replaces the key's first line, or adds one at the end. With an anchor the line comes behind the first one that
  /// begins with it. Throws axo_err::Value for a text that no line can hold.
  void Set(const std::string& key, const std::string& value, const std::string& anchor);
  /// Removes all lines of the key.
  void Del(const std::string& key);
  std::string Content() const { return axo_file::Read(path_); }

 private:
  friend class Config;
  StringVector Lines() const;
  bool IsComment(const std::string& line) const;
  std::string KeyOf(const std::string& line) const;
  /// What follows the separator in the key's first line.
  std::string RawValue(const std::string& key) const;
  void Replace(const StringVector& lines) const;

  std::string path_, comment_, separator_, quote_;
  axo_file::Lock lock_;
};

class SCBaseField;

/// A file of KEY=VALUE lines as an object with fields:
///
///   struct Settings : utils::Config {
///     Settings() : Config("etc/node.conf") {}
///     utils::SCBaseField port{"port", this, "22"};
///   };
class Config {
 public:
  /// A missing file is made.
  explicit Config(const std::string& path);
  /// Works on a copy, which goes back with the object: see ssh_utils::file::RemoteFile.
  Config(axo_rpc::SSH ssh, const std::string& path);

  /// Gives a field the value that the file has, and writes that line in its plain form.
  void Register(SCBaseField* field);
  /// Writes the file to the log.
  void Dump() const;

 private:
  friend class SCBaseField;
  std::map<std::string, SCBaseField*> fields_;
  std::shared_ptr<ssh_utils::file::RemoteFile> remote_;
  std::shared_ptr<SimpleConfig> file_;  // goes before the copy that it works on
};

/// A value that is written as soon as it is assigned.
class SCBaseField {
 public:
  SCBaseField(const std::string& name, Config* config, const std::string& default_value);
  SCBaseField(const SCBaseField&) = delete;

  std::string name() const { return name_; }
  std::string AsString() const { return value_; }
  operator std::string() const { return value_; }
  bool operator==(const std::string& text) const { return value_ == text; }
  bool operator==(const char* text) const { return value_ == text; }

  SCBaseField& operator=(const std::string& value);
  SCBaseField& operator=(const char* value) { return *this = std::string(value); }
  SCBaseField& operator=(const SCBaseField& other) { return *this = other.value_; }
  /// Removes the key; the value is the default again.
  SCBaseField& Del();

 private:
  friend class Config;
  bool set_ = false;  // the file has the key
  Config* config_;
  std::string name_, value_, default_value_;
};

}  // namespace utils
