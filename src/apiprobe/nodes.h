#pragma once
#include "record.h"

/// The installation around a run: what is tested, and the other nodes of a cluster, which rest meanwhile.
namespace apiprobe {

/// Writes var/apiprobe_versions.
void CheckVersions(const std::string& manager);
/// Stops all nodes but the master, or starts those again that ran before.
void SetEnableNode(const std::string& manager, bool enable);
/// Writes var/apiprobe_node_state from a list of nodes.
void CheckNodeState(const Xml& reply);
bool IsCloudLinux(const std::string& manager, const std::string& dist);

}  // namespace apiprobe
