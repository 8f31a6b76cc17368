/*
 * Throws the error that a request reports in place of its file, or hands the file on in pieces of
 * 1 MiB, so that the writer needn't take it whole.
 */
#include <libaxo/axotest.h>
#include <tvoapi/body.h>
#include <tvoapi/connection.h>
#include <tvoapi/upload.h>

namespace tvo_api {

namespace {

constexpr std::size_t Piece = 1 << 20;

std::string Printable(const Session& ses, const char* param) {
  std::string value = ses.Param(param);
  if (!test::AsciiPrintable(value)) throw axo_err::Value(param, value);
  return value;
}

}  // namespace

void CheckUpload(const Session& ses) {
  if (!ses.Has("error_type")) return;
  const std::string value = Printable(ses, "error_value"), object = Printable(ses, "error_object");
  throw axo_err::Error(Printable(ses, "error_type"), object, value);
}

void ReadUpload(const Session& ses, const std::function<void(const std::string& piece)>& write) {
  const Body file = ses.conn.upload("file");
  if (!file.size()) throw axo_err::Value("file", "");
  // A file of 2.5 MiB makes three calls, at 0, 1 and 2 MiB.
  for (std::size_t at = 0; at < file.size(); at += Piece) write(file.Piece(at, Piece).Text());
}

}  // namespace tvo_api
