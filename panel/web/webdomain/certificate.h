#pragma once
#include <web/webdomain/action_webdomain.h>

#include <string>

/// Sites and the store of certificates, which they reach by its functions.
namespace tvopriv_action_webdomain {

/// The choice "ssl_cert" of the owner's certificates for any of these names; an empty node when there is none.
axo_xml::XmlNode ListCertificates(const Session& ses, const std::string& owner, const std::string& names);

/// The files of the owner's certificate: "ssl_crt" and "ssl_key", and with a chain "ssl_bundle" and, for both in one,
/// "ssl_crtbundle". One that the servers refuse also has "ssl_weak". Throws the store's error. The panel asks in its own
/// name: a site has to be saved and suspended also when its owner may not open the page of a certificate.
StringMap GetCertificateFiles(const std::string& owner, const std::string& name);

/// For the save of a site with HTTPS: makes the certificate when the site asks for a "selfsigned" one, and leaves the
/// paths of its files in the internal parameters `ssl_crt`, `ssl_key`, and with a chain `ssl_bundle`, `ssl_crtbundle`.
void ObtainCertificate(Session& ses, const SiteCursor& site, const UserCursor& owner);

/// For the repair of such a save: removes the certificate that it has made, by its key in the store, unless a site uses
/// it. Nothing for an empty key.
void DropUnfinishedCertificate(const std::string& id);

}  // namespace tvopriv_action_webdomain
