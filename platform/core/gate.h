#pragma once
#include <string>

namespace tvo_api {
class Authen;
class BaseConnection;
}  // namespace tvo_api

namespace core {

/// What the panel's own pages didn't open is opened by its address alone: a link from elsewhere, in a mail say, fills
/// in no field, leads past no step of a wizard and filters no list. Returns that address where the request brings more.
std::string BareAddress(tvo_api::BaseConnection& connection);

/// What a request from outside may do, before its function is asked. Returns the function's name: where none is given,
/// the login page or the desktop. Throws when the user may not come from that address.
std::string Admit(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who);

/// Throws when that user has not allowed himself to come from there. A login session remembers what he had allowed.
void CheckAddress(const tvo_api::BaseConnection& connection, const tvo_api::Authen& who);

}  // namespace core
