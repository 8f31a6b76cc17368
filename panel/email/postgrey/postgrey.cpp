// Greylisting by Postgrey, which has a white list of clients and one of recipients.
#include <email/greylist/greylist.h>
#include <email/name_lines.h>
#include <libaxo/axoenv.h>
#include <tvoapi/execute.h>
#include <tvoapi/stdconfig.h>
#include <tvocommonbase/apistat.h>

namespace tvopriv_mxmod_postgrey {
namespace {

using axo_cf::GetPath;

struct Values : email::NameLines {};

struct PostgreyConf : AxoCachedConfig<PostgreyConf> {
  PostgreyConf() : AxoCachedConfig({.new_file = axo_file::Attrs(0644)}) { Add<Values>(); }
  // Other kinds of save start no restart. An ordinary one leaves it for later, not for the middle
  // of a change.
  void AfterSave(const ConfRef&, SaveReason reason) override {
    if (reason == SaveReason::Ordinary) tvo_api::ExecuteLater(GetPath("postgrey-restart"));
  }
};

// Keeps the file's order and its duplicates. Recipients::Read puts them into a set, where a name
// written twice counts once.
StringVector Entries(const ConfRef& file) {
  StringVector entries;
  const auto line = file.Get<Values>();
  for (line->First(); !line->Eof(); line->Next()) entries.push_back(line->name.Str());
  return entries;
}

void Append(const ConfRef& file, const std::string& entry) {
  const auto line = file.Get<Values>();
  line->AppendRecord(entry);
  line->Post();
}

struct Recipients : email::filter::Exemptions {
  explicit Recipients(const std::string& path) : Exemptions(PostgreyConf::Instance(), path, greylist::Option) {}

  std::string DomainEntry(const std::string& name) const override { return name; }
  StringSet Read(const ConfRef& file) const override {
    const StringVector entries = Entries(file);
    return {entries.begin(), entries.end()};
  }
  void Add(const ConfRef& file, const std::string& entry) const override { Append(file, entry); }
  void Remove(const ConfRef& file, const std::string& entry) const override {
    // Goes on until no such line is found: a name that stands there twice takes two rounds, and
    // one line left over would still exempt it.
    for (const auto line = file.Get<Values>(); line->Find(entry);) line->Delete();
  }
};

// Recipients are handled by the base, clients by the overrides here. Those take a single string
// and would hide the base's Set and Delete, hence the using lines.
class PostgreyInterface : public greylist::FileInterface<Recipients> {
 public:
  using FileInterface::Delete;
  using FileInterface::Set;

  PostgreyInterface() : FileInterface(GetPath("postgrey-recipients")), clients_(GetPath("postgrey-clients")) {}

  void CacheClients() override {
    // An unchanged file is not read again; a changed one is handed over as a whole.
    if (email::FileIsChanged("greywlist", clients_)) greylist::StoreClients(Entries(Clients()));
  }
  void Set(const std::string& value) override { Append(Clients(), value); }
  void Delete(const std::string& value) override {
    // A value that isn't listed is passed over without an error, and of duplicates only the one
    // found goes.
    if (const auto line = Clients().Get<Values>(); line->Find(value)) line->Delete();
  }

 private:
  ConfRef Clients() const { return PostgreyConf::Config(clients_, true); }

  const std::string clients_;
};

// On Debian, "clients" gives postgrey-clients the path /etc/postgrey/whitelist_clients. On a
// system that none of the branches knows, both lists get an empty path.
void SetDefaults() {
  constexpr int Linux = 0x20000;
  const int system = axo_env::GetOsType();
  std::string lists, restart = system & Linux ? "/etc/init.d/postgrey restart" : "";
  if (axo_env::IsDebianFamily(system)) {
    lists = "/etc/postgrey/whitelist_";
  } else if (axo_env::IsRedHatFamily(system)) {
    lists = "/etc/postfix/postgrey_whitelist_";
  } else if (system == axo_env::FreeBSD) {
    lists = "/usr/local/etc/postfix/postgrey_whitelist_";
    restart = "/usr/local/etc/rc.d/postgrey restart";
  }
  for (const std::string list : {"clients", "recipients"})
    axo_cf::SetPathDefault("postgrey-" + list, lists.empty() ? "" : lists + list);
  axo_cf::SetPathDefault("postgrey-restart", restart);
}

TVO_MODULE(greylist_interface, "greylist") {
  // This has to come first: the constructor of PostgreyInterface reads both list paths once and
  // keeps them.
  SetDefaults();
  new tvo_api::MailDomainOptToList(greylist::Option);
  new tvo_api::MailOptToList(greylist::Option);
  apistat::ModuleInterface("mail", "postgrey");
  greylist::RegisterInterface(new PostgreyInterface);
}

}  // namespace
}  // namespace tvopriv_mxmod_postgrey
