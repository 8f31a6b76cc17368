#include <email/postfix/postfix.h>
#include <libaxo/axonet_host.h>
#include <libaxo/axoproc.h>
#include <tvoapi/execute.h>
#include <tvoapi/module.h>
#include <tvoapi/stdconfig.h>

namespace email {
namespace {

// Postfix looks for mistakes itself, but a port whose name nobody knows ends it.
const std::string CheckPorts =
    R"sh(postconf -M | awk '$2 == "inet" { sub(/.*:/, "", $1); print $1 }' | while read -r port; do )sh"
    R"sh(case $port in *[!0-9]*) getent services "$port/tcp" >/dev/null || { echo "master.cf: $port"; exit 1; }; esac; )sh"
    R"sh(done)sh";

std::string ReloadLine() {
  return CheckPorts + " && " + axo_cf::GetPath("postfix-bin") + " reload";
}

// At once, or mail for a new domain would be refused meanwhile. A customer can do nothing about a mistake in Postfix's
// files: then the delayed reload tells administrators, and is made up for.
void Reload(SaveReason reason, const std::string& line) {
  axo_proc::Execute program(line, axo_proc::Execute::OutAndErr);
  program.Str();
  if (program.Result() != 0 && reason == SaveReason::Ordinary) tvo_api::InternalCall("postfix.reload", "");
}

// The host may have another name since Postfix was set up. Any user can then have the old one as his mail domain, whose
// mail Postfix would go on to take for the server's own. And the new one may be somebody's mail domain already: then
// the table of addresses has it, too. Debian's Sendmail leaves the server's own name in the list of hosts.
std::string FollowHostName() {
  return "host=" + axo_proc::Escape(axo_net::GetHostName()) + R"sh(; ! { grep -sqixF "$host" )sh" +
         axo_proc::Escape(axo_cf::GetPath("postfix-localhostnames")) + R"sh( && awk '{ print $1 }' )sh" +
         axo_proc::Escape(axo_cf::GetPath("postfix-virtusertable")) +
         R"sh( | grep -qixF "@$host"; } || host=server.$host; )sh"
         R"sh(postconf panvera_host | grep -qxF "panvera_host = $host" || )sh"
         R"sh({ postconf -e "panvera_host = $host" && )sh" +
         ReloadLine() + "; }";
}

std::string Postmap() {
  return axo_cf::GetPath("postfix-postmap") + " \"$table\"";
}

void MakeMaps(std::string script, const StringVector& tables) {
  for (const std::string& table : tables) script += " " + axo_proc::Escape(axo_cf::GetPath("postfix-" + table));
  RunAfterSave("postmap", script);
}

// Whom Postfix lets send as a domain.
void MapSenders() {
  MakeMaps("etc/features/postfix/senders.sh", {"owners", "virtusertable", "senders"});
}

// Where mail goes.
void MapAddresses() {
  MakeMaps("etc/features/postfix/maps.sh", {"owners", "virtusertable", "aliases"});
}

}  // namespace

void LocalHostNames::AfterSave(const ConfRef&, SaveReason reason) {
  Reload(reason, "{ " + FollowHostName() + "; } && " + ReloadLine());
}

void MasterCf::AfterSave(const ConfRef&, SaveReason reason) {
  Reload(reason, ReloadLine());
}

// A suspension hides a list's line for the same key, and senders are not asked for suspensions. So that line goes into
// the map once more, as "from:KEY"; else whoever suspends a domain would lift its ban.
void AccessDb::AfterSave(const ConfRef& file, SaveReason) {
  MakeMap("postmap", file.FileName(),
          Postmap() +
              R"sh(; awk '/^[^#].*550 Account disabled/ { held[$1]; next } $1 in held { print "from:" $0 }' )sh"
              R"sh("$table" | )sh" +
              axo_cf::GetPath("postfix-postmap") + R"sh( -i "$table")sh");
}

void VirtualUserTable::AfterSave(const ConfRef&, SaveReason) {
  MapAddresses();
  MapSenders();
}

void OwnerTable::AfterSave(const ConfRef&, SaveReason) {
  MapSenders();
}

void AliasTable::AfterSave(const ConfRef&, SaveReason) {
  MapAddresses();
}

}  // namespace email

namespace tvopriv_mxmod_postfix {
namespace {

TVO_MODULE(email_filter, "email_interface execute") {
  if (axo_cf::GetParam("MTA") != "postfix") return;
  axo_cf::SetPathDefault("postfix-bin", "/usr/sbin/postfix");
  email::SendmailLikeInterface::SetPathDefaults("postfix");
  axo_cf::SetPathDefault("postfix-senders", "/etc/mail/senders");
  axo_cf::SetPathDefault("postfix-postmap", "/usr/sbin/postmap");
  email::RegisterMta(std::make_shared<PostfixInterface>());
  new email::EmailReload("email.reload", "postfix.reload", "EmailReloadDelay", email::ReloadLine(),
                         reloader::UnlessOff("postfix", "service postfix restart"),
                         email::CheckPorts + " && " + axo_cf::GetPath("postfix-bin") + " check");
  tvo_api::ExecuteLater(email::FollowHostName());
}

}  // namespace
}  // namespace tvopriv_mxmod_postfix
