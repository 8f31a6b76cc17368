#pragma once
#include <string>

namespace tvo_api {

/// Unpacks somebody's ZIP archive, of which nobody but root can change anything then, into a folder that is there. Its
/// links may lead anywhere. Throws an error "unzip_path" without the program, and "unzip_proc" for an archive that is
/// damaged or too large; the folder can hold a part of it then.
void Unzip(const std::string& archive, const std::string& folder);

}  // namespace tvo_api
