#pragma once
#include <string>

namespace str {

/// What somebody else has named, for a text of ours that tells an administrator of it: its beginning without blanks and
/// characters beyond ASCII, and "…" for the rest. By a whole sentence he would tell root what to do, as if we did.
std::string FirstWord(const std::string& name);

}  // namespace str
