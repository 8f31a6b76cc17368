#include <conf/change.h>
#include <libaxo/axoerr.h>

#include <algorithm>

namespace conf {
namespace {

bool Same(const Record& a, const Record& b);

bool SameLists(const Records& a, const Records& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), Same);
}

bool SameValues(const Record& a, const Record& b) {
  return std::equal(a.values().begin(), a.values().end(), b.values().begin(), b.values().end(),
                    [](const Value& x, const Value& y) { return x.text == y.text; });
}

bool SameSlaves(const Record& a, const Record& b) {
  return std::equal(a.slaves().begin(), a.slaves().end(), b.slaves().begin(), b.slaves().end(), SameLists);
}

bool Same(const Record& a, const Record& b) {
  return a.content == b.content || (SameValues(a, b) && SameSlaves(a, b));
}

}  // namespace

Change::Change(ConfDataSet& set)
    : set_(set),
      root_(const_cast<ConfDataSet&>(set.Root())),
      file_(root_.file_),
      lock_(file_->place()),
      now_(file_->Read()) {
  const bool had_record = set.state_ == ConfDataSet::AtRecord;
  const std::string key = set.Key();
  if (root_.document_ && root_.document_ != now_) {
    const auto before = root_.document_;
    root_.document_ = now_;
    root_.Follow(&before->records[root_.slot_], &now_->records[root_.slot_]);
  }
  root_.document_ = now_;
  if (!set.List() || (had_record && set.state_ == ConfDataSet::Nowhere)) throw axo_err::Missed(set.RsName(), key);
  axo_err::Assert(set.state_ == ConfDataSet::AtRecord || set.state_ == ConfDataSet::NewRecord,
                  "change a file without a record");
}

// Texts.

std::string Change::Apply(const std::string& text, const Splices& splices) {
  size_t room = text.size();
  for (const Splice& splice : splices) room += splice.text.size();
  std::string result;
  result.reserve(room);
  size_t at = 0;
  for (const Splice& splice : splices) {
    result.append(text, at, splice.begin - at).append(splice.text);
    at = splice.end;
  }
  return result.append(text, at);
}

// Puts the values into a text where their names stand. Quotes that don't help there are taken away.
std::string Change::Fill(const std::string& text, const Quoted& quoted) const {
  const std::string quote = now_->format->quotes.substr(0, 1);
  StringMap values;
  for (const dd::Field* field : set_.fields_) {
    const std::string place = "__" + field->name() + "__";
    const bool change = quoted[field->index()];
    values[place] = change ? quote + field->Str() + quote : field->Str();
    if (change) values[quote + place + quote] = field->Str();
  }
  return str::Replace(text, values);
}

std::string Change::Line(const dd::Field& field, const Quoted& quoted) const {
  const std::string& name = field.name();
  return Fill(set_.FieldPrefix(name) + "__" + name + "__" + set_.FieldSuffix(name), quoted);
}

// The changed values in the text of their record, in the order of the text.
Change::Splices Change::Rewrite(const Record& record, const Quoted& quoted) const {
  Splices splices;
  std::string lines;
  for (const dd::Field* field : set_.fields_) {
    const Value& old = record.values()[field->index()];
    const std::string value = field->Str();
    if (value == old.text) continue;
    if (!old.IsHere()) {
      lines += Line(*field, quoted);
    } else if (value.empty() && old.line != None) {
      splices.push_back({old.line, old.line_end, ""});
    } else if (old.quoted && quoted[field->index()]) {
      splices.push_back({old.begin - 1, old.end + 1, value});
    } else {
      splices.push_back(
          {old.begin, old.end, (old.text.empty() ? old.before : "") + Fill("__" + field->name() + "__", quoted)});
    }
  }
  for (Splice& splice : splices) {
    splice.begin += record.begin;
    splice.end += record.begin;
  }
  const bool in_line = record.insert > 0 && now_->text[record.insert - 1] != '\n';
  if (!lines.empty()) splices.push_back({record.insert, record.insert, (in_line ? "\n" : "") + lines});
  std::stable_sort(splices.begin(), splices.end(), [](auto& a, auto& b) { return a.begin < b.begin; });
  return splices;
}

// Changes.

void Change::Post(const std::string& after) {
  if (set_.state_ != ConfDataSet::NewRecord) {
    Require(Write(Changed, set_.index_, [this](const Quoted& quoted) { return Rewrite(*set_.Current(), quoted); }));
    return;
  }
  const auto text = [this](const Quoted& quoted) { return Fill(set_.NewRecordTemplate(), quoted); };
  // At the end of some files it would belong to the last section.
  Require(Add(PlaceAfter(after), text) || (!set_.parent_ && set_.List()->empty() && Add(FirstRecord(), text)));
}

void Change::PostBefore(ConfDataSet& other) {
  if (set_.state_ != ConfDataSet::NewRecord) return Post("");
  // The other set must see the same text.
  const std::string key = other.Key();
  const_cast<ConfDataSet&>(other.Root()).document_ = now_;
  other.Seek(0, [&](const Record& record) { return record.key() == key; });
  const Record* const next = other.Current();
  Require(Add(next ? next->begin : PlaceAfter(""),
              [this](const Quoted& quoted) { return Fill(set_.NewRecordTemplate(), quoted); }));
}

void Change::Insert(const std::string& text) {
  Require(Add(PlaceAfter(""), [&](const Quoted&) { return text; }));
}

void Change::Delete() {
  const Record& record = *set_.Current();
  Require(Write(Removed, set_.index_, [&](const Quoted&) { return Splices{{record.begin, record.end, ""}}; }));
}

// Names the value that the file can't hold.
void Change::Require(bool good) const {
  if (good) return;
  if (refused_.empty()) throw axo_err::Value(set_.RsName(), set_.Key());
  const auto has_lines = [&](size_t field) { return set_.changes_[field]->find('\n') != std::string::npos; };
  const auto bad = std::find_if(refused_.begin(), refused_.end(), has_lines);
  const size_t field = bad == refused_.end() ? refused_[0] : *bad;
  throw axo_err::Value(set_.fields_[field]->name(), *set_.changes_[field]);
}

size_t Change::FirstRecord() const {
  size_t first = now_->text.size();
  for (const auto& list : now_->records) {
    if (!list.empty()) first = std::min(first, list[0].begin);
  }
  return first;
}

size_t Change::PlaceAfter(const std::string& key) const {
  const Records& list = *set_.List();
  const auto found =
      std::find_if(list.begin(), list.end(), [&](const Record& record) { return !key.empty() && record.key() == key; });
  if (found != list.end()) return found->end;
  if (set_.parent_) return set_.parent_->Current()->insert;
  const auto last = std::find_if(list.rbegin(), list.rend(), [](const Record& record) { return !record.in_section; });
  return last == list.rend() ? now_->text.size() : last->end;
}

bool Change::Add(size_t place, const std::function<std::string(const Quoted&)>& text) {
  const Records& list = *set_.List();
  const auto index = std::count_if(list.begin(), list.end(), [&](auto& record) { return record.begin < place; });
  const bool in_line = place > 0 && now_->text[place - 1] != '\n';
  return Write(Added, index, [&](const Quoted& quoted) {
    std::string added = text(quoted);
    if (!added.ends_with('\n')) added += '\n';
    // Fields that the template doesn't have get their lines.
    if (const auto record = Document::ReadRecord(*now_->format, set_, added)) {
      std::string lines;
      for (const dd::Field* field : set_.fields_) {
        const bool missing = !record->values()[field->index()].IsHere() && !field->Str().empty();
        if (missing) lines += Line(*field, quoted);
      }
      added.insert(record->insert, lines);
    }
    return Splices{{place, place, (in_line ? "\n" : "") + added}};
  });
}

// False when the text would not say what it should, with the fields that may be to blame.
bool Change::Write(What what, size_t index, const std::function<Splices(const Quoted&)>& edit) {
  std::vector<size_t> changed;
  for (size_t field = 0; field < set_.changes_.size(); ++field) {
    if (set_.changes_[field] && what != Removed) changed.push_back(field);
  }
  for (Quoted quoted(set_.fields_.size());;) {
    std::string text = Apply(now_->text, edit(quoted));
    if (text == now_->text) break;
    const auto next = std::make_shared<Document>(*now_, std::move(text));
    refused_ = changed;
    const Records* const list = FindList(*next, what, index);
    if (list) {
      std::erase_if(refused_,
                    [&](size_t field) { return (*list)[index].values()[field].text == *set_.changes_[field]; });
      if (refused_.empty()) {
        file_->Write(*now_, next);
        root_.document_ = next;
        break;
      }
    }
    // Quotes may help.
    const bool tried = std::all_of(refused_.begin(), refused_.end(), [&](size_t field) { return quoted[field]; });
    if (tried || now_->format->quotes.empty()) return false;
    for (size_t field : refused_) quoted[field] = true;
  }
  if (what == Changed) {
    set_.changes_.assign(set_.fields_.size(), {});
  } else {
    set_.Stand(what == Added ? ConfDataSet::AtRecord : ConfDataSet::BeforeRecord, index);
  }
  return true;
}

// The set's records in the next text, if all others there are the same as now.
const Records* Change::FindList(const Document& next, What what, size_t index) const {
  std::vector<const ConfDataSet*> way;  // the sets in which it lies, and itself
  for (const ConfDataSet* set = &set_; set; set = set->parent_) way.insert(way.begin(), set);
  const std::vector<Records>* before = &now_->records;
  const std::vector<Records>* now = &next.records;
  for (const ConfDataSet* set : way) {
    for (size_t slot = 0; slot < before->size(); ++slot) {
      if (slot != set->slot_ && !SameLists((*before)[slot], (*now)[slot])) return nullptr;
    }
    const Records &a = (*before)[set->slot_], &b = (*now)[set->slot_];
    const bool last = set == &set_;
    const size_t at = last ? index : set->index_;
    const size_t gone = !last || what != Added, added = !last || what != Removed;
    if (a.size() + added != b.size() + gone) return nullptr;
    if (!std::equal(a.begin(), a.begin() + at, b.begin(), Same)) return nullptr;
    if (!std::equal(a.begin() + at + gone, a.end(), b.begin() + at + added, Same)) return nullptr;
    if (last) return what != Changed || SameSlaves(a[at], b[at]) ? &b : nullptr;
    if (!SameValues(a[at], b[at])) return nullptr;
    before = &a[at].slaves();
    now = &b[at].slaves();
  }
  return nullptr;
}

}  // namespace conf
