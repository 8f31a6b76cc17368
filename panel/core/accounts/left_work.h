#pragma once

namespace tvopriv_sysuser_unix {

/// Web servers are told late that a user is suspended or gone. What their visitors start of his until then is ended
/// some minutes after this call, unless he is active again.
void EndWorkLater(int uid);

void MakeLeftWork();

}  // namespace tvopriv_sysuser_unix
