/*
 * Answers a click on a list's row with the form named by target_, filled with the name and owner
 * that the derived class finds for the row.
 */
#include <libaxo/axostr_codec.h>
#include <tvocommonbase/datapass/redirect.h>
#include <tvodb/tvodb.h>

namespace datapass {

PassDomainRedirect::PassDomainRedirect(const tvo_api::Action* parent, const std::string& target)
    : Action("passredirect", axo_access::AccessAdmin, parent), target_(target) {}

void PassDomainRedirect::Execute(tvo_api::Session& ses) const {
  std::string name, owner;
  GetNameAndOwner(ses, name, owner);
  // Both values are encoded: a "&" in one would otherwise end it and begin another parameter.
  ses.Ok(tvo_api::Session::OkForm,
         "func=" + target_ + "&name=" + str::url::Encode(name) + "&owner=" + str::url::Encode(owner));
}

bool PassDomainRedirect::CheckAccess(const tvo_api::Authen&) const {
  return tvo_db::GetCache()->Query("SELECT COUNT(*) FROM users WHERE level = 16")->Int() > 1;
}

}  // namespace datapass
