#pragma once
#include <libaxo/axorpc.h>

#include <iosfwd>
#include <string>

/// What the clients of the cloud storages share.
namespace axo_rpc {

/// A parameter of the manager's settings file, or what holds without one. Programs that know nothing of the manager's
/// settings use the storages too.
std::string Setting(const std::string& name, const std::string& otherwise = {});

/// A path below the storage's root, without the slashes before it.
std::string Relative(const std::string& path);

/// Fetches a file. Only the body of a good answer goes into the stream; that of any other is returned.
std::string Download(HttpQuery& query, const std::string& url, std::ostream& out);

/// The next piece of a stream, shorter than `size` only at its end. Throws when the stream can't be read: half a file
/// must not be stored as a whole one.
void ReadPiece(std::istream& in, size_t size, std::string& piece);
/// The whole of it as a file.
void StreamToFile(std::istream& in, const std::string& path);

}  // namespace axo_rpc
