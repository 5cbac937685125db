#pragma once
#include "Base/Platform/MainCli.h"

// What the program's start needs from the user interface.

bool UiStart(const MainCliStartRecord& record);
void UiStop();
void UiCreateRoot();
