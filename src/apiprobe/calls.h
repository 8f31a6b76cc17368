#pragma once
#include <libaxo/axotypes.h>

#include <functional>

#include "record.h"

/// The ways to the tested panel, and the sessions in which a test file's requests reach it.
namespace apiprobe {

/// The file's own session, then one for each user to whom it has switched. Requests are sent in the last.
inline StringVector authid;

/// Logs the user in, from where the request comes.
void OpenSession(const XmlNode& request, const std::string& user, const std::string& manager);
bool IsSuFunc(const std::string& function);
bool IsChlevelFunc(const std::string& function);
/// Returns from so many switches, never from the file's own session.
void CalculateAuthId(unsigned long count);

/// Sends a request as it stands, with the present session in its cookie, and returns the reply; an error is one too.
/// `sent` is called before the wait for it. Throws when the core can't be reached, or answers with no document.
Xml Play(const XmlNode& request, const std::string& manager, const std::function<void()>& sent = {});

/// Asks as the sender of a request does, but with GET and without its body.
class SimpleRequest {
 public:
  /// A query that isn't empty takes the place of the request's own, for good.
  Xml Query(const XmlNode& request, const std::string& query) const;

  std::string manager;
};

inline SimpleRequest simple_req;

/// Asks as the administrator. An error is thrown.
Xml Ask(const std::string& manager, const std::string& query, const std::string& caller = "apiprobe");
/// What the core's program prints for an option such as "-V".
std::string CoreSays(const std::string& manager, const std::string& option);
/// The number of the panel's edition, or nothing.
std::string DistValue(const std::string& manager);

}  // namespace apiprobe
