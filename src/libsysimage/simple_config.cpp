#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libsysimage/simple_config.h>
#include <libsysimage/str_utils.h>

#include <algorithm>

static axo_log::Module logger("utils", "core");

namespace utils {

void ReplaceText(const std::string& path, const std::string& text) {
  const axo_file::Attrs attrs = axo_file::Info(path).GetAttrs();
  axo_file::Replace(axo_file::RealPath(path), text, &attrs);
}

SimpleConfig::SimpleConfig(const std::string& path, bool create, const std::string& comment,
                           const std::string& separator, const std::string& quote)
    : path_(path), comment_(comment), separator_(separator), quote_(quote) {
  if (!axo_file::Exists(path_)) {
    if (!create) throw axo_err::Error("pkg", "file_not_exists", path_);
    axo_file::Write(path_, "");
  }
  lock_.DoLockWithTimeout(path_, true, 3, 1);
}

StringVector SimpleConfig::Lines() const {
  try {
    return str::Lines(Content());
  } catch (const axo_file::Fail&) {
    throw axo_err::Error("pkg", "file_open", path_);
  }
}

bool SimpleConfig::IsComment(const std::string& line) const {
  return !line.empty() && comment_.find(line[0]) != std::string::npos;
}

std::string SimpleConfig::KeyOf(const std::string& line) const {
  return str::Trim(str::CGetWord(line, separator_));
}

bool SimpleConfig::Exists(const std::string& key) const {
  for (const auto& line : Lines())
    if (KeyOf(line) == key) return true;
  return false;
}

std::string SimpleConfig::RawValue(const std::string& key) const {
  for (std::string line : Lines()) {
    if (line.empty() || IsComment(line) || KeyOf(line) != key) continue;
    str::GetWord(line, separator_);
    return line;
  }
  return {};
}

std::string SimpleConfig::Get(const std::string& key, const std::string& quote) const {
  std::string value = RawValue(key);
  str::inpl::Trim(value.erase(std::min(value.find_first_of(comment_), value.size())));
  if (value.empty() || quote.empty()) return value;
  if (value.starts_with(quote)) value.erase(0, quote.size());
  if (value.ends_with(quote)) value.erase(value.size() - quote.size());
  return value;
}

void SimpleConfig::Set(const std::string& key, const std::string& value, const std::string& anchor) {
  const std::string entry = key + separator_ + quote_ + value + quote_;
  if (entry.find('\n') != std::string::npos) throw axo_err::Value(key, value);
  const bool anchored = !anchor.empty() && anchor != key;
  bool written = false, done = false;
  StringVector lines;
  for (const auto& line : Lines()) {
    if (done || line.empty() || IsComment(line)) {
      lines.push_back(line);
    } else if (!written && anchored && str::Trim(line).starts_with(anchor)) {
      lines.push_back(line);
      lines.push_back(entry);
      written = true;
    } else if (KeyOf(line) != key) {
      lines.push_back(line);
    } else if (written) {
      done = true;
    } else if (!anchored) {
      lines.push_back(entry);
      written = done = true;
    }
  }
  if (!written) lines.push_back(entry);
  Replace(lines);
}

void SimpleConfig::Del(const std::string& key) {
  StringVector lines = Lines();
  if (std::erase_if(lines, [&](const std::string& line) { return KeyOf(line) == key; })) Replace(lines);
}

void SimpleConfig::Replace(const StringVector& lines) const {
  std::string text;
  for (const auto& line : lines) text += line + "\n";
  ReplaceText(path_, text);
}

Config::Config(const std::string& path) : file_(std::make_shared<SimpleConfig>(path, true, "#", "=", "")) {}

Config::Config(axo_rpc::SSH ssh, const std::string& path)
    : remote_(std::make_shared<ssh_utils::file::RemoteFile>(std::move(ssh), path)),
      file_(std::make_shared<SimpleConfig>(remote_->Str(), false, "#", "=", "")) {}

void Config::Register(SCBaseField* field) {
  fields_[field->name_] = field;
  field->set_ = file_->Exists(field->name_);
  if (!field->set_) return;
  // A quoted "#" is no comment, though Get ends there.
  const std::string raw = str::Trim(file_->RawValue(field->name_));
  if (const auto end = raw.find('"', 1); raw.starts_with('"') && raw.find('#') < end) {
    field->value_ = raw.substr(1, end - 1);
  } else {
    *field = file_->Get(field->name_, "\"");
  }
}

void Config::Dump() const {
  AXO_DEBUG(logger, "config: %s", file_->Content().c_str());
}

SCBaseField::SCBaseField(const std::string& name, Config* config, const std::string& default_value)
    : config_(config), name_(name), value_(default_value), default_value_(default_value) {
  config_->Register(this);
}

SCBaseField& SCBaseField::operator=(const std::string& value) {
  const bool quoted = value.find('#') != std::string::npos;
  if (quoted && value.find('"') != std::string::npos) throw axo_err::Value(name_, value);  // no line can hold it
  config_->file_->Set(name_, quoted ? '"' + value + '"' : value, "");
  value_ = value;
  set_ = true;
  return *this;
}

SCBaseField& SCBaseField::Del() {
  config_->file_->Del(name_);
  value_ = default_value_;
  set_ = false;
  return *this;
}

}  // namespace utils
