#pragma once
#include "Base/rtl/Types.h"

// The colours and shapes shared by all controls of a dialog.
enum : u32 {
    HostLookBack = 0xF3F1EC,
    HostLookField = 0xFFFFFF,             // editable text
    HostLookReadOnly = 0xEAE7E0,          // read-only text
    HostLookLine = 0xB9B4A9,
    HostLookBar = 0xC4BFB4,
    HostLookText = 0x26282B,
    HostLookDisabled = 0x8D8A84,          // disabled
    HostLookAccent = 0x2D6387,
    HostLookAccentDark = 0x214C69,
    HostLookAccentLight = 0x3B779F,
    HostLookOnAccent = 0xFFFFFF,
    HostLookButton = 0xFCFBF8,
    HostLookButtonOver = 0xFFFFFF,
    HostLookButtonDown = 0xDEDAD1,
    HostLookError = 0xB5402F,
};
constexpr f32 HostLookRadius = 4;
