#pragma once
#include "record.h"

/// What test files leave on a server, and how it goes again.
namespace apiprobe {

/// Keeps a list of what requests have made, in var/delete_objects. It outlasts the run.
class ObjectLogger {
 public:
  /// After a request: notes the object that the reply says it has made, or strikes those that it has deleted.
  void AddObject(const XmlNode& request, const Xml& reply) const;
  /// Newest first. One that can't be deleted fails the test file, and is tried again next time.
  void DeleteAllObjects() const;

  std::string manager;
  bool delete_enabled = true;
};

class EnvLogger {
 public:
  void DeleteFileObjects() const;
};

inline ObjectLogger object_logger;
inline EnvLogger env_logger;

/// The deletions of a dependency run, as a test file.
constexpr char DeletionFile[] = "var/del_requests.xml";
void StashDeleteObjects(const Xml& test);

/// The largest `id` of a list.
std::string FindLastCreatedObject(const Xml& reply);
/// Looks whether what the request has deleted is gone from its list, unless it wasn't in the recording either.
void CheckDelete(const XmlNode& request, const std::string& manager);

/// Has the panel that the request names run a test that ours depends on, and later delete what such tests have made.
void RunRemoteDependTest(const XmlNode& request, const std::string& query);
void DeleteRemoteObjects(const XmlNode& request);

}  // namespace apiprobe
