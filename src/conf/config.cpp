#include <conf/file.h>
#include <libaxo/axoerr.h>

#include <map>

struct BaseCachedConfig::Data {
  const axo_file::Attrs new_file;
  axo_thread::SafeLock lock;  // guards the rest
  std::shared_ptr<const conf::Format> format;
  std::map<std::string, std::shared_ptr<conf::File>> files;
  std::time_t swept = 0;
};

namespace {

constexpr std::time_t KeepIdle = 900;  // seconds

class PlacedComment : public axo_token::Comment {
 public:
  explicit PlacedComment(const ConfComment& comment)
      : Comment(comment.begin, comment.end, comment.end != "\n"), place_(comment.place) {}
  void Locate(axo_token::TokenizerBuffer& buffer) const override {
    const bool belongs =
        place_ == ConfComment::AtLine ? buffer.InText() : place_ == ConfComment::AtWord && buffer.InWord();
    if (!belongs) Comment::Locate(buffer);
  }

 private:
  ConfComment::Place place_;
};

// The sign that joins a line with the next one is nobody's word.
class LineJoint : public axo_token::Rule {
 public:
  LineJoint() : Rule("\\") {}
  void Locate(axo_token::TokenizerBuffer& buffer) const override {
    if (buffer.Text().size() < 2) buffer.ReadSome();
    if (buffer.Text().starts_with("\\\n")) buffer.AddToken(1, axo_token::Token::ttDelimiter);
  }
};

std::shared_ptr<axo_token::Params> MakeRules(const ConfRules& rules) {
  using namespace axo_token;
  auto params = std::make_shared<Params>();
  params->Add(new CharToken(rules.blanks + "\n", Token::ttDelimiter));
  if (!rules.marks.empty()) params->Add(new CharToken(rules.marks, Token::ttText));
  if (rules.joined_lines) params->Add(new LineJoint);
  for (const auto& comment : rules.comments) params->Add(new PlacedComment(comment));
  for (char quote : rules.quotes) params->Add(new Quotes(quote, true, true, rules.keep_quotes, rules.joined_lines));
  return params;
}

}  // namespace

ConfRules UnixConfParams() {
  return {.blanks = "", .comments = {}};
}

BaseCachedConfig::BaseCachedConfig(const ConfRules& rules) : data_(new Data{.new_file = rules.new_file}) {
  data_->format = std::make_shared<conf::Format>(conf::Format{MakeRules(rules),
                                                              rules.marks,
                                                              rules.keep_quotes ? "" : rules.quotes,
                                                              rules.sections,
                                                              rules.joined_lines,
                                                              rules.any_case,
                                                              {}});
}

BaseCachedConfig::~BaseCachedConfig() = default;

void BaseCachedConfig::AddKind(std::type_index type, ConfDataSet* (*make)()) {
  const axo_thread::SafeSection section(data_->lock);
  auto format = std::make_shared<conf::Format>(*data_->format);
  format->kinds.push_back({type, std::shared_ptr<const ConfDataSet>(make()), make});
  data_->format = format;
}

void BaseCachedConfig::Changed() {
  const axo_thread::SafeSection section(data_->lock);
  data_->format = std::make_shared<conf::Format>(*data_->format);
}

ConfRef BaseCachedConfig::Open(const std::string& path, bool create) {
  return Open({}, path, create);
}

ConfRef BaseCachedConfig::Open(const axo_file::safe::Folder& folder, const std::string& path, bool create) {
  conf::Place place(folder, path);
  if (!create && place.Look().IsMissing()) throw axo_file::Fail("open_r", path);
  const std::string key = folder ? place.RealPath() : path;

  const axo_thread::SafeSection section(data_->lock);
  const std::time_t now = time(nullptr);
  // A user can have any number of large files, so his aren't kept.
  if (folder || now - data_->swept > KeepIdle / 10) {
    data_->swept = now;
    std::erase_if(data_->files, [&](const auto& item) {
      const std::time_t used = item.second.use_count() == 1 ? item.second->Used() : 0;
      return used && (item.second->place().IsUsers() || now - used > KeepIdle);
    });
  }
  auto& file = data_->files[key];
  // A user who was deleted and comes back has new folders, with the old names.
  if (!file || (folder && !file->place().IsAt(key))) file = std::make_shared<conf::File>(*this, place);
  return ConfRef(file);
}

// What files ask their class.

namespace conf {

std::shared_ptr<const Format> File::format() const {
  const axo_thread::SafeSection section(owner_.data_->lock);
  return owner_.data_->format;
}

const axo_file::Attrs& File::new_file() const {
  return owner_.data_->new_file;
}

}  // namespace conf

// References.

std::string ConfRef::FileName() const {
  return file_->place().path();
}
std::shared_ptr<const void> ConfRef::Content() const {
  return file_->Read();
}
void ConfRef::Save() const {
  file_->Save();
}
void ConfRef::Rollback() const {
  file_->Rollback();
}
void ConfRef::Drop() const {
  file_->Drop();
}

ConfDataSet* ConfRef::GetSet(std::type_index type) const {
  const auto format = file_->format();
  for (size_t i = 0; i < format->kinds.size(); ++i) {
    if (format->kinds[i].type != type) continue;
    ConfDataSet* const set = format->kinds[i].make();
    set->file_ = file_;
    set->slot_ = i;
    set->Stand(ConfDataSet::Nowhere, 0);
    return set;
  }
  axo_err::Fault(std::string("no such records in this kind of file: ") + type.name());
}
