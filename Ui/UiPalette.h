#pragma once
#include "Engine/Graphics/GrTypes.h"

// The colours of the interface by their purpose.

constexpr GrColor UI_WHITE = 0xFFFFFFFF, UI_BLACK = 0xFF000000;
constexpr GrColor UI_COLOR_TEXT = 0xFFF0F0F0, UI_COLOR_GREY = 0xFFA0A0A0, UI_COLOR_SELECTED = 0xFFFFEAB8;
constexpr GrColor UI_COLOR_LABEL = 0xFFFFEAB8, UI_COLOR_LABEL_HIGHLIGHTED = 0xFFFFF5DF;
constexpr GrColor UI_COLOR_WARNING = 0xFFFC423B;                                        // also for unmet requirements
