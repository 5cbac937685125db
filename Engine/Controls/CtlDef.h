#pragma once
#include "Engine/Frame/FrInput.h"

// The keys of dialogs, as the base of a dialog's procedure or added to a page. Enter clicks the default button, Escape
// the cancel button, Tab goes to the next edit box. Buttons are sought here, then around here, up to the window.
intptr_t CtlDefProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// For an edit box whose owner did not want the key. False when nothing took it.
bool CtlDefHandleKey(HFrame dialog, u32 key, u32 modifiers);
