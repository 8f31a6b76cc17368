#pragma once
#include <libaxo/reshandle.h>

#include <stdexcept>
#include <string>

/// How the program's processes talk. A short-lived call (--put, --delete) sends one request over the control socket to
/// the client (--client), which owns the storage; that one asks the server (--server) for room, over two pipes:
///
///   request   "PUT PATH", "PUT PATH DELETE", "PUTLAST PATH", "DELETE INFO", "DELETEALL INFO"; its end is the end of
///   input line      "RESERVE SIZE", "COMPLETE USER DATE TYPE SIZE BASE-DATE", "DROPONE COUNT", "RELEASE SIZE" answer
///   "OK", with a value behind it, or "ERR" and the reason
///
/// Answers to lines are messages: four bytes with the length, in the machine's order, then the text. The first two
/// messages are the storage's name and its token.
namespace backup2_copy {

/// What the server refuses.
class CommandError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

std::string ControlSocket(const std::string& storage);
/// Listens there, for root only. What is left of an earlier client goes.
ResHandle Listen(const std::string& path);

/// Sends a request to the client of the storage that BACKUP_STORAGE names, and returns the value of its answer. Throws
/// std::runtime_error with the reason.
std::string SendCommand(const std::string& request);

/// All up to the end of input.
std::string Read(const ResHandle& handle);
bool WriteAll(int descriptor, const std::string& text);

std::string Message(const std::string& text);
std::string ReadMessage(int descriptor);

}  // namespace backup2_copy
