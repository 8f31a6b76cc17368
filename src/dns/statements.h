#pragma once
#include <conf/config.h>
#include <dns/server.h>

#include <memory>
#include <string>

/// The statements of a named.conf. All that stands there by hand stays as it is written.
namespace tvo_dns {

/// zone "NAME" { type master; file "PATH"; };
struct ZoneStatement : ConfDataSet {
  explicit ZoneStatement(ConfDataSet* view = nullptr) : ConfDataSet(view), in_view_(view) {}

  dd::Field name{this, "name"}, type{this, "type"}, file{this, "file"}, masters{this, "masters"};

  bool IsMaster() const;
  bool IsSlave() const;

 protected:
  bool Parse(Cf& cf) const override;
  std::string NewRecordTemplate() const override;
  std::string KeyVal(const RecordPtr& record) const override;

 private:
  bool ParseOption(Cf& cf) const;
  const bool in_view_;
};

/// The statements of the zone's view, standing at the zone's own or, when there is none, at their end. Throws
/// axo_err::Missed("dns_view").
std::shared_ptr<ZoneStatement> FindStatement(const ZoneId& zone);

/// "192.0.2.1; 192.0.2.2;"
std::string AddressList(const StringVector& addresses);

/// The elements of the "listen-on" options in that file.
StringVector ReadListenOn(const std::string& path);

}  // namespace tvo_dns
