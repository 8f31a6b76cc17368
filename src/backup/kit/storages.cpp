/*
 * Lists, tries, edits and deletes the storages of backups, and adds them by a wizard. The form and
 * the wizard both save through Edit::Set, which fills a storage from the request, checks rights,
 * tries it and only then saves. When changed settings no longer lead to known archives,
 * FindArchives throws their list, and Edit::Get shows it with a box to agree. The fields of a kind
 * come from the metadata of its page, and their names serve as those of the settings. Deletion is
 * refused while a backup or a listed plan needs the storage.
 */
#include <backup/engine/backup.h>
#include <backup/engine/backup_import.h>
#include <backup/engine/plan.h>
#include <backup/engine/storage_cloud.h>
#include <backup/engine/tmpdir.h>
#include <backup/kit/build.h>
#include <backup/kit/request.h>
#include <backup/kit/storages.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <tvoapi/connection.h>
#include <tvoapi/ses_connection.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/xmlcache.h>

#include <algorithm>

namespace backup_pages {

using backup_engine::EBackup;
using backup_engine::FileBases;
using backup_engine::Singleton;
using backup_engine::Storage;
using backup_engine::Storages;
using backup_engine::backup_system::Auth;
using backup_engine::backup_system::Backup;
using tvo_api::Session;

namespace {

const char* const MissedFields[] = {"missed_some_archives_warning", "missed_all_archives_warning",
                                    "missed_archives_list", "missed_archives_agree"};

/// Those that can be added.
StringList Kinds() {
  namespace storage = backup_engine::storage;
  StringList kinds = Singleton<storage::Storages>::Instance().Names();
  kinds.remove("ftps");  // an FTP storage whose address says so
  // Dropbox and Yandex are offered only once they are registered.
  if (!storage::DropboxStorage::IsRegistered()) kinds.remove("dropbox");
  if (!storage::YandexStorage::IsRegistered()) kinds.remove("yandex");
  return kinds;
}

/// These open an account with a provider, or a server. No page gets them back; left empty, they stay.
bool IsSecret(const std::string& param) {
  return param == "password" || param == "token" || param == "awssecret";
}

// The kinds whose token comes from a code. Amazon has a consent link too, but doesn't belong here.
bool IsCloud(const std::string& kind) {
  return kind == "dropbox" || kind == "yandex";
}

/// A link to where the provider gives the code or the keys for the panel. `place` ends the address.
void AddConsentLink(Session& ses, const std::string& kind, const std::string& place) {
  const bool amazon = kind == "amazon";
  const std::string name = amazon ? "codedesc_amazon" : "codedesc";
  // Amazon's address is used as configured. For "dropbox" the configured one gets
  // "/oauth_code?network=dropbox&in_hostname=" and the place behind it. An empty parameter stays
  // empty, and then no link is set.
  const std::string page = axo_cf::GetParam(amazon ? "BackupAwsConsoleUrl" : "BackupOAuthCodeUrl");
  const std::string address =
      amazon || page.empty() ? page : page + "/oauth_code?network=" + kind + "&in_hostname=" + place;
  ses.NewNode(name, address);
  const auto text = ses.xml.GetNode("/doc/metadata/form//textdata[@name='" + name + "']");
  if (!text || address.empty()) return;
  const auto words = ses.xml.GetNode("/doc/messages/msg[@name='words_" + name + "']");
  // Without words of its own the link shows its address.
  text.SetProp("href", address).SetProp("words", words ? words.Str() : address);
}

/// Puts copies of another document's nodes behind a node, in their order.
void InsertAfter(axo_xml::XmlNode anchor, const axo_xml::XPath& nodes) {
  // The anchor moves on to each new node. If it stayed, A and B put behind N would end up as N, B,
  // A.
  for (const auto& node : nodes) anchor = anchor.AddNextSibling(node);
}

/// The plans that keep their backups on a storage.
std::list<backup_engine::Plan> PlansOn(const std::string& storage) {
  std::list<backup_engine::Plan> all;
  FileBases<backup_engine::Plan> plans;
  plans.skip_internal = true;
  for (const auto& plan : plans) {
    const auto storages = plan.GetStoragesList();
    if (std::find(storages.begin(), storages.end(), storage) != storages.end()) all.push_back(plan);
  }
  return all;
}

/// Whether the server's own goes there, or lies there: its plan may save to another storage by now.
bool HasServersOwn(const std::string& storage) {
  // Looks at backups already made first, then at plans that would save there next.
  for (const Backup& backup : FileBases<Backup>())
    if (backup.IsInStorage(storage) && HoldsServersOwn(backup)) return true;
  return std::ranges::any_of(PlansOn(storage), SavesServersOwn);
}

/// Archives that backups have on a storage.
StringList ArchivesOn(const Auth& auth, const std::string& storage) {
  StringList archives;
  for (const Backup& backup : FileBases<Backup>())
    for (const auto& item : backup.GetCachedData(auth)) {
      const auto storages = item.GetStoragesList();
      // Items without an archive name are passed over, as there is nothing to look for on the
      // storage.
      if (!item.get("archive").empty() && std::find(storages.begin(), storages.end(), storage) != storages.end())
        archives.push_back(item.get("archive"));
    }
  return archives;
}

/// A code is good for one token. The form may come again with the same one, once the user has agreed to what is
/// missing.
void KeepToken(const Storage& storage, const std::string& code) {
  // The code becomes part of a file name, such as "tmp/dropbox_CODE", so one with a slash is not
  // kept: it would name another folder.
  if (!IsCloud(storage.get("type")) || code.empty() || code.find('/') != std::string::npos) return;
  axo_file::Replace(axo_file::ConcatPath(axo_file::GetCurrentDir(), "tmp/" + storage.get("type") + "_" + code),
                    storage.settings()["token"]);
}

/// Tries a storage, and tells whoever waits how far it is.
void Try(Session& ses, Storage& storage, const std::string& size) {
  // The size is in mebibytes: "5" becomes 5242880 bytes.
  const std::int64_t bytes = str::Int64(size) << 20;
  // Without a file, each step counts for one of 6. With one, the transfer in "getfile" takes 10 of
  // the 15 and the other steps share 5.
  ses.ProgressAddSteps(bytes ? 15 : 6);
  std::string last;
  storage.IsGood(size, [&](const std::string& step, const std::string& file) {
    // A report of a step means that the one before has ended, so that one is counted now. The
    // transfer is left out here, because ProgressAddFile accounts for its ten. The last step has
    // no successor and is counted after IsGood returns.
    if (!last.empty() && (last != "getfile" || !bytes)) ses.ProgressAddDone(1);
    last = step;
    ses.ProgressSetComment(step);
    if (step == "getfile" && bytes) ses.ProgressAddFile(file, bytes, 10, step);
  });
  ses.ProgressAddDone(1);
}

/// What lies in the temporary folder is removed.
void CheckPath(const Session& ses, const Storage& storage, const std::string& path) {
  // An unchanged path needs no higher level, so other administrators can still rename a local
  // storage. The test for empty is for new storages: their old path is empty too and would pass as
  // unchanged.
  if (!path.empty() && storage.settings()["path"] == path) return;
  RequireSuper(ses, "storage", "local");
  CheckFolder("path", path);
  if (axo_file::IsChild(axo_file::RealPath(backup_engine::GetBackupTmpDir()), path)) throw axo_err::Value("path", path);
}

}  // namespace

// The base is built before the members, so the pages below can take their access level from this
// list in their constructors.
StorageList::StorageList(bool for_users)
    : ListAction("backup.storages", axo_access::AccessAdmin),
      filter_(this),
      check_(this),
      edit_(this, for_users),
      del_(this) {}

void StorageList::List(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const bool filtered = Filter::IsSet(ses);
  Storages storages;
  storages.skip_internal = GetBuild().machines;  // the panel's has gone, unless old backups lie there
  for (const Storage& storage : storages) {
    const std::string kind = storage.get("type"), destination = storage.destination();
    // With a filter set, both the destination and the kind have to match.
    if (filtered && !(Filter::CheckValue(ses, "destination", destination) && Filter::CheckValue(ses, "type", kind)))
      continue;
    ses.NewElem();
    ses.AddChildNode("id", storage.id());
    ses.AddChildNode("name", storage.get("name"));
    ses.AddChildNode("type", kind);
    ses.AddChildNode("destination", destination);
  }
}

void StorageList::Filter::FormTune(Session& ses) const {
  ses.NewSelect("type");
  ses.AddChildNode("msg", "*");
  for (const auto& kind : Kinds()) ses.AddChildNode("msg", kind);
}

void StorageList::Check::Get(Session& ses, const std::string&) const {
  // Zero tries the storage without a file of a chosen size.
  ses.NewNode("filesize", "0");
}

void StorageList::Check::Set(Session& ses, const std::string& elid) const {
  const std::string size = ses.Param("filesize");
  // Digits alone rule out a sign, and seven of them keep the shift in Try within 64 bits: 9999999
  // mebibytes are about 10^13 bytes.
  if (size.empty() || size.size() > 7 || size.find_first_not_of("0123456789") != std::string::npos)
    throw axo_err::Value("filesize", size);
  Storage storage(elid);
  Try(ses, storage, size);
}

// ---- The form

void StorageList::Edit::Get(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  if (!for_users_) CutField(ses, "userlevel");
  if (ses.auth.level() < axo_access::Super) CutField(ses, "search_backups");
  // A new storage has no archives to miss, so those fields go. Until a kind is chosen, only the
  // common fields are shown.
  if (elid.empty()) {
    CutAllMissedFields(ses);
    const std::string kind = ses.Param("type");
    if (kind.empty()) return;
    ses.NewNode("type", kind);
    AddStorageParams(ses, kind);
    return;
  }
  const Storage storage(elid);
  const std::string kind = storage.get("type");
  ses.NewNode("name", storage.get("name"));
  ses.NewNode("type", kind);
  AddStorageParams(ses, kind);
  // The path field arrives with the kind's page, so it can be locked only after AddStorageParams.
  if (ses.auth.level() < axo_access::Super && kind == "local") LockField(ses, "path");
  AddConsentLink(ses, kind, str::url::Decode(ses.GetManagerUrl()) + "&elid=" + elid);
  ses.NewNode("clouddisk", "show");
  if (Auth::LevelFromName(storage.get("level")) == axo_access::User) ses.NewNode("userlevel", "on");
  for (const auto& [name, value] : storage.settings())
    if (!IsSecret(name)) ses.NewNode(name, value);
  // The refusal that FindArchives threw comes back as XML. Its object says which warning to show.
  if (ses.IHas("error")) {
    MissedArchives(ses, axo_xml::XmlString(ses.IParam("error")));
  } else {
    CutAllMissedFields(ses);
  }
}

// Extends the open form by the fields and texts of the kind's page. The fields go right behind the
// name, in their own order; the title is left out so that the form keeps its own.
void StorageList::Edit::AddStorageParams(Session& ses, const std::string& kind) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string page = "backups.storage." + kind;
  if (const auto name = ses.xml.GetNode("/doc/metadata/form/field[@name='name']"))
    InsertAfter(name, tvo_api::GetMetadata(page).GetNodes("/metadata/form/field"));
  if (const auto first = ses.xml.GetNode("/doc/messages/msg"))
    InsertAfter(first, tvo_api::GetMessages(ses.conn.lang(), page).GetNodes("/messages/msg[not(@name='title')]"));
  if (!IsCloud(kind)) CutField(ses, "codedesc");
}

void StorageList::Edit::StorageParams(const std::string& kind, StringList* names) const {
  for (const auto& field : tvo_api::GetMetadata("backups.storage." + kind).GetNodes("/metadata/form/field"))
    names->push_back(field.GetProp("name"));
}

void StorageList::Edit::CutAllMissedFields(Session& ses) const {
  for (const char* field : MissedFields) CutField(ses, field);
}

void StorageList::Edit::MissedArchives(Session& ses, const axo_xml::Xml& error) const {
  const std::string object = error.GetRoot().GetProp("object");
  if (object != "missed_some_archives" && object != "missed_all_archives") return CutAllMissedFields(ses);
  // Only the warning that doesn't apply is cut. The other one, the list and the box to agree stay.
  CutField(ses, object == "missed_some_archives" ? "missed_all_archives_warning" : "missed_some_archives_warning");
  const auto list = error.GetNode("/error/param[@name='value']");
  ses.NewNode("missed_archives_list", list ? list.Str() : "");
}

void StorageList::Edit::CheckNameUniq(Session& ses) const {
  const std::string name = ses.Param("name");
  // The names are compared exactly. Set calls this for new storages only, as a saved one would
  // find itself.
  for (const Storage& storage : Storages())
    if (storage.get("name") == name) throw axo_err::Exists("storage", name);
}

void StorageList::Edit::FillStorage(Session& ses, Storage& storage) const {
  // The kind of a saved storage is fixed: what the request says counts only for a new one.
  const std::string known = storage.get("type"), kind = known.empty() ? ses.Param("type") : known;
  const std::string name = known.empty() || ses.Has("name") ? NameParam(ses, "name") : storage.get("name");
  StringMap settings = GetStorageParams(ses, kind), old = storage.settings();
  // A field that wasn't sent keeps its old value, while one sent empty is taken as empty. Secrets
  // wait for the loop below, which has to know first whether the address has changed.
  for (auto& [param, value] : settings)
    if (!ses.Has(param) && !IsSecret(param)) value = old[param];
  if (kind == "local") CheckPath(ses, storage, settings["path"]);
  const bool moved = settings.contains("url") && settings["url"] != old["url"];
  for (auto& [param, value] : settings) {
    if (!value.empty() || !IsSecret(param)) continue;
    // Whoever runs the server at a new address would read the secret of the old one.
    if (moved && !old[param].empty()) throw axo_err::Value(param, value);
    value = old[param];
  }
  // Where the build has machines, no setting may be empty. This follows the loop above, so a
  // secret left empty in the form already has its old value back.
  if (GetBuild().machines)
    for (const auto& [param, value] : settings)
      if (value.empty()) throw axo_err::Value(param, value);
  storage.set("type", kind);
  storage.set("name", name);
  // A request without this field leaves the level of a saved storage alone. A new one is for
  // administrators unless the box is ticked and the panel allows users.
  if (known.empty() || ses.Has("userlevel"))
    storage.set("level", for_users_ && ses.Checked("userlevel") ? "user" : "admin");
  storage.set_settings(settings);
}

void StorageList::Edit::FindArchives(Session& ses, const Storage& storage) const {
  StringList kinds, names;
  StorageParams(storage.get("type"), &names);
  // A mere change of name doesn't count, since only the fields of the kind are compared. Once the
  // user has agreed, nothing is looked up.
  const bool changed = std::any_of(names.begin(), names.end(),
                                   [&ses](const std::string& name) { return ses.Param(name) != ses.OldValue(name); });
  if (!changed || ses.Checked("missed_archives_agree")) return;
  // By the backups' folders: thousands of archives would take hours.
  StringList folders;
  // A listing that fails leaves the folders empty, so every known archive counts as missing.
  try {
    storage.Listing("/", folders);
  } catch (const axo_err::Error& error) {
    AXO_LOG(logger, WARNING, "Nothing is found there: %s", error.what());
  }
  const StringSet there(folders.begin(), folders.end());
  std::string missing;
  bool any = false;
  for (const auto& archive : ArchivesOn(MakeAuth(ses.auth), storage.id())) {
    // An archive "b1/files.tgz" is looked up as "b1". A name without a slash is taken whole.
    if (there.contains(archive.substr(0, archive.find('/')))) {
      any = true;
    } else {
      str::inpl::Append(missing, archive, "\n");
    }
  }
  // This has to come before the throw, after which the form is sent again with the same code.
  KeepToken(storage, ses.Param("code"));
  // MissedArchives knows these two names. "Some" means that the folder of at least one archive was
  // found.
  if (!missing.empty()) throw EBackup(any ? "missed_some_archives" : "missed_all_archives", missing);
}

void StorageList::Edit::Set(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // What is restored from backups that lie there becomes root's doing, as with an upload.
  if (ses.Checked("search_backups")) RequireSuper(ses, "field", "search_backups");
  if (elid.empty()) CheckNameUniq(ses);
  Storage storage = elid.empty() ? Storage() : Storage(elid);
  // Taken before FillStorage changes the object, to tell a new place from a new name or level.
  const StringMap before = storage.settings();
  FillStorage(ses, storage);
  const bool by_super = ses.auth.level() >= axo_access::Super, moved = storage.settings() != before;
  // Another administrator may rename such a storage, but not point it elsewhere.
  if (!by_super && moved && HasServersOwn(storage.id())) throw axo_err::Access("storage", storage.id());
  // Holds the name of the administrator below Super who last changed the settings. Any save by
  // Super empties it.
  if (by_super || moved) storage.set("led_by", by_super ? "" : ses.auth.name());  // see CheckStorages
  // The trial stands before Save, so an error thrown here leaves the saved storage untouched.
  Try(ses, storage, "0");
  if (!elid.empty()) FindArchives(ses, storage);
  storage.Save();
  // The wizard's WizDone reads this node from the reply.
  ses.NewNode("id", storage.id());
  // The import comes last and works on a storage that is already saved.
  if (ses.Checked("search_backups"))
    backup_engine::backup_import::ImportBackups(MakeAuth(ses.auth), storage, GetBuild().machines);
}

// ---- Deletion

StringList StorageList::Del::DependBackups(Session&, const std::string& storage) const {
  // Also those in which the caller sees nothing.
  StringList ids;
  for (const Backup& backup : FileBases<Backup>())
    if (backup.IsInStorage(storage)) ids.push_back(backup.Id());
  return ids;
}

StringList StorageList::Del::DependPlans(const std::string& storage) const {
  StringList names;
  for (const auto& plan : PlansOn(storage)) names.push_back(plan.name());
  return names;
}

void StorageList::Del::ProcessOne(Session& ses, const std::string& elid) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  // Both checks come before the deletion, and each error lists what stands in the way, joined by
  // commas.
  if (const auto backups = DependBackups(ses, elid); !backups.empty())
    throw EBackup("has_depend_backups", str::Join(backups, ", "));
  if (const auto plans = DependPlans(elid); !plans.empty()) throw EBackup("has_depend_plans", str::Join(plans, ", "));
  Storage(elid).Delete();
}

// ---- The wizard

bool StorageEditType::Relevant(Session& ses) const {
  // A storage that exists has its kind already, so this step is only for new ones.
  return ses.Param("elid").empty();
}

void StorageEditType::WizGet(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  ses.NewSelect("type");
  StringList kinds = Kinds();
  // CheckPath would refuse a new local storage from anyone below Super, so the kind isn't offered
  // to them.
  if (ses.auth.level() < axo_access::Super) kinds.remove("local");
  for (const auto& kind : kinds) ses.AddChildNode("msg", kind);
  if (std::find(kinds.begin(), kinds.end(), "local") != kinds.end()) ses.NewNode("type", "local");
}

void StorageEditSettings::WizGet(Session& ses) const {
  AXO_LOG(logger, TRACE, "%s", __PRETTY_FUNCTION__);
  const std::string kind = ses.Param("type");
  // Has the edit form built by an inner call and copies its fields and texts, so the wizard needs
  // no list of its own.
  const auto form =
      tvo_api::InternalCall(tvo_api::SessionConnection(ses), ses.auth, tvo_api::GetAction("backup.storages.edit"));
  for (const auto& field : form.GetNodes("/doc/metadata/form/field"))
    ses.xml.GetNode("/doc/metadata/form").AppendChild(field);
  if (const auto messages = ses.xml.GetNode("/doc/messages"))
    for (const auto& message : form.GetNodes("/doc/messages/msg")) messages.AppendChild(message);
  // The text that gets the link comes with the copied fields, so this can't stand before them.
  AddConsentLink(ses, kind, str::url::Encode(ses.GetManagerUrl()));
  if (ses.Param("elid").empty()) ses.NewNode("path", "/var/backup");
  if (!ses.Param("code").empty()) ses.NewNode("clouddisk", "show");
}

void StorageEditSettings::WizDone(Session& ses) const {
  // Edit::Set does the saving, with all its checks. The wizard only passes on the id.
  const auto reply = tvo_api::Submit(tvo_api::SessionConnection(ses), ses.auth, "backup.storages.edit");
  ses.NewNode("id", reply.GetRoot().Text("id"));
}

}  // namespace backup_pages
