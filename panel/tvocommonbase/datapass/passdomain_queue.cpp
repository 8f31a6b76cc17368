// The form "passdomain" when it is sent.
#include <libaxo/axofile.h>
#include <sys/stat.h>
#include <tvoapi/stdconfig.h>
#include <tvoapi/unsent.h>
#include <tvoapi/userrights.h>
#include <tvoapi/xmlcache.h>
#include <tvocommonbase/datapass/action_passdomain.h>
#include <tvocommonbase/datapass/executor.h>
#include <tvocommonbase/datapass/passer.h>
#include <tvocommonbase/datapass/private.h>
#include <tvocommonbase/datapass/queue.h>
#include <tvocommonbase/objbusy.h>
#include <tvodb/limit.h>
#include <tvodb/tvodb.h>

#include <algorithm>

namespace tvopriv_action_passdomain {
namespace {

using datapass::logger;
using datapass::SizeDescr;
using objbusy::TryPunyDecode;
using tvo_api::Session;

constexpr std::int64_t MiB = 1 << 20;

// In the order in which they are prepared.
const struct Group {
  // Preparation follows the rows and commit follows commit_prio, smaller first: certificates are
  // prepared first but committed last, after domains (10), mail domains (30) and sites (50).
  const char* type;
  int commit_prio;
  StringSet Objects::*names;
  const char* limit;  // of their number
} Groups[] = {{"sslcert", 100, &Objects::sslcerts, nullptr},
              {"domain", 10, &Objects::domains, "domains"},
              {"emaildomain", 30, &Objects::emaildomains, "emaildomains"},
              {"webdomain", 50, &Objects::webdomains, "webdomains"}};

/// Whoever may have none of a kind has no page for it: he would own what he can neither see nor change.
void RefuseWithoutRight(const UserPtr& user, const Objects& objects) {
  // Only a limit of exactly "0" refuses; an empty one is no limit. Certificates have no limit name
  // and are passed over, and a kind with nothing to move is not asked about.
  for (const Group& group : Groups)
    if (group.limit && !(objects.*group.names).empty() && tvo_limit::GetLimit(user, group.limit) == "0")
      throw axo_err::Error("datapass", "no_right", user->Name)
          .add_message("objtype", std::string("objtype_") + group.type)
          .add_param("input", "new_owner");
}

/// The lists come from the request, and a site's pass removes its path from the home of whoever is named as its owner.
std::vector<datapass::PassDescr> Plan(const Session& ses, const UserPtr& owner, const Objects& objects, int maxtrys) {
  StringSet certs;
  // Certificates are checked against the keys of this list rather than with Owns, so it is fetched
  // only when some are to move.
  if (!objects.sslcerts.empty()) {
    const auto list = tvo_api::InternalCall("sslcert");
    for (const auto& row : list.GetNodes("/doc/elem")) certs.insert(row.Text("key"));
  }
  std::vector<datapass::PassDescr> passes;
  for (const Group& group : Groups) {
    const std::string type = group.type;
    for (const std::string& name : objects.*group.names) {
      const bool is_cert = type == "sslcert";
      // A certificate's name is unique only together with its owner: "shop" of the user "bob"
      // becomes "bob%#%shop", the same form as the keys collected above. Other objects go by their
      // bare name.
      const std::string elid = is_cert ? owner->Name + "%#%" + name : name, repr = is_cert ? name : TryPunyDecode(name);
      if (is_cert ? !certs.contains(elid) : !Owns(owner, type, name))
        throw axo_err::Error("datapass", "foreign_object", repr).add_message("objtype", "objtype_" + type);
      tvo_api::RequireSeen(ses, type, elid);
      // The values follow the order of the fields in PassDescr. The first two are both int, so
      // swapping them would compile and silently exchange the number of tries and the priority.
      passes.push_back({maxtrys, group.commit_prio, type, elid, repr, "move_" + type});
    }
  }
  return passes;
}

/// A site that stays, with its root at or in one that goes, would lose its files.
void RefuseSharedRoots(const UserPtr& owner, const StringSet& moved) {
  for (const std::string& site : moved) {
    const auto row =
        tvo_db::GetCache()->Query("SELECT docroot FROM webdomain WHERE name=? AND users=?", site, owner->Id);
    // The moved sites are handed over too, so that sites which go together may share a folder. A
    // site without a row for this owner has no root to compare and counts as having no conflict.
    const std::string staying =
        row->Eof() ? "" : datapass::FindSiteWithin(owner, datapass::FolderOfProgram(owner, row->AsString(0)), moved);
    if (staying.empty()) continue;
    throw axo_err::Error("datapass", "shared_docroot", TryPunyDecode(staying)).add_param("site", TryPunyDecode(site));
  }
}

/// WordPress also finds its settings beside its folder, as many guides have it. Left behind there, the first visitor
/// could set the site up anew for himself.
void RefuseSettingsBeside(const UserPtr& owner, const StringSet& moved) {
  for (const std::string& site : moved) {
    const auto row =
        tvo_db::GetCache()->Query("SELECT docroot FROM webdomain WHERE name=? AND users=?", site, owner->Id);
    if (row->Eof() || !owner->HomeExists()) continue;
    const std::string folder = datapass::FolderOfProgram(owner, row->AsString(0));
    const auto has = [&owner](const std::string& path, const char* name) {
      // The path is taken relative to the owner's home and opened from there. A folder that cannot
      // be opened counts as not having the file.
      const auto place = axo_file::safe::GetFolder(owner->GetHome(), owner->GetHomeRelPath(path));
      return place && !place.Info(name).IsMissed();
    };
    const std::string beside = axo_file::SplitPath(folder).first;
    // All four conditions are needed. WordPress looks one folder up only when its own has no
    // wp-config.php, and ignores the one there if wp-settings.php lies beside it, as that belongs
    // to another installation. With the program in /www/shop and only wp-config.php in /www, the
    // transfer is refused.
    if (has(folder, "wp-settings.php") && !has(folder, "wp-config.php") && has(beside, "wp-config.php") &&
        !has(beside, "wp-settings.php"))
      throw axo_err::Error("datapass", "settings_beside", beside + "/wp-config.php")
          .add_param("site", TryPunyDecode(site));
  }
}

SizeDescr Measure(Session& ses, const Objects& objects) {
  // Each comparison counts as 0 or 1, matching the steps that the calls of add take below. With
  // both mail and sites this makes 3 steps, two of which are used here.
  ses.ProgressAddSteps(1 + !objects.emaildomains.empty() + !objects.webdomains.empty());
  SizeDescr size;
  const auto add = [&](const StringSet& names, const char* step, const char* func) {
    if (names.empty()) return;
    ses.ProgressNextStep(step);
    std::string elids;
    for (const std::string& name : names) elids = axo_session::AppendElid(elids, name);
    const auto reply = tvo_api::InternalCall(ses, func, StringMap{{"elids", elids}});
    size.whole_size += str::Int64(reply.GetNode("/doc/whole_size").Str());
    size.owner_size += str::Int64(reply.GetNode("/doc/owner_size").Str());
  };
  add(objects.emaildomains, "email_size", "emaildomain.getsize");
  add(objects.webdomains, "web_size", "webdomain.getsize");
  AXO_LOG(logger, EXT, "Datapass whole size: %lld, owner size %lld", static_cast<long long>(size.whole_size),
          static_cast<long long>(size.owner_size));
  return size;
}

void CheckDisk(const ActionPassDomain::DiskDescr& disk, std::int64_t size) {
  // The full size must fit into what is free, because the originals still take their place while
  // the copies are made. With 1000 in total, 900 used and 150 to copy, 50 is lacking; an exact fit
  // passes.
  const std::int64_t lack = size + disk.diskused - disk.disksize;
  if (lack <= 0) return;
  throw axo_err::Error("datapass", "nospace", str::Str(lack))
      .add_param("disksize", disk.disksize)
      .add_param("diskused", disk.diskused)
      .add_param("data_size", size)
      .add_param("folder", disk.folder)
      .add_param("device", disk.device);
}

void CheckQuota(const UserPtr& user, std::int64_t size) {
  if (!tvo_api::HasFeature("quota")) return;
  // Unlike the limits on numbers of objects, where "0" means none allowed, zero here means
  // unlimited. With a limit of 500, 450 used and 60 to come, the error names 10.
  const std::int64_t limit = str::Int64(tvo_limit::GetLimit(user, "quota"));
  if (limit == 0) return;  // both "" and "0" are no quota
  const std::int64_t used = str::Int64(tvo_limit::GetUsed(user, "quota"));
  if (used + size <= limit) return;
  throw axo_err::Error("datapass", "new_owner_nospace", str::Str(used + size - limit))
      .add_param("new_owner_limit", limit)
      .add_param("new_owner_used", used)
      .add_param("data_size", size);
}

/// The old owner may have made a site while the files were copied.
struct EventSharedRoots : tvo_api::Event {
  EventSharedRoots() : Event("datapass.finalize", "passdomain.roots", After, "") {}

  // Repeats the check that Set made before the transfer began, now with the sites taken from the
  // queue. A rollback is let through, since it must not be held up by a shared root.
  void BeforeExecute(Session& ses) const override {
    if (ses.Param("type") != "commit") return;
    StringSet sites;
    for (const auto& action : datapass::ActionsOf(ses.Param("queue")))
      if (action->ObjType == "webdomain") sites.insert(action->ObjElid);
    const auto owner = tvo_db::GetCache()->Get<tvo_db::User>();
    // If the old owner is no longer found there are no sites of his to compare, and the commit
    // goes on.
    if (owner->Name.Lookup(ses.Param("old_owner"))) RefuseSharedRoots(owner, sites);
  }
};

TVO_MODULE(passdomain, "datapass") {
  new ActionPassDomain;
  new EventSharedRoots;
}

}  // namespace

void ActionPassDomain::Set(Session& ses, const std::string&) const {
  // Both users are read before Get may run below, because its TuneForm overwrites the parameter
  // "new_owner" and can leave it empty.
  const UserPtr from = OldOwner(ses), to = NewOwner(ses);
  if (to->Id == from->Id || int(to->Level) != axo_access::User) throw axo_err::Value("new_owner", to->Name);
  Objects objects = Objects::From(ses);
  if (std::ranges::all_of(Groups, [&](const Group& group) { return (objects.*group.names).empty(); })) {
    // A program that names the domain alone means all that the page lists.
    tvo_api::KeepUnsent(ses, [this](Session& form) { Get(form, ""); });
    objects = Objects::From(ses);
  }
  RefuseWithoutRight(to, objects);
  const int maxtrys = ses.Has("maxtrys") ? static_cast<int>(str::Int(ses.Param("maxtrys"))) : 3;  // as the form
  // The checks from here to the quota come before the queue is touched, so a refusal by one of
  // them leaves no pass behind.
  const auto passes = Plan(ses, from, objects, maxtrys);
  RefuseSharedRoots(from, objects.webdomains);
  RefuseSettingsBeside(from, objects.webdomains);

  const SizeDescr size = Measure(ses, objects);
  // Sizes come in bytes and are compared in whole MiB, rounded down: 1572864 bytes count as 1. The
  // disk has to hold everything, so it gets whole_size, while the quota is charged with owner_size
  // alone.
  CheckDisk(GetDiskSize(), size.whole_size / MiB);
  CheckQuota(to, size.owner_size / MiB);

  // Still possible after the lists were filled by Get, when the search found nothing for the name.
  if (passes.empty()) throw axo_err::Missed("domain", ses.Param("name"));
  datapass::Passer passer(from, to);
  passer.SetHint(TryPunyDecode(ses.Param("name")));
  passer.SetCommitMaxTrys(maxtrys);
  // Takes the database's write lock: of two forms sent at once, the second sees the queue of the first.
  const auto queues = datapass::GetPassCache();
  queues->Query(queues->ForUpdate("SELECT id FROM datapass_queue LIMIT 1"));
  for (const auto& pass : passes) {
    // Has to stay below the locking query: asked earlier, two forms could both find the same
    // object free and both queue it.
    datapass::RefuseInPass(pass.type, pass.elid);
    passer.AddNextPass(pass);
  }
  // Comes once, after the loop, so an exception for any one object leaves before the queue is
  // posted.
  passer.Post();
  ses.Ok(Session::OkList, "func=datapass");
}

ActionPassDomain::DiskDescr ActionPassDomain::GetDiskSize() const {
  const auto disks = tvo_api::InternalCall("sysinfo.disk");
  struct stat homes, mounted;
  // The device that holds the default home folder is the one whose space counts; the loop looks
  // for a mount with the same device number.
  if (stat(axo_cf::GetPath("DefaultHomeDir").c_str(), &homes) != 0) throw axo_err::Error("datapass", "nodiskinfo");
  for (const auto& row : disks.GetNodes("/doc/elem")) {
    const auto value = [&row](const char* name) { return row.Text(name); };
    const std::string mount = value("mount");
    if (mount.empty()) continue;
    AXO_LOG(logger, EXTINFO, "Check device '%s'", mount.c_str());
    if (stat(mount.c_str(), &mounted) != 0) {
      AXO_LOG(logger, WARNING, "\tCan not stat device '%s'. Skip it", mount.c_str());
      continue;
    }
    if (mounted.st_dev != homes.st_dev) continue;
    const DiskDescr disk{str::Int64(value("value_total")), str::Int64(value("value_used")), mount, value("name")};
    // The first readable mount on that device decides. If it reports no size the search ends in
    // the error below, as a total of 0 would make CheckDisk report a false lack of space.
    if (disk.disksize == 0) break;
    return disk;
  }
  throw axo_err::Error("datapass", "nodiskinfo");
}

}  // namespace tvopriv_action_passdomain
