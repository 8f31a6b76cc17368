#pragma once
#include <string>

namespace backup_engine::listing {

/// Turns a listing of earlier versions, whose head is lines of text, into one of today's form. Any other file stays as
/// it is.
void Renew(const std::string& path);

}  // namespace backup_engine::listing
