#pragma once
#include "Base/rtl/Types.h"

// Thread-specific property tables. Each module keeps its state for an event context in a slot of its own. The event
// system makes a context's table the current one while it runs the context, so all code called from there finds its
// state.

enum PropSlot : u32 {
    PropRandom = 0,
    PropTime = 1,
    PropAgents = 2,
    PropEvents = 3,
    PropMap = 5,
    PropText = 6,
    PropFileCache = 8,
    PropMessages = 9,
    PropAccountClient = 10,
    PropCharacterClient = 11,
    PropCinematicClient = 12,
    PropGadgetClient = 14,
    PropGuildClient = 15,
    PropItemClient = 16,
    PropMissionClient = 17,
    PropPartyClient = 19,
    PropTradeClient = 22,
    PropSlotCount = 24,
};

struct PropTable {
    void* slots[PropSlotCount] = {};
    bool nonInteractive = false;
};

namespace PropInternal {
extern constinit thread_local PropTable* current;
}

inline PropTable* PropGetThreadTable() { return PropInternal::current; }
inline void PropSetThreadTable(PropTable* table) { PropInternal::current = table; }

// When a table is created, the creators fill its slots in ascending order. When it is destroyed, the destroyers run in
// reverse. Register them before the first table is created. A creator may read the slots below its own.
using PropCreator = void* (*)();
using PropDestroyer = void (*)(void* value);
void PropRegisterCreator(u32 slot, PropCreator creator);
void PropRegisterDestroyer(u32 slot, PropDestroyer destroyer);

enum : u32 { PropInteractive = 1, PropEmpty = 2 };      // PropEmpty: don't run the creators
PropTable* PropTableCreate(u32 flags);
void PropTableDestroy(PropTable* table);

// These use the current table. Threads without one share a default table.
void* PropGet(u32 slot);
void  PropSet(u32 slot, void* value);
bool  PropIsInteractive();
