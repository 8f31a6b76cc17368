#pragma once
#include <libaxo/axorpc_ssh.h>

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>

/// What the sources of ssh_utils share.
namespace ssh_utils::file {

class DownloadWatcher;

/// A script as one command, whatever the login shell is.
std::string Shell(const std::string& script);
/// A path as one word of a command, never as an option.
std::string PathWord(const std::string& path);

/// Runs a command and throws an error of that type when it fails.
void AssertExec(axo_rpc::SSH& ssh, const std::string& command, const char* error, std::string* output = nullptr);

constexpr std::size_t PumpSize = 65536;
/// Copies to the end, to the watcher's end, or until the output fails. Returns how many bytes were read.
std::uint64_t Pump(std::istream& in, std::ostream& out, DownloadWatcher* watcher = nullptr);

}  // namespace ssh_utils::file
