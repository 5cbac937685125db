#pragma once
#include "Host/HostFault.h"

// For the event scheduler's fault filter.

s32  OsSkipStrayBreakpoint(HostFault& fault);   // -1: skipped, continue; 1: report the fault
bool OsResetStackOverflow(u32 code);            // whether the thread's stack can be used again
