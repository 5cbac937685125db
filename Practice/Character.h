#pragma once
#include "Practice/ModelFile.h"

// Characters that are 72 units tall. They stand at the origin, look along y, and breathe or run. They are assembled
// from parts with round shapes. Each part has its own square in a texture for skin and in one for cloth.

// The values are the client's part numbers for composite characters. Helm is an exception, because a helm replaces the
// hair.
enum class CharacterPart : u32 { Face = 0, Hair = 2, Torso = 3, Legs = 4, Feet = 5, Arms = 6, Helm };
constexpr CharacterPart CHARACTER_PARTS[] = {CharacterPart::Face, CharacterPart::Hair, CharacterPart::Torso,
                                             CharacterPart::Legs, CharacterPart::Feet, CharacterPart::Arms};
enum CharacterLayer : u32 { CHARACTER_SKIN, CHARACTER_CLOTH };

struct CharacterStyle {
    u32 sex = 0;
    u32 variant = 0;                              // of faces and hair: 0 to 3
    u32 cloth = 0x8C8070, trim = 0x5A4030;        // 0xRRGGBB
    u32 boots = trim;
    u32 skin = 0xDDB090, hair = 0x6A4528;
};

// Returns the meshes of a part, one for each CharacterLayer, with coordinates for the composite textures. For a
// character in a single file, the meshes share one material, with coordinates for the texture of CharacterDrawAll.
std::vector<ModelMesh> CharacterMakePart(CharacterPart part, const CharacterStyle& style, bool isSingleFile);
// The texture of the cape is rotated, with its top at the right.
ModelCloth CharacterMakeCape();
// Draws one texture for a whole character, with the squares of all parts.
std::vector<u8> CharacterDrawAll(const CharacterStyle& style);
// Draws the square of one part. The alpha of a mask is 1 where dyes change the colour.
std::vector<u8> CharacterDrawPart(CharacterPart part, CharacterLayer layer, const CharacterStyle& style, u32 size);
std::vector<u8> CharacterDrawMask(CharacterPart part, u32 size);

constexpr u32 CHARACTER_IDLE = 0x8985FC38, CHARACTER_RUN = 0xC2420D5A;       // sequences that the client plays
// Adds bones, sequences and the locations where items are held.
void CharacterAddSkeleton(ModelFile& model);
