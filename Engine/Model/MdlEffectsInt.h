#pragma once
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlEffects.h"

// The contents of the model-effects file. It defines how a single effect, or a combination of effects that a model has
// at the same time, changes the model's materials.

struct MdlEffectStage {                           // a layer that is drawn over every plain material
    HGrTexture texture;                           // null: none
    u32 op, flags;
    s32 texArray;
};

enum MdlEffectSource : u32 {
    MDL_EFFECT_TEXTURE = 1,                       // a texture of the effects file
    MDL_EFFECT_MATERIAL_TEXTURE = 2,              // a texture of the material that is replaced
    MDL_EFFECT_CONSTANT = 3,                      // a value of the effects file
    MDL_EFFECT_MATERIAL_CONSTANT = 4,             // a constant of the material that is replaced
};
struct MdlEffectTexture { u32 source, index; };
struct MdlEffectConstant { u32 source, index; std::string name; f32 value[4]; };
struct MdlEffectMaterial {                        // replaces a material that has a program
    std::u16string program;                       // empty if the effect doesn't change this material
    std::vector<MdlEffectTexture>  textures;
    std::vector<MdlEffectConstant> constants;
};

enum MdlEffectFlags : u32 { MDL_EFFECT_TINTS = 0x1, MDL_EFFECT_TRANSFORMS = 0x2 };
struct MdlEffect {
    u32 flags = 0;                                // MdlEffectFlags
    std::vector<MdlEffectStage> stages;
};

struct MdlEffectFile;
// Returns null if no file is loaded. Models that are read from disk use another file.
std::shared_ptr<const MdlEffectFile> MdlEffectsGet(bool forDisk);
const MdlEffect* MdlEffectFind(const MdlEffectFile* file, u32 key);
const MdlEffectMaterial* MdlEffectFindMaterial(const MdlEffectFile* file, u32 key, const std::u16string& modelName,
                                               const char16_t* programName);
HGrTexture MdlEffectGetTexture(const MdlEffectFile* file, u32 index);
void MdlEffectsRelease();
