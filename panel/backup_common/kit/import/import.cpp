/*
 * Fetches a user's backup from another panel over HTTP into a local file. FetchRemoteManager gives
 * FetchBackup a log-in made of Authorize; FetchBackup uses it once to have the archive prepared
 * and once more for the download. The download goes through Incoming, which asks RoomIn before
 * each piece, and CheckArchive looks at the result before it counts. A refused log-in gives an
 * empty session and so false, while a failed download throws.
 */
#include <backup_common/kit/import.h>
#include <libaxo/axoclient.h>
#include <libaxo/axoclient/peer.h>
#include <libaxo/axoerr.h>
#include <libaxo/axolog.h>
#include <libaxo/axorpc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_random.h>
#include <storage/beside.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace backup2 {
namespace {

axo_log::Module logger("backup", "panvera");

constexpr std::uintmax_t KeptFree = 1 << 30;

/// The id in a panel's answer to a log-in; empty when there is none.
std::string SessionId(const axo_client::Result& answer) {
  // An auth node without an id counts as a refusal, just like a missing one.
  const axo_xml::XmlNode auth = answer.xml.GetNode("/doc/auth[@id]");
  return auth ? auth.GetProp("id") : "";
}

/// Lets the other panel put the backup together, which can take hours. An old one does so only during the download.
void Prepare(axo_rpc::HttpQuery query, const std::string& address, const std::string& session) {
  // Errors of the library are only logged here: whether there is a backup shows in the download,
  // and an old panel can't answer this request properly.
  try {
    std::ostringstream answer;
    query.SetTimeout(86400).SetMaxSize(1024).AcceptAnyResponse();
    query.Post(address, "nodownload=on&auth=" + str::url::Encode(session), answer);
    const axo_xml::XmlString reply(answer.str());
    const axo_xml::XmlNode node = reply.GetNode("/doc/status");
    const std::string status = node ? node.Str() : "";
    if (status != "ok") AXO_LOG(logger, WARNING, "Remote call cgi return error: '%s'", status.c_str());
  } catch (const axo_err::Error& e) {
    if (e.type() == "xml")
      AXO_LOG(logger, WARNING, "Remote panel has old version");
    else
      AXO_LOG(logger, WARNING, "Remote call cgi failed: '%s'", e.what());
  }
}

/// The other panel tells its errors with a good status.
void CheckArchive(const std::string& path) {
  // The first 200 bytes serve for the check and for the log. A shorter file is cut to what was
  // read, and an empty one is refused too.
  std::string begin(200, '\0');
  std::ifstream file(path, std::ios_base::binary);
  file.read(begin.data(), static_cast<std::streamsize>(begin.size()));
  begin.resize(static_cast<size_t>(file.gcount()));
  if (str::StartsWith(begin, "\x1f\x8b")) return;  // gzip
  AXO_LOG(logger, WARNING, "The other panel gives no backup, but '%s'", begin.c_str());
  throw axo_err::Error("backup2_admin_load", "no_archive");
}

}  // namespace

// Three requests: the administrator logs in, registers a random key for the user with his session,
// and then the key takes the place of the user's password.
std::string Authorize(const std::string& url, const std::string& admin, std::string password, const std::string& user) {
  axo_client::Remote panel(url);
  panel.SetMaxSize(LargestLogin).SetTimeout(LoginPatience).UnavailableTimeout(LoginPatience);
  const std::string own = SessionId(panel.Query("func=auth", StringMap{{"username", admin}, {"password", password}}));
  if (own.empty()) {
    AXO_LOG(logger, WARNING, "Cant authorize admin: '%s'", admin.c_str());
    return {};
  }
  // The 16 random bytes become 32 hex digits. The map is used again for the last log-in, which
  // must send the same user and key.
  StringMap params{{"auth", own}, {"username", user}, {"key", str::hex::Encode(str::Random(16))}};
  if (!panel.Query("func=session.newkey", params).is_ok()) {
    AXO_LOG(logger, WARNING, "Cant authorize user: '%s'", user.c_str());
    return {};
  }
  params["checkcookie"] = "no";
  const std::string session = SessionId(panel.Query("func=auth", params));
  if (session.empty()) AXO_LOG(logger, WARNING, "User auth node empty");
  return session;
}

std::uintmax_t RoomIn(const std::string& folder) {
  const std::filesystem::space_info disk = std::filesystem::space(folder);
  // A twentieth of the disk stays free, but at most 1 GiB: 512 MiB of 10 GiB, and 1 GiB of 100
  // GiB.
  const std::uintmax_t kept = std::min(disk.capacity / 20, KeptFree);
  return disk.available > kept ? disk.available - kept : 1;
}

// The buffer is the first base, so it is built before the stream gets its address.
Incoming::Incoming(const std::string& path, std::uintmax_t most) : std::ostream(this), path_(path), most_(most) {
  if (!open(path, std::ios_base::out | std::ios_base::binary)) setstate(failbit);
}

std::streamsize Incoming::xsputn(const char* from, std::streamsize size) {
  // RoomIn gives 1 when nothing is left, which is more than no piece but an empty one. Returning 0
  // then makes the stream bad, and what follows isn't written.
  const bool fits = written_ <= most_ && RoomIn(path_) > static_cast<std::uintmax_t>(size);
  written_ += static_cast<std::uintmax_t>(size);
  return fits ? std::filebuf::xsputn(from, size) : 0;
}

bool FetchBackup(const std::string& url, const std::function<std::string()>& log_in, const std::string& file,
                 std::uintmax_t most) {
  std::string session = log_in();
  if (session.empty()) return false;
  std::string host = url;
  // Only scheme and host of the url are kept: a path such as /panvera?x gives way to
  // /mancgi/backup2_fetch.
  const std::string scheme = str::GetWord(host, "://");
  const std::string address = scheme + "://" + str::CGetWord(host, '/') + "/mancgi/backup2_fetch";
  // The log-in has met the panel, which may have a certificate of its own.
  const std::string key = axo_client::Peer(url).Key();
  Prepare(axo_rpc::HttpQuery().SetPeerKey(key), address, session);

  session = log_in();
  if (session.empty()) return false;
  try {
    MakeBeside(file, [&](const std::string& fresh) {
      Incoming out(fresh, most);
      axo_rpc::HttpQuery().SetPeerKey(key).Get(address + "?auth=" + str::url::Encode(session), out);
      // A refused piece shows in the stream's state, so it is asked here. The flush must also come
      // before CheckArchive, which opens the file by its name.
      if (!out.flush()) throw axo_file::Fail("write", fresh);
      CheckArchive(fresh);
    });
  } catch (const axo_err::Error&) {
    // The "no_archive" of CheckArchive ends here as well; its reason is found only in the log.
    throw axo_err::Error("backup2_admin_load", "fetch_failed", url);
  }
  return true;
}

bool FetchRemoteManager(const std::string& url, const std::string& admin, const std::string& password,
                        const std::string& user, const std::string& file) {
  return FetchBackup(
      url, [&] { return Authorize(url, admin, password, user); }, file);
}

StringMap GetExternalConvertors() {
  return {{"Plesk", "sbin/backup2_from_plesk"}, {"cPanel", "sbin/backup2_from_cpanel"}};
}

}  // namespace backup2
