// The addresses of a range that aren't free, and the domain under which the pool reserves its own.
#include <libaxo/axostr.h>
#include <libaxo/axotest.h>
#include <tvoapi/dbaction.h>
#include <tvoapi/stdconfig.h>

#include "pages.h"
#include "pool.h"

namespace ippool {
namespace {

using tvo_api::Session;

std::shared_ptr<RangeTable> RequireRange(const std::string& name) {
  const auto range = GetCache()->Get<RangeTable>();
  if (!range->Name.Lookup(name)) throw axo_err::Missed("ranges", name);
  return range;
}

class aAddrList : public tvo_api::TableNameListAction<IpTable> {
 public:
  aAddrList() : NameKeyed("ipdb.addr", axo_access::AccessAdmin, *GetCache()) {}

  std::string TableList(Session& ses, const std::string&) const override {
    ses.NewNode("plid", ses.Param("elid"));
    return GetCache()->Sql("SELECT name AS ip, domain, type FROM ips WHERE domain!='' AND ranges=?",
                           RequireRange(ses.Param("elid"))->Id);
  }

  void TableDefaults(Session& ses) const override { ses.xml.RemoveProps("//input[@name='ip']", "readonly"); }

  void TableGet(Session& ses, const Record& row) const override {
    if (row->Domain.AsString().empty()) throw axo_err::Missed("ip", row->Name);
    ses.NewNode("ip", row->Name);
  }

  void TableFormTune(Session& ses, const Record&) const override { ses.NewNode("plid", ses.Param("plid")); }

  void TableSet(Session& ses, const Record& row) const override {
    const auto range = RequireRange(ses.Param("plid"));
    const axo_net::Ip ip = ParseIp("ip", row->IsNew() ? ses.Param("ip") : row->Name.AsString());
    if (!axo_net::IpRange(range->Name).Has(ip)) throw axo_err::Error("ipdb", "ipnotfromrange", ip.Str());
    // An address without a domain is free.
    const std::string domain = str::Trim(row->Domain);
    if (domain.empty()) throw axo_err::Value("domain", "");
    if (!row->IsNew()) {
      if (row->Domain.OldValue().empty()) throw axo_err::Missed("ip", ip.Str());
      return;
    }
    if (!row->DbFindForUpdate("name=?", ip.Str())) {
      row->New();
      row->Name = ip.Str();
      row->Range = range->Id;
    }
    if (!row->Domain.AsString().empty()) throw axo_err::Exists("ip", ip.Str());
    row->Domain = domain;
    row->Special = true;
    ses.NewNode("elid", ip.Str());
  }

  // An address in use goes back to the pool only through the one who took it.
  void Del(Session&, const std::string& elid) const override {
    if (const Record row = GetCursor(); row->Name.Lookup(Canonical(elid)) && row->Special) row->Free();
  }
};

class aSpecDomains : public tvo_api::FormAction {
 public:
  aSpecDomains() : FormAction("ipdb.settings", axo_access::AccessAdmin) {}

  void Get(Session& ses, const std::string&) const override {
    ses.NewNode("specdomain", axo_cf::GetParam("InternalDomain"));
  }

  void Set(Session& ses, const std::string&) const override {
    if (!ses.Has("specdomain")) return;
    const std::string former = axo_cf::GetParam("InternalDomain"), wanted = AppendLastDot(ses.Param("specdomain"));
    if (std::string name = wanted; name != "." && !test::SubDomain(name))
      throw axo_err::Value("specdomain", ses.Param("specdomain"));
    const auto row = GetCache()->Get<IpTable>();
    for (auto rows = GetCache()->Query("SELECT id, domain FROM ips WHERE type='on'"); !rows->Eof(); rows->Next()) {
      const std::string domain = rows->AsString(1);
      if (!domain.ends_with("." + former)) continue;
      row->Assert(rows->AsString(0));
      row->Domain = domain.substr(0, domain.size() - former.size()) + wanted;
      row->Post();
    }
    axo_cf::SetParam("InternalDomain", wanted);
  }
};

}  // namespace

void MakeAddressPages() {
  new aAddrList;
  new aSpecDomains;
}

}  // namespace ippool
