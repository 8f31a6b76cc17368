#pragma once
#include <libaxo/axotypes.h>
#include <libaxo/db/table.h>
#include <tvoapi/action.h>

#include <string>

// What the pages of PHP share.
namespace tvopriv_action_php {

/// Who may open them: administrators, and hosting users who have PHP.
bool DefaultCheckAccess(const tvo_api::Authen& auth);
/// Whether the user of that id may run PHP with settings of his own: as CGI, FastCGI, PHP-FPM or LSAPI.
bool UserHasPhp(const std::string& id);

/// The key of a version as a request gives it: none is the system's.
std::string NormalizeVersionId(std::string version);

/// The directives that users may see and change.
class PHPUserVar : public axo_db::CustomTable {
 public:
  PHPUserVar();
  axo_db::StringField Name;
};

}  // namespace tvopriv_action_php

namespace php {

/// Adds a directive to that table, and the table's directives to a set.
void AddToRecommend(const std::string& name);
void GetRecommend(StringSet& names);

}  // namespace php
