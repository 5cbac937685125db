/*
 * The tests check how a thread's table of property slots is filled, made current, read and
 * destroyed. Creators and destroyers are registered per slot without naming a table, so a test has
 * to take its registrations back before it ends. The callbacks use addresses in s_values as slot
 * values and log each destruction as an index into that array.
 */
#include "Base/Platform/Prop.h"

#include <gtest/gtest.h>
#include <thread>

namespace {
std::vector<int> s_destroyedValues;
int s_values[3];

void* CreateLow() { return &s_values[0]; }
void* CreateHigh() {
    // The lower slots are already filled. Creating another table here doesn't change the current one.
    PropTable* const currentTable = PropGetThreadTable();
    // PropEmpty runs no creators, so this call can't lead back into CreateHigh.
    PropTableDestroy(PropTableCreate(PropEmpty));
    EXPECT_EQ(PropGetThreadTable(), currentTable);
    return PropGet(4) == &s_values[0] ? &s_values[1] : nullptr;
}
void Destroy(void* value) { s_destroyedValues.push_back(int(static_cast<int*>(value) - s_values)); }
} // namespace

TEST(ThreadProperties, CreatesSlotsInOrderAndDestroysThemInReverse) {
    PropRegisterCreator(4, CreateLow);
    PropRegisterCreator(7, CreateHigh);
    for (const u32 slot : {4, 7, 13})
        PropRegisterDestroyer(slot, Destroy);
    s_destroyedValues.clear();

    PropTable* table = PropTableCreate(PropInteractive);
    EXPECT_EQ(PropGetThreadTable(), nullptr);
    EXPECT_EQ(table->slots[4], &s_values[0]);
    EXPECT_EQ(table->slots[7], &s_values[1]);
    PropSetThreadTable(table);
    // Slot 13 has a destroyer but no creator, so its value is set by hand. Destruction then goes
    // through 13, 7 and 4, which logs 2, 1, 0.
    PropSet(13, &s_values[2]);
    PropTableDestroy(table);
    EXPECT_EQ(PropGetThreadTable(), nullptr);
    EXPECT_EQ(s_destroyedValues, (std::vector<int>{2, 1, 0}));

    table = PropTableCreate(PropEmpty);
    EXPECT_EQ(table->slots[4], nullptr);
    PropTableDestroy(table);
    EXPECT_EQ(s_destroyedValues.size(), 3u);
    for (const u32 slot : {4, 7, 13}) {
        PropRegisterCreator(slot, nullptr);
        PropRegisterDestroyer(slot, nullptr);
    }
}

TEST(ThreadProperties, ThreadsWithoutTableShareDefaultTable) {
    PropTable* table = PropTableCreate(PropEmpty);
    PropSet(18, &s_values[0]);
    EXPECT_TRUE(PropIsInteractive());
    PropSetThreadTable(table);
    EXPECT_EQ(PropGet(18), nullptr);
    EXPECT_FALSE(PropIsInteractive());
    std::thread([] { EXPECT_EQ(PropGet(18), &s_values[0]); }).join();
    PropTableDestroy(table);
    // This has to follow the destruction of the table. Before it, the call would clear the slot in
    // that table and leave the pointer in the default one.
    PropSet(18, nullptr);
}
