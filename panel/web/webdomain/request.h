#pragma once
#include <web/webdomain/action_webdomain.h>

#include <string>

/// What a request may say of a site. Its values end up in files that root reads, and the page's own checks see neither
/// hidden fields nor calls from other modules.
namespace tvopriv_action_webdomain {

/// Makes a whole, checked form of a sent one, whoever sent it. A field that is missing, or that the caller may not
/// write, gets the stored value, or its default for a new site, for which `site` has no record. Each good value is set
/// anew in its normal form: only such parameters reach a template. The stored values become the request's old values.
///
/// Throws axo_err::Value with the field's name. The addresses are left to ActionWebDomain::GetIpAddrs.
void CompleteRequest(Session& ses, const SiteCursor& site, const UserCursor& owner);

/// Takes out what only an administrator may say of how nginx listens. On the loopback address a site could have the
/// port of Apache or of a database, and HTTP/2 holds for all sites of an address.
void DropListenWishes(Session& ses);

/// A field's default as far as it depends on neither name nor owner, and its choices where they are always the same.
std::string DefaultValue(const std::string& field);
StringVector Choices(const std::string& field);

/// Off where people open the panel by one of the names: HSTS holds for all ports, and with it browsers offer no way
/// past the panel's own certificate.
std::string DefaultHsts(const std::string& names);

/// Whether a save would take this value for the field. A good one is left in its normal form.
bool IsValidValue(const std::string& field, std::string& value);

/// Whether a text can stand between quotes in a web server's configuration, and be read there as nothing but text.
bool IsQuotable(const std::string& text);
/// The same for a path, which Apache also reads as a pattern. It says nothing about where the path leads.
bool IsQuotablePath(const std::string& path);

}  // namespace tvopriv_action_webdomain
