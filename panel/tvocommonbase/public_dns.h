#pragma once
#include <string>
#include <vector>

namespace tvo_api {

struct DnsQuestion {
  std::string name, type;
};

/// What the resolvers in the setting PublicResolvers answer to all questions: records, one a line as in a zone file. It
/// takes five seconds at most; then there is no answer to any.
std::string DigPublic(const std::vector<DnsQuestion>& questions);

}  // namespace tvo_api
