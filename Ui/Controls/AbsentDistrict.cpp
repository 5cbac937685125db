#include "Ui/Controls/UiCtlDistrict.h"

// Stands in for the control, which is still being built.
[[gnu::weak]] intptr_t UiCtlDistrictProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }
[[gnu::weak]] UiLocation UiDistrictGetCurrent() { return {MsCliGetMapId()}; }
