#pragma once
#include "importer.h"

/// What the wizard's steps share. The last form before the result is the import itself: its step's WizSet is RunImport.
namespace tvopriv_action_userimport {

/// Runs the import that the wizard's parameters ask for, and hands its outcome on to the step that shows it.
void RunImport(Session& ses, const std::string& type);

/// The choice of this server's addresses, in the field `ipaddrs`.
void OfferAddresses(Session& ses);

}  // namespace tvopriv_action_userimport
