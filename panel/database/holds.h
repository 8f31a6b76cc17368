#pragma once
#include <string>

/// Names on database servers that a request keeps for itself until its last job has ended.
///
/// A server may take its time, also because a customer has locked something there. Whoever has changed a row of the
/// panel's tables keeps everybody else's changes waiting meanwhile. So a request first does its work on the server,
/// under names that it holds, and then changes rows. What it reads of them before it holds them may be out of date:
/// KeepDatabase and ShareDatabase (restore.h) see to that.
namespace tvopriv_action_database {

/// Of an owner, named by his id, it is all that he has on the server. Whoever changes one of his databases, or who may
/// use it, shares that, and whoever gives something of his to others holds it: accounts belong to several databases.
enum class Kind { Database, Account, Owner };
enum class Hold { New, Ours, Refused };

/// Refused while another request has it; Ours when this one had it before. Waits a while for those that share it.
Hold HoldName(Kind kind, const std::string& server_id, const std::string& name);
/// Many requests can share a name, and all other work on it goes on, but nobody gets it for himself meanwhile. False
/// while another request has it.
bool ShareName(Kind kind, const std::string& server_id, const std::string& name);
/// Not true for one that is only shared.
bool IsHeldByAnother(Kind kind, const std::string& server_id, const std::string& name);
/// Waits a while for the one who holds it, and tells whether he has ended. For who keeps nobody waiting himself.
bool AwaitName(Kind kind, const std::string& server_id, const std::string& name);
/// Held or shared.
bool IsUsedByAnother(Kind kind, const std::string& server_id, const std::string& name);

}  // namespace tvopriv_action_database
