#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// Files are downloaded in a compact form. Images, maps and models are expanded once, before they are stored. The
// converters belong to the engine, so they are set when the program starts.

struct AtexBloatState;
struct DnBloatConverters {
    // Works in steps if there is a state.
    bool (*image)(size_t size, const void* data, TArray<u8>& out, AtexBloatState** state);
    // These two write their results into separate streams.
    bool (*map)(u32 versionId, u32 size, const void* data);
    bool (*model)(u32 versionId, u32 size, const void* data);
};
void DnBloatSetConverters(const DnBloatConverters& converters);         // until then, files are stored as received

enum DnBloatType : u32 {
    DnBloatPlain = 0,
    DnBloatImage = 1,
    DnBloatServerMap = 2,
    DnBloatMap = 3,
    DnBloatModel = 4,
    DnBloatModel5 = 5,
    DnBloatTable = 6,
    DnBloatSound = 7,
    DnBloatUnknown = 8,         // a container of chunks that matches no known file type
};
DnBloatType DnBloatGetType(u32 size, const void* data);

// Returns 1 if the conversion must run on the event context that started the file cache, and 2 if it also takes long
// and should wait while the game runs.
u32  DnBloatNeedsContext(u32 size, const void* data);

// Returns false if the data is corrupt. No output means that the data is stored as received. With a state, which starts
// as null, each call does one step; the work is done when the state is null again.
bool DnBloatConvert(u32 versionId, u32 size, const void* data, TArray<u8>& out, void** state);
