#pragma once
#include "Engine/Graphics/GrTypes.h"

// What is done to the finished picture of the world: here, what the environment asks for.

void PostProcManagerReset();
void PostProcManagerSetEnvMode(u32 mode, f32 bloom);
void PostProcManagerSetTint(GrColor color, f32 amount, f32 saturation);
void PostProcManagerUpdate(f32 seconds);
