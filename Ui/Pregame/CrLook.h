#pragma once
#include "Game/Client/CharData.h"

// What a new character can look like. The campaign, profession and sex of an appearance decide which options its other
// fields have; options count from 0, and each stands for a value of the field.

constexpr u32 CR_CAMPAIGNS = 3;
constexpr s32 CR_SMALLEST = -8, CR_TALLEST = 7;

u32 CrLookWith(u32 appearance, CharAppearance field, u32 value);
s32 CrLookGetSize(u32 appearance);

u32 CrLookCountOptions(u32 appearance, CharAppearance field);     // face, hair style, hair colour or skin colour
u32 CrLookWithOption(u32 appearance, CharAppearance field, u32 option);
u32 CrLookGetOption(u32 appearance, CharAppearance field);
u32 CrLookRandom(u32 campaignIndex, u32 profession, u32 sex);     // 0 when one of the fields has no option

// The dyes of the first outfit
constexpr u32 CR_DYES = 8;
s32 CrFindDye(u32 dye);                           // its index, -1: not one of them
u32 CrRandomDye();
