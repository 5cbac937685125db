#pragma once
#include "Net/Conn/GcAccount.h"

#include <string>

// In which order the account's characters are shown.
//
// The player's own order is a preference: for each character, taken by name, its place + 1.

enum UiChSort : u32 { UI_CH_SORT_OWN, UI_CH_SORT_NAME, UI_CH_SORT_KIND };

std::vector<GcCharacterRecord> UiChListCharacters();              // those that are not deleted, by name
u32 UiChCountSlots();
u32 UiChCountRenames();                                           // that are paid for and not used

// One record for each slot, or for each character if there are more; empty slots have no name. The stored order is
// mended when it is used and does not fit.
std::vector<GcCharacterRecord> UiChArrange(std::vector<GcCharacterRecord> byName, u32 slots, u32 sort,
                                           std::u16string& order);
// The others keep their places. `byName` is without that character.
void UiChOrderInsert(std::span<const GcCharacterRecord> byName, const char16_t* name, u32 slot, std::u16string& order);
// Returns its slot.
u32  UiChOrderRemove(std::span<const GcCharacterRecord> byName, const char16_t* name, std::u16string& order);
