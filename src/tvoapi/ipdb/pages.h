#pragma once

namespace ippool {

/// Makes the pool's panel functions.
void MakePages();

}  // namespace ippool
