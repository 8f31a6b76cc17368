#pragma once
#include <tvoapi/dbaction.h>
#include <tvoapi/ipdb/ipdb.h>

#include <string>

/// A ready-made list of the addresses that a manager's users hold, taken from the pool and given back to it:
///
///   axo_ipdb::IpAliasTable::SetOwnerTable("users");
///   cache.Register<axo_ipdb::IpAliasTable>();
///   new axo_ipdb::aIpList("user.ip", axo_access::AccessAll, cache, "user", "alias");
///
/// The pages are the manager's: columns as in the table, and the fields iptype, family, ip and domain.
namespace axo_ipdb {

class IpAliasTable : public axo_db::IdTable {
 public:
  IpAliasTable();
  /// It has the columns "id" and "name". To be said before this table is registered.
  static void SetOwnerTable(const std::string& name) { m_OwnerTable = name; }
  static const std::string& OwnerTable();

  axo_db::StringField Ip;
  axo_db::ReferenceField Owner;
  axo_db::StringField Domain;
  axo_db::StringField Gateway;
  axo_db::StringField Netmask;

 private:
  static std::string m_OwnerTable;
};

/// Administrators add and delete. Others see their own addresses, and may change their domains.
class aIpList : public tvo_api::TableIdListAction<IpAliasTable> {
 public:
  /// `owner_list` is the function to which "back" leads; `types` has blanks between them.
  aIpList(const std::string& name, axo_access::AccessMask access, axo_db::Cache& cache, const std::string& owner_list,
          const std::string& types);

  void List(tvo_api::Session& ses) const override;
  void TableFormTune(tvo_api::Session& ses, const Record& row) const override;
  void TableSet(tvo_api::Session& ses, const Record& row) const override;
  void TableBeforeDelete(tvo_api::Session& ses, const Record& row) const override;
  bool FindAndCheck(tvo_api::Session& ses, const Record& row, const std::string& elid) const override;

  /// Fills the selects "family" and "iptype", and returns how many networks they offer. `several` adds the choices for
  /// more than one address; `depend` ties each choice to its type.
  static int BuildFamilySelect(tvo_api::Session& ses, const std::string& types, bool several, bool depend);
  /// Throws the error that says where to get more addresses.
  [[noreturn]] static void NoIp(bool has_rows);

  // For modules outside: nothing in this repository calls these.

  static void DeleteAllIpForOwner(axo_db::Cache& cache, int owner, const Deleter& deleter);
  /// Fills in net mask and gateway where one was never stored.
  static void AddNetworkInfo(axo_db::Cache& cache);

 private:
  void Allocate(tvo_api::Session& ses, IpAliasTable& row) const;

  const std::string owner_list_;
  const std::string types_;
};

}  // namespace axo_ipdb
