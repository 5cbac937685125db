#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <string>
#include <vector>

// Model instances: animated copies of model files, placed in the world or attached to one another. A model file is
// named by its path, or by the result of FileIdToName for its number. If the file is missing or corrupt, the model is
// not loaded: it is shown as a plain cylinder, and most operations have no effect. If the file arrives later, the model
// loads it. Its size and its sequences change at that moment, so code that uses them has to read them again.
//
// A file is expanded when it arrives from a server (MdlBloat.h), and then read into records that all of its instances
// share (MdlLoad.h, MdlData.h). Each instance creates its own renderer objects; MdlInstance.h lists the source files
// that do this. MdlSeq.h selects the animation, and MdlDraw.h advances and draws the model once a frame. Models that
// wear items are the composites of CpsApi.h.
//
// Lengths are in world units (a person is 72 high), and times in seconds. Files and the implementation count time in
// ticks of 1/100,000 s. By default, a model faces (0, 1, 0), and its top points to (0, 0, -1): positive z is down. Use
// these functions only on the thread that owns the renderer. A model is destroyed when it has no handles left and isn't
// attached to another one.

using HModel = THandle<class CModel>*;

enum ModelCreateFlags : u32 {
    MODEL_NO_OWN_TEXTURES = 0x1,      // texture slots without an override stay empty
    MODEL_NO_IMPOSTOR = 0x2,          // drawn in full at any distance
    MODEL_SILENT = 0x4,
    MODEL_PRIVATE_SOUNDS = 0x8,       // its sounds take priority over others
    MODEL_FULL_DETAIL = 0x10,
    MODEL_SHOW_AT_ONCE = 0x20,        // shown immediately, without waiting for textures or fading in
    MODEL_PLAIN_LIGHT = 0x40,
    MODEL_BLIT_TEXTURES = 0x80,       // components can be painted on its textures
    MODEL_COMPOSITE = 0x100,
    MODEL_LOAD_ASYNC = 0x200,         // the file may be loaded in the background (ModelEnableAsyncLoading)
};

// Texture slots that a model's owner can fill; slot 0 is the skin.
constexpr u32 MODEL_TEXTURE_SLOTS = 6;
using ModelTextures = HGrTexture[MODEL_TEXTURE_SLOTS];

HModel ModelCreate(const char16_t* name, const Vec3& position, u32 flags, const ModelTextures* textures = nullptr);
HModel ModelCreateSimple(const char16_t* name, const Vec3& position);
// Creates a model from a skeleton and part files. It is empty until the first call of ModelSetPartFiles.
HModel ModelCreateAssembled(const char16_t* skeleton, const Vec3& position, u32 flags,
                            const ModelTextures* textures = nullptr);
// Replaces the parts of an assembled model. `classFlags` receives the class flags of each part, unless it is null.
void ModelSetPartFiles(HModel model, u32 count, const char16_t* const* names, u32* classFlags = nullptr);
void ModelSetPartFileIds(HModel model, u32 count, const u32* ids, u32* classFlags = nullptr);

// Placement. If a vector doesn't have unit length, the default direction is used instead.
//
// ModelSetPositionFacing takes the directions in which the model's front and top are to point, for example for an arrow
// or on a slope. ModelSetPosition is for props: it takes the two vectors that a map stores for each of them. If a prop
// is both rotated and tilted, these vectors differ from the directions of its front and top.
void ModelSetPositionOnly(HModel model, const Vec3& position);
void ModelSetPositionForward(HModel model, const Vec3& position, const Vec3& forward);
void ModelSetPosition(HModel model, const Vec3& position, const Vec3& forward, const Vec3& up);
void ModelSetPositionFacing(HModel model, const Vec3& position, const Vec3& forward, const Vec3& up);
f32  ModelGetScale(HModel model);
void ModelSetScale(HModel model, f32 scale);
void ModelBuildMatrix(const Vec3& position, const Vec3& forward, const Vec3& up, f32 scale, f32 (&rows)[3][4]);

// Attaching models. The skeleton of a model file has locations, which are identified by keys. A model that is attached
// to a location moves with it.
enum ModelLinkFlags : u32 {
    MODEL_LINK_UNTIL_DONE = 0x1,      // detached when its sequence has ended and its particles are gone
    MODEL_LINK_OWN_ALPHA = 0x2,       // doesn't use the parent's alpha
    MODEL_LINK_ALWAYS_ACTIVE = 0x4,
    MODEL_LINK_BY_POSITION = 0x8,     // gets only its position and direction from the location, not the parent's scale
    MODEL_LINK_OWN_SEQUENCES = 0x10,  // doesn't play the parent's sequences
};
// Keys of locations. MODEL_AT_MIDDLE is the chest of a character. In the landscapes behind the menus, it is the spot
// where the characters stand. Most models that aren't characters have only this location.
enum ModelLocationKey : u32 {
    MODEL_AT_MIDDLE = 0x8EBF, MODEL_AT_HEAD = 0x9A20, MODEL_AT_GROUND = 0x2483CC, MODEL_AT_SHIELD = 0x2AE38F,
    MODEL_AT_LEFT_HAND = 0x0932B878, MODEL_AT_RIGHT_HAND = 0x5F19EA9B, MODEL_AT_LEFT_FOOT = 0x0932A411,
    MODEL_AT_RIGHT_FOOT = 0x5F19F6F2,
};
void ModelAttach(HModel parent, u32 key, HModel child, u32 linkFlags);
void ModelDetach(HModel parent, u32 key, HModel child);
u32  ModelGetAttachLocation(HModel model);        // the location to which this model should be attached; 0: none
void ModelGetLocationKeys(HModel model, std::vector<u32>& out);
void ModelFindLocations(HModel model, u32 key, std::vector<Vec3>& positions, std::vector<Vec3>* directions = nullptr);
// Finds the point on which a portrait of the model is centred, and the radius of the area that it should show. Returns
// false if the model doesn't have exactly one such point. `kind` is the type of point, and must be 2: no other exists.
bool ModelGetMarkerPoint(HModel model, u32 kind, Vec3& position, f32& radius);

// For a model that is shown in a window: its sounds are not played, and neither its lights nor those of its children
// affect the world.
void ModelIsolate(HModel model);

// Appearance
void ModelSetAlpha(HModel model, u32 alpha);      // 0 to 255; also applies to attached models
void ModelSetLayer(HModel model, u32 layer);      // GrLayer
void ModelSetImpostorDistance(HModel model, f32 distance);                            // 0: the distance in the file
// Returns the texture that overrides the slot. `companion` receives the texture that the file pairs with its own
// texture for this slot, such as a dye mask. Both are new handles, or null.
HGrTexture ModelGetTexture(HModel model, u32 slot, HGrTexture* companion);
void ModelSetTexture(HModel model, u32 slot, HGrTexture texture);
void ModelBlitTexture(HModel model, u32 slot);    // paints the file's own texture onto the override
void ModelAddEffect(HModel model, u32 effect);    // 1 to 255; only the four highest are shown
void ModelRemoveEffect(HModel model, u32 effect);
enum ModelEffectParam : u32 {
    MODEL_PARAM_TINT,
    MODEL_PARAM_LIGHTNING_FROM,
    MODEL_PARAM_LIGHTNING_TO,
    MODEL_PARAM_COLOR,
};
void ModelSetEffectParam(HModel model, u32 param, const f32 (&value)[4]);             // colours are red, green, blue

// Queries
bool ModelIsLoaded(HModel model);
bool ModelIsLoading(HModel model);                // its file is available and is being loaded
bool ModelIsFileMissing(HModel model);            // its file is missing, but may still arrive
bool ModelIsPosed(HModel model);                  // has been drawn at least once
// The size of a model, as an upright cylinder. `top` and `bottom` are heights above its position.
struct ModelExtent { f32 radius, top, bottom; };
ModelExtent ModelGetFileVector(HModel model, u32 index);                              // 0 to 2; 0 is the size
u32  ModelGetDefinitionFlags(HModel model);
u32  ModelGetClassFlags(HModel model);
f32  ModelGetFileScale(HModel model);             // the scale at which the file should be shown
void ModelGetSoundFiles(HModel model, u32 event, std::vector<std::u16string>& out);
void ModelSetSoundVariable(HModel model, u32 key, s32 value);

// Enables loading files in the background for models that allow it (MODEL_LOAD_ASYNC), so that no frame has to wait.
void ModelEnableAsyncLoading(bool isEnabled);
void ModelFinishLoading();                        // completes loaded models; call it once a frame, drawn or not
// Loaded files stay in the cache for a moment after the last model that uses them has been destroyed. When there are no
// models left at all, the cache is cleared immediately, unless ModelSetKeepCache(true) was called.
void ModelSetKeepCache(bool isKept);
void ModelFlushCaches();
