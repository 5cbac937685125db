#pragma once
#include "Game/Client/CharSummary.h"
#include "Net/Conn/GcAccount.h"

#include <optional>

// The summaries that the auth server stores for the account's characters.

// Decodes a summary or one of its short forms: 8 bytes that begin with the appearance, or a single zero for an empty
// summary. Returns no value if the data is invalid.
std::optional<CharSummary> UiChSummaryDecode(std::span<const u8> bytes);
std::optional<CharSummary> UiChSummaryDecode(const GcCharacterRecord& character);

u32  UiChSummaryGetProfession(const CharSummary& summary);
bool UiChSummaryHasLocation(const CharSummary& summary);

// Updates a stored summary from the character's current state. Its location only changes if `updatesLocation` is set,
// and if characters can return to that map. Returns true if the summary must be stored again.
bool UiChSummaryUpdate(CharSummary& stored, const CharSummary& current, bool updatesLocation);
