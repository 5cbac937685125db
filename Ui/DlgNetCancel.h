#pragma once
#include "Engine/Frame/Frame.h"

// "Connecting", with a button to cancel. The answer is mostly there before it shows itself. Its owner hears
// DLG_MSG_NOTIFY_CANCEL and destroys it in the end. Create parameter: the type of the requests that the button cancels,
// or none. Pages make it with CUiPage::Await.
intptr_t DlgNetCancelProc(const FrameMsg& msg, FrameArg a, FrameArg b);
