/*
 * Helps to bring in customers from elsewhere: it compares domain names, drops from a site what the
 * panel has refused, lends disk space, and clears away what a broken tar has left. DropRefused
 * keeps its memory in Refused, so the same one has to be passed for all tries of a site. For
 * files, NoteCut gathers the names and RemoveLeft later decides which of them may go.
 */
#include <backup_common/kit/arrival.h>
#include <backup_common/kit/ask.h>
#include <fcntl.h>
#include <libaxo/axocrypto.h>
#include <libaxo/axodate.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <libaxo/axouser.h>
#include <storage/patience.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ranges>
#include <tuple>
#include <utility>

namespace backup2 {

std::string InAscii(const std::string& domain) {
  return str::Lower(str::puny::TryEncode(domain).value_or(domain));
}

// One call deals with one error and takes out either the certificate or names that belong
// together. True means that the site's fields have changed and another try makes sense.
bool DropRefused(StringMap& site, const std::string& user, const axo_err::Error& error, Refused& refused) {
  const auto cert = site.find("ssl_cert");
  const bool is_certificate =
      error.type() == "cert_weak" || error.object() == "configtest" || error.object() == "sslcert";
  // Once the site has "selfsigned" this can't hold again, so a further error of that kind goes on
  // to the names.
  if (is_certificate && cert != site.end() && cert->second != "selfsigned") {
    refused.certificate = std::exchange(cert->second, "selfsigned");
    return true;
  }
  constexpr size_t most = 100;
  auto names = str::Split<StringVector>(site["aliases"], " ");
  std::string refused_name = error.value();
  const auto is_in = [](const std::string& name, const std::string& domain) {
    return ("." + InAscii(name)).ends_with("." + InAscii(domain));
  };
  const bool too_many = error.object() == "limit_domains";  // it tells only how many domains there would be
  if (too_many) {
    // Those stay for whose domains he had room. What a site has here already stands last, and is tried last.
    if (refused.domains.empty()) refused.domains = NamesOf(user, "domain", "user");
    const auto is_his = [&](const std::string& name) {
      for (std::string domain = InAscii(name); !domain.empty(); str::GetWord(domain, "."))
        if (refused.domains.contains(domain)) return true;
      return false;
    };
    // Read from the end, a name counts where it stands last, and the final assignment wins. Of
    // "a.com b.com a.com" that is b.com. When no name qualifies, the error's own value stays.
    StringSet later;
    for (const std::string& alias : std::views::reverse(names))
      if (later.insert(alias).second && !is_in(alias, site["name"]) && !is_his(alias)) refused_name = alias;
    for (const std::string& alias : names)
      if (is_in(refused_name, alias)) refused_name = alias;  // "www." and "mail." go with their domain
  }
  // Of a name in somebody else's domain the panel tells only the domain.
  const bool whole = too_many || error.object() == "domain";
  // Names within the site's own domain need no further one, so dropping them would gain no room.
  const auto is_it = [&](const std::string& alias) {
    if (too_many && is_in(alias, site["name"])) return false;
    return whole ? is_in(alias, refused_name) : InAscii(alias) == InAscii(refused_name);
  };
  // When nothing matches, the result has to be false, or a caller who tries again after each true
  // would send the same fields for ever.
  if (refused.aliases.size() == most || !std::erase_if(names, is_it)) return false;
  site["aliases"] = str::Join(names, " ");
  refused.aliases.push_back(refused_name);
  return true;
}

bool TakesWholeName(const std::string& type) {
  return type == "cname" || type == "dname" || type == "ds" || type == "ns";
}

bool IsFree(const std::string& certificate) {
  try {
    const auto issued = axo_crypto::x509::Decode(certificate);
    constexpr long day = 24 * 3600;
    // The division drops the rest of a day, so 90 days and 23 hours still pass.
    return (long(issued.GetNotAfter()) - long(issued.GetNotBefore())) / day <= 90;
  } catch (const axo_err::Error&) {  // the panel refuses it too
    return false;
  }
}

StringSet NamesOf(const std::string& user, const std::string& list, const char* owner) {
  StringSet names;
  try {
    for (const auto& row : Ask("panvera", "func=" + list, {{"filter", "off"}}).elems()) {
      if (row.Text(owner) != user) continue;
      const auto name = row.FindNode("name");
      // Both forms of the name go in, so a search finds either.
      names.insert({name.Str(), name.GetProp("orig")});
    }
  } catch (const axo_err::Error& error) {
    // Only a missing list may count as empty. After any other error an empty set would wrongly say
    // that he has nothing.
    if (error.object() != "function") throw;
  }
  return names;
}

MoreRoom::MoreRoom(const std::string& user)
    : user_(user),
      limited_((axo_file::ReadE("etc/panvera.conf") + axo_file::ReadE("etc/panvera.conf.d/panvera-pkg-quota.conf"))
                   .find("EnableQuota") != std::string::npos) {
  Set("off");
}

// The destructor calls this too, and an exception that left it would end the program.
void MoreRoom::Set(const char* end) const {
  if (!limited_) return;
  try {
    Ask("panvera", "func=sysquota.lend", {{"elid", user_}, {"end", end}});
  } catch (const axo_err::Error&) {  // it is in the log, and his limit stays
  }
}

// One name in common settles it at once. A document without domains gives false, for it proves
// nothing.
bool IsStrangers(const axo_xml::Xml& document, const std::string& user) {
  const std::pair<const char*, const char*> lists[] = {
      {"domain", "user"}, {"webdomain", "owner"}, {"emaildomain", "owner"}};
  bool any = false;
  for (const auto& [list, owner] : lists) {
    const StringSet his = NamesOf(user, list, owner);
    for (const auto& name : document.GetNodes("/doc/list[@name='" + std::string(list) + "']/elem/@elid")) {
      if (his.contains(name.Str())) return false;
      any = true;
    }
  }
  return any;
}

void RemoveLeft(const std::string& user, const std::string& folder, StringSet cut, const std::string& last,
                std::time_t since, std::time_t end) {
  const axo_file::safe::Folder home(folder);
  // Anybody can set the time of a file's content, and only the kernel the other one.
  const auto stays = [&](const std::string& file, bool may_be_whole) {
    try {
      const auto [above, name] = axo_file::SplitPath(file);
      const auto place = above.empty() ? home : home.GetFolder(above);
      struct stat info {};
      // With `since` 1000 and `end` 1060 a file changed at 1030 goes, and one changed at 1200
      // stays. Tar sets a file's time after its content, so an older time on the last file means
      // that it was finished. A link is looked at itself and stays.
      return !place || fstatat(place.fd().fd(), name.c_str(), &info, AT_SYMLINK_NOFOLLOW) != 0 ||
             !S_ISREG(info.st_mode) || info.st_ctime < since || info.st_ctime > end ||
             (may_be_whole && info.st_mtime < since);
    } catch (const axo_err::Error&) {  // the way leads elsewhere
      return true;
    }
  };
  std::erase_if(cut, [&](const std::string& file) { return stays(file, false); });
  if (!last.empty() && !stays(last, true)) cut.insert(last);
  RemoveCut(user, folder, cut);
  if (last.empty() || user == "root") return;
  // Until its end tar has an empty file, closed to all, in the place of each link that leads upwards.
  const std::string line =
      "find . -type f -empty -perm 000 -newerct @" + str::Str(since) + " ! -newerct @" + str::Str(end + 1) + " -delete";
  // Run as the user, find can delete only what he could. The bound of one second more takes in
  // changes during the last second, such as 1060.5.
  axo_proc::Execute(line, 0).SetTimeout(Patience()).SetUser(user).SetDir(folder).Result();
}

void NoteCut(StringSet& cut, const std::string& file) {
  // The limit is on the whole set: with 10,000 names in it a long one is no longer noted, while
  // short ones still are up to 300,000. Further names are dropped silently.
  if (cut.size() < (file.size() < 250 ? 300'000 : 10'000)) cut.insert(file);
}

bool NextLine(std::istream& in, std::string& line) {
  constexpr size_t longest = 1 << 16;
  constexpr int end = std::char_traits<char>::eof();
  line.clear();
  // An int, so that a byte 0xFF can't be taken for the end.
  int next;
  // What exceeds 65,536 bytes is still read, only not kept, so the next call begins at the next
  // line.
  while ((next = in.rdbuf()->sbumpc()) != end && next != '\n')
    if (line.size() < longest) line += static_cast<char>(next);
  return next != end;
}

// Removing alone would leave the space taken while he has the file open, so it is emptied first.
// The owner stays, only the group changes. If that fails, the file is just removed.
void RemoveWords(const std::string& user, const std::string& path) {
  // In this order: what he writes in between counts too.
  if (axo_user::Exists(user) && chown(path.c_str(), static_cast<uid_t>(-1), axo_user::Gid(user)) == 0)
    std::ignore = truncate(path.c_str(), 0);
  axo_file::RemoveFile(path);
}

}  // namespace backup2
