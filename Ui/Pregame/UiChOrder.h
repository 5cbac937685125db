#pragma once
#include "Net/Conn/GcAccount.h"

#include <string>

// The order in which the account's characters are displayed.
//
// The player's own order is stored as a preference. It has a value for each character, in the order of their names: the
// character's slot + 1.

enum UiChSort : u32 { UI_CH_SORT_CUSTOM, UI_CH_SORT_NAME, UI_CH_SORT_TYPE };

std::vector<GcCharacterRecord> UiChListCharacters();              // sorted by name, without deleted ones
u32 UiChCountSlots();
u32 UiChCountRenames();                                           // paid renames that are still unused

// Returns one record for each slot, or for each character if there are more of them. Empty slots have no name. If the
// stored order is used but doesn't fit the characters, it is corrected.
std::vector<GcCharacterRecord> UiChArrange(std::vector<GcCharacterRecord> sortedByName, u32 slots, u32 sort,
                                           std::u16string& order);
// Adds a character to the stored order, in this slot if it is free. The other characters keep their slots.
void UiChOrderInsert(std::span<const GcCharacterRecord> others, const char16_t* name, u32 slot, std::u16string& order);
// Removes a character from the stored order and returns its slot.
u32  UiChOrderRemove(std::span<const GcCharacterRecord> others, const char16_t* name, std::u16string& order);
