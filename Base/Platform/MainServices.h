#pragma once
#include "Base/Platform/MainCli.h"

// The functions of the user interface that the client calls when it starts and exits.

bool UiStart(const MainCliStartRecord& record);
void UiStop();
void UiCreateRoot();
