/*
 * Builds errors of type "file" and lays one set of attributes over another, where fields left open
 * change nothing.
 */
#include <libaxo/axofile_attrs.h>

namespace axo_file {

Fail::Fail(const std::string& object) : Error("file", object) {
  set_report();
}

Fail::Fail(const std::string& object, const std::string& value) : Error("file", object, value) {
  set_report();
}

void Attrs::set(const Attrs& other) {
  if (other.has_mode()) mode_ = other.mode_;
  if (other.has_group()) group_ = other.group_;
  if (other.has_owner()) owner_ = other.owner_;
}

}  // namespace axo_file
