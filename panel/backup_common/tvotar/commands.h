#pragma once
#include <libaxo/axoargs.h>

namespace tvotar {

/// The calls of the program. They throw when not all was done as asked.
void Create(const axo_args::Result& args);
void List(const std::string& path);
void ListFolder(const std::string& path, const std::string& folder);
void Extract(const std::string& archive, const std::string& root, const std::string& member);
void Split(const axo_args::Result& args);
/// With a folder the members become files in it.
void Pass(const std::string& names, const std::string& folder);

}  // namespace tvotar
