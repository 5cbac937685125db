/*
 * Gives Win32 type names to the host's own window, rectangle and integer types.
 */
#pragma once
#include "Base/rtl/Types.h"

// The base types that Host/ and Host/Direct3D share.

struct HostWindow;
struct HostRect {
    // `right` and `bottom` are exclusive: from 10 to 30 is 20 wide.
    s32 left, top, right, bottom;
    constexpr s32 Width() const { return right - left; }
    constexpr s32 Height() const { return bottom - top; }
    bool operator==(const HostRect&) const = default;
};

using HWND = HostWindow*;
using RECT = HostRect;
struct POINT { s32 x, y; };
using DWORD = u32;
using UINT = u32;
using LONG = s32;
using BOOL = s32;
using HRESULT = s32;
