#pragma once
#include "Base/rtl/Types.h"

// The CRC-32 of zlib and Ethernet. `previous` is 0, or the result for the data before.
u32 Crc32(u32 previous, const void* data, size_t size);
