/*
 * Checks on four file formats that one change alters one place in the text and nothing else. Each
 * format has record classes, whose Parse caches pieces of the file as fields, and an
 * AxoCachedConfig that registers them with Add. The test writes a sample, opens it, runs a change
 * made by At and compares the file with the sample after a single replacement. A rollback must
 * then bring the sample back.
 */
#include <conf/config.h>
#include <kit/testkit.h>
#include <libaxo/axojob.h>

#include <functional>

using testkit::ReadFile;
using testkit::WriteFile;

namespace {

// Some programs' files, with classes of their own as modules write them.

namespace network {

struct Auto : LineDataSet {
  Auto() : LineDataSet("auto") {}
  dd::Field name{this, "name"};
};

struct Iface : HeadDataSet {
  dd::Field name{this, "name"}, type{this, "type"}, address{this, "address"};

 protected:
  // An interface has no closing mark: it lasts until the next "auto" or "iface", or the end of the
  // file. What follows the type in the first line, such as "static", is skipped and belongs to no
  // field.
  bool Parse(Cf& cf) const override {
    if (cf.token() != "iface" || !cf.NextInLine()) return false;
    cf.CacheField(name);
    cf.NextInLine();
    cf.CacheField(type);
    cf.SkipLine();
    while (cf.Next()) {
      if (cf.token() == "auto" || cf.token() == "iface") {
        // The word begins the next record and must be seen again by the Parse that takes it.
        cf.BackToken();
        break;
      }
      // A line such as "up route add x" belongs to no field. It is passed over and stays in the
      // file.
      if (!cf.CacheLine()) cf.SkipLine();
    }
    return true;
  }
  std::string NewRecordTemplate() const override { return "iface __name__ __type__ static\n"; }
};

struct Interfaces : AxoCachedConfig<Interfaces> {
  Interfaces() { Add<Auto>(), Add<Iface>(); }
};

}  // namespace network

namespace logrotate {

struct Flag : ConfDataSet {
  explicit Flag(ConfDataSet* parent) : ConfDataSet(parent) {}
  dd::Field name{this, "name"};

 protected:
  bool Parse(Cf& cf) const override {
    cf.CacheField(name);
    // The record ends at this word and not at the line's end, so in "create 0640 root adm" each
    // word is a flag of its own.
    cf.EndHere();
    return true;
  }
  std::string NewRecordTemplate() const override { return "\t__name__\n"; }
};

struct Settings : HeadDataSet {
  dd::Field path{this, "path"}, rotate{this, "rotate"}, prerotate{this, "prerotate"};
  Flag flags{this};

 protected:
  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart()) return false;
    cf.CacheField(path);
    // "weekly" in the sample comes this far too, but a path follows it and no "{", so it is no
    // record.
    if (!cf.Next() || cf.token() != "{") return false;
    while (cf.Next() && cf.token() != "}") {
      // A script runs on to "endscript", so the "}" of "/bin/a }" doesn't close the block. A line
      // that isn't one of the fields is offered to flags.
      if (!cf.CacheLine(cf.token() == "prerotate" ? "endscript" : "")) cf.ParseSlaves();
    }
    // New fields and flags go in here, before the "}".
    cf.SetInsertPos();
    return true;
  }
  std::string NewRecordTemplate() const override { return "__path__ {\n}\n"; }
};

struct Conf : AxoCachedConfig<Conf> {
  Conf() : AxoCachedConfig({.marks = "{}"}) { Add<Settings>(); }
};

}  // namespace logrotate

// Knows fewer fields than the sample's lines have: "more:fields" behind the home must outlast a
// change.
struct Account : UnixDataSet {
  dd::Field name{this, "name"}, password{this, "password"}, home{this, "home"};
};
struct Accounts : AxoCachedConfig<Accounts> {
  Accounts() : AxoCachedConfig(UnixConfParams()) { Add<Account>(); }
};

struct Domain : HeadDataSet {
  dd::Field name{this, "name"}, target{this, "target"};

 protected:
  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart() || cf.token()[0] != '@') return false;
    // Begins at 1 to leave out the "@", which the template puts in front again: "@a.com" has the
    // key "a.com".
    cf.CacheField(name, 1, std::string::npos);
    cf.Rest();
    cf.CacheField(target);
    return true;
  }
  std::string NewRecordTemplate() const override { return "@__name__\t__target__\n"; }
};
struct VirtualUserTable : AxoCachedConfig<VirtualUserTable> {
  VirtualUserTable() { Add<Domain>(); }
};

// Makes a change for the record with this key. Create takes the record that is there, as for
// "eth0", or begins a new one, as for "eth1"; Post then writes it to the file.
template <class Set>
std::function<void(const ConfRef&)> At(const std::string& key, std::function<void(Set&)> change) {
  // Captures copies, because the function is called long after key and change have gone.
  return [=](const ConfRef& file) {
    const auto set = file.Get<Set>();
    set->Create(key);
    change(*set);
    set->Post();
  };
}

TEST(Dialects, ComeBackByteForByteButForOneChange) {
  // The samples hold what may mislead a parser: a "}" inside a script, a "#" inside a password,
  // indented lines that look like records, and comments behind values.
  const std::string
      interfaces =
          "source /etc/network/interfaces.d/*\n\nauto lo\niface lo inet loopback\n\n# the net\nauto eth0\n"
          "iface eth0 inet static\n    address   10.0.0.5 # mine\n    up route add x\n\n# last\n",
      rotation =
          "weekly\n/var/log/a.log {\n\trotate 5\n\tmissingok\n\tcreate 0640 root adm\n\tprerotate\n\t\t/bin/a }\n"
          "\t\t/bin/b\n\tendscript\n}\n  /indented {\n}\n",
      accounts = "# Users\nann:x#1:/home/ann:more:fields\nbob::\n",
      table = "# Mail\njoe@a.com\tjoe\n@a.com\terror:nouser No such user here # really\n @b.com x\n";
  // text refers to the strings above, which must outlive the table. Two empty strings for before
  // and after mean that the file stays as it was.
  const struct {
    const char* what;
    ConfRef (*open)(const std::string&, bool);
    const std::string& text;
    std::function<void(const ConfRef&)> change;
    std::string before, after;
  } cases[] = {
      {"an address", &network::Interfaces::Config, interfaces,
       At<network::Iface>("eth0", [](auto& iface) { iface.address.Set("10.0.0.6"); }), "10.0.0.5", "10.0.0.6"},
      {"a new interface", &network::Interfaces::Config, interfaces,
       At<network::Iface>("eth1", [](auto& iface) { iface.type.Set("inet"), iface.address.Set("::2"); }), "add x\n",
       "add x\niface eth1 inet static\n\taddress ::2\n"},
      {"a script", &logrotate::Conf::Config, rotation,
       At<logrotate::Settings>("/var/log/a.log", [](auto& log) { log.prerotate.Set("/bin/c"); }),
       "/bin/a }\n\t\t/bin/b", "/bin/c"},
      {"a flag that is there", &logrotate::Conf::Config, rotation,
       At<logrotate::Settings>("/var/log/a.log",
                               [](auto& log) {
                                 // "0640" is already a flag by way of the line "create 0640 root
                                 // adm", so nothing may be added.
                                 log.flags.Create("0640");
                                 log.flags.Post();
                               }),
       "", ""},
      {"a flag that goes", &logrotate::Conf::Config, rotation,
       At<logrotate::Settings>("/var/log/a.log",
                               [](auto& log) {
                                 log.flags.Assert("missingok");
                                 log.flags.Delete();
                               }),
       "\tmissingok\n", ""},
      {"a field between colons", &Accounts::Config, accounts,
       At<Account>("ann", [](auto& user) { user.password.Set("y #2"); }), "x#1", "y #2"},
      {"an empty field", &Accounts::Config, accounts, At<Account>("bob", [](auto& user) { user.home.Set("/b"); }),
       "bob::", "bob::/b"},
      {"a new account", &Accounts::Config, accounts, At<Account>("eve", [](auto& user) { user.home.Set("/e"); }),
       "bob::\n", "bob::\neve::/e\n"},
      {"a target", &VirtualUserTable::Config, table, At<Domain>("a.com", [](auto& mail) { mail.target.Set("x"); }),
       "error:nouser No such user here", "x"},
      {"a new domain", &VirtualUserTable::Config, table, At<Domain>("c.com", [](auto& mail) { mail.target.Set("x"); }),
       "really\n", "really\n@c.com\tx\n"},
  };
  int number = 0;
  for (const auto& [what, open, text, change, before, after] : cases) {
    SCOPED_TRACE(what);
    // Each case has a file of its own, "f1", "f2" and so on, and so meets nothing that the one
    // before has left in the cache.
    const std::string path = "f" + std::to_string(++number);
    WriteFile(path, text);
    change(open(path, false));
    EXPECT_EQ(ReadFile(path), str::Replace(text, before, after));
    axo_job::Rollback();
    EXPECT_EQ(ReadFile(path), text);
  }
}

}  // namespace
