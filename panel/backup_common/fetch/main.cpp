// /mancgi/backup2_fetch: sends a whole backup. "elid" is one of the caller's own, his newest when it is missing; or a
// user, with the date in "plid", for administrators.
#include <backup_common/download/download.h>
#include <launcher/tvomain.h>
#include <libaxo/axoaccess.h>
#include <libaxo/axoerr.h>

extern "C" int tvomain(int, char** argv) {
  return backup2::AnswerDownload(argv[0], [](const tvo_cgi::Cgi& cgi) {
    backup2::Download download = backup2::OwnBackup(cgi);
    const std::string elid = cgi.Param("elid"), plid = cgi.Param("plid");
    if (plid.empty()) {
      download.date = elid;
    } else {
      if (cgi.auth().level < (elid == "root" ? axo_access::Super : axo_access::Admin))
        throw axo_err::Access("backup", elid);
      download = {elid, plid, false, {}};
    }
    download.paths.Add("");
    return download;
  });
}
