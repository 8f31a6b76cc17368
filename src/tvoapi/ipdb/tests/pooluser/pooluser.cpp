// A module that uses those parts of the pool for which the panel has no page.
#include <libaxo/axostr.h>
#include <sys/socket.h>
#include <tvoapi/ipdb/iplist.h>
#include <tvoapi/module.h>
#include <tvodb/tvodb.h>

namespace {

using tvo_api::Session;

struct ActionPool : tvo_api::Action {
  ActionPool() : Action("pool", axo_access::AccessAdmin) {}

  void Execute(Session& ses) const override {
    if (ses.Has("take")) {
      StringVector ips(str::Int(ses.Param("take")));
      axo_ipdb::AllocIpBlock("", AF_INET, "shop.example", &ips, "", false);
      ses.NewNode("got", str::Join(ips, " "));
    }
    if (ses.Has("free")) axo_ipdb::FreeIp(ses.Param("free"), false);
    if (ses.Has("rename")) axo_ipdb::SetDomain(ses.Param("rename"), "new.example");
    if (ses.Has("import")) axo_ipdb::Import4("zonabel", {{ses.Param("import"), "old.example"}});
    if (ses.Has("fail")) throw axo_err::Error("wanted");
  }
};

TVO_MODULE(pooluser, "ipaddrlist") {
  axo_ipdb::IpAliasTable::SetOwnerTable("users");
  tvo_db::GetCache()->Register<axo_ipdb::IpAliasTable>();
  new axo_ipdb::aIpList("userip", axo_access::AccessAll, *tvo_db::GetCache(), "user", "alias");
  new ActionPool;
}

}  // namespace
