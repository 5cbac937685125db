#pragma once
#include "Base/rtl/Types.h"

// Numbered context slots of a thread. Modules keep their per-context state in a slot of their own; the event system
// makes a context's table current while it runs the context, so that everything called from there finds its state.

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

// A new table gets each slot from its creator, in slot order; a destroyed one gives them back in reverse.
// Registration comes before the first table; a creator may read the slots below its own.
using PropCreator = void* (*)();
using PropDestroyer = void (*)(void* value);
void PropRegisterCreator(u32 slot, PropCreator creator);
void PropRegisterDestroyer(u32 slot, PropDestroyer destroyer);

enum : u32 { PropInteractive = 1, PropEmpty = 2 };      // PropEmpty: no creators run
PropTable* PropTableCreate(u32 flags);
void PropTableDestroy(PropTable* table);

// Of the current table, or of one shared default table on a thread that has none.
void* PropGet(u32 slot);
void  PropSet(u32 slot, void* value);
bool  PropIsInteractive();
