#pragma once
#include <libaxo/axofile_safe.h>
#include <libaxo/axotypes.h>

#include <string>

/// The old panel sorted a box's mail by procmail recipes, each below a comment with its rule's name. Here Dovecot sorts
/// it by Sieve scripts.
namespace migrate4 {

/// Writes a script into the folder ".sieve" of a mail folder for each recipe of its ".procmailrc". Scripts that are not
/// ours stay. `rules` gets the script's name for each rule that could be converted.
/// False when there are no recipes, or something in the file is none: what was written before that stays.
bool ConvertProcmailToSieve(const axo_file::safe::Folder& mail, StringMap& rules);

/// A name for the rule's script, and no other's: its letters and digits, as far as they are ASCII. Joins the used ones.
std::string GetRuleName(const std::string& rule, StringSet& used);

}  // namespace migrate4
