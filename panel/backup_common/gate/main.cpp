// /mancgi/backup2_gate: sends parts of one of the caller's own backups. "plid" is the backup and a folder in it, "elid"
// the entries that he has chosen there.
#include <backup_common/download/download.h>
#include <backup_common/kit/encode.h>
#include <launcher/tvomain.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axosession.h>
#include <libaxo/axostr.h>

extern "C" int tvomain(int, char** argv) {
  return backup2::AnswerDownload(argv[0], [](const tvo_cgi::Cgi& cgi) {
    backup2::Download download = backup2::OwnBackup(cgi, "backup2.list.type.download");
    std::string folder = cgi.Param("plid");
    download.date = str::GetWord(folder, '/');
    std::string items = cgi.Param("elid");
    if (download.date.empty() || items.empty()) throw axo_err::Missed("elid", "");
    while (!items.empty()) {
      const std::string keys = axo_file::ConcatPath(folder, axo_session::GetElid(items));
      download.paths.Add(backup2::EncodeFileName(backup2::DecodeBadPath(keys)));
    }
    return download;
  });
}
