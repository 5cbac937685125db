#pragma once
#include "Engine/Frame/Frame.h"
#include "Engine/Sound/Snd.h"
#include "Game/Client/MsCli.h"
#include "Host/HostNet.h"
#include "Host/HostWindow.h"

// What the shell asks of modules that are still being built. Each line moves to its module's own header with the
// module.

// The world

// The servers

// Before there is a device, or when it failed: a window of its own, with a link to the page of that number.
void AlertShow(const char* message, u32 urlId);
bool AlertAsk(const char* message, const char* caption, u32 urlId);
