#pragma once
#include <conf/dataset.h>
#include <libaxo/axolog.h>

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <utility>

#include "interface.h"

/// What the three back-ends share.
namespace ftp_user {

extern axo_log::Module logger;

/// What follows the server's word in the parameter "FTP"; nothing when that names another server.
std::optional<std::string> ChosenStorage(const std::string& server);

/// Registers what `make` returns, if the storage is "file". When it throws, the panel runs without FTP and the log says
/// why; it counts as a part that didn't start, unless a program is missed.
void Start(const std::string& server, const std::string& storage, const std::function<Interface*()>& make);

// They throw axo_err::Value for what would break a line with ":" between its values.
void CheckLogin(const std::string& name);
void CheckHome(const std::string& home);

/// Whether the hash is this password's. False also for a hash of unusual kind or cost: trying it could take hours.
bool IsHashOf(const std::string& password, const std::string& hash);

/// The hash for a user file. The one that stands there stays while it fits, so that the file need not be written.
std::string HashFor(const std::string& password, bool is_hash, const std::string& present = {});

/// Gives the current record these values, and writes it unless it had them.
void Store(ConfDataSet& record, std::initializer_list<std::pair<dd::Field*, std::string>> values);

/// Gives a line of a user file another login, in place of any line that has it. Throws axo_err::Missed.
void RenameLine(ConfDataSet& lines, dd::Field& login, const std::string& old_name, const std::string& new_name);

}  // namespace ftp_user
