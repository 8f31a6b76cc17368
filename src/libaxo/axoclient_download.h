#pragma once
#include <cstddef>
#include <iosfwd>
#include <string>

namespace axo_client {

/// Writes the file with which a panel elsewhere answers, however long it takes. The panel is known as by Remote. An
/// error answer is thrown as by Client::Query, one that is no file as Fail "bad_response": nothing has been written
/// then. A transfer that breaks off throws an error of type "rpc", and leaves a part. A file of more than `limit` bytes
/// (0: any number) is cut there, which leaves a failed stream and throws nothing.
void Download(const std::string& url, const std::string& query, std::ostream& file, size_t limit = 0);

}  // namespace axo_client
