#include <email/backend.h>
#include <libaxo/axostr.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace tvopriv_email {
namespace {

// What can't be loaded is in the log already.
void LoadBackEnds(const std::string& param) {
  StringVector words;
  str::Split(axo_cf::GetParam(param), " ", words);
  for (const std::string& word : words) tvo_api::LoadModule("mxmod_" + word);
}

TVO_MODULE(email, "email_interface") {
  LoadBackEnds("MTA");
  LoadBackEnds("POP3");
  if (!email::Mta() || !email::Pop3()) return;
  LoadBackEnds("MailFilter");
}

}  // namespace
}  // namespace tvopriv_email
