#pragma once

/// These make the pool's panel functions.
namespace ippool {

/// With `network_settings` ranges show their net mask and gateway, and can be edited.
void MakeRangePages(bool network_settings);
void MakeAddressPages();
void MakeGatewayPage();
void MakeNumarelPages();

}  // namespace ippool
