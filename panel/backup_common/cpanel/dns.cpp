#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

#include <algorithm>
#include <cctype>
#include <climits>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

/// Reads a zone's file entry by entry. What stands in parentheses belongs to one entry, however many lines it takes.
class ZoneReader {
 public:
  explicit ZoneReader(std::string text) : text_(std::move(text)) {}

  /// The next entry's words, without their quotes. The first one is empty when the entry is about the name before it.
  /// False at the end.
  bool Next(StringVector& words) {
    words.clear();
    while (words.empty() && at_ < text_.size()) ReadEntry(words);
    return !words.empty();
  }

 private:
  void ReadEntry(StringVector& words) {
    if (IsBlank(text_[at_])) words.emplace_back();
    for (int depth = 0; at_ < text_.size();) {
      const char c = text_[at_];
      if (c == '\n' && depth <= 0) {
        ++at_;
        break;
      }
      if (c == ';') {
        at_ = std::min(text_.find('\n', at_), text_.size());
      } else if (c == '(' || c == ')' || IsBlank(c) || c == '\n') {
        depth += (c == '(') - (c == ')');
        ++at_;
      } else {
        words.push_back(ReadWord());
      }
    }
    if (words.size() == 1 && words.front().empty()) words.clear();  // an empty line
  }

  std::string ReadWord() {
    std::string word;
    const bool quoted = text_[at_] == '"';
    for (at_ += quoted; at_ < text_.size(); ++at_) {
      const char c = text_[at_];
      if (quoted ? c == '"' : IsBlank(c) || std::string_view("\n;()").find(c) != std::string_view::npos) break;
      if (c == '\\' && at_ + 1 < text_.size() && quoted) ++at_;
      word += text_[at_];
    }
    if (quoted && at_ < text_.size()) ++at_;
    return word;
  }

  static bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r'; }

  std::string text_;
  size_t at_ = 0;
};

/// Whether a domain's mail is with one of the large companies that keep it for others.
bool IsMailCompany(const std::string& server) {
  const std::string name = "." + str::Lower(server);
  return std::ranges::any_of(
      std::initializer_list<const char*>{".google.com.", ".googlemail.com.", ".outlook.com.", ".mx.microsoft.",
                                         ".zoho.com.", ".zoho.eu.", ".yandex.net.", ".icloud.com.", ".emailsrvr.com.",
                                         ".messagingengine.com.", ".protonmail.ch."},
      [&](const char* company) { return name.ends_with(company); });
}

/// "hostmaster.main.test." is hostmaster@main.test.
std::string Mailbox(std::string name) {
  const std::string box = str::GetWord(name, '.');
  return box + "@" + name;
}

}  // namespace

void CpanelConv::ConvertDns() {
  AXO_LOG(logger, INFO, "Convert domain and records");
  const axo_xml::XmlNode list = convert::AddList(meta_root_, "domain");
  for (const std::string& file : convert::Names(backup_, "dnszones"))
    if (str::EndsWith(file, ".db")) AddZone(list, file.substr(0, file.size() - 3));
}

void CpanelConv::AddZone(const axo_xml::XmlNode& list, const std::string& zone) {
  AXO_LOG(logger, EXTINFO, "Process: '%s'", zone.c_str());
  const axo_xml::XmlNode domain = convert::AddElem(list, "domain.edit", zone);
  convert::AddParam(domain, "ip", cp_["IP"]);
  convert::AddParam(domain, "name", zone);
  const axo_xml::XmlNode records = convert::AddList(domain, "domain.record");

  // Resolvers refuse the domain as long as its registrar goes on naming such a key.
  if (!convert::Names(backup_, "dnssec_keys/" + zone).empty()) Missing("dnssec", zone);

  std::string ttl, owner;
  std::pair first{LLONG_MAX, false};  // of its mail servers: the others get nothing as long as it is there
  ZoneReader reader(convert::ReadText(backup_, "dnszones/" + zone + ".db"));
  for (StringVector words; reader.Next(words);) {
    if (words.front() == "$TTL") ttl = words.size() > 1 ? words[1] : "";
    if (words.front().starts_with('$')) continue;
    if (!words.front().empty()) owner = words.front();
    convert::Record record{.name = owner, .ttl = ttl};
    size_t at = 1;
    for (; at < words.size(); ++at) {
      if (!words[at].empty() && std::isdigit(static_cast<unsigned char>(words[at].front())))
        record.ttl = words[at];
      else if (words[at] != "IN")
        break;
    }
    if (at + 1 >= words.size()) continue;  // without data it says nothing
    record.type = str::Upper(words[at++]);
    if (record.type == "SOA") {
      // name server, mailbox, serial, refresh ...
      const std::string refresh = words.size() > at + 3 ? words[at + 3] : "";
      if (words.size() > at + 1)
        convert::AddSoa(records, Mailbox(words[at + 1]), record.ttl.empty() ? refresh : record.ttl);
      continue;
    }
    if (record.type == "TXT") {
      for (; at < words.size(); ++at) record.target += words[at];
    } else {
      for (; at + 1 < words.size(); ++at) str::inpl::Append(record.before, words[at], " ");
      record.target = words[at];
    }
    // The old server itself. Behind a router it knows only its inner address, and the world goes by this one.
    if (record.type == "A" && (record.name == "cpanel" || record.name == "cpanel." + zone + "."))
      AddAddress(record.target);
    if (record.type == "MX" && (record.name == "@" || record.name == zone + "."))
      first = std::min(first, {str::Int64(record.before), IsMailCompany(record.target)});
    convert::AddRecord(records, zone, record, policies_);
  }
  if (first.second) mail_away_.insert(zone);
}
