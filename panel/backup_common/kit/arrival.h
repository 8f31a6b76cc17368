#pragma once
#include <libaxo/axoerr.h>
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>
#include <storage/arrived.h>

#include <ctime>
#include <istream>
#include <string>

/// What every road has to mind by which customers and their files come in.
namespace backup2 {

/// Domains are compared as this panel lists them. A name that has no such form stays as it is, in lower case.
std::string InAscii(const std::string& domain);

/// Whether DNS records of that type speak for all that a name has: beside others there they would lead it away.
bool TakesWholeName(const std::string& type);

/// Whether a certificate is one of the free ones, which are valid for 90 days at most: whoever brings it has to have it
/// renewed too.
bool IsFree(const std::string& certificate);

/// What a site comes without.
struct Refused {
  std::string certificate;  // it has a self-signed one then
  StringVector aliases;
  StringSet domains;  // he has these here
};

/// Takes out of a site's fields what the panel has refused with that error: a certificate that is gone, or too weak for
/// today's web servers, or a name that is somebody else's here, or in a domain more than the user may have, must not
/// cost the whole site. False when it was none of these, or there are too many such names.
bool DropRefused(StringMap& site, const std::string& user, const axo_err::Error& error, Refused& refused);

/// What a user has in a list of the panel, whose column `owner` names him. Nothing when this server has no such list.
StringSet NamesOf(const std::string& user, const std::string& list, const char* owner);

/// Whether a backup's document has domains, and none that the user has who is here: he may be somebody else.
bool IsStrangers(const axo_xml::Xml& document, const std::string& user);

/// While it lives, the user's files may take a little more than his limit, on a server that limits them: who has used
/// up his disk space needs more here than he had, and the last files wouldn't come.
class MoreRoom {
 public:
  explicit MoreRoom(const std::string& user);
  ~MoreRoom() { Set("on"); }
  MoreRoom(const MoreRoom&) = delete;

 private:
  void Set(const char* end) const;

  const std::string user_;
  const bool limited_;
};

/// Seconds between the last sign of life of a tar that was killed and what it has written: with `--checkpoint=100` it
/// gives one with each megabyte.
constexpr int LongestPause = 10;

/// The same for what a tar has left that ran from `since` to `end`, when nobody could do it at once. What somebody has
/// changed later stays, and so does the last file when it is whole: its time is the archive's then.
void RemoveLeft(const std::string& user, const std::string& folder, StringSet cut, const std::string& last,
                std::time_t since, std::time_t end);

/// Notes a file that has come in part, as most do on a full disk. A stranger's archive can name any number: of long
/// names there may be fewer.
void NoteCut(StringSet& cut, const std::string& file);

/// Reads what a tar of the user's has said, into which he could write himself: of an endless line it gives the
/// beginning. What has no end yet isn't one.
bool NextLine(std::istream& in, std::string& line);

/// Removes a file of root's into which a program of the user's could write. If he keeps it open, what he writes there
/// counts as his.
void RemoveWords(const std::string& user, const std::string& path);

}  // namespace backup2
