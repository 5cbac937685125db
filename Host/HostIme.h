#pragma once
#include "Host/HostTypes.h"

// Input methods.

// Turns input methods on or off for the window. If `isPlain` is set, such as for passwords, keys bypass them.
void HostImeEnable(HostWindow* window, bool on, bool isPlain = false);
void HostImeSetRect(const HostRect& caret);           // in client pixels; the candidate list is shown there
void HostImeCancel();
void HostImeComplete();                               // commits the composition as it is
