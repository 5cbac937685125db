#pragma once
#include "Base/Platform/Pr.h"

#include <span>

// The tables of all preferences: what each is called in the profile of this machine, its number in the records that
// the servers keep, and the rule that limits its values.

enum class PrStore : u8 {
    Account,      // the auth server keeps its record
    Character,    // the game server does
    Machine,      // a profile in the archive
};
constexpr u32 PrStoreCount = 3;

struct PrFlagDef {
    PrFlag          flag;
    u8              id;
    PrStore         store;
    u8              initial;           // for a new account, character or machine
    const char16_t* name = nullptr;    // only of Machine
};
extern const PrFlagDef PR_FLAGS[PrFlagCount];

// Some numbers are others in the records than in the program.
struct PrValuePair {
    s32 internal, external;
};
struct PrIntDef {
    u8                           id;
    PrStore                      store;
    const char16_t*              name;
    bool                         strict;          // the program itself sets only values in range
    s32                          (*clamp)(s32);
    std::span<const PrValuePair> map = {};        // the first pair is the default
};
extern const PrIntDef PR_INTS[PrIntCount];
s32 PrIntToExternal(const PrIntDef& def, s32 value);
s32 PrIntFromExternal(const PrIntDef& def, s32 value);    // in range

struct PrEnumDef {
    const char16_t*      name;
    std::span<const s32> values;
};
extern const PrEnumDef PR_ENUMS[PrEnumCount];             // all of Machine

struct PrStringDef {
    PrStore         store;
    const char16_t* name;
    bool            matchCase;                            // whether another case is a change
};
extern const PrStringDef PR_STRINGS[PrStringCount];

struct PrWindowDef {
    u8      id;
    PrStore store;
    bool    shown;                                        // in its default placement
};
constexpr u32 PrWindowOfMachine = 69, PrWindowOfCharacter = 92;      // all others are the account's
PrWindowDef PrGetWindowDef(u32 index);

// The index of the preference with that number in a store's records, or -1.
s32 PrFindFlag(u32 id, PrStore store);
s32 PrFindInt(u32 id, PrStore store);
s32 PrFindWindow(u32 id, PrStore store);
