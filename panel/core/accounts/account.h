#pragma once
#include <libaxo/axoaccess.h>
#include <libaxo/axolog.h>

#include <string>

/// What the panel's accounts have in common.
namespace account {

using enum axo_access::Level;

extern axo_log::Module auth_log;
extern axo_log::Module logger;

/// What an account is called in the notes of unfinished changes; the key is its name.
inline constexpr char NoteKind[] = "user";
/// The same for his scheduled jobs.
inline constexpr char JobsNoteKind[] = "user.jobs";

/// For an undo that fails, as on a full disk: the panel tries every minute to put right what has been noted.
void RetryUndo();

/// All hosting users are in this group. It keeps them from what others of the server's accounts may use.
inline constexpr char SecureGroupName[] = "axosecure";
/// Everybody's home lies in a folder that only its owner and this group may pass. The web servers are in it.
inline constexpr char HomesGroupName[] = "axohomes";

/// The name as the server writes it. Throws axo_err::Value for one that no account may have.
std::string GoodName(std::string name);

/// Whether a customer may not have that name: something else on the server has it or may come with it, such as a
/// package. Who `returns` may have one that has been reserved since.
bool IsReserved(const std::string& name, bool returns);

/// The account's files with the panel's settings for it, or an empty text for a name that leads elsewhere.
std::string ConfFile(const std::string& name);
std::string DashboardFile(const std::string& name);

/// Whether the server runs version 8 of the Red Hat family.
bool IsCentos8();

}  // namespace account
