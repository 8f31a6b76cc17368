#pragma once
#include <list>
#include <map>
#include <set>
#include <string>
#include <vector>

// The containers of text that signatures name everywhere.
using StringMap = std::map<std::string, std::string>;
using StringList = std::list<std::string>;
using StringSet = std::set<std::string>;
using StringVector = std::vector<std::string>;
