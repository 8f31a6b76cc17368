#pragma once
#include <cstdint>
#include <string>

/// Who may see or use something: a caller has one level from 0 to 31, a mask names a set of them.
/// 0 is nobody (not logged in), 16 a user, 24 a reseller, 29 an administrator, 30 the super user, 31 the system itself.
namespace axo_access {

/// Bit n stands for level n.
using AccessMask = std::uint32_t;

inline constexpr AccessMask AccessNone = 0;
inline constexpr AccessMask AccessAll = 0xFFFFFFFF;
inline constexpr AccessMask AccessAdmin = 0xE0000000;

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
