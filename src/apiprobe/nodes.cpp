#include "nodes.h"

#include <libaxo/axofile.h>
#include <libaxo/axostr.h>
#include <libaxo/axostr_codec.h>

#include "calls.h"

namespace apiprobe {
namespace {

constexpr char Caller[] = "recorder";

StringSet ran_before;

}  // namespace

void CheckVersions(const std::string& manager) {
  const std::string core = CoreSays("core", "-V");
  axo_file::Write("var/apiprobe_versions", "core: " + core + manager + ": " + CoreSays(manager, "-V") + "apiprobe 1");
}

void CheckNodeState(const Xml& reply) {
  std::string record;
  for (const auto& row : reply.GetNodes("//elem")) {
    std::string lines;
    for (const auto& cell : Elements(row)) str::inpl::Append(lines, cell.Name() + ": " + cell.Str(), "\n");
    str::inpl::Append(record, lines + "\n", "\n");
  }
  axo_file::Write("var/apiprobe_node_state", record);
}

bool IsCloudLinux(const std::string& manager, const std::string& dist) {
  if (str::Int(dist) <= 2 || manager != "panvera") return false;
  return static_cast<bool>(Ask(manager, "func=plugin&out=xml", Caller)
                               .GetNode("//elem[name='panvera-plugin-cloudlinux']/action[1]/*[@name='delete']"));
}

void SetEnableNode(const std::string& manager, bool enable) {
  const std::string dist = DistValue(manager);
  if (!(manager == "panvera" && dist == "3") && !IsCloudLinux(manager, dist)) return;
  const Xml nodes = Ask(manager, "func=node", Caller);
  if (!enable) CheckNodeState(nodes);
  for (const auto& cell : nodes.GetNodes("/doc/elem/name[not (@color='green')]")) {
    const std::string name = cell.Str();
    if (!enable && Text(cell.Parent().FindNode("active")) != "off") ran_before.insert(name);
    if (enable && !ran_before.contains(name)) continue;
    Ask(manager, std::string("func=node.") + (enable ? "start" : "stop") + "&elid=" + str::url::Encode(name), Caller);
  }
}

}  // namespace apiprobe
