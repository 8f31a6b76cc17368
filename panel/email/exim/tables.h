#pragma once
#include <conf/config.h>
#include <email/name_lines.h>
#include <email/open_ended.h>
#include <libaxo/axotest.h>

/// The files in which Exim looks things up; files/etc/features/exim/exim4.conf shows how. In all of them `active` is
/// the mark of suspension: "yes" means suspended.
namespace tvopriv_mxmod_exim {

struct Domains : UnixDataSet {
  dd::Field name{this, "name"};
  dd::Field redirect{this, "redirect"};  // the domain that gets the mail for unknown addresses; mostly itself
  dd::Field catchall{this, "catchall"};  // or the address, or /dev/null
  dd::Field active{this, "active"};
};

struct Emails : UnixDataSet {
  dd::Field name{this, "name"};
  dd::Field uid{this, "uid", test::Trim<&test::Numeric>};
  dd::Field gid{this, "gid", test::Trim<&test::Numeric>};
  dd::Field quota{this, "quota", test::Trim<&test::Numeric>};
  dd::Field path{this, "path"};
  dd::Field active{this, "active"};
};

struct Aliases : UnixDataSet {
  dd::Field name{this, "name"};
  dd::ArrayField alias{this, "alias", ','};
  dd::Field mod{this, "mod"};  // "user" in a box's own line, "fwd" in that of an alias
};

struct DomainIps : email::OpenEndedDataSet {
  dd::Field name{this, "name"};
  dd::Field ip{this, "ip"};
};

/// By the number of his account on the server: "uid1001".
struct Owners : UnixDataSet {
  dd::Field name{this, "name"};
  dd::Field owner{this, "owner"};
};

/// Each line is a value, also one that begins with "#".
struct ListValues : email::NameLines {};

template <class Set>
struct Table : AxoCachedConfig<Table<Set>> {
  Table() : AxoCachedConfig<Table>(UnixConfParams()) { this->template Add<Set>(); }
};

using DomainsConfig = Table<Domains>;
using AliasTable = Table<Aliases>;
using OwnersTable = Table<Owners>;
using DomainIpsTable = Table<DomainIps>;
using EximLists = Table<ListValues>;

struct EmailsConfig : AxoCachedConfig<EmailsConfig> {
  EmailsConfig() : AxoCachedConfig(UnixConfParams()) { Add<Emails>(); }
  /// Asks for a reload.
  void AfterSave(const ConfRef&, SaveReason reason) override;
};

}  // namespace tvopriv_mxmod_exim
