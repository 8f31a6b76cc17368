#include <email/postfix/postfix.h>
#include <libaxo/axofile.h>
#include <libaxo/axoproc.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace email {
namespace {

void Reload() {
  RunAfterSave("postfix_reload", axo_cf::GetPath("postfix-bin") + " reload");
}

void Postmap(const ConfRef& file) {
  RunAfterSave("postmap", axo_cf::GetPath("postfix-postmap") + " " + axo_proc::Escape(file.FileName()));
}

// A process of Postfix tells a changed map by its time, in whole seconds, and so misses a second change within one.
// It does see that the file which it holds is gone.
void RenewMap(const std::string& table) {
  const std::string map = table + ".db";
  if (!axo_file::Exists(map)) return;
  const axo_file::Attrs same = axo_file::Info(map).GetAttrs();
  axo_file::Replace(map, axo_file::Read(map), &same);
}

// Whom Postfix lets send as a domain.
void MapSenders() {
  std::string command = "etc/features/postfix/senders.sh";
  for (const char* table : {"postfix-owners", "postfix-virtusertable", "postfix-senders"})
    command += " " + axo_proc::Escape(axo_cf::GetPath(table));
  RunAfterSave("postmap", command);
  RenewMap(axo_cf::GetPath("postfix-senders"));
}

}  // namespace

void LocalHostNames::AfterSave(const ConfRef&, SaveReason) {
  Reload();
}

void MasterCf::AfterSave(const ConfRef&, SaveReason) {
  Reload();
}

// A suspension hides a list's line for the same key, and senders are not asked for suspensions. So that line goes into
// the map once more, as "from:KEY"; else whoever suspends a domain would lift its ban.
void AccessDb::AfterSave(const ConfRef& file, SaveReason) {
  Postmap(file);
  const std::string path = axo_proc::Escape(file.FileName());
  RunAfterSave("postmap", "awk '/^[^#].*550 Account disabled/ { held[$1]; next } $1 in held { print \"from:\" $0 }' " +
                              path + " | " + axo_cf::GetPath("postfix-postmap") + " -i " + path);
  RenewMap(file.FileName());
}

void VirtualUserTable::AfterSave(const ConfRef& file, SaveReason) {
  Postmap(file);
  RenewMap(file.FileName());
  MapSenders();
}

void OwnerTable::AfterSave(const ConfRef&, SaveReason) {
  MapSenders();
}

void AliasTable::AfterSave(const ConfRef&, SaveReason) {
  RunAfterSave("postalias",
               axo_cf::GetPath("postfix-postalias") + " " + axo_proc::Escape(axo_cf::GetPath("postfix-aliases")));
  RenewMap(axo_cf::GetPath("postfix-aliases"));
}

}  // namespace email

namespace tvopriv_mxmod_postfix {
namespace {

TVO_MODULE(email_filter, "email_interface") {
  if (axo_cf::GetParam("MTA") != "postfix") return;
  axo_cf::SetPathDefault("postfix-bin", "/usr/sbin/postfix");
  email::SendmailLikeInterface::SetPathDefaults("postfix");
  axo_cf::SetPathDefault("postfix-senders", "/etc/mail/senders");
  axo_cf::SetPathDefault("postfix-postmap", "/usr/sbin/postmap");
  axo_cf::SetPathDefault("postfix-postalias", "/usr/sbin/postalias");
  email::RegisterMta(std::make_shared<PostfixInterface>());
}

}  // namespace
}  // namespace tvopriv_mxmod_postfix
