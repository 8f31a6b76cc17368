#include <libaxo/axofile.h>
#include <tvoapi/auth/store.h>
#include <tvoapi/tvoapi.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <stdexcept>

namespace tvo_api::security {
namespace {

// The file is a row of records without a header: access time (8 bytes), level (4), then texts, each behind its length
// in 4 bytes: id, method, address, name, pairs of names and values, and an empty text.

template <class Number>
void Put(std::string& out, Number number) {
  out.append(reinterpret_cast<const char*>(&number), sizeof(number));
}

void Put(std::string& out, const std::string& text) {
  Put(out, static_cast<std::int32_t>(text.size()));
  out += text;
}

class Reader {
 public:
  explicit Reader(std::string text) : text_(std::move(text)) {}
  bool AtEnd() const { return at_ == text_.size(); }

  template <class Number>
  Number Get() {
    Number number;
    std::memcpy(&number, Take(sizeof(number)), sizeof(number));
    return number;
  }
  std::string GetText() {
    const auto size = Get<std::int32_t>();
    return size < 1 ? std::string() : std::string(Take(static_cast<size_t>(size)), static_cast<size_t>(size));
  }

 private:
  const char* Take(size_t size) {
    if (text_.size() - at_ < size) throw std::runtime_error("the file ends in the middle of a session");
    at_ += size;
    return text_.data() + at_ - size;
  }

  const std::string text_;
  size_t at_ = 0;
};

class File : public Storage {
 public:
  void Load(const std::function<void(std::shared_ptr<Data>)>& add) override {
    Reader reader(axo_file::ReadE(Path()));
    try {
      while (!reader.AtEnd()) {
        const auto session = std::make_shared<Data>();
        session->atime = reader.Get<std::int64_t>();
        session->last_used = session->atime.load();
        session->level = reader.Get<std::int32_t>();
        session->id = reader.GetText();
        session->method = reader.GetText();
        session->ip = reader.GetText();
        session->name = reader.GetText();
        for (std::string name; !(name = reader.GetText()).empty();) session->ext.Set(name, reader.GetText());
        SetAllowedRanges(*session, session->ext.Get("allowed_ip_ranges"));
        add(session);
      }
    } catch (const std::exception& e) {
      AXO_DEBUG(logger, "Error on load sessions : %s", e.what());
    }
  }

  void Added(const Sessions& all, const Data&) override { Save(all); }
  void Touched(const Sessions& all, const std::vector<std::shared_ptr<Data>>&) override { Save(all); }
  // On a full disk the former file would stay, and with the next start let in whoever was shut out.
  void Removed(const Sessions& all, const StringVector&) override {
    if (!Save(all)) unlink(Path().c_str());
  }

 private:
  static std::string Path() { return "var/" + GetAxoName() + ".ses"; }

  // Readers see the old file or the new one, and only root sees any: who has an id has the session.
  static bool Save(const Sessions& all) {
    AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
    try {
      std::string text;
      for (const auto& [id, session] : all) {
        Put(text, session->atime.load());
        Put(text, static_cast<std::int32_t>(session->level));
        for (const auto& value : {id, session->method, session->ip, session->name}) Put(text, value);
        for (const auto& [name, value] : session->ext.All()) {
          if (name.empty()) continue;
          Put(text, name);
          Put(text, value);
        }
        Put(text, std::string());
      }
      axo_file::Replace(Path(), text);
      return true;
    } catch (const std::exception& e) {
      AXO_LOG(logger, WARNING, "Error on session save : %s", e.what());
      return false;
    }
  }
};

}  // namespace

std::unique_ptr<Storage> FileStorage() {
  return std::make_unique<File>();
}

}  // namespace tvo_api::security
