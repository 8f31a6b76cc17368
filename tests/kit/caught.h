#pragma once
#include <libaxo/axoerr.h>

#include <string>

namespace testkit {

/// What a call throws, in a few words: an error's type and object, such as "crypto decode", or the text of an assertion
/// or of any other exception.
template <class Call>
std::string Caught(Call call) {
  try {
    call();
  } catch (const axo_err::Error& error) {
    return error.type() + " " + error.object();
  } catch (const axo_err::AssertError& fault) {
    return fault.desc();
  } catch (const std::exception& e) {
    return e.what();
  }
  return "nothing";
}

}  // namespace testkit
