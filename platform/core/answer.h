#pragma once
#include <libaxo/reshandle.h>

#include <cstddef>
#include <string>

namespace axo_xml {
class Xml;
}

namespace core {

/// What a client gets: text, and for a download the first bytes of a file behind it.
struct Answer {
  std::string text;
  ResHandle file;
  size_t size = 0;
};

/// Whether the client gets a file in place of the reply. Programs find a text in the reply itself; but where a file
/// lies on this server is nothing to them.
bool IsDownload(const axo_xml::Xml& reply, bool browser);
/// The answer to that: header lines and content. A file that is to be removed loses its name at once. Throws
/// axo_err::Missed when the file is gone or has been replaced.
Answer Download(const axo_xml::Xml& reply);

}  // namespace core
