#pragma once
#include <libaxo/axolog.h>

namespace php {

/// All of this folder logs here.
extern axo_log::Module logger;

}  // namespace php
