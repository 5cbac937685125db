#pragma once
#include "Host/HostTypes.h"

// Input methods.

// Turns input methods on while text can be typed in the window. Plain text, such as a password, isn't passed to them.
void HostImeEnable(HostWindow* window, bool on, bool isPlain = false);
void HostImeSetRect(const HostRect& caret);           // in client pixels; the candidate list is shown there
void HostImeCancel();
void HostImeComplete();                               // commits the composition as it is
