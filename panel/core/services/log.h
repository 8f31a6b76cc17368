/*
 * Declares the one logger that the service code writes to.
 */
#pragma once
#include <libaxo/axolog.h>

namespace services {

extern axo_log::Module logger;

}  // namespace services
