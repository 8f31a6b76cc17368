/*
 * Turns a cPanel account's archive into the state that the rest of the conversion works from, and
 * at the end builds the new archive out of it. Init unpacks, then reads the account's file, the
 * home folder and the sites in that order, since the later steps use root_, cp_ and home_ from the
 * earlier ones. ReadSites fills docroots_, the map from old to new site folders, by which Finish
 * moves files and rewrites paths.
 */
#include <backup_common/convert/unpack.h>
#include <libaxo/axolog.h>
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iostream>
#include <stdexcept>

#include "cpanel.h"

namespace {

axo_log::Module logger("backup2_from_cpanel", "panvera");

const std::string Unpacked = "cpanel";

/// Without these a site can't be made.
constexpr const char* Required[] = {"serveralias", "serveradmin", "ip", "documentroot", "homedir"};

/// "userdata" has more than a file for each site, such as "main" and "cache".
bool IsSite(const std::string& name) {
  // The dot rules out "main" and "cache", but "main.test.cache" has one too, hence the endings.
  // "main.test_SSL" is no site of its own either: ConvertWebDomain reads it for the port.
  return name.find('.') != name.npos && !str::EndsWith(name, ".json") && !str::EndsWith(name, ".cache") &&
         !str::EndsWith(name, ".yaml") && !str::EndsWith(name, "_SSL");
}

}  // namespace

std::string RemoveQuotes(const std::string& value) {
  // 'off' in quotes gives off, while a pair that doesn't match stays. The size is tested first
  // because a lone quote is both front and back, and size() - 2 would wrap round to a huge number.
  const std::string text = str::Trim(value);
  if (text.size() < 2 || text.front() != text.back() || !std::strchr("'`\"", text.front())) return text;
  return text.substr(1, text.size() - 2);
}

std::string CpanelConv::Text(const std::string& path) const {
  return str::Trim(convert::ReadText(backup_, path));
}

bool CpanelConv::Init() {
  AXO_LOG(logger, INFO, "Start convert cpanel backup to tvotar");
  Extract();
  ReadAccount();
  // For this Extract has unpacked nothing but a file of "cp", so there is neither a home nor a
  // site to read.
  if (order_.get_username) {
    std::cout << cp_["USER"] << std::endl;
    return false;
  }
  ReadHome();

  const axo_xml::XmlNode external = BeginMetadata("cpanel");
  for (std::string line : convert::ReadLines(backup_, "version")) {
    const std::string name = str::GetWord(line);
    str::GetWord(line);  // "pkgacct version: 10"
    // The name comes from the archive and becomes that of an XML attribute, so it may have nothing
    // but letters and underscores. The cast is needed because isalpha is undefined for a negative
    // char.
    if (!name.empty() &&
        std::ranges::all_of(name, [](char c) { return c == '_' || std::isalpha(static_cast<unsigned char>(c)); }))
      external.SetProp(name, convert::CleanText(line));
  }
  AddAddress(cp_["IP"]);
  if (home_.empty()) Missing("file", old_home_);
  ReadSites();
  ReadGrants();
  ReadMailRules();
  return true;
}

void CpanelConv::Extract() {
  const auto [folder, name] = axo_file::SplitPath(axo_file::RealPath(order_.archive));
  const auto archive = axo_file::safe::Folder(folder).GetFile(name);
  if (!archive) throw axo_file::Fail("open", order_.archive);
  try {
    // The account's name stands in a file near the beginning.
    const StringVector account{"--wildcards", "--no-wildcards-match-slash", "--occurrence=1", "*/cp/*"};
    convert::Unpack(archive, InWork(Unpacked), order_.get_username ? account : StringVector());
  } catch (const std::runtime_error& error) {
    throw axo_err::Error("Cant extract cpanel archive: '%s'", error.what());
  }
  const auto unpacked = work_.GetFolder(Unpacked);
  for (const std::string& top : convert::Names(work_, Unpacked)) {
    if (!unpacked.Info(top).IsDir()) continue;  // "._cpmove-ann" comes from a Mac
    // Set before the look into "cp", so that without such a folder root_ still names the last one
    // seen, and ReadAccount reports what is missing. It stays empty just when the archive has no
    // folder at its top.
    root_ = axo_file::ConcatPath(Unpacked, top);
    if (!convert::Names(work_, axo_file::ConcatPath(root_, "cp")).empty()) break;
  }
  if (root_.empty()) throw std::runtime_error("User dir is empty.");
  backup_ = work_.GetFolder(root_);
}

void CpanelConv::ReadAccount() {
  const StringSet names = convert::Names(backup_, "cp");
  if (names.empty()) throw std::runtime_error("Main user cp dir is empty. Exit");
  for (std::string line : convert::ReadLines(backup_, "cp/" + *names.begin())) {
    if (line.empty() || line.starts_with('#')) continue;
    // "MAXSQL=5" gives the key "MAXSQL" and leaves "5" in line. The later of two equal keys wins.
    const std::string key = str::GetWord(line, '=');
    cp_[key] = line;
  }
  cp_user_ = cp_["USER"];
}

void CpanelConv::ReadHome() {
  const auto is_folder = [&](const std::string& name) { return backup_.Info(name).IsDir(); };
  if (is_folder("homedir")) {
    home_ = axo_file::ConcatPath(root_, "homedir");
  } else {
    for (const std::string name : {"homedir.tar", "homedir.tar.gz"})
      if (const auto packed = backup_.GetFile(name); packed && home_.empty()) {
        home_ = "home";
        convert::Unpack(packed, InWork(home_));
        // Its contents now stand in "home", and the tar would take up room beside them.
        backup_.Remove(name, false);
      }
  }
  has_www_ = !home_.empty() && work_.GetFolder(home_).Info("www").IsLink();
  old_home_ = str::CGetWord(Text("homedir_paths"), '\n');
  new_home_ = HomeOf(User());
  AXO_LOG(logger, INFO, "Convert username: '%s'. Home dir: '%s'. Current home dir: '%s'", cp_user_.c_str(),
          old_home_.c_str(), new_home_.c_str());
}

StringMap CpanelConv::ReadSettings(const std::string& name) const {
  StringMap settings;
  std::string above;
  for (std::string line : convert::ReadLines(backup_, "userdata/" + name)) {
    if (!line.starts_with(' ') && !line.starts_with('\t')) {
      above = str::Trim(str::GetWord(line, ':'));
      settings[above] = RemoveQuotes(line);
    } else if (above == "ipv6") {  // its addresses are keys below it
      // The key's own colon still hangs on the word and goes in the next line, but a "::" at the
      // end is part of the address. A word that fails the test leaves the value as it was, and of
      // several good ones the last stays.
      std::string address = RemoveQuotes(str::CGetWord(str::Trim(line)));
      if (str::EndsWith(address, ":") && !str::EndsWith(address, "::")) address.pop_back();
      if (test::Ip6(address)) settings[above] = address;
    }
  }
  return settings;
}

// Goes from the subdomain behind to the added name: "shop.test: shop.main.test" below
// "addon_domains" gives {"shop.main.test": "shop.test"}. ReadSites looks it up by the name of a
// file in "userdata".
StringMap CpanelConv::AddedDomains() const {
  StringMap domains;
  std::string above;
  for (std::string line : convert::ReadLines(backup_, "userdata/main")) {
    const bool inside = line.starts_with(' ') || line.starts_with('\t');
    std::string name = RemoveQuotes(str::GetWord(line, ':'));
    if (!inside)
      above = name;
    else if (above == "addon_domains" && test::Domain(name))
      domains.emplace(RemoveQuotes(line), name);
  }
  return domains;
}

// Walks down from home_ one name at a time and returns the real place relative to the home. With
// "public_html" linked to "/home/acct/laravel/public", "/public_html" gives "/laravel/public". The
// docroot has to begin with a slash; one that ends outside the home comes back unchanged.
std::string CpanelConv::BehindLinks(const std::string& home, const std::string& docroot) const try {
  if (home_.empty() || docroot.empty() || convert::IsTooDeep(docroot)) return docroot;
  auto folder = work_.GetFolder(home_);
  const std::string top = folder.RealName();
  for (std::string rest = docroot.substr(1); folder && !rest.empty();) {
    const std::string name = str::GetWord(rest, '/'), target = folder.Info(name).IsLink() ? folder.ReadLink(name) : "";
    // The old home doesn't exist here, so a link with its full path is followed by putting home_
    // in place of home. The slash in the test keeps "/home/acct2" from passing as "/home/acct".
    folder = target.empty()                   ? folder.GetFolder(name)
             : target.starts_with(home + "/") ? work_.GetFolder(home_ + target.substr(home.size()))
                                              : work_.GetFolder(folder.RealName() + "/" + name);
  }
  const std::string real = folder ? folder.RealName() : "";
  return real.starts_with(top + "/") ? real.substr(top.size()) : docroot;
} catch (const axo_file::Fail&) {  // one leads elsewhere
  return docroot;
}

void CpanelConv::ReadSites() {
  const StringSet names = convert::Names(backup_, "userdata");
  if (names.empty()) throw std::runtime_error("The backup doesn't tell the account's sites");
  const StringMap added = AddedDomains();
  for (const std::string& name : names) {
    if (!IsSite(name)) continue;
    const auto own = added.find(name);
    // "_wildcard_.main.test" answers as "*.main.test", and no site can be called either.
    CpanelSite site{.name = own == added.end() ? str::Replace(name, "_wildcard_", "wildcard") : own->second,
                    .settings = ReadSettings(name)};
    site.folder = "www/" + site.name;
    if (std::ranges::any_of(Required, [&](const char* key) { return !site.settings.contains(key); })) {
      AXO_LOG(logger, WARNING, "Webdomain '%s' has not enought params.Skip", name.c_str());
      Missing("webdomain", site.name);
      continue;
    }
    // "/home/acct/public_html" gives the docroot "/public_html". It stays empty for files outside
    // the home or in the home itself, and such a site keeps the folder made from its name.
    const std::string home = site.settings["homedir"], files = axo_file::GoodPath(site.settings["documentroot"]);
    if (!home.empty() && files.starts_with(home + "/")) site.docroot = BehindLinks(home, files.substr(home.size()));
    if (convert::IsTooDeep(site.docroot)) site.docroot.clear();
    if (site.docroot.empty())
      AXO_LOG(logger, WARNING, "The files of '%s' aren't in a folder of their own", name.c_str());
    sites_[name] = site;
  }
  // Of several sites with one folder the main one keeps it.
  for (const auto& [name, site] : sites_)
    if (!site.docroot.empty() && (name == cp_["DNS"] || !docroots_.contains(site.docroot)) &&
        (home_.empty() || !StaysThere(home_, site.docroot)))
      docroots_[site.docroot] = "/" + site.folder;
  // A second pass, because a site's place can depend on the folder of one that comes later in the
  // map. Two sites with one docroot get the same folder here.
  for (auto& [name, site] : sites_)
    if (!site.docroot.empty()) site.folder = convert::NewPlace(docroots_, site.docroot).substr(1);
}

StringMap CpanelConv::Moved(const std::string& from, const std::string& to) const {
  StringMap folders = convert::MovedFolders(from, to, docroots_);
  if (!has_www_ || from.empty()) return folders;
  // Here the folders of all sites stand in "www".
  const std::string root = "/public_html", pages = from + root;
  folders.emplace(pages, to + root);  // when it stays
  // Places in "public_html" get a second name by "www": where "/home/acct/public_html/shop.test"
  // goes, "/home/acct/www/shop.test" goes too. The loop runs over a copy, as it adds to the map.
  for (const auto& [old, now] : StringMap(folders))
    if ((old + "/").starts_with(pages + "/")) folders.emplace(from + "/www" + old.substr(pages.size()), now);
  return folders;
}

/// Where he may have less than there, what his main site and his letters need comes before the rest.
void CpanelConv::SortByNeed() {
  const auto is = [](const std::string& name) { return "[@elid=" + axo_xml::EscapePropValue(name) + "]"; };
  for (const std::string list : {"domain", "webdomain", "emaildomain"})
    if (const auto main = metadata_.GetNode("/doc/list[@name='" + list + "']/elem" + is(cp_["DNS"])))
      if (const auto first = main.Parent().FirstChild(); first != main) first.AddPrevSibling(main.Unlink());
  // There neither the account's own log-ins nor addresses that only forward counted.
  for (const auto& elem :
       metadata_.GetNodes("//elem[@name='db.users.edit']" + is(cp_user_) + "|//elem[@name='ftp.user.edit']" +
                          is(cp_user_ + "_logs") + "|//elem[@name='email.edit'][param[@name='dontsave']='on']")) {
    const auto list = elem.Parent();
    list.AppendChild(elem.Unlink());
  }
}

void CpanelConv::Finish() {
  AXO_LOG(logger, INFO, "Move user files");
  const std::string data = "data";
  // There the web server belongs to the folder's group.
  const axo_file::Attrs open(0755);
  if (home_.empty())
    work_.MkFolder(data);
  else
    SafeMove(home_, data, &open);
  // A link to the main site's folder, where the sites' folders have to stand.
  if (const auto home = work_.GetFolder(data); home.Info("www").IsLink()) home.Remove("www", false);

  MovePaths(data, Moved(old_home_, new_home_));
  // A site can lie in the folder of another one.
  convert::Moves moves;
  for (const auto& [docroot, folder] : docroots_) moves.emplace_back(data + docroot, data + folder);
  // The longest go first: "/public_html/shop.test" has to leave before "/public_html" moves and
  // takes it along.
  std::ranges::sort(moves, std::ranges::greater(), [](const auto& move) { return move.first.size(); });
  MoveFiles(moves, "web domain", &open);
  KeepPop3Names();
  MoveMail(mail_moves_);
  // Follows the moves, since a link can't be made where the old folder still stands.
  LinkFormerPlaces(docroots_, new_home_);

  SortByNeed();
  SaveMetadata();
  CreateArchive(User());
  // Until now it was all that the customer has.
  axo_file::RemoveFile(order_.archive);
  AXO_LOG(logger, INFO, "End cpanel backup convert");
}
