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

// The table shared by all threads that have none of their own. Its values are destroyed when the process exits.
struct DefaultTable : PropTable {
    ~DefaultTable() {
        ASSERT(!PropGetThreadTable() || PropGetThreadTable() == this);
        DestroySlots(*this);
    }
};

// Makes a table the current one as long as this object exists.
class CurrentTableScope {
public:
    explicit CurrentTableScope(PropTable* table) : m_previousTable(PropGetThreadTable()) { PropSetThreadTable(table); }
    ~CurrentTableScope() { PropSetThreadTable(m_previousTable); }
    CurrentTableScope(const CurrentTableScope&) = delete;
    CurrentTableScope& operator=(const CurrentTableScope&) = delete;

private:
    PropTable* m_previousTable;
};

} // namespace

static constinit DefaultTable s_defaultTable;

static PropTable& GetCurrentTable() {
    PropTable* current = PropGetThreadTable();
    return current ? *current : s_defaultTable;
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
    const CurrentTableScope scope(table);
    for (u32 slot = 0; slot < PropSlotCount && !(flags & PropEmpty); ++slot) {
        if (s_creators[slot])
            table->slots[slot] = s_creators[slot]();
    }
    return table;
}

void PropTableDestroy(PropTable* table) {
    ASSERT(table && table != &s_defaultTable);
    if (PropGetThreadTable() == table)
        PropSetThreadTable(nullptr);                // otherwise the scope below would make it current again at its end
    {
        const CurrentTableScope scope(table);       // the destroyers read other slots of the table
        DestroySlots(*table);
    }
    ASSERT(PropGetThreadTable() != table);
    delete table;
}

void* PropGet(u32 slot) {
    ASSERT(slot < PropSlotCount);
    return GetCurrentTable().slots[slot];
}

void PropSet(u32 slot, void* value) {
    ASSERT(slot < PropSlotCount);
    GetCurrentTable().slots[slot] = value;
}

bool PropIsInteractive() {
    return !GetCurrentTable().nonInteractive;
}
