/*
 * Splits one Apache configuration into a file for each site name. The section classes tell the
 * parser where a virtual host or a folder begins and ends and which few fields to read, while the
 * text itself is copied raw. SplitApacheConf goes over the hosts twice, first to remove old files
 * and then to fill new ones, and adds to each file the folder section that matches the host's
 * document root.
 */
#include "apachesplit.h"

#include <conf/config.h>
#include <libaxo/axofile.h>
#include <libaxo/axojob.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>

namespace migrate4 {
namespace {

axo_log::Module logger("userimport", "panvera");

}  // namespace

/// The old panel's Apache configuration. Only what tells the sites apart is read.
namespace apache {

// A section's first declared field is the one in its opening line: bind_list for a host, path for
// a folder. A field declared before it in a derived class would take its place.
class Section : public HeadDataSet {
 protected:
  explicit Section(const std::string& tag) : tag_(tag) {}

  // False means that another section begins here. Once the opening line fits, the lines up to the
  // closing tag belong to this record: known fields are cached, the others passed by Skip.
  bool Parse(Cf& cf) const override {
    if (cf.token() != "<" + tag_ || !cf.Rest(">")) return false;
    cf.CacheField(*fields()[0]);
    cf.SkipLine();
    for (NextLine(cf); cf.token() != "</" + tag_; NextLine(cf))
      if (!cf.CacheLine()) Skip(cf);
    return true;
  }
  std::string NewRecordTemplate() const override {
    return "<" + tag_ + " __" + fields()[0]->name() + "__>\n</" + tag_ + ">\n";
  }

 private:
  void NextLine(Cf& cf) const {
    // A file that ends inside a section is an error, so a section cut short is never taken for a
    // whole one.
    if (!cf.Next()) throw axo_err::Error("web", "open_section", tag_);
  }
  /// Passes a line, or the whole section that it opens: what stands in there isn't the host's.
  void Skip(Cf& cf) const {
    // A plain line leaves depth at 0 and ends the loop at once. An opening tag makes it 1, one
    // nested in it 2, and the closing tags lead back to 0, with the last of them passed too.
    for (int depth = 0;; NextLine(cf)) {
      if (cf.token().starts_with('<')) depth += cf.token().starts_with("</") ? -1 : 1;
      cf.SkipLine();
      if (depth <= 0) return;
    }
  }

  const std::string tag_;
};

/// Its key is its ServerName, with " ssl" behind it when SSLEngine is "on".
struct Host : Section {
  Host() : Section("VirtualHost") {}

  dd::ArrayField bind_list{this, "bind_list", ' '};
  dd::Field ServerName{this, "ServerName"}, DocumentRoot{this, "DocumentRoot"}, SSLEngine{this, "SSLEngine"};

 protected:
  std::string NewRecordTemplate() const override {
    return "<VirtualHost __bind_list__>\n\tServerName __ServerName__\n</VirtualHost>\n";
  }
  // A site's plain and SSL hosts have the same ServerName; the suffix keeps them two records
  // within one file.
  std::string KeyVal(const RecordPtr& record) const override {
    return record.Get(ServerName.index()) + (record.Get(SSLEngine.index()) == "on" ? " ssl" : "");
  }
};

struct Directory : Section {
  Directory() : Section("Directory") {}

  dd::Field path{this, "path"};
};

struct Conf : AxoCachedConfig<Conf> {
  Conf() : AxoCachedConfig({.marks = ">", .sections = {"<", "</"}}) {
    Add<Host>();
    Add<Directory>();
  }
};

}  // namespace apache

std::string GetConfName(std::string name) {
  // The port is cut off before the check: "shop:8080" and "shop" both lead to "shop.conf".
  name = str::GetWord(name, ':');
  if (name.find('/') != std::string::npos) throw axo_err::Value("ServerName", name);
  return axo_file::ConcatPath(HostsDir, name + ".conf");
}

void SplitApacheConf(const std::string& path) {
  const auto source = apache::Conf::Config(path, false);
  const auto hosts = source.Get<apache::Host>();
  const auto folders = source.Get<apache::Directory>();
  axo_file::MkDir(HostsDir);
  const auto file_of = [&] {
    try {
      return GetConfName(hosts->ServerName.Str());
    } catch (const axo_err::Value& error) {
      AXO_LOG(logger, WARNING, "A virtual host of '%s' is left out: %s", path.c_str(), error.what());
      return std::string();
    }
  };

  // Removal needs a pass of its own. Done in the loop below, it would delete what an earlier host
  // of the same name has just written.
  for (hosts->First(); !hosts->Eof(); hosts->Next())
    if (const std::string name = file_of(); !name.empty()) axo_file::Remove(name);

  for (hosts->First(); !hosts->Eof(); hosts->Next()) {
    const std::string name = file_of();
    if (name.empty()) continue;
    AXO_DEBUG(logger, "creating conf file '%s'", name.c_str());
    const auto site = apache::Conf::Config(name, true);
    site.Get<apache::Host>()->InsertRaw(hosts->RawRead());

    const std::string root = hosts->DocumentRoot.Str();
    // Find also places folders on the section that RawRead then copies. Hosts that share a file
    // and a root get that section once.
    if (!folders->Find(root)) {
      AXO_LOG(logger, WARNING, "apache.conf splitter cannot find directory for docroot '%s'", root.c_str());
    } else if (const auto there = site.Get<apache::Directory>(); !there->Find(root)) {
      there->InsertRaw(folders->RawRead());
    }
    site.Save();
    axo_job::Commit();
  }
}

}  // namespace migrate4
