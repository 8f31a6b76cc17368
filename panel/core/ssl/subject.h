#pragma once
#include <core/ssl/cert.h>

#include <string>

/// What a certificate of our own and a signing request have in common: the form that says whom they are for.
namespace sslcert {

/// Offers the users whom the caller manages as "username", or takes that field away from a user. Sends an administrator
/// without users to make one.
void OfferOwners(tvo_api::Session& ses);
void OfferKeyLengths(tvo_api::Session& ses);
/// Fills "name" and "email" from the first of the domains.
void SuggestFromDomain(tvo_api::Session& ses, const std::string& domains);

// These throw axo_err::Value with the field's name.

/// A parameter that must not be empty.
std::string Required(const tvo_api::Session& ses, const std::string& name);
/// "keylen": one of the offered lengths, the shorter one when none is given.
unsigned KeyLength(const tvo_api::Session& ses);
/// A domain, also below "*."; it comes back in its ASCII form.
void CheckDomain(std::string& domain);
void CheckCountry(const std::string& code);

/// The fields of a subject by their X.509 names, without the alternative names.
StringMap SubjectFields(const rdn& subject);

}  // namespace sslcert
