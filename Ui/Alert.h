#pragma once
#include "Base/rtl/Types.h"

// Alerts that don't need a graphics device, for when it can't be created or has failed. They open a separate window,
// with a link to the web page `urlId`.
void AlertShow(const char* message, u32 urlId);
// Returns true if the player clicks "Yes", or if the game runs unattended, so that nobody can answer.
bool AlertAsk(const char* message, const char* caption, u32 urlId);
