// What Plesk's archives hold. Today's have one document, "backup_info_STAMP.xml", and name contents from the root on;
// older ones have a header and a document for each domain, from whose folder its contents are named.
#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_utf8.h>
#include <storage/beside.h>

#include <algorithm>
#include <iostream>
#include <sstream>

#include "plesk.h"

namespace {

using axo_xml::XmlNode;

axo_log::Module logger("main", "panvera");

const std::string Unpacked = "plesk";
constexpr char Header[] = "dump-header";
constexpr std::int64_t LargestDump = 256 << 20;  // one document can describe thousands of domains
constexpr size_t LongestLine = 1 << 20;          // the kernel takes twice as much

/// An archive without one of the wanted members is no damaged one.
bool OnlyMisses(const std::string& complaints) {
  // One line with any other complaint is enough to make the answer false, so real damage isn't
  // hidden among missing members.
  const auto lines = str::Split<StringVector>(complaints, "\n");
  return std::ranges::all_of(
      lines, [](const std::string& line) { return line.find(": Not found in archive") != std::string::npos; });
}

}  // namespace

// Cuts the last name off the path and looks for it below all that the rest of the path finds. For
// "a/b/c" these are the children c of every b in every a, in the document's order. A path of one
// name is looked up directly, which ends the recursion.
std::vector<XmlNode> FindAll(const XmlNode& node, const std::string& path) {
  std::string above = path;
  const std::string name = str::RGetWord(above, '/');
  const bool direct = above == path || above.empty();
  std::vector<XmlNode> found;
  for (const XmlNode& parent : direct ? std::vector<XmlNode>{node} : FindAll(node, above))
    for (XmlNode child = parent.FirstChild(); child; child = child.Next())
      if (child.IsNode() && child.Name() == name) found.push_back(child);
  return found;
}

// Takes one element at each step and never goes back: if the "a" it took has no "b", "a/b" gives
// nothing, even when another "a" has one. FindAll looks into all of them. Once an element is empty
// it stays so to the end.
XmlNode Find(const XmlNode& node, const std::string& path) {
  XmlNode found = node;
  for (const std::string& name : str::Split<StringVector>(path, "/"))
    if (found) found = found.FindNode(name);
  return found;
}

std::string TextOf(const XmlNode& node, const std::string& path) {
  const XmlNode found = Find(node, path);
  return found ? found.Str() : "";
}

// The two paths are the places where a dump can keep the status. An empty set means that nobody
// but the backup itself has switched the node off.
StringSet SuspendedBy(const XmlNode& node) {
  StringSet names;
  for (const char* path : {"status/disabled-by", "properties/status/disabled-by"})
    for (const XmlNode& reason : FindAll(node, path)) names.insert(reason.GetProp("name"));
  names.erase("backup_manager");  // only for the time of the backup
  return names;
}

// Parts are the archive's name with 1, 2 and so on behind it, as "b.tar1" after "b.tar"; the first
// gap ends the list. If joining fails, this is logged and the work goes on with the archive as it
// was.
void PleskConv::JoinParts() const {
  StringVector parts;
  while (axo_file::Exists(order_.archive + std::to_string(parts.size() + 1)))
    parts.push_back(order_.archive + std::to_string(parts.size() + 1));
  if (parts.empty()) return;
  try {
    backup2::MakeBeside(order_.archive, [&](const std::string& fresh) {
      // The names are passed as arguments and not written into the script, so blanks or quotes in
      // them do no harm. After the shift only the files to join are left, the archive itself
      // first.
      StringVector line{"sh", "-c", "out=$1; shift; exec cat \"$@\" >\"$out\"", "sh", fresh, order_.archive};
      line.insert(line.end(), parts.begin(), parts.end());
      axo_proc::Execute cat(line, axo_proc::Execute::OutAndErr);
      const std::string output = cat.Str();
      if (cat.Result() != 0) throw std::runtime_error(output);
    });
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Cant concatenate. What: '%s'", error.what());
    return;
  }
  // Only after the joined archive is in place. Parts left behind would be appended once more by
  // the next run.
  for (const std::string& part : parts) axo_file::RemoveFile(part);
}

/// What the archive lacks doesn't come.
void PleskConv::Extract(const StringSet& members) const {
  for (auto member = members.begin(); member != members.end();) {
    // Names in the dump are a stranger's: none is an option.
    StringVector line{"--no-wildcards", "--no-recursion", "--"};
    // Members are shared out among several calls, for a command line has a limit. Counted are the
    // name, its closing zero and its pointer. The length is checked before a name is added, so
    // each call takes at least one and the loop ends, and a line can go over the limit by one
    // name.
    for (size_t length = 0; member != members.end() && length < LongestLine; ++member) {
      line.push_back(prefix_ + *member);
      length += line.back().size() + 1 + sizeof(char*);
    }
    try {
      convert::Unpack(archive_, InWork(Unpacked), line);
    } catch (const std::runtime_error& error) {
      if (!OnlyMisses(error.what())) throw;
      AXO_LOG(logger, WARNING, "Cant extract archive '%s'. What: '%s'", order_.archive.c_str(), error.what());
    }
  }
}

// An empty text gives an empty document and doesn't reach the parser, so callers simply find no
// nodes in it.
axo_xml::Xml PleskConv::Load(const std::string& path) const {
  std::istringstream text(convert::ReadText(work_, axo_file::ConcatPath(Unpacked, path), LargestDump));
  // What can't be read goes into the log: from a stream only its last piece, not all passwords.
  return text.peek() == EOF ? axo_xml::Xml() : axo_xml::Xml(text);
}

// Opens the archive and fills domains_, by way of ReadInfo for today's form or ReadHeader for the
// older one. It must come before anything that uses archive_ or prefix_. The parts are joined
// first, since the archive is opened just once.
void PleskConv::ReadDump() {
  JoinParts();
  const auto [folder, name] = axo_file::SplitPath(axo_file::RealPath(order_.archive));
  archive_ = axo_file::safe::Folder(folder).GetFile(name);
  if (!archive_) throw axo_file::Fail("open", order_.archive);
  const std::string first = convert::FirstMember(archive_);
  // Members are asked for by their exact names, so where the archive has "./" before them, the
  // wanted names need it too.
  if (first.starts_with("./")) prefix_ = "./";
  // It would take long to learn that all of another panel's archive has no such file.
  const bool foreign =
      first.find('/') != std::string::npos && (first.starts_with("cpmove-") || first.starts_with("backup-"));
  for (const char* wanted : {"backup_*info_*.xml", Header}) {
    if (foreign) break;
    try {
      // The wildcard stays within the top folder, and the search ends with the first hit, so a
      // large archive need not be read to its end. A failure here can just mean the other form, so
      // it is logged and the next name is tried.
      convert::Unpack(archive_, InWork(Unpacked),
                      {"--wildcards", "--no-wildcards-match-slash", "--occurrence=1", prefix_ + wanted});
    } catch (const std::runtime_error& error) {
      AXO_LOG(logger, EXT, "Cant extract '%s': %s", wanted, error.what());
    }
    for (const std::string& found : convert::Names(work_, Unpacked))
      return found == Header ? ReadHeader(found) : ReadInfo(found);
  }
  throw axo_err::Error("Cant extract plesk archive");
}

// With the header at "/d/x/dump-header", "/d/x/sub/i.xml" becomes "sub/i.xml". A path outside the
// header's folder is cut down to its bare name.
std::string PleskConv::GetRelativeInfoPath(const std::string& path) const {
  const XmlNode info = header_.GetNode("/dump-header/dump-info");
  const std::string folder = info ? axo_file::SplitPath(info.GetProp("fullname")).first : "";
  return !folder.empty() && path.starts_with(folder + "/") ? path.substr(folder.size() + 1) : axo_file::Name(path);
}

void PleskConv::ReadHeader(const std::string& name) {
  header_ = Load(name);
  if (const XmlNode info = header_.GetNode("/dump-header/dump-info")) {
    if (!order_.get_username && info.GetProp("content-included") != "true")
      throw axo_err::Error("plesk_content_not_included");
    unencrypted_dump_ = info.GetProp("encryption-type") == "none";
    version_ = info.GetProp("dump-original-version");
    AXO_LOG(logger, EXT, "Backup owner type: %s", info.GetProp("owner-type").c_str());
  }
  StringVector infos;
  for (const XmlNode& object : header_.GetNodes("//object[@info-file]")) infos.push_back(object.GetProp("info-file"));
  Extract(StringSet(infos.begin(), infos.end()));
  const auto is_there = [&](const std::string& path) {
    return !convert::ReadText(work_, axo_file::ConcatPath(Unpacked, path)).empty();
  };
  StringSet again;
  // What didn't come under the header's name is tried again under a relative one. The path is
  // changed in the list itself, because the loop below loads the documents by it and takes the
  // domain's folder from it.
  for (std::string& path : infos)
    if (!is_there(path)) again.insert(path = GetRelativeInfoPath(path));
  Extract(again);

  XmlNode account;
  for (const std::string& path : infos) {
    const axo_xml::Xml document = Load(path);
    for (const char* type : {"client", "reseller"})
      if (const XmlNode node = document.GetNode(std::string("/migration-dump/") + type);
          node && !order_.user.empty() &&
          document.GetNode("//users/user[@name=" + axo_xml::EscapePropValue(order_.user) + "]"))
        account = node;
    if (const XmlNode node = document.GetNode("/migration-dump/domain"))
      domains_.push_back({node, {}, axo_file::SplitPath(path).first, node.GetProp("owner-name")});
  }
  // Only after the loop, for the account's document can stand behind those of its domains.
  for (PleskDomain& domain : domains_) domain.account = account;
}

void PleskConv::ReadInfo(const std::string& name) {
  header_ = Load(name);
  const XmlNode root = header_.GetNode("/migration-dump");
  if (!root) throw axo_err::Error("Cant extract plesk archive");
  // Here only an express "false" is refused, while a header has to say "true". Someone who asks
  // just for the user's name needs no contents.
  if (!order_.get_username && root.GetProp("content-included") == "false")
    throw axo_err::Error("plesk_content_not_included");
  unencrypted_dump_ = true;  // each password tells by itself
  version_ = root.GetProp("dump-original-version");
  if (version_.empty()) version_ = root.GetProp("dump-version");
  ReadDomains(root);
}

/// All below an element, in their order, each with the nearest account above it.
void PleskConv::ReadDomains(const XmlNode& root) {
  // A list of nodes still to visit takes the place of recursion. A domain with a name is taken and
  // not searched further, so what lies within it stays part of it.
  std::vector<std::pair<XmlNode, XmlNode>> waiting{{root, {}}};
  while (!waiting.empty()) {
    auto [node, account] = waiting.back();
    waiting.pop_back();
    if (node.Name() != "domain" || node.GetProp("name").empty()) {
      if (node.Name() == "client" || node.Name() == "reseller") account = node;
      const size_t first = waiting.size();
      for (XmlNode child = node.FirstChild(); child; child = child.Next())
        if (child.IsNode()) waiting.emplace_back(child, account);
      // The last one is visited first. Children a, b and c are therefore turned into c, b, a, so
      // that a comes next and the document's order is kept.
      std::reverse(waiting.begin() + static_cast<std::ptrdiff_t>(first), waiting.end());
      continue;
    }
    PleskDomain domain{node, account, "", node.GetProp("owner-name")};
    if (domain.owner.empty() && account) domain.owner = account.GetProp("name");
    // One subscription alone has no account beside it.
    if (const XmlNode system = Find(node, "phosting/preferences/sysuser"); domain.owner.empty() && system)
      domain.owner = system.GetProp("name");
    domains_.push_back(domain);
  }
}

std::string PleskConv::GetUserName() {
  AXO_LOG(logger, INFO, "Get username only. Not extract");
  ReadDump();
  // The set drops repeated owners and sorts the rest, so two domains of "bob" and one of "ann"
  // give "ann bob".
  StringSet names;
  for (const PleskDomain& domain : domains_)
    if (!domain.owner.empty()) names.insert(domain.owner);
  if (names.empty()) throw axo_err::Error("cant_extract_username");
  return str::Join(names, " ");
}

void PleskConv::Init() {
  ReadDump();
  if (domains_.empty()) throw axo_err::Error("plesk_domain_not_found");
  // Has to happen before anything points into the list: domain_ is the address of one of its
  // elements, and erasing moves them.
  if (order_.single) std::erase_if(domains_, [&](const PleskDomain& domain) { return domain.owner != order_.user; });
  // As this panel lists them. Else whoever is imported again would seem to lack his domains.
  const auto name_in_ascii = [](const XmlNode& site) {
    // A name that can't be encoded stays as it is.
    site.SetProp("name", str::puny::TryEncode(site.GetProp("name")).value_or(site.GetProp("name")));
  };
  for (const PleskDomain& domain : domains_) {
    domain_ = &domain;
    for (const XmlNode& site : Sites()) {
      name_in_ascii(site);
      std::ranges::for_each(FindAll(site, "preferences/domain-alias"), name_in_ascii);
    }
  }
  // One pass for all of them: the archive can be as large as the old server.
  StringSet contents;
  for (const PleskDomain& domain : domains_) {
    // ContentPath puts the current domain's folder before each path, so this must be set before
    // the nodes are visited.
    domain_ = &domain;
    std::vector<XmlNode> waiting{domain.node};
    while (!waiting.empty()) {
      const XmlNode node = waiting.back();
      waiting.pop_back();
      if (node.Name() == "cid") contents.insert(ContentPath(node));
      for (XmlNode child = node.FirstChild(); child; child = child.Next())
        if (child.IsNode()) waiting.push_back(child);
    }
  }
  Extract(contents);
  BeginMetadata("plesk").SetProp("dump-original-version", version_);
  for (const char* folder : {"data", "data/www"}) work_.MkFolder(folder);
}

// Gives the name as the archive has it, without a slash in front: "/a/b.tgz" becomes "a/b.tgz".
// Init extracts by this name and UnpackContent looks the file up by it, so both must get it from
// here.
std::string PleskConv::ContentPath(const XmlNode& cid) const {
  const std::string path =
      axo_file::ConcatPath(domain_->folder, cid.GetProp("path"), str::Trim(TextOf(cid, "content-file")));
  return path.substr(path.starts_with('/'));
}

std::string PleskConv::UnpackContent(const XmlNode& cid) {
  const std::string path = ContentPath(cid);
  if (const auto known = contents_.find(path); known != contents_.end()) return known->second;
  // The entry is made before the attempt and stays empty if that fails, so content that can't be
  // had is tried and logged once. It also counts for the new folder's number, which makes the
  // first one "content1".
  std::string& folder = contents_[path];
  try {
    const auto [above, name] = axo_file::SplitPath(axo_file::ConcatPath(Unpacked, path));
    const auto place = work_.GetFolder(above);
    const auto packed = place ? place.GetFile(name) : axo_file::safe::File();
    if (!packed) throw axo_err::Missed("content", path);
    const std::string fresh = "content" + std::to_string(contents_.size());
    convert::Unpack(packed, InWork(fresh));
    // The packed file has served its purpose, and removing it keeps both forms of all contents
    // from filling the disk together.
    place.Remove(name, false);
    folder = fresh;
  } catch (const convert::NoRoom&) {
    // A full disk would stop the other contents as well, so this ends the whole conversion instead
    // of leaving one content out.
    throw;
  } catch (const std::exception& error) {
    AXO_LOG(logger, WARNING, "Cant extract archive '%s'. What: '%s'", path.c_str(), error.what());
  }
  return folder;
}

void PleskConv::Run() {
  if (order_.get_username) {
    std::cout << GetUserName() << std::endl;
    return;
  }
  AXO_LOG(logger, INFO, "Start convert plesk backup to tvotar");
  Init();
  ConvertUser();
  for (const PleskDomain& domain : domains_) {
    domain_ = &domain;
    // This and the calls after it work on the domain set above, so that has to change first.
    ReadSites();
    ConvertDns(domain.node);
    ConvertDB(FindAll(domain.node, "databases/database"));
    // These are restored before the sites.
    for (const char* list : {"scheduler", "ftp.user", "sslcert", "sslcert.csr"}) List(list);
    for (const XmlNode& site : Sites()) {
      // The domain is among its own sites, and its DNS and databases were converted before the
      // loop.
      if (site != domain.node) {
        ConvertDns(site);
        ConvertDB(FindAll(site, "databases/database"));
      }
      ConvertDB(FindAll(site, "phosting/applications/sapp-installed/database"));
      ConvertSSL(site);
      ConvertWebDomain(site);
      ConvertEmail(site);
    }
    FileOperations();
    // These name folders, which have their places only now.
    ConvertScheduler();
    ConvertFtpUser();
  }
  // Lists made in advance just for their order, which got no entries, are taken out before the
  // metadata is saved.
  metadata_.RemoveNodes("/doc/list[not(child::*)]");
  SaveMetadata();
  CreateArchive(ArchiveName());
}
