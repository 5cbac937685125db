#pragma once
#include "Base/Platform/MainCli.h"

// What the start asks of the user interface.

bool UiStart(const MainCliStartRecord& record);
void UiStop();
void UiCreateRoot();
