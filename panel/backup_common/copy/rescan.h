#pragma once
#include <libaxo/axoargs.h>

namespace backup2_copy {

/// Makes the local side files and listings those that the storage really has. What can't be read there stays as it is
/// here. Throws std::runtime_error when that was so anywhere.
void Rescan(int argc, char** argv, const axo_args::Result& args);

}  // namespace backup2_copy
