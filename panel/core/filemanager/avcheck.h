#pragma once
#include <tvoapi/session.h>

/// The search for viruses. It runs in the background with the rights of the files' owner. Who asked for it finds its
/// report above the list of files until he closes it or asks again.
namespace filemanager {

/// For the module's constructor: file.avcheck and file.avreport.dismiss.
void MakeAvCheck();

void ShowAvReport(tvo_api::Session& ses);

}  // namespace filemanager
