#include "Base/Platform/Prop.h"

constinit thread_local PropTable* PropInternal::current = nullptr;

static PropCreator s_creators[PropSlotCount];
static PropDestroyer s_destroyers[PropSlotCount];

static void DestroySlots(PropTable& table) {
    for (u32 slot = PropSlotCount; slot-- > 0;) {
        if (s_destroyers[slot] && table.slots[slot])
            s_destroyers[slot](table.slots[slot]);
    }
}

namespace {

// Of all threads without a table. What modules stored in it goes with the process.
struct DefaultTable : PropTable {
    ~DefaultTable() {
        ASSERT(!PropGetThreadTable() || PropGetThreadTable() == this);
        DestroySlots(*this);
    }
};

// Makes a table current for as long as it lives.
class Current {
public:
    explicit Current(PropTable* table) : m_before(PropGetThreadTable()) { PropSetThreadTable(table); }
    ~Current() { PropSetThreadTable(m_before); }
    Current(const Current&) = delete;
    Current& operator=(const Current&) = delete;

private:
    PropTable* m_before;
};

} // namespace

static constinit DefaultTable s_default;

static PropTable& CurrentOrDefault() {
    PropTable* current = PropGetThreadTable();
    return current ? *current : s_default;
}

void PropRegisterCreator(u32 slot, PropCreator creator) {
    ASSERT(slot < PropSlotCount);
    s_creators[slot] = creator;
}

void PropRegisterDestroyer(u32 slot, PropDestroyer destroyer) {
    ASSERT(slot < PropSlotCount);
    s_destroyers[slot] = destroyer;
}

PropTable* PropTableCreate(u32 flags) {
    auto* table = new PropTable;
    table->nonInteractive = !(flags & PropInteractive);
    const Current current(table);
    for (u32 slot = 0; slot < PropSlotCount && !(flags & PropEmpty); ++slot) {
        if (s_creators[slot])
            table->slots[slot] = s_creators[slot]();
    }
    return table;
}

void PropTableDestroy(PropTable* table) {
    ASSERT(table && table != &s_default);
    if (PropGetThreadTable() == table)
        PropSetThreadTable(nullptr);
    {
        const Current current(table);
        DestroySlots(*table);
    }
    ASSERT(PropGetThreadTable() != table);
    delete table;
}

void* PropGet(u32 slot) {
    ASSERT(slot < PropSlotCount);
    return CurrentOrDefault().slots[slot];
}

void PropSet(u32 slot, void* value) {
    ASSERT(slot < PropSlotCount);
    CurrentOrDefault().slots[slot] = value;
}

bool PropIsInteractive() {
    return !CurrentOrDefault().nonInteractive;
}
