#pragma once
#include "Base/Platform/PrDef.h"
#include "Base/rtl/Array.h"

// The current values of the preferences, and which of them haven't been saved. The PrStore functions return whether the
// value has changed.

struct PrState {
    bool              loaded = false;
    u32               flags[PrFlagCount];
    s32               ints[PrIntCount];
    u32               selections[PrEnumCount];    // indices into PrEnumDef::values
    char16_t          strings[PrStringCount][PrStringSize];
    PrWindowPlacement windows[PrWindowCount];
    u32               keys[PrKeyCount];
};
const PrState& PrGetState();

bool PrStoreFlag(u32 index, u32 value);
bool PrStoreInt(u32 index, s32 value);
bool PrStoreSelection(u32 index, u32 selection);    // an invalid index is replaced by 0
bool PrStoreString(u32 index, const char16_t* text);
bool PrStoreWindow(u32 index, const PrWindowPlacement& placement);
bool PrStoreKeyMap(const u32* codes);
PrWindowPlacement PrGetDefaultPlacement(u32 index);

// The records on the servers.
void PrWriteRecord(PrStore store, TArray<u8>& out);
void PrReadRecord(PrStore store, u32 size, const u8* data);
