#pragma once
#include <libaxo/axolog.h>

namespace tvopriv_helpers {

extern axo_log::Module logger;

}  // namespace tvopriv_helpers
