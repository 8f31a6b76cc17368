#pragma once
#include "record.h"

namespace apiprobe {

/// Evaluates a request's `check` elements on its reply, and prints a line for each. `errors` counts the failures that
/// stop a file when that is asked for.
void RunChecks(const XmlNode& request, const axo_xml::XPath& checks, const Xml& reply, const std::string& manager,
               unsigned long& errors);

/// Compares "USED/TOTAL" with a cell of the row that the predicate selects. `tries` becomes 0 when both are right;
/// failures are reported when it is 1.
void CheckIndicator(const Xml& reply, const XmlNode& check, const std::string& predicate, int& tries,
                    unsigned long& errors);

}  // namespace apiprobe
