#pragma once
#include "Base/Platform/PrDef.h"
#include "Base/rtl/Array.h"

// The current values, and the changes that are not saved: those of defaults and of what was saved before. A change
// returns whether it was one.

struct PrState {
    bool              loaded = false;
    u32               flags[PrFlagCount];
    s32               ints[PrIntCount];
    u32               selections[PrEnumCount];    // indices into the values of PR_ENUMS
    char16_t          strings[PrStringCount][PrStringSize];
    PrWindowPlacement windows[PrWindowCount];
    u32               keys[PrKeyCount];
};
const PrState& PrGetState();

bool PrStoreFlag(u32 index, u32 value);
bool PrStoreInt(u32 index, s32 value);
bool PrStoreSelection(u32 index, u32 selection);    // one that doesn't exist counts as the first
bool PrStoreString(u32 index, const char16_t* text);
bool PrStoreWindow(u32 index, const PrWindowPlacement& placement);
bool PrStoreKeyMap(const u32* codes);
PrWindowPlacement PrGetDefaultPlacement(u32 index);

// The records that the servers keep.
void PrWriteRecord(PrStore store, TArray<u8>& out);
void PrReadRecord(PrStore store, u32 size, const u8* data);
