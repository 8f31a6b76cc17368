#include <email/backend.h>
#include <email/email.h>
#include <tvoapi/stdconfig.h>
#include <tvodb/tvodb.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <set>

// All of this changes only while modules are made or taken down.
namespace {

email::MtaInterface* mta = nullptr;
email::Pop3Interface* pop3 = nullptr;
email::PasswdInterface* passwords = nullptr;
std::multiset<std::string> domain_options, box_options;  // two modules may announce the same
std::atomic<bool> started = false;

template <class Interface>
void Keep(Interface*& slot, std::shared_ptr<Interface> object) {
  slot = object.get();
  tvo_api::_RegisterComponent(std::shared_ptr<void>(nullptr, [&slot, object](void*) { slot = nullptr; }));
}

/// The reloads of the servers hang on it.
struct ActionReload : tvo_api::Action {
  ActionReload() : Action("email.reload", axo_access::AccessAdmin) {}
  void Execute(tvo_api::Session& ses) const override { ses.Ok(); }
};

TVO_MODULE(email_interface, "tvodb tvolimit periodic") {
  const auto cache = tvo_db::GetCache();
  cache->Register<tvo_db::EmailDomainTable>();
  cache->Register<tvo_db::EmailTable>();
  cache->Register<tvo_db::EmailAliasTable>();
  cache->Register<tvo_db::EmailForwardTable>();
  cache->Register<tvo_db::EmailResponderTable>();
  cache->Register<tvo_db::EmailWhitelist>();
  cache->Register<tvo_db::EmailBlacklist>();
  cache->Register<tvo_db::EmailDomainOptionsTable>();
  cache->Register<tvo_db::EmailOptionsTable>();
  cache->Register<tvo_db::EmailDomainProps>();
  cache->Register<tvo_db::EmailFilterTable>();

  for (const char* name : {"MTA", "POP3", "Greylisting", "MailFilter"}) axo_cf::AddParam(name, "");
  axo_cf::AddParam("EmailAuth", "dovecot");
  axo_cf::AddParam("EmailReloadDelay", "2");
  axo_cf::SetPathDefault("MailHomeDir", "email");
  // The servers run the responder as the user "mail", who can't look into the installation.
  axo_cf::SetPathDefault("email-responder", "/usr/local/libexec/panvera-responder");
  axo_cf::SetPathDefault("email-responder-dir", "/var/lib/panvera-responder");
  new ActionReload;
}

TVO_MODULE(email_started, "axo:services") {
  started = true;
}

}  // namespace

namespace email {

void RegisterMta(std::shared_ptr<MtaInterface> object) {
  Keep(mta, std::move(object));
}

void RegisterPop3(std::shared_ptr<Pop3Interface> object) {
  Keep(pop3, std::move(object));
}

void RegisterPwdInterface(std::shared_ptr<PasswdInterface> object) {
  Keep(passwords, std::move(object));
}

MtaInterface* Mta() {
  return mta;
}

Pop3Interface* Pop3() {
  return pop3;
}

PasswdInterface* PwdInterface() {
  return passwords;
}

bool LooksHashed(const std::string& secret) {
  const auto in_scheme = [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '.'; };
  if (!secret.starts_with('{')) return false;
  const auto end = std::find_if_not(secret.begin() + 1, secret.end(), in_scheme);
  return end - secret.begin() > 1 && secret.end() - end > 1 && *end == '}';
}

bool box::DelayedStart::EmailDelay() {
  return started;
}

}  // namespace email

namespace tvo_api {

MailDomainOptToList::MailDomainOptToList(const std::string& option) : option_(option) {
  domain_options.insert(option);
}

MailDomainOptToList::~MailDomainOptToList() {
  domain_options.extract(option_);
}

StringSet MailDomainOptToList::All() {
  return {domain_options.begin(), domain_options.end()};
}

MailOptToList::MailOptToList(const std::string& option) : option_(option) {
  box_options.insert(option);
}

MailOptToList::~MailOptToList() {
  box_options.extract(option_);
}

StringSet MailOptToList::All() {
  return {box_options.begin(), box_options.end()};
}

}  // namespace tvo_api
