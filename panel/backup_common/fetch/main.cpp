// /mancgi/backup2_fetch: sends a whole backup. "elid" is one of the caller's own, his newest when it is missing; or a
// user, with the date in "plid", for administrators.
#include <backup_common/download/download.h>
#include <launcher/tvomain.h>
#include <libaxo/axoerr.h>
#include <libaxo/axoxml.h>

namespace {

/// An administrator may have less than the rights of his level. Only the panel knows.
void CheckRight(const tvo_cgi::Cgi& cgi, const std::string& user, const std::string& date) {
  const axo_xml::XmlString answer(
      cgi.Query(StringMap{{"func", "backup2.superlist.download"}, {"elid", user}, {"plid", date}, {"out", "xml"}}));
  if (const auto error = answer.GetNode("/doc/error")) throw axo_err::Error(error);
}

}  // namespace

extern "C" int tvomain(int, char** argv) {
  return backup2::AnswerDownload(argv[0], [](const tvo_cgi::Cgi& cgi) {
    const std::string elid = cgi.Param("elid"), plid = cgi.Param("plid");
    backup2::Download download;
    if (plid.empty()) {
      download = backup2::OwnBackup(cgi, "backup2.list.download");
      download.date = elid;
    } else {
      CheckRight(cgi, elid, plid);
      download = {elid, plid, false, {}};
    }
    download.paths.Add("");
    return download;
  });
}
