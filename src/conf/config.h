#pragma once
#include <conf/cf.h>
#include <conf/dataset.h>
#include <conf/kinds.h>
#include <libaxo/axofile_safe.h>

#include <cstdint>
#include <memory>
#include <string>
#include <typeindex>
#include <utility>
#include <vector>

/// Configuration files of this and other programs, read and changed in place. A class describes one kind of file:
///
///   struct HostsFile : AxoCachedConfig<HostsFile> {
///     HostsFile() : AxoCachedConfig({.marks = "", .comments = {{"#", "\n"}}}) { Add<HostEnt>(); }
///   };
///
/// All threads share what was read of a file, and it is read again when it has changed. Two programs that change a file
/// at once both succeed.

/// How a comment begins and ends. Some programs know one only where a word or a line begins, and else take its sign for
/// a part of the value.
struct ConfComment {
  enum Place { Anywhere, AtWord, AtLine };
  std::string begin, end;
  Place place = Anywhere;
};

/// How a kind of file is cut into words.
struct ConfRules {
  std::string blanks = " \t\r";  // part words; a line end always does
  std::string marks;             // are words by themselves
  std::string quotes;            // around a word with blanks in it
  bool keep_quotes = false;      // they belong to the value
  std::vector<ConfComment> comments = {{"#", "\n"}};
  bool joined_lines = false;  // one that ends with "\" goes on in the next
  bool any_case = false;      // the names of lines and fields may be written in any way
  // How words begin that open and close a section, such as "<IfModule". Records in a section that no kind takes are
  // read as if it weren't there, but new ones don't go into it.
  std::pair<std::string, std::string> sections;

  axo_file::Attrs new_file{0600};  // what a file gets that the panel makes
};

/// The rules of a UnixDataSet.
ConfRules UnixConfParams();

/// Why AfterSave is called: at the end of a request that changed the file, or because of ConfRef::Save.
enum class SaveReason { Ordinary = 0, Asked = 2 };

class BaseCachedConfig;

/// One file. Copies stand for the same one.
class ConfRef {
 public:
  /// The records of a kind that the file's class has added.
  template <class Set>
  Cursor<Set> Get() const {
    return Cursor<Set>(static_cast<Set*>(GetSet(typeid(Set))));
  }

  std::string FileName() const;
  /// Stands for what the file holds now: the same pointer as long as nothing has changed.
  std::shared_ptr<const void> Content() const;
  /// Counts what this process does to any files: as long as the number stays, only other programs can have changed one.
  static std::uint64_t Changes();

  /// Says that the file is complete: its class does now what it does after a change, and an error there reaches the
  /// caller. Otherwise that happens when the request has succeeded.
  void Save() const;
  /// Takes back at once what this thread has changed since it last saved the file, or what it saved last.
  void Rollback() const;
  /// Forgets what was read.
  void Drop() const;

 private:
  friend class BaseCachedConfig;
  friend class ConfDataSet;
  friend class conf::File;
  explicit ConfRef(std::shared_ptr<conf::File> file) : file_(std::move(file)) {}
  ConfDataSet* GetSet(std::type_index type) const;

  std::shared_ptr<conf::File> file_;
};

class BaseCachedConfig {
 public:
  virtual ~BaseCachedConfig();
  BaseCachedConfig(const BaseCachedConfig&) = delete;
  BaseCachedConfig& operator=(const BaseCachedConfig&) = delete;

  /// Runs after the file was changed, in the thread that did it.
  virtual void AfterSave(const ConfRef&, SaveReason) {}

  /// Adds a kind of records. A word that begins a record goes to the first kind that takes it.
  template <class Set>
  void Add() {
    AddKind(typeid(Set), [] { return static_cast<ConfDataSet*>(new Set); });
  }
  /// Has all files read again: a kind takes other records than before.
  void Changed();

  /// A file by its path; or below a folder that a user writes to, where no link is followed. With `create` a missing
  /// file reads as an empty one and is made by the first change; else reading it throws axo_file::Fail.
  ConfRef Open(const std::string& path, bool create);
  ConfRef Open(const axo_file::safe::Folder& folder, const std::string& path, bool create);

 protected:
  explicit BaseCachedConfig(const ConfRules& rules = {});

 private:
  friend class conf::File;
  void AddKind(std::type_index type, ConfDataSet* (*make)());
  struct Data;
  std::unique_ptr<Data> data_;
};

/// The base of a class of files. There is one object of it, made when it is first needed.
template <class T>
class AxoCachedConfig : public BaseCachedConfig {
 public:
  static T& Instance() {
    static T& instance = *new T;  // files may be closed after all other objects are gone
    return instance;
  }
  static ConfRef Config(const std::string& path, bool create) { return Instance().Open(path, create); }
  static ConfRef Config(const axo_file::safe::Folder& folder, const std::string& path, bool create) {
    return Instance().Open(folder, path, create);
  }
  template <class Set>
  static Cursor<Set> Get(const std::string& path, bool create) {
    return Config(path, create).template Get<Set>();
  }

 protected:
  using BaseCachedConfig::BaseCachedConfig;
};
