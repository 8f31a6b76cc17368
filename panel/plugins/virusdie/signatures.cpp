#include <fcntl.h>
#include <json/json.h>
#include <libaxo/axofile.h>
#include <libaxo/axorpc_json.h>
#include <libaxo/axostr.h>
#include <plugins/virusdie/api.h>
#include <plugins/virusdie/private.h>
#include <plugins/virusdie/report.h>
#include <plugins/virusdie/signatures.h>
#include <tvocommonbase/act_as.h>
#include <tvocommonbase/fileoperations.h>
#include <tvodb/tvodb.h>
#include <unistd.h>

namespace tvopriv_virusdie {

using plugin_virusdie::VDSignaturesTable;
using tvo_api::Session;
using tvo_db::GetCache;

namespace {

constexpr size_t LargestSample = 32 << 20;  // bytes

/// The file is opened once, with the customer's rights: what he puts in its place later doesn't count.
std::string ReadSample(const UserCursor& owner, const std::string& path) {
  owner->GetHomeRelPath(path);  // must be one in the home
  const auto [folder, name] = safe_file::SplitAbsPath(owner, path);
  if (!folder || folder.Info(name).IsMissed()) throw axo_err::Missed("file", path);
  const tvo_user::Account customer(owner->Name);
  const tvo_user::ActAs acting(customer);
  const ResHandle file(openat(folder.fd(), name.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!file || !axo_file::Info(file).IsFile()) throw axo_err::Error("virusdie_signature", "file", path);
  std::string content;
  char block[1 << 16];
  while (const ssize_t size = read(file, block, sizeof block)) {
    if (size < 0) throw axo_err::Error("virusdie_signature", "file", path);
    content.append(block, static_cast<size_t>(size));
    if (content.size() > LargestSample) throw axo_err::Error("virusdie_signature", "size", path);
  }
  if (content.empty()) throw axo_err::Error("virusdie_signature", "size", path);
  return content;
}

/// The condition for the rows that the caller may see.
std::string Own(const Session& ses) {
  return ses.auth.level() == axo_access::User ? GetCache()->Sql(" WHERE users=?", ses.auth.ext("id")) : "";
}

}  // namespace

void Virusdie::VDSignatures::ShowTypes(Session& ses) {
  ses.NewSelect("type");
  for (const char* type : {"1", "2"}) ses.AddChildNode("msg", type);
}

UserCursor Virusdie::VDSignatures::GetUserByFilePath(const Session& ses, const std::string& path) {
  AXO_LOG(logger, TRACE, "%s get owner of file '%s'", __func__, path.c_str());
  const bool own = ses.auth.level() == axo_access::User;
  axo_file::Info info;
  const auto look = [&] { info = axo_file::Info(path); };
  own ? tvo_user::ChangeAs(tvo_user::Account(ses.auth.name()), look) : look();
  if (info.IsMissed()) throw axo_err::Missed("file", path);
  const std::string gid = str::Str(static_cast<long>(info.Group()));
  const UserCursor owner = GetCache()->Get<tvo_db::User>();
  if (!owner->DbFind("gid=?", gid)) throw axo_err::Missed("gid", gid);
  if (own && owner->Id != ses.auth.ext("id")) throw axo_err::Access("file", path);
  tvo_api::RequireReachable(ses, *owner);
  return owner;
}

void Virusdie::VDSignatures::SendSignature(const UserCursor& owner, const std::string& path, const std::string& type) {
  AXO_DEBUG(logger, "send file '%s'", path.c_str());
  if (GetCache()->Get<VDSignaturesTable>()->DbFind("filename=?", path))
    throw axo_err::Exists("virusdie_signature", path);
  virusdie_api::VDApiRequestData request;
  request.method = "sample_upload_false";
  request.params = {{"filename", axo_file::SplitPath(path).second}, {"type", type}};
  request.post_data = ReadSample(owner, path);
  Json::Value answer;
  if (virusdie_api::SendSignatureQuery(request, answer) != 0)
    throw axo_err::Error("virusdie_query", "failed", virusdie_api::GetErrorMsg(answer));
  // The vendor has it now, whatever becomes of the files after this one.
  const std::string user = owner->Level == axo_access::User ? owner->Id.AsString() : "";
  plugin_virusdie::RunApart([&] {
    const auto row = GetCache()->Get<VDSignaturesTable>();
    row->New();
    if (!user.empty()) row->User.Set(user);
    row->FileName = path;
    row->Status = "uploaded";
    row->SendDate = axo_date::DateTime();
    row->Type = type;
    row->Ticket = static_cast<int>(str::Int(axo_rpc::JsonMember(answer, "ticket")));
    row->VdId = static_cast<int>(str::Int(axo_rpc::JsonMember(answer, "sample")));
    row->Post();
  });
}

class Virusdie::VDSignatures::VDSRefresh : public Below<tvo_api::ConstAction> {
 public:
  explicit VDSRefresh(const VDSignatures* list) : Below("refresh", axo_access::AccessUser, list) {}

  void Execute(Session& ses) const override {
    for (const auto& ticket : GetCache()->Column("SELECT DISTINCT ticket FROM virusdie_signature" + Own(ses))) {
      virusdie_api::VDApiRequestData request;
      request.method = "sample_status_files";
      request.path = {ticket};
      Json::Value answer;
      const bool good = virusdie_api::SendSignatureQuery(request, answer) == 0;
      if (!good) {
        const std::string words = virusdie_api::GetErrorMsg(answer);
        AXO_LOG(logger, WARNING, "vd sugnatures refresh for ticket '%s' failed. (%s)", ticket.c_str(), words.c_str());
        // A wrong key or a service that is down says nothing about the ticket.
        if (str::Lower(words).find("ticket") == std::string::npos) continue;
      }
      plugin_virusdie::RunApart([&] { good ? Update(answer) : Forget(ticket); });
    }
    ses.Ok();
  }

 private:
  static void Update(const Json::Value& answer) {
    if (!answer.isArray()) return;
    const auto row = GetCache()->Get<VDSignaturesTable>();
    for (const auto& sample : answer) {
      const std::string id = axo_rpc::JsonMember(sample, "id");
      if (id.empty() || !row->FindByVdId(id)) continue;
      AXO_DEBUG(logger, "file name '%s'", axo_rpc::JsonMember(sample, "sourcename").c_str());
      row->Status = axo_rpc::JsonMember(sample, "status");
      row->Post();
    }
  }
  static void Forget(const std::string& ticket) { GetCache()->Get<VDSignaturesTable>()->DbDelete("ticket=?", ticket); }
};

/// Sends what was chosen in the file manager, or the file of a threat.
class Virusdie::VDSignatures::VDSFileaxo : public Below<tvo_api::FormAction> {
 public:
  explicit VDSFileaxo(const VDSignatures* list) : Below("fileaxo", axo_access::AccessUser, list) {}

  void Get(Session& ses, const std::string& elid) const override {
    ShowTypes(ses);
    const bool threat = ses.Checked("threatlist"), own = ses.auth.level() == axo_access::User;
    ses.NewNode("owner",
                own ? ses.auth.name() : GetUserByFilePath(ses, threat ? elid : ses.Param("plid"))->Name.AsString());
    ses.NewNode("threatlist", ses.Param("threatlist"));
  }

  void Set(Session& ses, const std::string& elid) const override {
    const UserCursor owner = tvo_api::ChosenUser(ses, "owner");
    const bool own = ses.auth.level() == axo_access::User;
    if (own && owner->Id != ses.auth.ext("id")) throw axo_err::Access("file", elid);
    const std::string folder = own ? axo_file::ConcatPath(owner->Home, ses.Param("plid")) : ses.Param("plid");
    // A threat's file can have any name.
    StringVector names;
    if (ses.Checked("threatlist"))
      names = {elid};
    else
      axo_session::SplitElid(elid, names);
    for (const auto& name : names) {
      const std::string path = axo_file::ConcatPath(folder, name);
      if (own && !LiesIn(owner->Home, path)) throw axo_err::Access("file", path);
      SendSignature(owner, path, ses.Param("type"));
    }
  }
};

Virusdie::VDSignatures::VDSignatures(const Virusdie* list) : Below("signatures", axo_access::AccessUser, list) {
  new VDSRefresh(this);
  new VDSFileaxo(this);
}

void Virusdie::VDSignatures::List(Session& ses) const {
  const auto row = GetCache()->Query("SELECT id, filename, status, senddate, type FROM virusdie_signature" + Own(ses));
  for (; !row->Eof(); row->Next()) FillNodeFromQuery(ses.NewElem(), row);
}

void Virusdie::VDSignatures::Del(Session& ses, const std::string& id) const {
  const auto row = GetCache()->Get<VDSignaturesTable>();
  if (!row->Find(id)) return;
  if (!row->CheckAccess(ses.auth.level(), ses.auth.ext("id"))) throw axo_err::Access(row->name(), id);
  row->Delete();
}

void MakeSignatures(const Virusdie* list) {
  MakeFileTree(new Virusdie::VDSignatures(list));
}

}  // namespace tvopriv_virusdie
