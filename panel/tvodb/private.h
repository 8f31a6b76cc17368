#pragma once
#include <libaxo/axolog.h>
#include <libaxo/axothread.h>
#include <libaxo/axotypes.h>

namespace tvo_db {

/// Defaults of database parameters.
struct ConfParams {
  StringMap defaults;
  axo_thread::RwLock lock;
};
ConfParams* GetConfParams();

}  // namespace tvo_db

namespace tvopriv_tvodb {

extern axo_log::Module logger;

/// Make the module's functions and events, in its constructor.
void MakeInjection();
void MakeGlobalSearch();

}  // namespace tvopriv_tvodb
