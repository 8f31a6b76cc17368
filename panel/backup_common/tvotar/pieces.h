#pragma once
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace tvotar {

/// The bytes of "100M"; 0 for no limit. Throws std::runtime_error for anything else.
std::int64_t SizeOf(const std::string& text);

/// A hook's line for the shell, with its marks replaced: %p and %f by the folder and name of a path.
std::string FillHook(std::string line, const std::string& path, const std::map<char, std::string>& marks);
/// Started, with its output among this program's errors.
axo_proc::Execute StartHook(const std::string& line);
void CheckHook(axo_proc::Execute& hook, const std::string& path);

/// Cuts an archive into files and hands each to the hook while the next one is written: PATH when one is enough, else
/// PATH.part1 and on. A file has its name when it is complete. What isn't finished in the end goes.
class Pieces {
 public:
  Pieces(std::string path, std::int64_t size, std::string hook);
  ~Pieces();
  Pieces(const Pieces&) = delete;
  Pieces& operator=(const Pieces&) = delete;

  void Write(std::string_view data);
  /// Hands over the last one and waits for its hook.
  void Finish();

 private:
  std::string Name(int number) const;
  void WaitForRoom() const;
  void Begin();
  void HandOver(bool last);

  const std::string path_, hook_;
  const std::int64_t size_;
  int number_ = 0;
  int named_ = 0;  // so many are complete
  bool alone_ = true;
  std::unique_ptr<axo_file::Tmp> draft_;
  ResHandle file_;
  std::int64_t room_ = 0;
  std::unique_ptr<axo_proc::Execute> running_;
  std::string handed_;  // what the running hook has
  bool finished_ = false;
};

}  // namespace tvotar
