/*
 * Keeps a place among the records of a parsed file, together with values that have been set but
 * not yet written. Fields reach both through their set: reading takes an unwritten value before
 * the one in the file, and setting stores it in changes_ until a Post. A set without parent holds
 * the document; a nested one finds its records in the parent's current record, so it depends on
 * where the parent stands. Moving goes through Stand, which also drops unwritten values and resets
 * the nested sets.
 */
#include <conf/change.h>
#include <conf/file.h>
#include <libaxo/axoerr.h>

#include <algorithm>

using conf::Record;

std::string RecordPtr::Get(size_t field) const {
  return record_->values().at(field).text;
}

// Fields.

namespace dd {

// The index is the place in order of construction: the third field declared in a set gets 2 and
// reads values()[2]. Reordering the members therefore changes which value each one means.
Field::Field(ConfDataSet* set, const std::string& name, Check check)
    : set_(set), index_(set->fields_.size()), name_(name), check_(check) {
  set->fields_.push_back(this);
}

std::string Field::Str() const {
  return set_->Value(index_);
}

void Field::Set(const std::string& value) {
  axo_err::Assert(set_->state_ == ConfDataSet::AtRecord || set_->state_ == ConfDataSet::NewRecord,
                  "set a field without a record");
  // The check may rewrite this copy, while an error still names the value as the caller gave it.
  std::string good = value;
  // No program reads on behind a zero byte.
  if ((check_ && !check_(good)) || good.find('\0') != std::string::npos) throw axo_err::Value(name_, value);
  set_->changes_[index_] = good;
}

bool Field::Locate(const std::string& value) {
  set_->Refresh();
  return set_->Seek(0, [&](const Record& record) { return record.values()[index_].text == value; });
}

bool Field::LocateNext(const std::string& value) {
  // From record 4 the search begins at 5. In the other states it begins at index_ itself, which
  // Stand sets to 0 for a new record or none.
  const size_t from = set_->index_ + (set_->state_ == ConfDataSet::AtRecord);
  return set_->Seek(from, [&](const Record& record) { return record.values()[index_].text == value; });
}

StringVector ArrayField::List() const {
  return str::Split<StringVector>(Str(), std::string(1, separator_));
}

bool ArrayField::Has(const std::string& element) const {
  const StringVector elements = List();
  return std::find(elements.begin(), elements.end(), element) != elements.end();
}

void ArrayField::Append(const std::string& element) {
  Set(str::Append(Str(), element, std::string(1, separator_)));
}

void ArrayField::Delete(const std::string& element) {
  std::string rest = Str(), kept;
  while (!rest.empty()) {
    const std::string piece = str::GetWord(rest, separator_);
    // Trimmed just to compare; the pieces that stay keep their blanks.
    if (str::Trim(piece) != element) kept = str::Append(kept, piece, std::string(1, separator_));
  }
  Set(str::Trim(kept));
}

ArrayField& ArrayField::operator=(const StringVector& elements) {
  Set(str::Join(elements, std::string(1, separator_)));
  return *this;
}

}  // namespace dd

// Sets.

ConfDataSet::ConfDataSet(ConfDataSet* parent) : parent_(parent) {
  if (!parent) return;
  // List uses this number to pick the set's records out of the parent's record, so the nested sets
  // must be constructed in the order in which their records are stored.
  slot_ = parent->slaves_.size();
  parent->slaves_.push_back(this);
}

ConfDataSet::~ConfDataSet() = default;

const ConfDataSet& ConfDataSet::Root() const {
  return parent_ ? parent_->Root() : *this;
}

ConfRef ConfDataSet::File() const {
  return ConfRef(Root().file_);
}

const ConfDataSet::Records* ConfDataSet::List() const {
  if (!parent_) return document_ ? &document_->records[slot_] : nullptr;
  const Record* const around = parent_->Current();
  return around ? &around->slaves()[slot_] : nullptr;
}

// Null for a record that is only begun, so sets nested in it have no list either.
const Record* ConfDataSet::Current() const {
  return state_ == AtRecord ? &(*List())[index_] : nullptr;
}

std::string ConfDataSet::Value(size_t field) const {
  // changes_ is empty until the first Stand. An erased field holds an empty string here, which
  // differs from no entry and hides the value in the file.
  if (field < changes_.size() && changes_[field]) return *changes_[field];
  const Record* const record = Current();
  return record ? record->values()[field].text : "";
}

std::string ConfDataSet::Key() const {
  const Record* const record = Current();
  return record ? record->key() : Value(0);
}

// A nested set keeps what its root has read. index_ still counts in the old document afterwards,
// so a Seek has to follow.
void ConfDataSet::Refresh() {
  if (!parent_) document_ = file_->Read();
}

void ConfDataSet::Stand(State state, size_t index) {
  state_ = state;
  index_ = index;
  changes_.assign(fields_.size(), {});
  // Their indexes counted inside the record that is being left.
  for (ConfDataSet* slave : slaves_) slave->Stand(Nowhere, 0);
}

bool ConfDataSet::Seek(size_t from, const std::function<bool(const Record&)>& wanted) {
  const Records* const list = List();
  for (size_t i = from; list && i < list->size(); ++i) {
    if (!wanted((*list)[i])) continue;
    Stand(AtRecord, i);
    return true;
  }
  Stand(Nowhere, 0);
  return false;
}

bool ConfDataSet::First() {
  Refresh();
  return Seek(0, [](const Record&) { return true; });
}

bool ConfDataSet::Next() {
  // Nowhere has index 0, so without this test a call after the end would start again at the first
  // record.
  if (state_ != AtRecord && state_ != BeforeRecord) return false;
  return Seek(index_ + (state_ == AtRecord), [](const Record&) { return true; });
}

bool ConfDataSet::Eof() const {
  return state_ == Nowhere;
}

bool ConfDataSet::Find(const std::string& key) {
  Refresh();
  const auto wanted = [&](const Record& record) { return record.key() == key; };
  if (!Seek(0, wanted)) return false;
  if (LastCounts()) {
    const Records& list = *List();
    const auto last = std::find_if(list.rbegin(), list.rend(), wanted);
    // Turns a reverse position into an index: with 6 records and the last match at index 4, rend -
    // last is 5, and less 1 gives 4. Seek has found a match already, so last can't be rend.
    Stand(AtRecord, list.rend() - last - 1);
  }
  return true;
}

void ConfDataSet::Assert(const std::string& key) {
  if (!Find(key)) throw axo_err::Missed(RsName(), key);
}

void ConfDataSet::New() {
  Stand(NewRecord, 0);
}

bool ConfDataSet::Create(const std::string& key) {
  if (Find(key)) return false;
  AppendRecord(key);
  return true;
}

void ConfDataSet::AppendRecord(const std::string& key) {
  // Has to come first, as Set refuses to work without a record.
  New();
  fields_.at(0)->Set(key);
}

void ConfDataSet::Post(const std::string& after) {
  conf::Change(*this).Post(after);
}

void ConfDataSet::Post(ConfDataSet& before) {
  conf::Change(*this).PostBefore(before);
}

void ConfDataSet::Delete() {
  // Such a record exists in changes_ alone, and Stand clears that.
  if (state_ == NewRecord) return Stand(Nowhere, 0);
  conf::Change(*this).Delete();
}

void ConfDataSet::DeleteAll() {
  while (First()) Delete();
}

std::string ConfDataSet::RawRead() const {
  const Record* const record = Current();
  // Places count from the start of the whole file, for nested records too, hence the root's text.
  // Unwritten values don't show in it.
  return record ? Root().document_->text.substr(record->begin, record->end - record->begin) : "";
}

void ConfDataSet::InsertRaw(const std::string& text) {
  New();
  conf::Change(*this).Insert(text);
}

// Goes on at the same record after others have changed the file, or nowhere when they have removed it.
void ConfDataSet::Follow(const Records* before, const Records* now) {
  const Record* const record = state_ == AtRecord ? &(*before)[index_] : nullptr;
  const Record* found = nullptr;
  if (record) {
    const auto same = [&](const Record& other) { return other.key() == record->key(); };
    // Of several with one key it is the one in the same place among them.
    auto left = std::count_if(before->begin(), before->begin() + static_cast<long>(index_), same);
    // For the second record with a key, left starts at 1: the first match lowers it to 0 and is
    // passed over, the next one is taken. With fewer matches than that the set ends up nowhere.
    for (size_t i = 0; now && i < now->size() && !found; ++i) {
      if (!same((*now)[i]) || left-- > 0) continue;
      found = &(*now)[i];
      index_ = i;
    }
    if (!found) state_ = Nowhere;
  } else if (state_ == BeforeRecord) {
    // With index 5 and 3 records now it becomes 3, where Next finds nothing.
    index_ = std::min(index_, now ? now->size() : 0);
  }
  for (ConfDataSet* slave : slaves_) {
    // The first list is null when this set wasn't at a record. A nested set can't be at one then,
    // so it doesn't look into that list.
    slave->Follow(record ? &record->slaves()[slave->slot_] : nullptr, found ? &found->slaves()[slave->slot_] : nullptr);
  }
}
