#pragma once
#include <libaxo/axotypes.h>

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// The records of a configuration file: sets of them, one for each kind of line or block.
///
///   auto groups = axo_cf::AxoConf::Get<axo_cf::Group>("etc/panvera.conf", true);
///   for (groups->First(); !groups->Eof(); groups->Next()) Show(groups->Name.Str());
///   if (groups->Create("7")) groups->Name.Set("Sales");
///   groups->Post();
///
/// A set stands at one record. It belongs to one thread; others get sets of their own, and all see the same file.

namespace conf {
struct Record;
struct Document;
class File;
class Change;
}  // namespace conf

class Cf;
class ConfDataSet;
class ConfRef;

namespace dd {

/// Says whether a value is good, and may rewrite it.
using Check = bool (*)(std::string& value);

/// One value of the records of a set. It is a member of the set's class; the first one is the record's key.
class Field {
 public:
  Field(ConfDataSet* set, const std::string& name, Check check = nullptr);
  Field(const Field&) = delete;
  Field& operator=(const Field&) = delete;

  const std::string& name() const { return name_; }
  size_t index() const { return index_; }

  /// Empty when the record doesn't have it.
  std::string Str() const;
  /// Holds for this set; Post brings it to the file. Throws axo_err::Value when the check refuses it.
  void Set(const std::string& value);
  void Erase() { Set(""); }

  /// Makes the first record with this value current, or the next one. False when there is none.
  bool Locate(const std::string& value);
  bool LocateNext(const std::string& value);

 private:
  ConfDataSet* set_;
  size_t index_;
  std::string name_;
  Check check_;
};

/// A list in one value. What is between its elements stays as it is written.
class ArrayField : public Field {
 public:
  ArrayField(ConfDataSet* set, const std::string& name, char separator) : Field(set, name), separator_(separator) {}

  StringVector List() const;
  size_t Size() const { return List().size(); }
  std::string operator[](size_t i) const { return List().at(i); }
  bool Has(const std::string& element) const;
  /// Adds it at the end, even when it is there.
  void Append(const std::string& element);
  /// Takes out every such element.
  void Delete(const std::string& element);
  ArrayField& operator=(const StringVector& elements);

 private:
  char separator_;
};

}  // namespace dd

/// A record as it stands in the file, for KeyVal.
class RecordPtr {
 public:
  explicit RecordPtr(const conf::Record& record) : record_(&record) {}
  std::string Get(size_t field) const;

 private:
  const conf::Record* record_;
};

/// What all kinds of records have in common. kinds.h has the usual ones; a class of its own says how its records are
/// read (Parse) and how new ones are written (NewRecordTemplate, FieldPrefix, FieldSuffix).
///
/// A set that is a member of another one and names it as its parent holds the records inside the parent's current one.
class ConfDataSet {
 public:
  virtual ~ConfDataSet();
  ConfDataSet(const ConfDataSet&) = delete;
  ConfDataSet& operator=(const ConfDataSet&) = delete;

  // Walking, in the order of the file. First and Find see the file as it is now, Next goes on in what they saw.

  bool First();
  bool Next();
  bool Eof() const;
  /// False when there is no such record; the set then stands nowhere.
  bool Find(const std::string& key);
  /// Throws axo_err::Missed.
  void Assert(const std::string& key);

  // Changing. Post and Delete change the file before they return, and nothing in it but this record; a failed request
  // takes that back. What others changed meanwhile stays. A value that would not read back as itself is refused with
  // axo_err::Value, and the file is as it was.

  /// Begins a record.
  void New();
  /// Makes the record current, or begins one with that key; true when it is new.
  virtual bool Create(const std::string& key);
  /// Begins one with that key though others may have it.
  void AppendRecord(const std::string& key);
  /// Writes the current record. A new one comes last in its set, or after the record with that key.
  void Post(const std::string& after = {});
  /// Puts a new one before the other set's current record.
  void Post(ConfDataSet& before);
  /// Next then leads to the record that followed. One that isn't in the file yet is forgotten.
  void Delete();
  void DeleteAll();

  /// The current record's text.
  std::string RawRead() const;
  /// Adds a record of that text, which must be one of this set.
  void InsertRaw(const std::string& text);

  /// The file of this set.
  ConfRef File() const;

 protected:
  explicit ConfDataSet(ConfDataSet* parent = nullptr);

  /// Reads a record that begins at the current word; false when none does. Everything that it needs is in `cf`, for
  /// the set itself has no records then.
  virtual bool Parse(Cf& cf) const = 0;
  /// The text of a new record, with __NAME__ where a field's value belongs.
  virtual std::string NewRecordTemplate() const = 0;
  /// What stands around the value of a field that gets a line of its own.
  virtual std::string FieldPrefix(const std::string& name) const { return "\t" + name + " "; }
  virtual std::string FieldSuffix(const std::string&) const { return "\n"; }
  /// By what records are found. Asked once, when the record is read.
  virtual std::string KeyVal(const RecordPtr& record) const { return record.Get(0); }
  /// Whether the last one of several records with the same key counts, and is found.
  virtual bool LastCounts() const { return false; }
  /// What a record is called in errors.
  virtual std::string RsName() const { return "unknown"; }

  const std::vector<dd::Field*>& fields() const { return fields_; }

 private:
  friend class dd::Field;
  friend class Cf;
  friend class ConfRef;
  friend class conf::Change;
  using Records = std::vector<conf::Record>;
  using Document = std::shared_ptr<const conf::Document>;
  enum State { Nowhere, AtRecord, NewRecord, BeforeRecord };

  const ConfDataSet& Root() const;
  const Records* List() const;
  const conf::Record* Current() const;
  std::string Value(size_t field) const;
  std::string Key() const;
  void Refresh();
  void Stand(State state, size_t index);
  bool Seek(size_t from, const std::function<bool(const conf::Record&)>& wanted);
  void Follow(const Records* before, const Records* now);

  ConfDataSet* const parent_;
  size_t slot_ = 0;  // which of the parent's sets, or of the file's kinds, it is
  std::vector<dd::Field*> fields_;
  std::vector<ConfDataSet*> slaves_;

  std::shared_ptr<conf::File> file_;  // only a set without parent has one
  Document document_;
  State state_ = Nowhere;
  size_t index_ = 0;
  std::vector<std::optional<std::string>> changes_;  // values that are not in the file yet
};

/// A kind of records that stand in the file itself, not inside another record.
class HeadDataSet : public ConfDataSet {
 protected:
  HeadDataSet() : ConfDataSet(nullptr) {}
};

/// How others hold a set.
template <class Set>
using Cursor = std::unique_ptr<Set>;
