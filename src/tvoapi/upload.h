#pragma once
#include <tvoapi/session.h>

#include <functional>
#include <string>

/// A form's upload, the field "file".
namespace tvo_api {

/// When the front server couldn't take the file it sends the reason instead: throws that.
void CheckUpload(const Session& ses);
/// Passes the file on in pieces. Throws axo_err::Value when there is none, or nothing in it.
void ReadUpload(const Session& ses, const std::function<void(const std::string& piece)>& write);

}  // namespace tvo_api
