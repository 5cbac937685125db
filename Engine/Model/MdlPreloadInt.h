#pragma once
#include "Engine/Model/MdlPreload.h"

void MdlPreloadTick();                            // call it once a frame
void MdlPreloadFlush();
