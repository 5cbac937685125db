#include "Base/rtl/Crc.h"

#include <zlib.h>

u32 Crc32(u32 previous, const void* data, size_t size) {
    ASSERT(data != nullptr || size == 0);
    // For a null pointer, zlib would return 0 instead of the previous checksum.
    return size ? u32(crc32_z(previous, static_cast<const u8*>(data), size)) : previous;
}
