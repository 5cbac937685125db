#pragma once
#include "Base/rtl/Types.h"

// The last error of the calling thread. Don't change the numbers: callers compare and print them.

enum HostError : u32 {
    HostErrorNone = 0,
    HostErrorNotFound = 2,
    HostErrorPathNotFound = 3,
    HostErrorAccessDenied = 5,
    HostErrorNoMemory = 8,
    HostErrorOther = 31,
    HostErrorSharing = 32,
    HostErrorBadNetworkPath = 53,
    HostErrorFileExists = 80,
    HostErrorDiskFull = 112,
    HostErrorBadName = 123,
    HostErrorNotEmpty = 145,
    HostErrorAlreadyExists = 183,
};

u32  HostErrorGet();
void HostErrorSet(u32 code);
void HostErrorText(u32 code, char16_t* out, u32 n);
void HostDebugText(const char* text);           // a line on standard error
