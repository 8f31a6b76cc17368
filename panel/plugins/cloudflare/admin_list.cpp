// Which users' domains are served through Cloudflare, for administrators and resellers.
#include <plugins/cloudflare/cloudflare.h>
#include <plugins/cloudflare/cloudflare_common.h>
#include <tvodb/tvodb.h>

namespace tvopriv_cloudflare {
namespace {

using tvo_api::Session;

// Lists the domains whose status isn't "off", with their owners, and lets the caller continue as
// one of them. The list is there only while a host API key is set. A reseller gets only the
// domains of users that belong to him.
class CFAdminList : public tvo_api::ListAction {
 public:
  CFAdminList() : ListAction("cloudflare.admin_list", axo_access::AccessReseller) {}

  bool CheckAccess(const tvo_api::Authen&) const override { return cloudflare_common::HasHostApiKey(); }

  void List(Session& ses) const override {
    std::string sql =
        "SELECT cf.name, cf.type, cf.status, u.name FROM cloudflare_domain cf JOIN users u ON u.id=cf.users "
        "WHERE cf.status<>'off'";
    if (ses.auth.level() == axo_access::Reseller) sql += tvo_db::Sql(" AND u.users=?", ses.auth.ext("id"));
    for (const auto row = tvo_db::GetCache()->Query(sql); !row->Eof(); row->Next()) {
      ses.NewElem();
      // Cells are filled by position, so the SELECT and these names must change together. The
      // status, for example, is third in both and is shown as "active".
      int column = 0;
      for (const char* name : {"name", "type", "active", "owner"}) ses.AddChildNode(name, row->AsString(column++));
    }
  }
};

/// Goes on as an owner. The function "su" says whether the caller may.
class Su : public tvo_api::Action {
 public:
  explicit Su(const CFAdminList* list) : Action("su", axo_access::AccessReseller, list) {}

  void Execute(Session& ses) const override {
    // The answer of the inner call replaces the whole document of this one.
    ses.xml = tvo_api::InternalCall(ses, "su", StringMap{{"elid", ses.Param("elid")}});
  }
};

}  // namespace

void MakeAdminList() {
  new Su(new CFAdminList);
}

}  // namespace tvopriv_cloudflare
