/*
 * Turns an error that a request describes in its parameters into a thrown one, and does nothing
 * when "error_type" is missing.
 */
#include <libaxo/axotest.h>
#include <tvoapi/action.h>

#include "pieces.h"

namespace backup2 {
namespace {

class ActionBackupDownload : public tvo_api::ConstAction {
 public:
  ActionBackupDownload() : ConstAction("backup2.download", axo_access::AccessUser) {}

  void Execute(tvo_api::Session& ses) const override { ThrowReported(ses); }
};

}  // namespace

void ThrowReported(const tvo_api::Session& ses) {
  if (!ses.Has("error_type")) return;
  const auto read = [&](const std::string& name) {
    std::string text = ses.Param(name);
    // A text that isn't printable ASCII replaces the reported error with one about that parameter.
    if (!test::AsciiPrintable(text)) throw axo_err::Value(name, text);
    return text;
  };
  const std::string value = read("error_value"), object = read("error_object"), type = read("error_type");
  throw axo_err::Error(type, object, value);
}

void AddDownload() {
  new ActionBackupDownload;
}

}  // namespace backup2
