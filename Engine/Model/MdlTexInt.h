#pragma once
#include "Engine/Model/MdlEffectsInt.h"
#include "Engine/Model/MdlTex.h"

#include <array>

// The materials for one appearance of a model, which depends on the model's effects, the textures in its six slots, and
// whether it is translucent. Instances with the same appearance share a set. Unused sets stay cached for ten seconds.

enum MdlSetKey : s32 {                            // other values are effect ids, one in each byte
    MDL_SET_PLAIN = 0,
    MDL_SET_TRANSLUCENT = 1,
    MDL_SET_IMPOSTOR = 2,                         // for drawing the model's impostor
    MDL_SET_MIP_LEVELS = -1,
    MDL_SET_PART_COUNT = -2,
};

using MdlBlitTextures = std::array<HandlePtr<HGrTexture>, MODEL_TEXTURE_SLOTS>;

struct MdlMaterialSet {
    ModelGeometry* geometry;
    s32 key;
    MdlBlitTextures textures;                     // for each slot: the override, or the file's own texture
    u32 buildFlags;
    bool isAlternative;                           // ModelSetAltMaterials
    u32 resultFlags = 0;                          // MdlInstanceFlags for instances that use the set
    std::vector<HandlePtr<HGrMaterial>> materials;
    struct Part {
        const MdlEffectMaterial* replacement = nullptr;         // the effect's material that replaces the program
        std::vector<u32> constants;               // indices of the model's animated constants that this material uses
    };
    std::vector<Part> parts;                      // for each material
    std::shared_ptr<const MdlEffectFile> effects; // `parts` points into it
    TLink    idleLink;
    u32      refCount = 1;
    MdlTicks releasedAt = 0;
};

// Returns whether the material only adds light to what is behind it.
bool MdlIsGlow(const ModelGeometry& geometry, const MdlMaterial& material);

// Opens the textures of all materials. Initially, `slots` contains the overrides. The other slots are filled with the
// file's own textures.
void MdlLoadBlitTextures(ModelGeometry& geometry, u32 createFlags, MdlBlitTextures& slots);

// Replaces the material set of an instance. `effectTransform` is the index of the texture transform for effects.
void MdlMaterialSetAcquire(ModelGeometry& geometry, s32 key, const MdlBlitTextures& slots, u32 effectTransform,
                           MdlMaterialSet*& set, u32& instanceFlags);
void MdlMaterialSetRelease(MdlMaterialSet*& set);
void MdlMaterialCacheAge(MdlTicks ticks);
void MdlMaterialCacheFlush();
void MdlMaterialsReleaseBuiltins();
bool MdlAreMaterialsImmediate();

enum MdlBuiltinMaterial : u32 {
    MDL_BUILTIN_RED,
    MDL_BUILTIN_GREEN,
    MDL_BUILTIN_WHITE,
    MDL_BUILTIN_LINES,
    MDL_BUILTIN_FALLBACK,                         // for materials that can't be built
    MDL_BUILTIN_TRANSLUCENT_RED,
    MDL_BUILTIN_TRANSLUCENT_GREEN,
    MDL_BUILTIN_TRANSLUCENT_BLUE,
    MDL_BUILTIN_TRANSLUCENT_WHITE,
    MDL_BUILTIN_MATERIALS,
};
HGrMaterial MdlGetBuiltin(MdlBuiltinMaterial material);         // don't close the handle
