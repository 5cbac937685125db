#pragma once
#include "Base/Platform/Pr.h"

#include <span>

// The tables of all preferences: their names in the profile of this machine, their numbers in the records on the
// servers, and the functions that limit their values.

enum class PrStore : u8 {
    Account,      // in a record on the auth server
    Character,    // in a record on the game server
    Machine,      // in a profile in the archive
};
constexpr u32 PrStoreCount = 3;

struct PrFlagDef {
    PrFlag          flag;
    u8              id;
    PrStore         store;
    u8              initial;           // default for a new account, character or machine
    const char16_t* name = nullptr;    // only for Machine
};
extern const PrFlagDef PR_FLAGS[PrFlagCount];

// Some values are stored in the records under different numbers than the program uses.
struct PrValuePair {
    s32 internal, external;
};
struct PrIntDef {
    u8                           id;
    PrStore                      store;
    const char16_t*              name;
    bool                         strict;          // the program must only set values in range
    s32                          (*clamp)(s32);
    std::span<const PrValuePair> map = {};        // the first pair is the default
};
extern const PrIntDef PR_INTS[PrIntCount];
s32 PrIntToExternal(const PrIntDef& def, s32 value);
s32 PrIntFromExternal(const PrIntDef& def, s32 value);    // always in range

struct PrEnumDef {
    const char16_t*      name;
    std::span<const s32> values;
};
extern const PrEnumDef PR_ENUMS[PrEnumCount];             // all stored as Machine

struct PrStringDef {
    PrStore         store;
    const char16_t* name;
    bool            matchCase;                            // whether strings that only differ in case are different
};
extern const PrStringDef PR_STRINGS[PrStringCount];

struct PrWindowDef {
    u8      id;
    PrStore store;
    bool    shown;                                        // default visibility
};
constexpr u32 PrWindowOfMachine = 69, PrWindowOfCharacter = 92;      // all others belong to the account
PrWindowDef PrGetWindowDef(u32 index);

// Returns the index of the preference with this number in a store's records, or -1.
s32 PrFindFlag(u32 id, PrStore store);
s32 PrFindInt(u32 id, PrStore store);
s32 PrFindWindow(u32 id, PrStore store);
