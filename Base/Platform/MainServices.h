#pragma once
#include "Base/Platform/MainCli.h"

// What the start asks of modules that are still being built; until then they answer as absent. Each line moves to its
// module's own header with the module.

const char16_t* DiagGetLogName();
void DiagRunDialog(const char16_t* logPath);


bool UiStart(const MainCliStartRecord& record);
void UiStop();
void UiCreateRoot();

