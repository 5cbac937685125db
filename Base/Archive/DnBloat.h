#pragma once
#include "Base/rtl/Types.h"

template <typename T> class TArray;

// Files are downloaded in a compact form. Images, maps and models are converted once, before they are stored in the
// archive. The program passes the engine's converters to this module when it starts.

struct AtexBloatState;
struct DnBloatConverters {
    // If `state` isn't null, each call does one step of the conversion, see DnBloatConvert.
    bool (*image)(size_t size, const void* data, TArray<u8>& converted, AtexBloatState** state);
    // The converters of maps and models write their results into separate streams.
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

// Properties of a file's conversion.
enum : u32 {
    DnBloatInContext = 1,       // has to run in the event context that started the file cache
    DnBloatIsSlow = 2,          // should wait while the game runs
};
u32  DnBloatNeedsContext(u32 size, const void* data);

// Converts a downloaded file. Returns false if the data is corrupt. If `converted` stays empty, the file has to be
// stored as received. With `state`, which has to point to a null pointer at first, each call does one step. The
// conversion is complete when the pointer is null again.
bool DnBloatConvert(u32 versionId, u32 size, const void* data, TArray<u8>& converted, void** state);
