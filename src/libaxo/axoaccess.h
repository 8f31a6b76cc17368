#pragma once
#include <cstdint>
#include <string>

/// Who may see or use something: a caller has one level from 0 to 31, a mask names a set of them.
namespace axo_access {

/// 0 is nobody (not logged in), System the panel itself.
enum Level { User = 16, Reseller = 24, Admin = 29, Super = 30, System = 31 };

/// Bit n stands for level n.
using AccessMask = std::uint32_t;

inline constexpr AccessMask AccessNone = 0;
inline constexpr AccessMask AccessAll = 0xFFFFFFFF;
// A level and all above it. Registered is everybody who is logged in, Public also a browser that isn't yet.
inline constexpr AccessMask AccessPublic = 0xFFFFFFFE;
inline constexpr AccessMask AccessRegistered = 0xFFFFFFFC;
inline constexpr AccessMask AccessUser = 0xFFFF0000;
inline constexpr AccessMask AccessReseller = 0xFF000000;
inline constexpr AccessMask AccessAdmin = 0xE0000000;
inline constexpr AccessMask AccessSuper = 0xC0000000;
inline constexpr AccessMask AccessSystem = 0x80000000;

/// The lowest level in a mask and every level above it.
class MinLevel {
 public:
  constexpr explicit MinLevel(AccessMask mask) : mask_(mask ? ~(((mask - 1) ^ mask) >> 1) : AccessAll) {}
  constexpr operator AccessMask() const { return mask_; }

 private:
  AccessMask mask_;
};

/// The lowest level in a mask and every level below it.
class MaxLevel {
 public:
  constexpr explicit MaxLevel(AccessMask mask) : mask_(mask ? (mask - 1) ^ mask : AccessNone) {}
  constexpr operator AccessMask() const { return mask_; }

 private:
  AccessMask mask_;
};

/// Reads an expression from metadata, such as "user reseller+": names or numbers, each with an optional "+" (and
/// higher) or "-" (and lower). What it can't read it logs, and lets only the system's own level pass.
AccessMask GetAccessByName(const std::string& expression);

/// Adds a name for later expressions; a known name keeps its mask. To be called while modules load.
void AddAccessName(const std::string& name, AccessMask mask);

}  // namespace axo_access
