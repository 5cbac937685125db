#pragma once
#include "Engine/Model/MdlData.h"
#include "Engine/Model/MdlEffects.h"

// What the model-effects file says about each combination of effects.

struct MdlEffectStage {                           // a layer that is laid over every plain material
    HGrTexture texture;                           // null: none
    u32 op, flags;
    s32 texArray;
};

enum MdlEffectSource : u32 {
    MDL_EFFECT_TEXTURE = 1,                       // of the effects file
    MDL_EFFECT_OWN_TEXTURE = 2,                   // of the material that is replaced, as all named OWN
    MDL_EFFECT_CONSTANT = 3,
    MDL_EFFECT_OWN_CONSTANT = 4,
};
struct MdlEffectTexture { u32 source, index; };
struct MdlEffectConstant { u32 source, index; std::string name; f32 value[4]; };
struct MdlEffectMaterial {                        // takes the place of a material with a program
    std::u16string program;                       // empty: this effect has none for it
    std::vector<MdlEffectTexture>  textures;
    std::vector<MdlEffectConstant> constants;
};

enum MdlEffectFlags : u32 { MDL_EFFECT_TINTS = 0x1, MDL_EFFECT_TRANSFORMS = 0x2 };
struct MdlEffect {
    u32 flags = 0;                                // MdlEffectFlags
    std::vector<MdlEffectStage> stages;
};

struct MdlEffectFile;
// Null as long as there is none. Models that are read from disk have effects of their own.
std::shared_ptr<const MdlEffectFile> MdlEffectsGet(bool forDisk);
const MdlEffect* MdlEffectFind(const MdlEffectFile* file, u32 key);
const MdlEffectMaterial* MdlEffectFindMaterial(const MdlEffectFile* file, u32 key, const std::u16string& modelName,
                                               const char16_t* programName);
HGrTexture MdlEffectGetTexture(const MdlEffectFile* file, u32 index);
void MdlEffectsRelease();
