#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// Files arrive in a compact form; images, maps and models are expanded once, before they are stored. How that is done
// is their own business: the start hands over what does it.

struct AtexBloatState;
struct DnBloatConverters {
    // Works in steps when there is a state.
    bool (*image)(size_t size, const void* data, TArray<u8>& out, AtexBloatState** state);
    // These write their results into streams of their own.
    bool (*map)(u32 versionId, u32 size, const void* data);
    bool (*model)(u32 versionId, u32 size, const void* data);
};
void DnBloatSetConverters(const DnBloatConverters& converters);         // until then files are stored as they come

enum DnBloatType : u32 {
    DnBloatPlain = 0,
    DnBloatImage = 1,
    DnBloatServerMap = 2,
    DnBloatMap = 3,
    DnBloatModel = 4,
    DnBloatModel5 = 5,
    DnBloatTable = 6,
    DnBloatSound = 7,
    DnBloatUnknown = 8,         // a container of chunks that no kind of file uses
};
DnBloatType DnBloatGetType(u32 size, const void* data);

// 1: the conversion must run on the event context that started the file cache. 2: it takes long, and waits while the
// game runs.
u32  DnBloatNeedsContext(u32 size, const void* data);

// False for damaged data. No output means that the data is stored as it came. With a state, which starts as null, each
// call does one step; the work is done when the state is null again.
bool DnBloatConvert(u32 versionId, u32 size, const void* data, TArray<u8>& out, void** state);
