#pragma once
#include "Host/HostFault.h"

// For the event scheduler's fault filter.

s32  OsSkipStrayBreakpoint(HostFault& fault);   // -1: stepped over, go on; 1: a fault to report
bool OsResetStackOverflow(u32 code);            // whether the thread's stack can be used again
