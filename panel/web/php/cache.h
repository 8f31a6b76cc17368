#pragma once
#include <web/php/config.h>

#include <string>

/// What was learnt from PHP during this request, by version and owner. The maps begin empty, and go with the end of the
/// thread's transaction: the next request sees what others have changed since.
namespace php {

/// The owner of what holds for the whole server, and of what holds for all its pools. Others are names of users.
inline constexpr char RootOwner[] = "root";
inline constexpr char FpmOwner[] = "root#%#fpm";

Params& GetCachedParams(const std::string& version, const std::string& owner);
Extensions& GetCachedExtensions(const std::string& version, const std::string& owner);

}  // namespace php
