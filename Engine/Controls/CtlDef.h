#pragma once
#include "Engine/Frame/FrInput.h"

// Keyboard navigation in dialogs. Use this as the base of a dialog's procedure, or add it to a page. Enter clicks the
// default button, Escape the cancel button, and Tab moves to the next edit box. Buttons are searched for in the frame
// itself, then in its parents up to the window.
intptr_t CtlDefProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// Call this for keys that the owner of an edit box didn't handle. Returns false if the dialog doesn't handle the key
// either.
bool CtlDefHandleKey(HFrame dialog, u32 key, u32 modifiers);
