#include "Practice/EffectsFile.h"

#include <cstring>

// Engine/Model/MdlEffects.cpp describes the format of the file. Here it is built as a list of numbers, 4 bytes each.

namespace {

using Values = std::vector<u32>;

enum HeaderField : u32 {
    MAGIC = 0, VERSION = 1, FLAGS = 3, EFFECT_COUNT = 4, EFFECT_KEYS = 5, EFFECT_STAGES = 7, MATERIAL_COUNT = 8,
    MATERIAL_FILES = 9, MATERIAL_EFFECTS = 10, COLOR_COUNT = 15, COLORS = 16, HEADER_SIZE = 19,
};

// Fields refer to their data by its distance from the field, in bytes.
u32 GetOffset(u32 field, u32 data) { return (data - field) * 4; }

// Makes a field refer to the end of the file, where its data is written next.
void ReferToEnd(Values& values, u32 field) { values[field] = GetOffset(field, u32(values.size())); }

// Adds a number of fields, and returns the position of the first one.
u32 AddFields(Values& values, u32 count) {
    const u32 first = u32(values.size());
    values.resize(values.size() + count);
    return first;
}

// Writes what an effect does: one stage that adds a colour from the file. `color` is its index.
void PutEffect(Values& values, const EffectGlow& glow, u32 color) {
    enum RecordField : u32 {
        EFFECT_FLAGS, STAGE_COUNT, OPERATIONS, SOURCES, INDICES, STAGE_FLAGS, TEXTURE_ARRAYS, RECORD_SIZE
    };
    constexpr u32 tints = 1, add = 1, colorTexture = 0, multipliedByTint = 0x2 | 0x4, defaultArray = 0;
    const u32 record = AddFields(values, RECORD_SIZE);
    values[record + EFFECT_FLAGS] = glow.isTinted ? tints : 0;
    values[record + STAGE_COUNT] = 1;
    // The other fields refer to lists with a value for each stage.
    const auto putList = [&](RecordField field, u32 value) {
        ReferToEnd(values, record + field);
        values.push_back(value);
    };
    putList(OPERATIONS, add);
    putList(SOURCES, colorTexture);
    putList(INDICES, color);
    putList(STAGE_FLAGS, glow.isTinted ? multipliedByTint : 0);
    putList(TEXTURE_ARRAYS, defaultArray);
}

// Writes the effects: their numbers, their colours, and what they do.
void PutGlows(Values& values, const std::vector<EffectGlow>& glows) {
    const u32 count = u32(glows.size());
    values[EFFECT_COUNT] = count;
    values[COLOR_COUNT] = count;
    ReferToEnd(values, EFFECT_KEYS);
    for (const EffectGlow& glow : glows)
        values.push_back(glow.effect);
    ReferToEnd(values, COLORS);
    for (const EffectGlow& glow : glows)
        values.push_back(0xFF000000 | glow.color);
    ReferToEnd(values, EFFECT_STAGES);
    const u32 effects = AddFields(values, count);
    for (u32 i = 0; i < count; ++i) {
        ReferToEnd(values, effects + i);
        PutEffect(values, glows[i], i);
    }
}

// Writes the records that replace the materials. They all have one texture, that of the original material.
void PutReplacements(Values& values, const std::vector<EffectMaterial>& materials) {
    enum RecordField : u32 { MATERIAL_FILE, TEXTURE_COUNT, TEXTURE_SOURCES, TEXTURE_INDICES, RECORD_SIZE = 8 };
    constexpr u32 originalTexture = 2, firstTexture = 0;
    const u32 firstRecord = AddFields(values, RECORD_SIZE * u32(materials.size()));
    const u32 source = u32(values.size()), index = source + 1;             // behind the records, which share them
    for (u32 i = 0; i < materials.size(); ++i) {
        const u32 record = firstRecord + RECORD_SIZE * i;
        values[record + MATERIAL_FILE] = materials[i].replacement;
        values[record + TEXTURE_COUNT] = 1;
        values[record + TEXTURE_SOURCES] = GetOffset(record + TEXTURE_SOURCES, source);
        values[record + TEXTURE_INDICES] = GetOffset(record + TEXTURE_INDICES, index);
    }
    values.push_back(originalTexture);
    values.push_back(firstTexture);
}

// Writes the materials that look different during an effect, and what replaces them.
void PutMaterials(Values& values, const std::vector<EffectMaterial>& materials, u32 effectCount) {
    values[MATERIAL_COUNT] = u32(materials.size());
    ReferToEnd(values, MATERIAL_FILES);
    for (const EffectMaterial& material : materials)
        values.push_back(material.file);
    ReferToEnd(values, MATERIAL_EFFECTS);
    const u32 replacementLists = AddFields(values, effectCount);
    for (u32 i = 0; i < effectCount; ++i)
        ReferToEnd(values, replacementLists + i); // all effects share one list
    PutReplacements(values, materials);
}

}  // namespace

std::vector<u8> EffectsWrite(const std::vector<EffectGlow>& glows, const std::vector<EffectMaterial>& materials) {
    constexpr u32 namedByNumber = 1;
    Values values(HEADER_SIZE);
    std::memcpy(&values[MAGIC], "AMET", 4);
    values[VERSION] = 1;
    values[FLAGS] = namedByNumber;
    PutGlows(values, glows);
    PutMaterials(values, materials, u32(glows.size()));
    std::vector<u8> bytes(values.size() * 4);
    std::memcpy(bytes.data(), values.data(), bytes.size());
    return bytes;
}
