#pragma once
#include <libaxo/axofile_attrs.h>
#include <libaxo/axotypes.h>

#include <string>

/// The two name servers. Both serve the same kind of zone files from the same kind of statements; they differ in where
/// these lie, and in how they are told of a change.
namespace tvo_dns {

inline const std::string DefaultViewName = "_default";

struct ZoneId;

struct Server {
  /// The statements and the transfers lie in the server's folder below /etc, and so does our folder of zones.
  Server(const char* kind, const char* group, const std::string& folder, const char* statements, const char* transfers,
         const char* slaves);
  virtual ~Server() = default;

  const std::string kind;        // "named" or "pdns"
  const std::string group;       // as which it reads
  const std::string statements;  // the file that names the zones
  const std::string transfers;   // the file that says who may fetch zones
  const std::string zones;       // the folder of ours
  const std::string slaves;      // the folder into which the server may write

  bool HasViews() const { return kind == "named"; }
  /// PowerDNS keeps the keys and signs what it answers; BIND serves files that were signed for it.
  bool SignsItself() const { return kind == "pdns"; }
  /// What is wrong with the configuration; empty when nothing is.
  virtual std::string CheckConfig() const = 0;
  virtual StringVector ListenAddresses() const = 0;
  virtual std::string TransfersText(const StringVector& peers) const = 0;

  // Orders. They throw Fail("server") with what the server's tool said.

  /// Zones have come or gone.
  virtual void Reconfigure() const = 0;
  /// A master zone has been read for the first time. There are slaves that wait for it, or make all that they hear of.
  virtual void Announce(const ZoneId& zone) const = 0;
  /// The file of a master zone is new.
  virtual void Reload(const ZoneId& zone) const = 0;
  /// Whether the text with that serial number is what it serves.
  virtual bool HasRead(const ZoneId& zone, const std::string& serial) const = 0;
  /// A slave zone is to be fetched.
  virtual void Fetch(const ZoneId& zone) const = 0;
  virtual void ReadTransfers() const = 0;

  /// Only root writes, and only the server reads: customers have accounts here too.
  axo_file::Attrs FileAttrs() const;
  axo_file::Attrs FolderAttrs() const;
};

/// As whom a name server's tool is to run; empty for root. PowerDNS has its keys in a folder of its own account's,
/// which could lead root anywhere in there.
std::string AccountOf(const std::string& tool);

/// Runs a name server's tool, and returns what it printed. Throws Fail("server") with that.
std::string Order(StringVector argv);

/// By its kind. Throws Fail("no_server").
const Server& FindServer(const std::string& kind);
/// The one that the parameter DNS names.
const Server& CurrentServer();

/// A zone, and where its files belong.
struct ZoneId {
  const Server* server;
  std::string view;
  std::string name;  // as ZoneName gives it

  std::string Key() const { return view + '/' + name; }
  std::string MasterFile() const;
  /// Where its next text waits for the commit.
  std::string WaitingFile() const;
  std::string SignedFile() const;
  std::string KeyFolder() const;
  std::string SlaveFile() const;
};

/// In ASCII and lower case, without a final dot. Throws Fail("zone_name") for what is no name.
std::string ZoneName(const std::string& name);
/// The names of some reverse zones have a "/", which becomes "%2F" as in the names of BIND's key files.
std::string FileName(const std::string& zone);

}  // namespace tvo_dns
