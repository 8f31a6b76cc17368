#pragma once
#include <libaxo/axothread.h>

#include <string>

namespace backup2_copy {

class NodeSide;

/// Brings one file to the storage. It counts as failed until all of it is there.
class Upload {
 public:
  struct File {
    std::string name;  // in the storage
    std::string local;
    bool remove;  // the local file, afterwards
  };

  Upload(NodeSide& node, const File& file) : node_(node), file_(file) {}
  /// Waits for the thread.
  ~Upload();
  Upload(const Upload&) = delete;
  Upload& operator=(const Upload&) = delete;

  /// In a thread.
  void Run();
  /// Waits for the thread. Throws std::runtime_error with the reason of a failure.
  void Join();
  /// In the calling thread; throws the same.
  void PutLast();

  void operator()() { Put(); }

 private:
  void Put();
  void RemoveLocal();

  NodeSide& node_;
  const File file_;
  bool failed_ = true;
  std::string reason_;
  axo_thread::Handle thread_;
};

}  // namespace backup2_copy
