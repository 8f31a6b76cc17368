#pragma once
#include <libaxo/axoerr.h>

#include <string>

/// How errors get the words that people read. Messages "msg_error_TYPE_OBJECT" and "msg_error_TYPE" of the function
/// that failed tell what happened; with "__29" at their end they are for administrators. "__name__" stands for a
/// parameter.
namespace tvo_api {

/// Puts the messages of a module into the error's document, unless it holds more exact ones. `level` is the reader's.
void FillupErrorXml(int level, const axo_err::Error& error, const std::string& lang, const std::string& module);

/// The finished text, which the document gets too. What the reader's level may not see is taken out of the document.
std::string GetErrorMessage(int level, const axo_err::Error& error, const std::string& lang);

/// Throw errors that pages understand: the object must be set up first, with that function and its parameters; or the
/// user must confirm once more.
[[noreturn]] void NotConfigured(const std::string& object, const std::string& func, const std::string& params);
[[noreturn]] void NotConfiguredAlternate(const std::string& object, const std::string& func, const std::string& params);
[[noreturn]] void NeedExtraConfirm(const std::string& object, const std::string& value);

}  // namespace tvo_api
