#include <backup_common/convert/converter.h>
#include <backup_common/convert/objects.h>
#include <backup_common/convert/unpack.h>
#include <backup_common/kit/arrival.h>
#include <backup_common/kit/custom.h>
#include <backup_common/kit/run.h>
#include <backup_common/kit/settings.h>
#include <libaxo/axoargs.h>
#include <libaxo/axoclient.h>
#include <libaxo/axodate.h>
#include <libaxo/axoenv.h>
#include <libaxo/axohash.h>
#include <libaxo/axolog.h>
#include <libaxo/axoproc.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axostr_utf8.h>
#include <storage/names.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>
#include <stdexcept>
#include <string_view>
#include <utility>

namespace convert {
namespace {

axo_log::Module logger("converter", "panvera");

const std::string Manager = "panvera";

/// MiB for new letters, and for what PHP keeps of its scripts.
constexpr long long RoomToWork = 100;

/// What the panel says of itself.
std::string AboutPanel(const std::string& option) {
  return str::Trim(axo_proc::Execute({"bin/core", Manager, option}, axo_proc::Execute::OutPipe).Str());
}

/// Throws `trouble` when the program fails; the log has what it said.
void Run(axo_proc::Execute program, const std::string& trouble) {
  const std::string output = program.Str();
  const int status = program.Result();
  if (status == 0) return;
  AXO_LOG(logger, ERROR, "%s. Code: '%d', '%s'", trouble.c_str(), status, output.c_str());
  throw std::runtime_error(trouble);
}

/// The storage's server, unless whoever started this program has one for us.
axo_proc::Execute ReachStorage(const backup2::Settings& settings, const std::string& date) {
  if (!axo_env::GetEnv("BACKUP_TOKEN").empty()) return {};
  return backup2::BackupSizeControl(settings.params().GetNode("/doc/storage"), date);
}

/// Whether a name is in IMAP's own letters, such as "Entw&APw-rfe": the others are in Base64, three for each 16 bits.
bool IsForImap(const std::string& name) {
  for (size_t at = 0; at < name.size(); ++at) {
    if (name[at] < ' ') return false;  // also what isn't ASCII
    if (name[at] != '&') continue;
    const size_t end =
        name.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,", at + 1);
    const size_t rest = (end - at - 1) % 8;
    if (end == name.npos || name[end] != '-' || !(rest == 0 || rest == 3 || rest == 6)) return false;
    at = end;
  }
  return true;
}

/// A mail folder's name as Dovecot looks for it here. cPanel has it in UTF-8.
std::string FolderName(const std::string& name) {
  if (IsForImap(name)) return name;
  std::string result = str::Conv("UTF-8", "UTF-7-IMAP").Convert(CleanText(name) + ".");  // which ends the Base64
  result.pop_back();
  return result;
}

/// Whether most letters of a dump beyond English are doubled, as "ä" that is stored as "Ã¤". A program that names no
/// character set has its server's, and it takes the letters for that one's.
bool HasDoubledLetters(const axo_file::safe::File& dump) {
  constexpr off_t farthest = 1 << 30;
  constexpr std::string_view signs = "\xC2\xC5\xC6\xCB\xE2";
  long long doubled = 0, others = 0;
  unsigned char before = 0, last = 0;
  std::string text(1 << 20, '\0');
  for (off_t at = 0; at < farthest; at += std::ssize(text)) {
    const ssize_t size = pread(dump.fd(), text.data(), text.size(), at);
    for (const unsigned char c : std::string_view(text).substr(0, std::max<ssize_t>(size, 0))) {
      // The first half is one of the letters from "Ã" to "ß", and the second one mostly a sign.
      if (before == 0xC3 && last >= 0x83 && last <= 0x9F && signs.find(static_cast<char>(c)) != signs.npos) {
        ++doubled;
        --others;  // the first half was none
      } else if (c >= 0xC2) {
        ++others;
      }
      before = std::exchange(last, c);
    }
    if (size < std::ssize(text)) break;
  }
  return doubled > others;
}

}  // namespace

Order ReadOrder(const std::string& panel, int argc, const char* const* argv) {
  const bool plesk = panel == "Plesk";
  axo_args::Args args("Veltrano " + panel + " backup converter");
  args.AddOption("archive", 'a', "Path to tar archive").SetRequired();
  args.AddOption("convert", 'e', "Convert to folder").SetParam();
  auto& user = args.AddOption("user", 'u', "User to result filename").SetParam();
  if (plesk) user.AddSuboption("single", 'S', "Allow creation only one archive");
  args.AddOption("get-username", 'g', "Get " + panel + " archive username to stdout");
  args.AddOption("put", 'p', "Create and put archive with isolated and info files");
  args.AddOption("size", 'm', "Largest size of the new archive").SetParam();
  args.AddOption("same-domain", 'd', "Fail when it has domains, and none that the user has here");
  if (plesk) args.AddOption("admin", 'A', "Import from admin");
  if (plesk) args.AddOption("as", 'N', "Name that the user gets here").SetParam();
  auto& isolated = args.AddOption("isolated", 'i', "Path to create isolated archive").SetParam();
  isolated.AddSuboption("info", 'I', "Folder for info and isolated files").SetParam();
  isolated.AddSuboption("node", 'n', "Set backup node name. Use only Panvera Gravon").SetParam();
  isolated.AddSuboption("slice", 's', "Slice size").SetParam();
  args.Parse(argc, argv);

  const auto path = [&](const std::string& option) {
    const std::string given = args->Param(option);
    return given.empty() ? given : GetArgPath(given);
  };
  Order order;
  order.archive = path("archive");
  order.folder = args->Has("convert") ? path("convert") : axo_file::SplitPath(order.archive).first;
  order.user = args->Param("user");
  order.node = args->Param("node");
  order.slice = args->Param("slice");
  order.size = args->Param("size");
  order.isolated = path("isolated");
  if (plesk && !order.isolated.empty())
    order.isolated = axo_file::ConcatPath(axo_file::SplitPath(order.isolated).first,
                                          "custom." + backup2::TruncateName(order.user) + ".tgz");
  order.info = path("info");
  order.get_username = args->Has("get-username");
  order.put = args->Has("put");
  order.same_domain = args->Has("same-domain");
  order.single = plesk && args->Has("single");
  order.admin = plesk && args->Has("admin");
  if (plesk) order.as = args->Param("as");
  return order;
}

Converter::Converter(Order order) : order_(std::move(order)), tmp_dir_(order_.archive), work_(tmp_dir_.path) {
  // A stranger's small archive can keep a processor busy for days. This ends the program then; those that unpack and
  // pack for it don't count.
  constexpr itimerval longest = {{}, {3600, 0}};
  setitimer(ITIMER_VIRTUAL, &longest, nullptr);
}

axo_xml::XmlNode Converter::BeginMetadata(const std::string& panel) {
  axo_file::MkDir(InWork(".system"));
  meta_root_ = metadata_.GetRoot();
  const axo_xml::XmlNode info = meta_root_.AppendChild("info");
  for (const auto& [name, option] : {std::pair("dist", "-b"), std::pair("name", "-F"), std::pair("ver", "-v")})
    info.SetProp(name, AboutPanel(option));
  return meta_root_.AppendChild("external").SetProp("name", panel);
}

axo_xml::XmlNode Converter::List(const std::string& name) const {
  for (axo_xml::XmlNode list = meta_root_.FirstChild(); list; list = list.Next())
    if (list.Name() == "list" && list.GetProp("name") == name) return list;
  return AddList(meta_root_, name);
}

void Converter::AddAddress(const std::string& ip) const {
  axo_xml::XmlNode list = meta_root_.FindNode("ipaddrs");
  if (!list) list = meta_root_.AppendChild("ipaddrs");
  list.AppendChild("ip", str::hex::Encode(axo_hash::Hash(axo_hash::htMd5).Update(ip)));
}

void Converter::SaveMetadata() const {
  const auto grant = [this](const std::string& limit, long long used) {
    const auto param = metadata_.GetNode("/doc/elem/param[@name='" + limit + "']");
    if (param && !param.Str().empty() && str::Int64(param.Str()) < used) param.SetContent(std::to_string(used));
  };
  for (const auto& [limit, list] : StringMap{{"limit_db", "db"},
                                             {"limit_emails", "email"},
                                             {"limit_ftp_users", "ftp.user"},
                                             {"limit_webdomains", "webdomain"}})
    grant(limit, std::ssize(metadata_.GetNodes("//list[@name='" + list + "']/elem")));
  const std::string mib = axo_proc::Execute({"du", "-sm", InWork("data")}, axo_proc::Execute::OutPipe).Str();
  grant("limit_quota", str::Int64(str::CGetWord(mib, '\t')) + RoomToWork);
  for (const auto& database : metadata_.GetNodes("//elem[@name='db.edit']")) try {
      const auto dump = work_.GetFolder(".system").GetFile("db.mysql." + FindParam(database, "name").Str());
      if (dump && HasDoubledLetters(dump)) database.SetProp("letters", "doubled");
    } catch (const axo_file::Fail& error) {  // a link stands there
      AXO_LOG(logger, WARNING, "Not looked at: %s", error.what());
    }
  // Where the mail is with another company, nobody here makes the records that its letters need.
  StringSet mail;
  for (const auto& domain : metadata_.GetNodes("//list[@name='emaildomain']/elem")) {
    const std::string name = domain.GetProp("elid");
    mail.insert(str::puny::TryEncode(name).value_or(name));
  }
  for (const auto& record : metadata_.GetNodes("//elem[@policy]"))
    if (mail.contains(record.GetProp("policy"))) record.Unlink();
  metadata_.RemoveProps("//elem", "policy");
  const std::string path = InWork(".system/metadata.xml");
  AXO_LOG(logger, INFO, "Save metadata %s", path.c_str());
  metadata_.Save(path);
}

void Converter::Missing(const std::string& kind, const std::string& name) const {
  meta_root_.AppendChild("unread").SetProp("name", kind).SetProp("elid", CleanText(name));
}

void Converter::SafeMove(const std::string& from, const std::string& to, const axo_file::Attrs* attrs) const {
  const auto source = axo_file::SplitPath(axo_file::GoodPath(from)),
             target = axo_file::SplitPath(axo_file::GoodPath(to));
  // Names in them may be a stranger's.
  for (const std::string& path : {from, to})
    if (("/" + path + "/").find("/../") != std::string::npos) throw axo_file::Fail("notchild", path);
  const auto folder = source.first.empty() ? work_ : work_.GetFolder(source.first);
  if (!folder) throw axo_file::Fail("open", from);
  const auto place = target.first.empty() ? work_ : work_.MkFolder(target.first);
  // By itself Move would fill up a folder that stands there.
  if (renameat(folder.fd(), source.second.c_str(), place.fd(), target.second.c_str()) != 0)
    throw axo_file::Fail("move", from);
  if (attrs)
    if (const auto moved = place.GetFolder(target.second)) moved.Set(*attrs, false);
}

void Converter::MoveFiles(const Moves& moves, const std::string& kind, const axo_file::Attrs* attrs) const {
  for (const auto& [from, to] : moves) try {
      AXO_LOG(logger, EXT, "Move %s files from '%s' to '%s'", kind.c_str(), from.c_str(), to.c_str());
      SafeMove(from, to, attrs);
    } catch (const std::exception& error) {
      AXO_LOG(logger, ERROR, "Cant move %s files: '%s'", kind.c_str(), error.what());
      Missing("file", to.substr(to.find('/') + 1));  // below his home
    }
}

// There all folders lie below the inbox, and are kept without its name: ".Sent" is "INBOX.Sent".
void Converter::MoveMail(const Moves& boxes) const {
  for (const auto& [from, to] : boxes) try {
      if (!axo_file::safe::Info(work_, from).IsDir()) continue;  // a link may lead to other files of his
      const auto box = work_.GetFolder(from);
      // Dovecot has a form of its own for letters, which nobody would find here.
      if (box.Info("mailboxes").IsDir()) Missing("file", to.substr(to.find('/') + 1));
      StringVector folders;
      for (auto dir = box.GetDir(); dir.Read();)
        if (dir.name().starts_with('.') && dir.Info().IsDir()) folders.push_back(dir.name());
      // One that is called ".INBOX.Sent" makes room first.
      std::ranges::sort(folders, std::ranges::greater(), &std::string::size);
      for (const std::string& folder : folders)
        if (renameat(box.fd(), folder.c_str(), box.fd(), (".INBOX" + FolderName(folder)).c_str()) != 0)
          AXO_LOG(logger, WARNING, "'%s' in '%s' keeps its name", folder.c_str(), from.c_str());

      // Programs show the folders that stand here. Courier's names are whole.
      std::istringstream names(CleanText(ReadText(box, "subscriptions", 1 << 20)));
      std::string subscribed, above = "INBOX.";
      for (std::string name; std::getline(names, name);) {
        if (name.starts_with("V\t")) {
          above = "INBOX\t";
        } else if (!name.empty() && name != "INBOX") {
          auto parts = str::Split<StringVector>(name, "\t");
          std::ranges::transform(parts, parts.begin(), FolderName);
          name = above + str::Join(parts, "\t");
        }
        subscribed += name + "\n";
      }
      if (!subscribed.empty())
        box.GetFile("subscriptions").Write(subscribed);
      else
        renameat(box.fd(), "courierimapsubscribed", box.fd(), "subscriptions");
    } catch (const std::exception& error) {  // a link stands there, or more than Dovecot writes
      AXO_LOG(logger, WARNING, "The folders of '%s' aren't all shown: %s", from.c_str(), error.what());
    }
  MoveFiles(boxes, "email");
}

void Converter::LinkFormerPlaces(const StringMap& folders, const std::string& home) const {
  const auto data = work_.GetFolder("data");
  constexpr int as_it_stands = axo_file::NoFollow | axo_file::IgnoreMissed;
  for (const auto& [old, now] : folders)
    if (const std::string name = old.substr(1); !name.empty() && name.find('/') == name.npos &&
                                                data.Info(name).IsMissed() &&
                                                axo_file::Info(home + old, as_it_stands).IsMissed())
      data.MkSymLink(name, now.substr(1));
}

std::string Converter::HomeOf(const std::string& user) {
  const auto paths = axo_client::Local(Manager, "backup2").Query("func=pathlist&elid=?", "DefaultHomeDir");
  const axo_xml::XmlNode place = paths.xml.GetNode("/doc/elem/DefaultHomeDir");
  return axo_file::ConcatPath(place ? place.Str() : "", user, "data");
}

void Converter::CreateArchive(const std::string& name) const {
  if (name.find('/') != std::string::npos || name == "." || name == "..") throw axo_err::Value("user", name);
  const std::string date = axo_date::AccurateDateTime().AsDate();
  if (order_.put) return Put(name, date);

  const std::string archive = axo_file::ConcatPath(order_.folder, "C" + date + "." + name + ".tgz");
  AXO_LOG(logger, INFO, "Create local archive: %s", archive.c_str());
  Pack(archive, {}, "Cant create local tvotar backup");
}

void Converter::Pack(const std::string& archive, const StringVector& options, const std::string& trouble) const {
  StringVector line{"sbin/tvotar", "--create", archive};
  line.insert(line.end(), options.begin(), options.end());
  if (!order_.size.empty()) line.insert(line.end(), {"--size", order_.size});
  line.insert(line.end(), {"--root", tmp_dir_.path, ".system", "data"});
  try {
    Run(axo_proc::Execute(line, axo_proc::Execute::OutAndErr), trouble);
  } catch (...) {
    axo_file::RemoveFile(archive);
    throw;
  }
}

void Converter::Put(const std::string& name, const std::string& date) const {
  if (order_.same_domain && backup2::IsStrangers(metadata_, name)) throw axo_err::Error("account_taken", "", name);
  AXO_LOG(logger, INFO, "Put backup in storage");
  const backup2::Settings settings(Manager, name, "");
  const auto server = ReachStorage(settings, date);
  // With "--isolated" somebody waits there for what is left; else it goes with the work folder when anything fails.
  const std::string place = order_.isolated.empty() ? InWork("out") : order_.folder;
  axo_file::MkDir(place);
  const backup2::CustomBackup backup(place, name, date);
  Pack(axo_file::ConcatPath(place, backup.name()),
       {"--slice", order_.slice.empty() ? settings.slice_size() : order_.slice, "--save-listing", backup.listing(),
        "--execute", backup.hook(order_.isolated.empty() ? settings.local_dir() : "")},
       "Cant create and upload tvotar backup");
  Run(backup.StoreListing(), "Failed upload isolated");

  if (order_.isolated.empty())
    backup.Publish(settings.local_dir());
  else if (!order_.info.empty())
    axo_file::CopyFile(order_.isolated, axo_file::ConcatPath(order_.info, axo_file::Name(order_.isolated)));
}

}  // namespace convert
