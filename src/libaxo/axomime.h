#pragma once
#include <string>

namespace axo_mime {

/// MIME type of a file-name extension ("html", without the dot), or empty text. The table is etc/dist/types.mime.
std::string GetMimeType(const std::string& extension);

}  // namespace axo_mime
