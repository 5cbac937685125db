#include "Practice/EffectsFile.h"

#include <cstring>

// Engine/Model/MdlEffects.cpp describes the format of the file.
std::vector<u8> EffectsWrite(const std::vector<EffectGlow>& glows, const std::vector<EffectMaterial>& materials) {
    enum HeaderField : u32 {
        MAGIC = 0, VERSION = 1, FLAGS = 3, EFFECT_COUNT = 4, EFFECT_KEYS = 5, EFFECT_STAGES = 7, MATERIAL_COUNT = 8,
        MATERIAL_FILES = 9, MATERIAL_EFFECTS = 10, COLOR_COUNT = 15, COLORS = 16, HEADER_SIZE = 19,
    };
    constexpr u32 namedByNumber = 1, add = 1, colorTexture = 0, tints = 1, multipliedByTint = 0x2 | 0x4;
    const u32 effectCount = u32(glows.size());
    std::vector<u32> values(HEADER_SIZE);
    // Fields refer to their data by its distance from the field, in bytes.
    const auto getOffset = [](u32 field, u32 data) { return (data - field) * 4; };
    // Makes a field refer to the end of the file, where its data is written next.
    const auto setOffset = [&](u32 field) { values[field] = getOffset(field, u32(values.size())); };

    std::memcpy(&values[MAGIC], "AMET", 4);
    values[VERSION] = 1;
    values[FLAGS] = namedByNumber;
    values[EFFECT_COUNT] = values[COLOR_COUNT] = effectCount;
    setOffset(EFFECT_KEYS);
    for (const EffectGlow& glow : glows)
        values.push_back(glow.effect);
    setOffset(COLORS);
    for (const EffectGlow& glow : glows)
        values.push_back(0xFF000000 | glow.color);
    setOffset(EFFECT_STAGES);
    const u32 stageLists = u32(values.size());
    values.resize(values.size() + effectCount);
    for (u32 i = 0; i < effectCount; ++i) {
        setOffset(stageLists + i);
        const u32 list = u32(values.size());
        const bool isTinted = glows[i].isTinted;
        values.insert(values.end(), {isTinted ? tints : 0, 1, 0, 0, 0, 0, 0});    // one stage, offsets of its fields
        u32 field = list + 2;
        for (u32 value : {add, colorTexture, i, isTinted ? multipliedByTint : 0, 0u}) {
            setOffset(field++);
            values.push_back(value);
        }
    }

    values[MATERIAL_COUNT] = u32(materials.size());
    setOffset(MATERIAL_FILES);
    for (const EffectMaterial& material : materials)
        values.push_back(material.file);
    setOffset(MATERIAL_EFFECTS);
    const u32 replacementLists = u32(values.size());
    values.resize(values.size() + effectCount);
    for (u32 i = 0; i < effectCount; ++i)
        setOffset(replacementLists + i);          // all effects share one list
    constexpr u32 entrySize = 8, ownTexture = 2;
    const u32 source = u32(values.size()) + entrySize * u32(materials.size());
    for (const EffectMaterial& material : materials) {
        const u32 entry = u32(values.size());
        values.insert(values.end(), {material.replacement, 1, getOffset(entry + 2, source),
                                     getOffset(entry + 3, source + 1), 0, 0, 0, 0});
    }
    values.insert(values.end(), {ownTexture, 0});
    std::vector<u8> bytes(values.size() * 4);
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}
