// How the tables are opened, and when the servers' maps are made of them.
#include <email/sendmaillike/sendmaillike.h>
#include <libaxo/axojob.h>
#include <tvoapi/stdconfig.h>

#include <algorithm>

namespace email {
namespace {

class Watch;
// One entry for each file name opened through Watched in this thread. A Watch enters itself when
// made and leaves when destroyed, so no pointer here outlives its job.
thread_local std::vector<Watch*> watches;

/// It is older than the changes of its file, and so rolled back when the old text is there again.
class Watch : public axo_job::SafeJob {
 public:
  explicit Watch(const ConfRef& watched) : file(watched), content_(file.Content()) { watches.push_back(this); }
  ~Watch() override { std::erase(watches, this); }

  void Flush() {
    const auto content = file.Content();
    // Pointers are compared, not texts. A file that was only opened is therefore not saved, and
    // its map isn't made again.
    if (content == content_) return;
    content_ = content;
    // Set before Save, which can throw when AfterSave fails to make the map. The rollback then
    // still saves the old text and makes the map from it.
    saved_ = true;
    file.Save();
  }

  const ConfRef file;

 private:
  void onRollback() override {
    if (saved_) file.Save();
  }

  // Holding the old content also keeps its address from being reused, which would make a change
  // look like none.
  std::shared_ptr<const void> content_;
  bool saved_ = false;
};

}  // namespace

SendmailLikeInterface::SendmailLikeInterface(const std::string& prefix, const std::string& no_user,
                                             const std::string& disabled)
    : virtusertable_(axo_cf::GetPath(prefix + "-virtusertable")),
      localhostnames_(axo_cf::GetPath(prefix + "-localhostnames")),
      accessdb_(axo_cf::GetPath(prefix + "-accessdb")),
      aliases_(axo_cf::GetPath(prefix + "-aliases")),
      owners_(axo_cf::GetPath(prefix + "-owners")),
      no_user_(no_user),
      disabled_(disabled) {}

void SendmailLikeInterface::SetPathDefaults(const std::string& prefix) {
  // The prefix is only in the parameter's name: "x" gives "x-virtusertable". Servers with
  // different prefixes share the same default files.
  axo_cf::SetPathDefault(prefix + "-virtusertable", "/etc/mail/virtusertable");
  axo_cf::SetPathDefault(prefix + "-localhostnames", "/etc/mail/local-host-names");
  axo_cf::SetPathDefault(prefix + "-accessdb", "/etc/mail/access");
  axo_cf::SetPathDefault(prefix + "-aliases", "/etc/mail/aliases");
  axo_cf::SetPathDefault(prefix + "-owners", "/etc/mail/owners");
}

ConfRef SendmailLikeInterface::Watched(const ConfRef& file) {
  const auto same = [&](const Watch* watch) { return watch->file.FileName() == file.FileName(); };
  // A file opened again keeps its first Watch, and with it the content from before the first
  // change. AddressLines and DomainLines open the same table, so both together cost one save.
  if (std::ranges::none_of(watches, same)) new Watch(file);
  return file;
}

// The aliases come first: mail for an address that leads to an unknown entry would bounce.
void SendmailLikeInterface::Flush() {
  std::ranges::stable_partition(watches, [this](const Watch* watch) { return watch->file.FileName() == aliases_; });
  // A Save that throws ends the loop, so when the aliases fail, no table that leads to them is
  // saved.
  for (Watch* watch : watches) watch->Flush();
}

Cursor<VirtualEmails> SendmailLikeInterface::AddressLines() const {
  return Watched(VirtualUserTable::Config(virtusertable_, true)).Get<VirtualEmails>();
}

Cursor<VirtualDomains> SendmailLikeInterface::DomainLines() const {
  return Watched(VirtualUserTable::Config(virtusertable_, true)).Get<VirtualDomains>();
}

Cursor<Aliases> SendmailLikeInterface::AliasLines() const {
  return Watched(AliasTable::Config(aliases_, true)).Get<Aliases>();
}

Cursor<SourceTarget> SendmailLikeInterface::AccessLines() const {
  return Watched(AccessDb::Config(accessdb_, true)).Get<SourceTarget>();
}

Cursor<SourceTarget> SendmailLikeInterface::OwnerLines() const {
  return Watched(OwnerTable::Config(owners_, true)).Get<SourceTarget>();
}

Cursor<HostNames> SendmailLikeInterface::HostLines() const {
  return Watched(LocalHostNames::Config(localhostnames_, true)).Get<HostNames>();
}

void SendmailLikeInterface::EnsureAlias(const std::string& name, const std::string& target) const {
  const auto entry = AliasTable::Get<Aliases>(aliases_, true);
  // An alias that exists keeps its target, even a different one.
  if (!entry->Create(name)) return;
  entry->alias.Set(target);
  entry->Post();
}

}  // namespace email
