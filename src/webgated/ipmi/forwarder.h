#pragma once
#include <string>

/// A board's console speaks to ports of its own. This gives one of them a port of ours, on the address `own_ip`, for
/// as long as it is used and ten minutes more. Empty when there is no free one.
std::string ForwardPort(const std::string& own_ip, const std::string& board_ip, int port);
