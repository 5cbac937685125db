#pragma once
#include "Host/HostTypes.h"

// Input methods.

// On while a text is typed. Of a plain one, such as a password, input methods see nothing.
void HostImeEnable(HostWindow* window, bool on, bool isPlain = false);
void HostImeSetRect(const HostRect& caret);           // client pixels: where the system shows its candidates
void HostImeCancel();
void HostImeComplete();                               // the composition is committed as it stands
