#pragma once

namespace backup2 {

/// Comes after the panel's "feature.again" and returns when the services are set up: until then they, and the panel,
/// are restarted, and who is restored next needs them. Throws why it failed.
void AwaitSetUp();

}  // namespace backup2
