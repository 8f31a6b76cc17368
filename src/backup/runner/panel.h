#pragma once
#include <backup/engine/host.h>
#include <libaxo/axoclient.h>
#include <libaxo/axotypes.h>
#include <libaxo/axoxml.h>

#include <string>

/// The panel, as the runner calls it: as its administrator.
namespace backup_runner {

/// Comes first: tells the engine which panel it is, and where its settings are found. The panel sees `program` as the
/// caller.
void SetPanel(backup_engine::Host host, const std::string& program);

axo_client::Client& Client();
/// An error reply is thrown.
axo_xml::Xml ClientQuery(const std::string& query);
axo_xml::Xml InternalCall(const std::string& func, const StringMap& params = {});
/// With parameters that are encoded already.
axo_xml::Xml InternalCall(const std::string& func, const std::string& params);

/// What there is to save, of everybody or of one customer; with all data, passwords too.
axo_xml::Xml GetBackupListXml(bool alldata, const std::string& owner = "");

}  // namespace backup_runner
