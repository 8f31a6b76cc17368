/*
 * Reads, checks and writes DNS records by one table, which gives a type's fields in the order of
 * the zone file and a syntax for each. ParseRecord turns a line of a file into a Record and
 * returns nothing for what it can't read; Normalize takes values from outside, completes them and
 * throws on bad ones. Line() goes back to text, from the data as it was written if there is any,
 * else from the fields. Types without an entry in the table are kept as custom records, whose data
 * stays one unsplit text.
 */
#include <dns/dns.h>
#include <dns/record.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <sstream>
#include <vector>

namespace tvo_dns {
namespace {

constexpr size_t MaxString = 255;  // bytes in one string of a text
constexpr size_t MaxName = 254;    // with the final dot
constexpr long long MaxTtl = 0x7FFFFFFF;

// NormalValue and ReadValue both choose by this. ReadValue takes whatever it doesn't list for a
// number, so a new syntax that isn't one needs a case there too.
enum Syntax { Ip4, Ip6, Host, HostOrNone, Mailbox, Byte, Word, Long, Tag, Text, ShortText, Digest };

struct Field {
  std::string name;
  Syntax syntax;
};
using Fields = std::vector<Field>;

/// The fields of a type, in the order of the file; null for the types that are only kept.
const Fields* FieldsOf(const std::string& type) {
  // The order counts, as ParseRecord reads and Line() writes by it. Text, ShortText and Digest
  // take the whole rest of a line, so they can only stand last. "addr" is the field kept in
  // Record::addr; the others go to `values` by name.
  static const std::map<std::string, Fields> types = {
      {"A", {{"addr", Ip4}}},
      {"AAAA", {{"addr", Ip6}}},
      {"NS", {{"addr", Host}}},
      {"CNAME", {{"addr", Host}}},
      {"DNAME", {{"addr", Host}}},
      {"PTR", {{"addr", Host}}},
      {"TXT", {{"addr", Text}}},
      {"MX", {{"prio", Word}, {"addr", HostOrNone}}},
      {"SRV", {{"prio", Word}, {"wght", Word}, {"port", Word}, {"addr", HostOrNone}}},
      {"CAA", {{"caa_flags", Byte}, {"caa_tag", Tag}, {"addr", ShortText}}},
      {"DS", {{"ds_key_tag", Word}, {"ds_algorithm", Byte}, {"ds_digest_type", Byte}, {"addr", Digest}}},
      {"SOA",
       {{"mname", Host},
        {"addr", Mailbox},
        {"serial", Long},
        {"refresh", Long},
        {"retry", Long},
        {"expire", Long},
        {"minimum", Long}}}};
  const auto found = types.find(type);
  return found == types.end() ? nullptr : &found->second;
}

std::string& Value(Record& record, const Field& field) {
  return field.name == "addr" ? record.addr : record.values[field.name];
}

const std::string& Value(const Record& record, const Field& field) {
  static const std::string none;
  if (field.name == "addr") return record.addr;
  const auto found = record.values.find(field.name);
  return found == record.values.end() ? none : found->second;
}

// Empty text fails, so an empty number, tag or digest is refused without a test of its own.
bool OnlyOf(const std::string& text, const char* characters) {
  return !text.empty() && text.find_first_not_of(characters) == std::string::npos;
}

bool IsNumber(const std::string& text) {
  return OnlyOf(text, "0123456789");
}

// Texts.

bool HasControls(const std::string& text) {
  return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7F; });
}

/// Quotes and backslashes go by number: the two servers don't read `\\"` alike.
std::string Quote(const std::string& text) {
  std::string strings = "\"";
  for (size_t i = 0; i < text.size(); ++i) {
    // Counts bytes of the text and not of the output, where an escaped byte takes four characters:
    // 600 bytes become strings of 255, 255 and 90.
    if (i > 0 && i % MaxString == 0) strings += "\" \"";
    const unsigned char c = text[i];
    // A quote becomes \034, a backslash \092, and a two-byte UTF-8 letter two such codes. Control
    // characters below the blank pass unchanged, so callers have to keep them out with
    // HasControls.
    strings += c == '"' || c == '\\' || c > '~' ? str::Format("\\%03u", c) : std::string(1, text[i]);
  }
  return strings + '"';
}

/// The strings as one text; nothing when there is more than quoted strings and blanks.
std::optional<std::string> Unquote(const std::string& strings) {
  if (!strings.starts_with('"')) return {};
  std::string text;
  bool inside = false;
  for (size_t i = 0; i < strings.size(); ++i) {
    if (strings[i] == '"') {
      inside = !inside;
    } else if (!inside) {
      if (strings[i] != ' ' && strings[i] != '\t') return {};
    } else if (strings[i] != '\\' || i + 1 == strings.size()) {
      text += strings[i];
    } else if (const std::string code = strings.substr(i + 1, 3); code.size() == 3 && IsNumber(code)) {
      text += static_cast<char>(str::Int(code));
      // `i` is at the backslash, so this moves it to the last digit and the loop steps past it.
      // `\034` thus gives a quote that doesn't end the string.
      i += code.size();
    } else {
      text += strings[++i];
    }
  }
  return inside ? std::nullopt : std::optional(text);
}

// Values from outside.

std::string Number(const std::string& value, long long most, const char* fault) {
  const std::string digits = str::Trim(value);
  if (!IsNumber(digits) || str::Int64(digits) > most) throw Fail(fault, value).add_param("max", most);
  return str::Str(str::Int64(digits));
}

template <auto Check>
std::string Checked(const std::string& value, const char* fault) {
  std::string normal = value;
  if (!test::Trim<Check>(normal)) throw Fail(fault, value);
  return normal;
}

template <auto Check>
std::string FullName(const std::string& value, const std::string& zone, const char* fault) {
  // The length is taken after the zone is added: 245 characters in example.com become 245 + 13 =
  // 258, and that is over MaxName.
  const std::string name = toFQDN(Checked<Check>(value, fault), zone);
  if (name.size() > MaxName) throw Fail(fault, value);
  return name;
}

/// Its first label is the part of an e-mail address before the "@", which may have more signs than a host.
bool IsMailbox(std::string& value) {
  std::string domain = value;
  const std::string user = str::Lower(str::GetWord(domain, '.'));
  if (user.size() > 63 || !OnlyOf(user, "abcdefghijklmnopqrstuvwxyz0123456789+-=_`")) return false;
  if (!test::SubDomain(domain) || domain == "@") return false;
  value = user + '.' + domain;
  return true;
}

bool IsTag(std::string& value) {
  return value.size() <= 15 && OnlyOf(str::inpl::Lower(value), "abcdefghijklmnopqrstuvwxyz0123456789");
}

bool IsDigest(std::string& value) {
  value = str::Upper(str::Replace(value, " ", ""));
  return OnlyOf(value, "0123456789ABCDEF") && value.size() % 2 == 0;
}

std::string PlainText(const std::string& value, Syntax syntax) {
  // Text that isn't wholly quoted strings is taken literally, with its blanks at the ends: `"ab"
  // "c"` gives abc, while `say "hi"` keeps its quotes.
  const std::string text = Unquote(str::Trim(value)).value_or(value);
  // A Text may be longer than one string, since Quote splits it, but not empty. A ShortText may be
  // empty but has to fit into one string.
  if (HasControls(text) || (syntax == Text ? text.empty() : text.size() > MaxString)) throw Fail("record_text", value);
  return text;
}

std::string NormalValue(const std::string& value, Syntax syntax, const std::string& zone) {
  switch (syntax) {
    case Ip4:
      return Checked<&test::Ip4>(value, "record_ip4");
    case Ip6:
      return Checked<&test::Ip6>(value, "record_ip6");
    case Host:
      return FullName<&test::SubDomain>(value, zone, "record_host");
    case HostOrNone:
      return FullName<&test::SrvRecordTarget>(value, zone, "record_host");
    case Mailbox:
      return FullName<&IsMailbox>(value, zone, "record_mailbox");
    case Byte:
      return Number(value, 0xFF, "record_number");
    case Word:
      return Number(value, 0xFFFF, "record_number");
    case Long:
      return Number(value, 0xFFFFFFFF, "record_number");
    case Tag:
      return Checked<&IsTag>(value, "record_tag");
    case Digest:
      return Checked<&IsDigest>(value, "record_digest");
    case Text:
    case ShortText:
      break;
  }
  return PlainText(value, syntax);
}

void CheckDigestLength(const Record& ds) {
  static const std::map<std::string, size_t> digits = {{"1", 40}, {"2", 64}, {"4", 96}};
  // Lengths are in hex digits, two to a byte, so type 2 wants 64. The type was normalized before,
  // so "02" is found as "2"; types not listed pass with any length.
  const auto known = digits.find(ds.values.at("ds_digest_type"));
  if (known != digits.end() && known->second != ds.addr.size()) throw Fail("record_digest", ds.addr);
}

// Values from a file.

std::string Rest(std::istream& words) {
  std::string rest;
  std::getline(words, rest);
  return str::Trim(rest);
}

std::optional<std::string> ReadValue(std::istream& words, Syntax syntax) {
  if (syntax == Text || syntax == ShortText) return Unquote(Rest(words));
  std::string word;
  if (syntax == Digest) return IsDigest(word = Rest(words)) ? std::optional(word) : std::nullopt;
  if (!(words >> word)) return {};
  bool good = false;
  switch (syntax) {
    case Ip4:
      good = test::Ip4(word);
      break;
    case Ip6:
      good = test::Ip6(word);
      break;
    case Host:
    case HostOrNone:
    case Mailbox:
      // A name in a file must be complete, as no zone is at hand here to add to a relative one.
      // The word is lowered in passing, so that is how it gets stored.
      good = HasLastDot(str::inpl::Lower(word));
      break;
    case Tag:
      good = IsTag(word);
      break;
    default:
      good = IsNumber(word);
  }
  return good ? std::optional(word) : std::nullopt;
}

}  // namespace

std::string Record::Key() const {
  if (type == "SOA") return type;
  std::string key = name + ' ' + type + ' ';
  if (const Fields* fields = custom ? nullptr : FieldsOf(type))
    for (const Field& field : *fields)
      if (field.name != "addr") key += Value(*this, field) + ' ';
  // Backups and imported accounts name records by their keys, so the odd blank stays.
  return key + (type == "MX" ? "" : " ") + addr;
}

std::string Record::Line() const {
  std::string data = written;
  if (data.empty()) {
    // There is no test for null, so a record without `written` must be of a type in the table.
    // Normalize sees to that by throwing for new data of other types.
    for (const Field& field : *FieldsOf(type)) {
      const std::string& value = Value(*this, field);
      str::inpl::Append(data, field.syntax == Text || field.syntax == ShortText ? Quote(value) : value, " ");
    }
  }
  return name + '\t' + ttl + "\tIN\t" + type + '\t' + data;
}

std::optional<Record> ParseRecord(const std::string& line) {
  Record record;
  std::istringstream words(line);
  std::string word;
  words >> record.name >> word;
  if (IsNumber(word)) {
    record.ttl = word;
    words >> word;
  }
  words >> record.type;
  // The stream skips blanks at the start, so a line that begins with one, which in a zone file
  // means the name of the line before, is noticed by comparing with the line itself. A TTL such as
  // "1h" isn't a number, stands where "IN" is due and fails too.
  if (!line.starts_with(record.name) || !HasLastDot(record.name) || word != "IN") return {};
  str::inpl::Lower(record.name);
  str::inpl::Upper(record.type);
  record.written = Rest(words);
  if (record.written.empty()) return {};

  const Fields* fields = FieldsOf(record.type);
  if (fields) {
    std::istringstream data(record.written);
    for (const Field& field : *fields) {
      const auto value = ReadValue(data, field.syntax);
      if (!value) return {};
      Value(record, field) = *value;
    }
    if (!Rest(data).empty()) return {};
  }
  // A known type also becomes custom when its value holds control characters, as a TXT with `\010`
  // does: Quote wouldn't escape them, so the data is kept as written.
  if (!fields || HasControls(record.addr)) {
    record.custom = true;
    record.addr = record.written;
    record.values.clear();
  }
  return record;
}

Record Normalize(Record record, const std::string& zone, const Record* stored) {
  // A name that is the same as the stored one isn't checked again, so a record with an odd old
  // name can still be edited.
  if (!stored || record.name != stored->name) {
    const std::string name = str::Trim(record.name);
    record.name = FullName<&test::DomainRecordName>(name.empty() ? "@" : name, zone, "record_name");
    if (!IsSubDomainOf(record.name, zone)) throw Fail("record_outside", record.name);
    if (record.type == "SOA" && record.name != AppendLastDot(zone)) throw Fail("record_name", name);
  }
  if (!str::inpl::Trim(record.ttl).empty()) record.ttl = Number(record.ttl, MaxTtl, "record_ttl");
  // With just the name or TTL changed, the record goes back whole, `written` and `custom`
  // included. That is how types outside the table get a new TTL, though their data can't be
  // changed.
  if (stored && record.addr == stored->addr && record.values == stored->values) return record;

  const Fields* fields = FieldsOf(record.type);
  if (!fields || record.custom) throw Fail("record_type", record.type);
  // Starts without `written`, so that Line() composes the data from the new fields and not from
  // the old text.
  Record normal{.name = record.name, .type = record.type, .ttl = record.ttl};
  for (const Field& field : *fields) {
    const std::string& value = Value(record, field);
    // An unchanged field is kept as it is, so an old value that today's checks would refuse
    // doesn't block a change to another one.
    const bool same = stored && value == Value(*stored, field);
    Value(normal, field) = same ? value : NormalValue(value, field.syntax, zone);
  }
  if (normal.type == "DS") CheckDigestLength(normal);
  return normal;
}

}  // namespace tvo_dns
