#pragma once
#include "Engine/Frame/Frame.h"

// A "Connecting" box with a cancel button. It only becomes visible if the answer takes a while. The owner gets
// DLG_MSG_NOTIFY_CANCEL, and must destroy the box when it is no longer needed. Create parameter: the type of the
// requests that the button cancels, or none. Pages create the box with CUiPage::WaitForServer.
intptr_t DlgNetCancelProc(const FrameMsg& msg, FrameArg a, FrameArg b);
