#pragma once
#include <libaxo/axofile.h>

#include <string>

namespace backup2 {

/// Lets `make` write a new file beside the path, and puts it there when that is done: until then, and after a failure,
/// what stood there stays.
template <class Make>
void MakeBeside(const std::string& path, Make make) {
  axo_file::Tmp fresh(path);
  make(fresh.path);
  axo_file::Move(fresh.path, path);
  fresh.keep = true;
}

/// Gives a file a second name, or copies it where that can't be.
void Link(const std::string& from, const std::string& to);

}  // namespace backup2
