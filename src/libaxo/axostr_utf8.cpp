#include <iconv.h>
#include <idna.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <initializer_list>
#include <map>
#include <stdexcept>

namespace str::utf8 {
namespace {

/// Bytes of the character as its first byte gives them; a zero byte ends a character that the text's end cut off.
size_t Size(const char* place) {
  const size_t wanted = std::max(1, std::countl_one(static_cast<unsigned char>(*place)));
  size_t size = 1;
  while (size < wanted && place[size]) ++size;
  return size;
}

void RefuseLong(const char* place) {
  if (static_cast<unsigned char>(*place) >= 0xF0) throw Fail("utf8", hex::Encode({place, Size(place)}));
}

/// The folded form of each character that has one.
class Case {
 public:
  static const Case& Instance() {
    static const Case* const table = new Case;
    return *table;
  }

  std::string Fold(const std::string& character) const {
    const auto found = folded_.find(character);
    return found == folded_.end() ? character : found->second;
  }

 private:
  Case() { LoadMaps(); }
  void LoadMaps();

  std::map<std::string, std::string> folded_;
};

/// The file of that name of the Unicode character database: "0041; C; 0061; # LATIN CAPITAL LETTER A".
void Case::LoadMaps() {
  std::ifstream file("skins/common/CaseFolding.txt");
  const auto character = [](const std::string& code) {
    return Char(static_cast<unsigned>(std::strtol(code.c_str(), nullptr, 16)));
  };
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    const std::string code = Trim(GetWord(line, ";"));
    const std::string status = Trim(GetWord(line, ";"));
    const std::string mapping = Trim(GetWord(line, ";"));
    if (status == "C" || status == "S") folded_.emplace(character(code), character(mapping));
  }
}

}  // namespace

iterator& iterator::operator++() {
  place_ += Size(place_);
  return *this;
}

iterator& iterator::operator--() {
  do --place_;
  while ((*place_ & 0xC0) == 0x80);
  return *this;
}

std::string iterator::operator*() const {
  RefuseLong(place_);
  return {place_, Size(place_)};
}

unsigned iterator::code() const {
  RefuseLong(place_);
  const auto first = static_cast<unsigned char>(*place_);
  unsigned code = first & (0x7F >> std::countl_one(first));
  for (size_t i = 1; i < Size(place_); ++i) code = code << 6 | (place_[i] & 0x3F);
  return code;
}

std::string Char(unsigned code) {
  const auto tail = [code](int shift) { return char(0x80 | (code >> shift & 0x3F)); };
  if (code < 0x80) return {char(code)};
  if (code < 0x800) return {char(0xC0 | code >> 6), tail(0)};
  if (code < 0x10000) return {char(0xE0 | code >> 12), tail(6), tail(0)};
  return {char(0xF0 | code >> 18), tail(12), tail(6), tail(0)};
}

size_t len(const std::string& text) {
  size_t count = 0;
  for (iterator i(text.data()), end(text.data() + text.size()); i < end; ++i) ++count;
  return count;
}

std::string at(const std::string& text, size_t index) {
  const iterator end(text.data() + text.size());
  for (iterator i(text.data()); i < end; ++i) {
    if (index-- == 0) return *i;
  }
  throw std::out_of_range("utf8");
}

std::string toCasefold(const std::string& text) {
  const Case& table = Case::Instance();
  std::string folded;
  folded.reserve(text.size());
  const iterator end(text.data() + text.size());
  for (iterator i(text.data()); i < end; ++i) folded += table.Fold(*i);
  return folded;
}

}  // namespace str::utf8

// <idn2.h> excludes <idna.h>.
extern "C" int idn2_to_ascii_8z(const char* name, char** ascii, int flags);

namespace str::puny {
namespace {

constexpr size_t kLongestNames = 256 << 10;

using Conversion = int (*)(const char*, char**, int);

std::optional<std::string> Convert(Conversion conversion, const std::string& name) {
  // The library would take a zero byte for the end, and answer for another name. Megabytes of dots take it minutes.
  if (name.size() > kLongestNames || name.find('\0') != std::string::npos) return {};
  char* output = nullptr;
  const int result = conversion(name.c_str(), &output, 0);
  const std::unique_ptr<char, decltype(&std::free)> owner(output, &std::free);
  if (result != IDNA_SUCCESS) return {};
  return output;
}

bool HasOne(const std::string& name, std::initializer_list<const char*> letters) {
  return std::ranges::any_of(letters, [&](const char* letter) { return name.find(letter) != name.npos; });
}

/// Since 2010 "ß" and "ς" have been letters of their own, which stood for "ss" and "σ" before: straße.de is another
/// domain than strasse.de, and browsers and mail servers go there. The same holds for the two signs that say how
/// Persian and Sinhala letters join. Elsewhere they mean nothing, and nobody sees them in what he pastes.
std::optional<std::string> ToAscii(const std::string& name) {
  const bool late = HasOne(name, {"ß", "ς"});
  if (late || HasOne(name, {"\u200c", "\u200d"}))
    if (const auto ascii = Convert(&idn2_to_ascii_8z, name); ascii || late) return ascii;
  return Convert(&idna_to_ascii_8z, name);
}

std::string Require(const std::optional<std::string>& result, const char* object, const std::string& name) {
  if (!result) throw axo_err::Error("str", object, name).set_report();
  return *result;
}

}  // namespace

std::optional<std::string> TryEncode(const std::string& name) {
  if (name == "*") return name;
  const bool dot = StartsWith(name, ".");
  auto ascii = ToAscii(name.substr(dot));
  if (ascii && dot) ascii->insert(0, ".");
  return ascii;
}

std::optional<std::string> TryDecode(const std::string& name) {
  if (name == "*") return name;
  // Late letters stay "xn--...": certificates are known by what this gave when they were made.
  const auto readable = Convert(&idna_to_unicode_8z8z, name);
  // The library takes this for a dot when it encodes, but also finds it within a label: that would come back as two,
  // and could be somebody else's name.
  return readable && readable->find("。") != std::string::npos ? name : readable;
}

std::string Encode(const std::string& name) {
  return Require(TryEncode(name), "punyencode", name);
}

std::string Decode(const std::string& name) {
  return Require(TryDecode(name), "punydecode", name);
}

}  // namespace str::puny

namespace str {
namespace {

/// No character of any set is longer: more bytes that mean nothing never will.
constexpr size_t kLongest = 6;

iconv_t const kClosed = iconv_t(-1);

[[noreturn]] void BadSequence(const std::string& bytes) {
  throw axo_err::Error("conv", "badseq", hex::Encode(bytes)).set_report();
}

}  // namespace

struct Conv::Data {
  iconv_t converter = kClosed;
  std::string from;
  std::string to;
  std::string pending;  // the first bytes of a character whose rest comes with the next piece

  ~Data() { Close(); }

  void Open() {
    if (converter != kClosed) return;
    converter = iconv_open(to.c_str(), from.c_str());
    if (converter == kClosed) throw axo_err::Error("conv", "iconv_open", Str(long(errno))).set_report();
  }

  void Close() {
    if (converter != kClosed) iconv_close(converter);
    converter = kClosed;
  }

  /// Converts what one output area holds and moves `text` on. Returns 0, or why it stopped: E2BIG, EINVAL for a
  /// character that is cut off, EILSEQ for bytes that mean nothing.
  int Step(std::string_view& text, std::string& result) {
    char area[1024];
    char* in = const_cast<char*>(text.data());
    char* out = area;
    size_t in_left = text.size(), out_left = sizeof(area);
    const bool failed = iconv(converter, &in, &in_left, &out, &out_left) == size_t(-1);
    const int why = failed ? errno : 0;
    result.append(area, out);
    text.remove_prefix(text.size() - in_left);
    return why;
  }
};

Conv::Conv(const std::string& from, const std::string& to) : data_(std::make_shared<Data>()) {
  data_->from = from;
  data_->to = to;
  data_->Open();
}

std::string Conv::ConvertChunk(const char* text, size_t size) {
  std::string result;
  if (!text || !size) return result;
  data_->Open();
  std::string_view rest(text, size);

  if (!data_->pending.empty()) {
    const std::string head = data_->pending + std::string(rest.substr(0, kLongest));
    std::string_view left = head;
    const int why = data_->Step(left, result);
    if ((why && why != EINVAL) || (why && left.size() >= kLongest)) BadSequence(head);
    if (left.size() == head.size()) {
      data_->pending = head;
      return result;
    }
    rest.remove_prefix(head.size() - left.size() - data_->pending.size());
    data_->pending.clear();
  }

  while (!rest.empty()) {
    const int why = data_->Step(rest, result);
    if (why == EINVAL) {
      data_->pending = rest;
      break;
    }
    if (why && why != E2BIG) BadSequence(std::string(rest.substr(0, kLongest)));
  }
  return result;
}

std::string Conv::ConvertChunk(const char* text) {
  return ConvertChunk(text, text ? std::strlen(text) : 0);
}
std::string Conv::ConvertChunk(const std::string& text) {
  return ConvertChunk(text.data(), text.size());
}

void Conv::ConvertFinish() {
  data_->Close();
  if (!data_->pending.empty()) BadSequence(data_->pending);
}

std::string Conv::Convert(const char* text, size_t size) {
  try {
    const std::string result = ConvertChunk(text, size);
    ConvertFinish();
    return result;
  } catch (...) {
    data_->Close();
    throw;
  }
}

std::string Conv::Convert(const char* text) {
  return Convert(text, text ? std::strlen(text) : 0);
}
std::string Conv::Convert(const std::string& text) {
  return Convert(text.data(), text.size());
}

void Conv::Clear() {
  data_->Close();
  data_->pending.clear();
}

u16string::u16string(const char* text, size_t size) {
  if (!text) throw std::logic_error("Convert8to16 null not valid");
  const std::string bytes = Conv("UTF-8", "UTF-16LE").Convert(text, size);
  units_.resize(bytes.size() / sizeof(unsigned short));
  std::memcpy(units_.data(), bytes.data(), units_.size() * sizeof(unsigned short));
}

u16string::u16string(const char* text) : u16string(text, text ? std::strlen(text) : 0) {}
u16string::u16string(const std::string& text) : u16string(text.data(), text.size()) {}

u16string::operator std::string() const {
  return Conv("UTF-16LE", "UTF-8")
      .Convert(reinterpret_cast<const char*>(units_.data()), units_.size() * sizeof(unsigned short));
}

}  // namespace str
