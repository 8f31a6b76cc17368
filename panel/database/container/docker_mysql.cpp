/*
 * Registers the support for MySQL servers in Docker containers and holds the helpers that the form
 * events share. A server's data folder follows from its image, and the row with that folder in the
 * table of container servers says what should be running. A change starts with BeginChange, which
 * shuts out other threads and writes a note keyed by the data folder. RepairContainer is
 * registered for such notes: it removes the containers they name and runs the one the row
 * describes. The jobs at the end finish or undo a removal.
 */
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unfinished.h>
#include <tvoapi/update.h>
#include <tvoapi/xmlcache.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <atomic>

#include "container.h"

namespace tvopriv_docker_mysql {

axo_log::Module logger("auxiliary", "panvera");

namespace {

constexpr char NoteKind[] = "mysql_container";
constexpr char NewFolder[] = "new_folder";  // a fact of the note; the others are containers' names
constexpr std::size_t LongestName = 32;     // as in db_server

// Find leaves the cursor on the row that Delete then removes. A name without a row is no error, so
// a repeated call does no harm.
void Forget(const std::string& name) {
  const auto container = tvo_db::GetCache()->Get<docker::DockerContainers>();
  if (container->Find(name)) container->Delete();
}

/// Until a new server has its row, nothing else says that its port and its folder are taken.
class jOneAtATime : public axo_job::Job {
 public:
  // The count belongs to the thread, so a second job of the same thread only adds to it, while
  // another thread finds taken_ set and gets "busy". A constructor that throws hasn't counted, and
  // no destructor runs for it, so both values stay right.
  jOneAtATime() {
    if (mine_ == 0 && taken_.exchange(true)) throw axo_err::Error("mysqlserver", "busy");
    ++mine_;
  }
  // Must run in the thread that made the job, because mine_ is counted per thread. Only the
  // thread's last job frees the flag.
  ~jOneAtATime() override {
    if (--mine_ == 0) taken_ = false;
  }

 private:
  static inline std::atomic<bool> taken_;
  static inline thread_local int mine_;
};

// The old container and the new one share the folder, so both go before the one of the row is run.
void RepairContainer(const std::string& data_folder, StringMap names) {
  docker::DockerOperation(docker::Operation::ps, "-q");  // while the engine is down, this waits for the next start
  // The marker must leave the map before the loop, which takes whatever is left for names of
  // containers to remove.
  const bool new_folder = names.erase(NewFolder);
  for (const auto& [unused, name] : names) {
    docker::StopAndRemoveContainer(name);
    Forget(name);
  }
  const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
  // Lookup puts the cursor on the folder's row. A row without a server gets no container, and a
  // folder that the note doesn't call new stays where it is.
  if (server->HomeDir.Lookup(data_folder) && !server->Server.IsNull())
    new docker::SetDockerContainer(server->Parameters(), "", false);
  else if (new_folder)
    new axo_job::MoveFile(data_folder, data_folder + ".unfinished");  // not removed: a note can be months old
}

void DockerContainersFix() {
  const tvo_api::Fix fix("fix_31553_docker_containers_table_fix", true);
  if (!fix) return;
  const auto container = tvo_db::GetCache()->Get<docker::DockerContainers>();
  const auto rows =
      tvo_db::GetCache()->Query("SELECT server_name ,version FROM db_mysql_servers WHERE db_server IS NOT NULL");
  for (; !rows->Eof(); rows->Next()) {
    // Servers already in the table are passed over, so a second run adds no duplicates.
    if (container->Find(rows->AsString(0))) continue;
    container->New();
    container->Names = rows->AsString(0);
    container->Image = rows->AsString(1);
    container->Type = "mysql";
    container->Post();
  }
}

void RemoteAccessFix() {
  tvo_api::Fix fix("fix_29178_dbserver_add_remote_access_field", true);
  if (!fix) return;
  fix.Done();
  const auto cache = tvo_db::GetCache();
  const auto ids = cache->Column("SELECT db_server FROM db_mysql_servers WHERE NOT hostname='127.0.0.1'");
  if (ids.empty()) return;
  cache->Query("UPDATE db_server SET remote_access='on'\tWHERE id IN (?)", ids);
  cache->ClearCache("db_server");
}

TVO_MODULE(docker_mysql, "docker database") {
  AXO_LOG(logger, EXTINFO, "docker_mysql module init");
  axo_cf::AddParam("DockerMaxAttempt", "60");
  if (!tvo_api::HasFeature("docker")) return;
  tvo_db::GetCache()->Register<docker::DbMySQLServers>();
  // Added before the check for the engine, because the submitted form is what sends the user to
  // install Docker.
  AddServerFormEvent();
  if (!docker::IsDockerInstalled()) return;
  DockerContainersFix();
  RemoteAccessFix();
  new DockerAddMysqlContainer;
  AddContainerEvents();
  tvo_api::OnUnfinished(NoteKind, RepairContainer);
}

}  // namespace

// Null for a server that is in no container, so callers can use the result as a condition.
ContainerCursor ContainerOf(const std::string& server_name) {
  const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
  return server->FindByServer(server_name) ? server : nullptr;
}

void SetDockerIParam(tvo_api::Session& ses, const std::string& server_name) {
  if (ContainerOf(server_name)) ses.SetIParam("docker", "on");
}

// Searches the offers backwards, from image to key. An image that isn't offered gives an empty
// string, which callers must catch before DataFolder, as that refuses it.
std::string ImageKey(const std::string& image) {
  docker::DockerImages images;
  docker::GetDockerImagesData(images, "mysql");
  const auto found = std::ranges::find_if(images, [&](const auto& entry) { return entry.second.image == image; });
  return found == images.end() ? "" : found->first;
}

// Depends on the image alone and not on the server's name, so a server added later from the same
// image meets the same data.
std::string DataFolder(const std::string& image_key) {
  axo_err::Assert(!image_key.empty(), "The data folder of a container would be /var/lib itself");
  return axo_file::ConcatPath("/var/lib", image_key);
}

// Needs both the folder and a row that knows it. An image not on offer, a missing folder or a
// folder without a row gives null.
ContainerCursor KeptServer(const std::string& image) {
  const std::string key = ImageKey(image);
  if (key.empty() || !axo_file::Exists(DataFolder(key))) return nullptr;
  AXO_DEBUG(logger, "container dir '%s' exists", DataFolder(key).c_str());
  const auto server = tvo_db::GetCache()->Get<docker::DbMySQLServers>();
  return server->HomeDir.Lookup(DataFolder(key)) ? server : nullptr;
}

// The first character must be a letter or a digit: "Box-1" passes, "-box" fails because its first
// plain character is at 1, and an empty name fails because none is found.
void ValidateServerName(const std::string& name) {
  const std::string plain = "abcdefghijklmnopqrstuvwxyz0123456789", lower = str::Lower(name);
  if (name.size() > LongestName || lower.find_first_of(plain) != 0 ||
      lower.find_first_not_of(plain + "_.-") != std::string::npos)
    throw axo_err::Value("name", name);
}

void ValidateAddress(const std::string& address) {
  // The check gets a copy, so an address that it would rewrite into another spelling is refused as
  // well.
  if (std::string plain = address; !test::Ip(plain) || plain != address) throw axo_err::Value("host", address);
  // Docker would relay the connections, and to the server all the world would come from this machine.
  if (address.find(':') != std::string::npos) throw axo_err::Error("mysqlserver", "ipv6", address);
}

void BeginChange(const std::string& data_folder, const std::string& old_name, const std::string& new_name) {
  new jOneAtATime;
  StringMap names = {{"old", old_name}, {"new", new_name}};
  std::erase_if(names, [](const auto& entry) { return entry.second.empty(); });
  // Comes before the note, since a repair removes the containers that a note names, and a
  // stranger's must not be among them.
  if (!new_name.empty() && new_name != old_name) docker::RefuseTakenName(new_name);
  tvo_api::NoteUnfinished(NoteKind, data_folder, names);
}

// Names no container, so a repair from this note alone only runs the folder's server or moves the
// folder aside.
void NoteNewFolder(const std::string& data_folder) {
  tvo_api::NoteUnfinished(NoteKind, data_folder, {{NewFolder, "on"}});
}

}  // namespace tvopriv_docker_mysql

void docker::RmDockerContainer::onCommit() {
  // One that somebody has removed by hand must not stay in the table for ever.
  DockerOperation(Operation::rm, "--force " + axo_proc::Escape(name_));
  // Comes last, so that when the removal throws, the row stays and the container is still known.
  tvopriv_docker_mysql::Forget(name_);
}

// Until the commit the container has only been stopped, so starting it undoes the deletion.
void docker::RmDockerContainer::onRollback() {
  DockerOperation(Operation::start, axo_proc::Escape(name_));
}
