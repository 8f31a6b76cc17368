/*
 * These helpers serve the storage clients: they look up settings, strip leading slashes from
 * paths, and move file bodies between HTTP and streams without holding a whole file in memory. A
 * download passes through a stream buffer that checks the response status at each write, while
 * uploads are read piece by piece or copied to a file first.
 */
#include <libaxo/axorpc/cloud/cloud.h>
#include <libaxo/axorpc/curl.h>
#include <libaxo/axostr.h>
#include <libaxo/axostream.h>

#include <istream>
#include <ostream>
#include <streambuf>

namespace axo_rpc {

namespace {

constexpr char SettingsFile[] = "etc/panvera.conf";
constexpr size_t MaxError = 1 << 16;   // bytes
constexpr size_t PieceSize = 4 << 20;  // bytes

// Passes a good answer on and keeps the words of a bad one.
class Sorter : public std::streambuf {
 public:
  Sorter(const HttpQuery& query, std::ostream& out) : query_(query), out_(out) {}
  const std::string& Error() const { return error_; }

 private:
  // An error text is cut at MaxError, yet the full size is reported as taken: a smaller count
  // would put the stream above into a bad state.
  std::streamsize xsputn(const char* data, std::streamsize size) override {
    if (query_.Status() / 100 == 2) return out_.write(data, size) ? size : 0;
    error_.append(data, std::min(static_cast<size_t>(size), MaxError - error_.size()));
    return size;
  }
  int_type overflow(int_type c) override {
    const char symbol = traits_type::to_char_type(c);
    return xsputn(&symbol, 1) == 1 ? c : traits_type::eof();
  }

  const HttpQuery& query_;
  std::ostream& out_;
  std::string error_;
};

}  // namespace

std::string Setting(const std::string& name, const std::string& otherwise) {
  axo_stream::InStream file(SettingsFile);
  std::string value;
  // The file is read to its end, so the last line with this name wins.
  for (std::string line; std::getline(file, line);) {
    str::inpl::Trim(line);
    if (str::GetWord(line) != name) continue;
    str::inpl::Trim(line);
    const bool quoted = line.size() > 1 && line.starts_with('"') && line.ends_with('"');
    value = quoted ? line.substr(1, line.size() - 2) : line;
  }
  return value.empty() ? otherwise : value;
}

std::string Relative(const std::string& path) {
  // For "///" the search gives npos, and min turns it into 3, so substr returns an empty text
  // instead of throwing.
  return path.substr(std::min(path.size(), path.find_first_not_of('/')));
}

std::string Download(HttpQuery& query, const std::string& url, std::ostream& out) {
  Sorter sorter(query, out);
  std::ostream sorted(&sorter);
  if (!out.good()) throw Fail("query", "the destination can't be written");
  query.Get(url, sorted);
  return sorter.Error();
}

void ReadPiece(std::istream& in, size_t size, std::string& piece) {
  piece.resize(size);
  size_t done = 0;
  if (!in.eof() && in.good()) {
    in.read(piece.data(), static_cast<std::streamsize>(size));
    done = static_cast<size_t>(in.gcount());
  }
  // A short last read sets eofbit along with failbit, which is fine. Failbit without eofbit is an
  // error.
  if (in.bad() || !(in.good() || in.eof())) throw Fail("query", "the file can't be read to its end");
  piece.resize(done);
}

void StreamToFile(std::istream& in, const std::string& path) {
  axo_stream::OutStream file(path, std::ios::trunc);
  std::string piece;
  // A stream of exactly 4 MiB takes a second round, whose empty piece shows the end.
  do {
    ReadPiece(in, PieceSize, piece);
    file.write(piece.data(), static_cast<std::streamsize>(piece.size()));
  } while (piece.size() == PieceSize && file.good());
  file.Close();
  if (!file.good()) throw Fail("query", "no room for a copy of the file");
}

}  // namespace axo_rpc
