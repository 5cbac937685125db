#pragma once
#include "Engine/Frame/FrInput.h"

// Keyboard navigation in dialogs, as the base of a dialog's procedure or added to a page. Enter clicks the default
// button, Escape the cancel button, and Tab moves to the next edit box. It looks for buttons in the frame itself, then
// in its parents up to the window.
intptr_t CtlDefProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// For keys that an edit box's owner didn't handle. Returns false if nothing handles the key here either.
bool CtlDefHandleKey(HFrame dialog, u32 key, u32 modifiers);
