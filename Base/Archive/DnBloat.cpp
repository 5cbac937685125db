#include "Base/Archive/DnBloat.h"
#include "Base/rtl/Array.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Riff.h"

#include <cstring>

static DnBloatConverters s_converters = {
    [](size_t, const void*, TArray<u8>&, AtexBloatState**) { return true; },
    [](u32, u32, const void*) { return true; },
    [](u32, u32, const void*) { return true; },
};
void DnBloatSetConverters(const DnBloatConverters& converters) { s_converters = converters; }

static bool StartsWith(u32 size, const void* data, const char* magic) {
    return size >= 4 && std::memcmp(data, magic, 4) == 0;
}

DnBloatType DnBloatGetType(u32 size, const void* data) {
    if (StartsWith(size, data, "ATEX"))
        return DnBloatImage;
    if (StartsWith(size, data, "ATTX"))
        return DnBloatTable;
    switch (size ? RiffGetVersion(size, data) : 0) {
    case 0: return DnBloatPlain;
    case 1: return DnBloatServerMap;
    case 2: return DnBloatModel;
    case 3: return DnBloatMap;
    case 5: return DnBloatModel5;
    case 8: return DnBloatSound;
    default: return DnBloatUnknown;
    }
}

u32 DnBloatNeedsContext(u32 size, const void* data) {
    return DnBloatGetType(size, data) == DnBloatMap ? DnBloatInContext | DnBloatIsSlow : 0;
}

// Converts an image. The result should be the original image, followed by its smaller mip levels.
static bool ConvertImage(u32 versionId, u32 size, const void* data, TArray<u8>& converted, void** state) {
    if (!s_converters.image(size, data, converted, reinterpret_cast<AtexBloatState**>(state)))
        return false;
    const bool isDone = !state || !*state;
    if (isDone && !converted.IsEmpty() && (converted.Count() < size || std::memcmp(converted.Data(), data, size) != 0))
        LogPrintf(LOG_ERROR, "Bloating mismatch %#x type %u", versionId, u32(DnBloatImage));
    return true;
}

// Converts a file with the converter for its type. Images can be converted in steps; `state` keeps the progress (see
// DnBloat.h). Files of types without a converter are stored unchanged, even if the type is invalid.
bool DnBloatConvert(u32 versionId, u32 size, const void* data, TArray<u8>& converted, void** state) {
    switch (DnBloatGetType(size, data)) {
    case DnBloatImage:
        return ConvertImage(versionId, size, data, converted, state);
    case DnBloatModel:
    case DnBloatModel5:
        return s_converters.model(versionId, size, data);
    case DnBloatMap:
        return s_converters.map(versionId, size, data);
    case DnBloatTable:                              // terrain textures: the terrain expands them when it loads them
    case DnBloatPlain:
    case DnBloatSound:
        break;
    case DnBloatServerMap:
        LogPrintf(LOG_ERROR, "Server map %#x", versionId);
        break;
    case DnBloatUnknown:
        LogPrintf(LOG_ERROR, "Invalid riff type %#x", versionId);
        break;
    }
    return true;
}
