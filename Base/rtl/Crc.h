#pragma once
#include "Base/rtl/Types.h"

// The CRC-32 of zlib and Ethernet. Start with 0; to go on, pass what the data before gave.
u32 Crc32(u32 previous, const void* data, size_t size);
