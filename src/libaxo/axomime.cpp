/*
 * Scans the table afresh at each call; the first line that lists exactly this extension wins, and
 * a missing table gives empty text.
 */
#include <libaxo/axomime.h>
#include <libaxo/axostr.h>

#include <fstream>

namespace axo_mime {

std::string GetMimeType(const std::string& extension) {
  std::ifstream table("etc/dist/types.mime");
  for (std::string line; std::getline(table, line);) {
    const std::string type = str::GetWord(line, '\t');
    str::inpl::Trim(line);
    while (!line.empty()) {
      if (str::GetWord(line, ' ') == extension) return type;
    }
  }
  return {};
}

}  // namespace axo_mime
