#pragma once
#include "Host/HostTypes.h"

// Input methods.

void HostImeEnable(HostWindow* window, bool on);
void HostImeSetRect(const HostRect& caret);           // client pixels: where the system shows its candidates
void HostImeCancel();
void HostImeComplete();                               // the composition is committed as it stands
