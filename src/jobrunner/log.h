#pragma once
#include <libaxo/axolog.h>

extern axo_log::Module logger;
