#pragma once
#include "Game/Client/CharSummary.h"
#include "Net/Conn/GcAccount.h"

#include <optional>

// The summaries of the account's characters: read for the screens, and kept up to date while one plays.

// Also the two short forms: only an appearance, and a single zero.
std::optional<CharSummary> UiChSummaryDecode(std::span<const u8> bytes);
std::optional<CharSummary> UiChSummaryDecode(const GcCharacterRecord& character);

u32  UiChSummaryGetProfession(const CharSummary& summary);
bool UiChSummaryHasLocation(const CharSummary& summary);

// Takes over what the character is now; where it is only if asked to, and if one can come back there. True: the
// summary has changed and is to be stored again.
bool UiChSummaryUpdate(CharSummary& stored, const CharSummary& now, bool takeLocation);
