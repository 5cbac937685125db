#pragma once
#include "Engine/Model/MdlPreload.h"

void MdlPreloadTick();                            // once a frame
void MdlPreloadFlush();
