#pragma once
#include "Base/rtl/Types.h"

// Returns the CRC-32 that zlib and Ethernet use. `previous` is 0, or the result for the preceding data.
u32 Crc32(u32 previous, const void* data, size_t size);
