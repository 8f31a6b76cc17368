#pragma once
#include <conf/config.h>

#include <algorithm>

namespace email {

/// Lines as in /etc/passwd, whose last field takes all the rest, colons too.
class OpenEndedDataSet : public UnixDataSet {
 protected:
  bool Parse(Cf& cf) const override {
    if (!UnixDataSet::Parse(cf)) return false;
    const std::string line = cf.token();
    size_t from = 0;
    for (size_t field = 1; field < fields().size(); ++field) from = std::min(line.find(':', from), line.size() - 1) + 1;
    cf.CacheField(*fields().back(), from, line.size() - from);
    return true;
  }
};

}  // namespace email
