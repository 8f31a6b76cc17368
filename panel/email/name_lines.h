#pragma once
#include <conf/config.h>

namespace email {

/// One name in a line, from its first column on.
struct NameLines : HeadDataSet {
  dd::Field name{this, "name"};

  bool Parse(Cf& cf) const override {
    if (!cf.AtLineStart()) return false;
    cf.CacheField(name);
    return true;
  }
  std::string NewRecordTemplate() const override { return "__name__\n"; }
};

}  // namespace email
