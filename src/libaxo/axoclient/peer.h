#pragma once
#include <libaxo/axoerr.h>

#include <string>

namespace axo_client {

/// How the server at an address proves who it is, as etc/known_panels remembers it: by a certificate that an authority
/// signed for its name, or by a key.
class Peer {
 public:
  explicit Peer(const std::string& url);

  /// The key that the server must have; empty when its certificate must be signed, or it was never met.
  std::string Key() const;
  /// To be called after an exchange with it.
  void Met();
  /// To be called when a request failed: whether it is worth repeating, since the server wasn't known or has a signed
  /// certificate now. Throws Fail("peer_key", host) when it is another one than before.
  bool Learn(const axo_err::Error& failure);
  /// The next one to answer at that address is a stranger again, and gets to be known.
  void Forget();

 private:
  void Remember(const std::string& proof);

  std::string host_;   // with its port; empty when nothing is to be proven
  std::string proof_;  // "signed", or a key as HttpQuery::SetPeerKey takes it; empty for a stranger
};

}  // namespace axo_client
