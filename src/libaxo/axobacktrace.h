#pragma once
#include <cstdint>
#include <memory>
#include <string>

namespace axo_backtrace {

/// The calling thread's stack at the moment when this was made, to be walked frame by frame. Copies share the position.
///
///   for (walk.First(); walk.Next();) Print(walk.FuncName());
class BtWalk {
 public:
  BtWalk();

  /// Goes back to the frame that made the walk's owner.
  void First();
  /// Steps to the next frame; false when none is left.
  bool Next();

  /// About the current frame; "???" where the program doesn't tell.
  std::string FuncName() const;
  std::string ModuleName() const;
  void* FuncAddr() const;
  /// How far the address lies behind the function's start.
  std::uint64_t Offset() const;

 private:
  struct Data;
  std::shared_ptr<Data> data_;
};

}  // namespace axo_backtrace
