// The addresses and ports in Apache's main file follow those of the sites.
#include <libaxo/axolog.h>
#include <libaxo/axonet.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvocommonbase/safethread.h>
#include <tvodb/tvodb.h>
#include <web/httpdtools/conf.h>
#include <web/httpdtools/httpdtools.h>
#include <web/httpdtools/private.h>
#include <web/web_misc.h>

namespace {

axo_log::Module logger("web", "panvera");

using tvopriv_httpdtools::GetApacheInfo;

const std::string NoteKind = "apache.listen";

/// The words of a list as Apache writes them.
StringVector Binds(const std::string& list) {
  // The port is what follows the last colon, so the colons within an IPv6 address stay with the
  // address.
  StringVector binds;
  for (std::string address : str::Words(list)) {
    const std::string port = str::RGetWord(address, ':');
    binds.push_back(str::Append(web::DecorateIp(address), port, ":"));
  }
  return binds;
}

bool IsWidePort(const std::string& port) {
  const auto ports = str::Split<StringSet>(axo_cf::GetParam("ApacheWidePorts"), " ");
  return ports.contains(port);
}

// One round of changes to the main file. Opening it takes the lock; Add and Drop change records
// and note what they did; nothing is written before Save.
class MainFile {
 public:
  void Add(const std::string& bind) {
    if (GetApacheInfo().need_namevhost && names_->Create(bind)) {
      names_->Post();
      AXO_LOG(logger, EXTINFO, "New NameVirtualHost '%s'", bind.c_str());
      changed_ = true;
    }
    // A line for one address beside a line for the whole port passes the test, and Apache then doesn't start.
    const std::string port = str::CRGetWord(bind, ':');
    // An existing line for the whole port already covers this address.
    if (listens_->Find(bind) || listens_->Find(port)) return;
    const std::string line = IsWidePort(port) ? port : bind;
    // The note is made before the line, so that a request that breaks off leaves a trace for the
    // repair below. A line for a whole port gets none.
    if (line != port) tvo_api::NoteUnfinished(NoteKind, line);
    listens_->AppendRecord(line);
    listens_->Post();
    AXO_LOG(logger, EXTINFO, "New Listen '%s'", line.c_str());
    changed_ = new_sockets_ = true;
  }

  void Drop(const std::string& bind) {
    if (names_->Find(bind)) {
      names_->Delete();
      AXO_LOG(logger, EXT, "Delete NameVirtualHost '%s'", bind.c_str());
      changed_ = true;
    }
    // Only the Listen line is spared here; a NameVirtualHost for the same address is gone by now.
    if (bind == axo_cf::GetParam("BackendBind")) {
      AXO_LOG(logger, EXT, "Skip '%s' Listen, it is similar to BackendBind", bind.c_str());
    } else if (!IsWidePort(bind) && listens_->Find(bind)) {
      listens_->Delete();
      AXO_LOG(logger, EXT, "Delete Listen '%s'", bind.c_str());
      changed_ = new_sockets_ = true;
    }
  }

  /// The test reads all sites, which is too much for nothing.
  void Save() const {
    if (changed_) conf_.Save();
    // A reload, which the save has queued, is not enough for other sockets. This waits for the
    // commit too, so a failed request restarts nothing.
    if (new_sockets_) new axo_job::CallOnCommit("apache.restart", "hard=on");
  }

 private:
  static ConfRef Open() {
    // This may change and save the same file, so it comes before the file is opened here.
    GetApacheInfo().CheckAndDropNameVhost();
    const std::string path = web::GetValidConfPath("apache.conf");
    web::LockConfig();
    return apache::Conf::Config(path, true);
  }

  // Must stay the first member: members are initialized in the order of their declaration, and
  // both cursors are taken from it.
  const ConfRef conf_ = Open();
  const Cursor<apache::NameVirtualHost> names_ = conf_.Get<apache::NameVirtualHost>();
  const Cursor<apache::Listen> listens_ = conf_.Get<apache::Listen>();
  bool changed_ = false;
  bool new_sockets_ = false;
};

bool HasSite(const std::string& bind) {
  const auto [address, port] = axo_net::SplitBindClear(bind);
  const std::string sites = tvo_db::Sql(
      "SELECT w.id FROM webdomain w JOIN webdomain_ipaddr a ON a.webdomain = w.id WHERE w.dropped_down <> 'on' AND "
      "a.value = ?",
      address);
  // At port 80 any site with this address counts that isn't dropped. For ADDRESS:8443, the site
  // must also have TLS switched on and 8443 as its TLS port.
  const std::string onPort = port == "80" ? "" : tvo_db::Sql(" AND w.secure = 'on' AND w.ssl_port = ?", port);
  return !tvo_db::GetCache()->Query(sites + onPort)->Eof();
}

}  // namespace

void httpdtools::CreateNameVirtualHost(std::string binds) {
  MainFile file;
  for (const auto& bind : Binds(binds)) file.Add(bind);
  file.Save();
}

void httpdtools::DropNameVirtualHost(std::string binds) {
  // Returns before MainFile is made, which would take the lock and open the file for nothing.
  if (binds.empty()) return;
  MainFile file;
  for (const auto& bind : Binds(binds)) file.Drop(bind);
  file.Save();
}

// A line that was dropped too early comes back when its site is repaired.
void tvopriv_httpdtools::RegisterListenRepair() {
  // Gets the line that Add has noted. If the site was saved after all, the line is needed and
  // stays; otherwise it is dropped as usual, with a test and a restart.
  tvo_api::OnUnfinished(NoteKind, [](const std::string& bind, StringMap) {
    if (!HasSite(bind)) httpdtools::DropNameVirtualHost(bind);
  });
}
