/*
 * Fallback answers for item, character and map lookups: each reports that nothing was found,
 * except the appearance unpacking, which computes a real result.
 */
#include "Engine/Model/ModelServices.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Client/CharData.h"
#include "Game/Client/ClientServices.h"

// Stands in for modules that are still being built. Weak: each of them replaces its part by being there.

#define ABSENT [[gnu::weak]]

ABSENT HGrTextureCube MapGetCubeMap(u32) { return nullptr; }

ABSENT const ItemInfo* ItCliFindItemInfo(u32) { return nullptr; }
ABSENT u32 MsCliGetInstanceType() { return MS_NO_INSTANCE; }

// Static because the two lookups below return a reference, which must stay valid after the call.
static const CharDefinition s_nobody{};
ABSENT const CharDefinition& CharCliGetDefinition(u32) { return s_nobody; }
ABSENT const CharDefinition& CharCliGetAgentDefinition(u32) { return s_nobody; }
ABSENT u32 CharCliGetAgentModelWord(u32) { return 0; }
// Leaves both output arguments untouched.
ABSENT bool CharCliCharacterEnumCompositeData(u32, u32&, u32&) { return false; }

// `field` indexes the table unchecked, so it must be below CHAR_APPEARANCE_FIELDS. The eight bit
// ranges cover all 32 bits without overlapping.
ABSENT u32 CharCliUnpackAppearance(u32 field, u32 appearance) {
    constexpr struct { u8 shift, bits; } fields[CHAR_APPEARANCE_FIELDS] = {
        {15, 5}, {10, 5}, {24, 6}, {20, 4}, {30, 2}, {1, 4}, {0, 1}, {5, 5}};
    // The shift happens before the mask: field 2 of 0x45000000 gives 0x45 & 63 = 5.
    return appearance >> fields[field].shift & ((1u << fields[field].bits) - 1);
}
