#pragma once
#include "Engine/Map/MapData.h"

MapRecord* MapGetCurrent();                       // of this thread's context, or null
