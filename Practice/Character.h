#pragma once
#include "Practice/ModelFile.h"

// Figures 72 units tall that stand at the origin, look along y, and breathe or run. They are put together from parts
// with round shapes, each with a square of its own in a texture for skin and in one for cloth.

// The numbers are those of composites, but for the helm, which takes the place of the hair.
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

// What the two materials of a figure are: 0 for skin, 1 for cloth. Texture coordinates are those of the composite
// textures or, for a figure in one file, of the picture below.
std::vector<ModelMesh> CharacterMakePart(CharacterPart part, const CharacterStyle& style, bool forOneFile);
ModelCloth CharacterMakeCape();                   // its texture lies on its side, with the top at the right
std::vector<u8> CharacterDrawAll(const CharacterStyle& style);
// One square. A mask tells by its alpha what dyes colour.
std::vector<u8> CharacterDrawPart(CharacterPart part, CharacterLayer layer, const CharacterStyle& style, u32 size);
std::vector<u8> CharacterDrawMask(CharacterPart part, u32 size);

constexpr u32 CHARACTER_IDLE = 0x8985FC38, CHARACTER_RUN = 0xC2420D5A;       // sequences that the client asks for
// Bones, sequences and the places where things are held.
void CharacterAddSkeleton(ModelFile& model);
