#include "Practice/EffectsFile.h"

#include <cstring>

// MdlEffects.cpp tells the file's form.
std::vector<u8> EffectsWrite(const std::vector<EffectGlow>& glows, const std::vector<EffectMaterial>& materials) {
    enum : u32 { MAGIC, VERSION, INSIDE, FLAGS, EFFECTS, KEYS, LISTS = 7, MATERIALS, MATERIAL_FILES, REPLACEMENTS,
                 NAMES = 12, TEXTURES, TEXTURE_FILES, COLORS, COLOR_LIST, VALUES = 18, HEADER };
    constexpr u32 namedByNumber = 1, ADD = 1, colorTexture = 0, tints = 1, timesTint = 0x2 | 0x4;
    const u32 count = u32(glows.size());
    std::vector<u32> words(HEADER);
    auto point = [&](u32 from) { words[from] = u32(words.size() - from) * 4; };    // to what is written next

    std::memcpy(&words[MAGIC], "AMET", 4);
    words[VERSION] = 1;
    words[FLAGS] = namedByNumber;
    words[EFFECTS] = words[COLORS] = count;
    point(KEYS);
    for (const EffectGlow& glow : glows)
        words.push_back(glow.effect);
    point(COLOR_LIST);
    for (const EffectGlow& glow : glows)
        words.push_back(0xFF000000 | glow.color);
    point(LISTS);
    const u32 lists = u32(words.size());
    words.resize(words.size() + count);
    for (u32 i = 0; i < count; ++i) {
        point(lists + i);
        const u32 list = u32(words.size());
        const bool isTinted = glows[i].isTinted;
        words.insert(words.end(), {isTinted ? tints : 0, 1, 0, 0, 0, 0, 0});    // one layer, offsets of its five fields
        u32 field = list + 2;
        for (u32 value : {ADD, colorTexture, i, isTinted ? timesTint : 0, 0u}) {
            point(field++);
            words.push_back(value);
        }
    }
    words[MATERIALS] = u32(materials.size());
    point(MATERIAL_FILES);
    for (const EffectMaterial& material : materials)
        words.push_back(material.file);
    point(REPLACEMENTS);
    const u32 replacements = u32(words.size());
    words.resize(words.size() + count);
    for (u32 i = 0; i < count; ++i)
        point(replacements + i);                  // all have the same
    constexpr u32 entrySize = 8, ownTexture = 2;
    const u32 entries = u32(words.size()), source = entries + entrySize * u32(materials.size());
    for (const EffectMaterial& material : materials) {
        const u32 at = u32(words.size());
        words.insert(words.end(), {material.changed, 1, (source - at - 2) * 4, (source + 1 - at - 3) * 4, 0, 0, 0, 0});
    }
    words.insert(words.end(), {ownTexture, 0});
    std::vector<u8> bytes(words.size() * 4);
    std::memcpy(bytes.data(), words.data(), bytes.size());
    return bytes;
}
