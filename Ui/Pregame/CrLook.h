#pragma once
#include "Game/Client/CharData.h"

// The possible appearances of a new character. The campaign, profession and sex of an appearance decide which options
// its other fields have. Options are numbered from 0, and each selects a value of the field.

constexpr u32 CR_CAMPAIGN_COUNT = 3;
constexpr s32 CR_MIN_SIZE = -8, CR_MAX_SIZE = 7;

// These return a changed copy of the appearance.
u32 CrLookWithField(u32 appearance, CharAppearance field, u32 value);
u32 CrLookWithOption(u32 appearance, CharAppearance field, u32 option);

s32 CrLookGetSize(u32 appearance);

u32 CrLookCountOptions(u32 appearance, CharAppearance field);     // face, hair style, hair colour or skin colour
u32 CrLookGetOption(u32 appearance, CharAppearance field);
u32 CrLookCreateRandom(u32 campaignIndex, u32 profession, u32 sex);    // 0 if a field has no options

// The dyes for the first outfit.
constexpr u32 CR_DYE_COUNT = 8;
s32 CrFindDyeIndex(u32 dye);                      // the dye's index, or -1 if it isn't one of them
u32 CrGetRandomDye();
