#pragma once
#include "Engine/Model/MdlEffectsInt.h"
#include "Engine/Model/MdlTex.h"

#include <array>

// The materials that one look of a model needs: its effects, its own textures in the six slots, and whether it is
// translucent. Instances that look alike share them, and they stay for ten seconds after the last one.

enum MdlSetKey : s32 {                            // beside these: the ids of effects, one in each byte
    MDL_SET_PLAIN = 0,
    MDL_SET_TRANSLUCENT = 1,
    MDL_SET_PICTURE = 2,                          // for drawing the model's impostor
    MDL_SET_MIP_LEVELS = -1,
    MDL_SET_PART_COUNT = -2,
};

using MdlBlitTextures = std::array<HandlePtr<HGrTexture>, MODEL_TEXTURE_SLOTS>;

struct MdlMaterialSet {
    ModelGeometry* geometry;
    s32 key;
    MdlBlitTextures textures;
    u32 buildFlags;
    bool isAlternative;                           // ModelSetAltMaterials
    u32 resultFlags = 0;                          // MdlInstanceFlags that the set adds to its instance
    std::vector<HandlePtr<HGrMaterial>> materials;
    struct Part {
        const MdlEffectMaterial* effect = nullptr;
        std::vector<u32> constants;               // the model's animated constants that go on
    };
    std::vector<Part> parts;                      // for each material
    std::shared_ptr<const MdlEffectFile> effects; // `parts` points into it
    TLink    idleLink;
    u32      refCount = 1;
    MdlTicks releasedAt = 0;
};

// Only adds light to what stands behind it
bool MdlIsGlow(const ModelGeometry& geometry, const MdlMaterial& material);

// Opens the textures that the materials name. Slots without an override get the file's own texture; `slots` comes back
// with a handle in each that has one.
void MdlLoadBlitTextures(ModelGeometry& geometry, u32 createFlags, MdlBlitTextures& slots);

// Gives the instance another set. `effectTransform` is the texture transform that effects may use.
void MdlMaterialSetAcquire(ModelGeometry& geometry, s32 key, const MdlBlitTextures& slots, u32 effectTransform,
                           MdlMaterialSet*& set, u32& instanceFlags);
void MdlMaterialSetRelease(MdlMaterialSet*& set);
void MdlMaterialCacheAge(MdlTicks ticks);
void MdlMaterialCacheFlush();
void MdlMaterialsReleaseBuiltins();
bool MdlMaterialsAreForced();

enum MdlBuiltinMaterial : u32 {
    MDL_BUILTIN_RED,
    MDL_BUILTIN_GREEN,
    MDL_BUILTIN_WHITE,
    MDL_BUILTIN_LINES,
    MDL_BUILTIN_FALLBACK,                         // for whatever could not be built
    MDL_BUILTIN_CLEAR_RED,
    MDL_BUILTIN_CLEAR_GREEN,
    MDL_BUILTIN_CLEAR_BLUE,
    MDL_BUILTIN_CLEAR_WHITE,
    MDL_BUILTIN_MATERIALS,
};
HGrMaterial MdlGetBuiltin(MdlBuiltinMaterial material);         // stays with the module
