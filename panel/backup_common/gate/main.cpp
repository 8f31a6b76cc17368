// /mancgi/backup2_gate: sends parts of one of the caller's own backups. "plid" is the backup and a folder in it, "elid"
// the entries that he has chosen there.
#include <backup_common/download/download.h>
#include <backup_common/kit/encode.h>
#include <launcher/tvomain.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>

extern "C" int tvomain(int, char** argv) {
  return backup2::AnswerDownload(argv[0], [](const tvo_cgi::Cgi& cgi) {
    backup2::Download download = backup2::OwnBackup(cgi);
    std::string folder = cgi.Param("plid");
    download.date = str::GetWord(folder, '/');
    const auto items = str::Split<StringVector>(cgi.Param("elid"), ", ");
    if (download.date.empty() || items.empty()) throw axo_err::Missed("elid", "");
    for (const std::string& item : items)
      download.paths.Add(backup2::EncodeFileName(axo_file::ConcatPath(folder, backup2::DecodeBadFileName(item))));
    return download;
  });
}
