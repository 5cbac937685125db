/*
 * Looks up a command's keys in the key map, to tell whether one is down or to name the first one
 * found.
 */
#include "Ui/Game/GmCommand.h"
#include "Engine/Frame/FrInput.h"
#include "Game/Const/ConstKey.h"

bool GmCommandIsHeld(u32 command) {
    for (u32 iterator = 0, key; FrameKeyMapFind(command, &iterator, &key);)
        if (EvtIsKeyDown(key))
            return true;
    return false;
}

const char16_t* GmCommandGetKeyName(u32 command) {
    u32 iterator = 0, key;
    return FrameKeyMapFind(command, &iterator, &key) ? ConstKeyGetName(key) : nullptr;
}
