#include "answer.h"

#include <fcntl.h>
#include <libaxo/axoerr.h>
#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>
#include <libaxo/axoxml.h>

namespace core {
namespace {

std::string Head(const std::string& name, size_t size) {
  return "Content-Type: application/octet-stream\nCache-Control: no-store\nX-Content-Type-Options: nosniff\n"
         "Content-Length: " +
         std::to_string(size) + "\nContent-Disposition: attachment; filename*=UTF-8''" + str::url::Encode(name) +
         "\n\n";
}

}  // namespace

bool IsDownload(const axo_xml::Xml& reply, bool browser) {
  return reply.GetRoot().GetProp("stylesheet") == "file" &&
         reply.GetNode(browser ? "/*/content/data" : "/*/content[@type='file']/data");
}

Answer Download(const axo_xml::Xml& reply) {
  const auto content = reply.GetNode("/*/content");
  const std::string name = content.Text("name"), data = content.Text("data");
  if (content.GetProp("type") != "file") return {Head(name, data.size()) + data, {}, 0};

  // The folder may be a user's, who must not get another file by putting a link in its place.
  const ResHandle file(open(data.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
  if (!file) throw axo_err::Missed("file", name);
  const axo_file::Info info(file.fd());
  const auto inode = content.FindNode("inode");
  // The number alone isn't enough: a file on another disk can have the same, and links further up are followed.
  const auto is_same = [&] {
    return inode.Str() == std::to_string(info.Inode()) &&
           axo_file::ReadLink("/proc/self/fd/" + std::to_string(file.fd())) == data;
  };
  if (!info.IsFile() || (inode && !is_same())) throw axo_err::Missed("file", name);
  if (content.FindNode("autoremove")) axo_file::RemoveFile(data);
  const auto size = static_cast<size_t>(info.Size());
  return {Head(name, size), file, size};
}

}  // namespace core
