#pragma once
#include <optional>
#include <string>

/// Certificates and keys as the servers take them. Texts are in PEM.
namespace sslcert {

/// Whether web and mail servers would start with a certificate and the chain behind it. They refuse short keys, weak
/// digests and damaged blocks.
bool ServersAccept(const std::string& text);

/// Whether a chain has the certificate with which the authority has issued the first one of a text.
bool HoldsIssuer(const std::string& chain, const std::string& crt);

/// Whether the first certificate of a text is for this private key, an RSA key or one on an elliptic curve. Nothing
/// when it is neither, or has a pass phrase.
std::optional<bool> KeyFits(const std::string& crt, const std::string& key);

/// Whether a private key is so long that one visitor of its site holds up all others: a worker of nginx does nothing
/// else while it signs. With 4096 bits that takes milliseconds, with 16384 seconds, and longer keys are easily made up.
bool IsSlow(const std::string& key);

}  // namespace sslcert
