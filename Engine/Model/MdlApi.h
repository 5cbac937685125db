#pragma once
#include "Engine/Graphics/GrTypes.h"

#include <span>
#include <string>
#include <vector>

// Model instances: placed, animated copies of model files, alone or hanging from one another. A model is named by a
// path or by what FileIdToName makes of a file number. A file that is missing or damaged gives a model that is not
// loaded: a plain cylinder stands in its place, and most operations do nothing to it. A missing file may still come:
// then the model becomes what it should have been, and who asked for its size or its sequences asks again.
//
// The way of a file: it is expanded when it comes from a server (MdlBloat.h), read into records that all its instances
// share (MdlLoad.h, MdlData.h), and built for the renderer with each instance (MdlInstance.h tells which source file
// does what to one). MdlSeq.h chooses its animation, and once in a frame MdlDraw.h moves it on. Figures that wear
// things, and so know of items and characters, are the composites of CpsApi.h.
//
// Lengths are units of the world, of which a person is 72 high, and times are seconds; files, and what lies behind this
// header, count in ticks of 1/100,000 s. World axes: a model's front is (0, 1, 0) and its top (0, 0, -1); positive z
// points down. All of this module belongs to the thread that owns the renderer. A model ends with its last handle or,
// when it hangs from another, with that.

using HModel = THandle<class CModel>*;

enum ModelCreateFlags : u32 {
    MODEL_NO_OWN_TEXTURES = 0x1,      // texture slots without an override stay empty
    MODEL_NO_IMPOSTOR = 0x2,          // drawn in full at any distance
    MODEL_SILENT = 0x4,
    MODEL_PRIVATE_SOUNDS = 0x8,
    MODEL_FULL_DETAIL = 0x10,
    MODEL_SHOW_AT_ONCE = 0x20,        // doesn't wait for its textures, doesn't fade in
    MODEL_PLAIN_LIGHT = 0x40,
    MODEL_BLIT_TEXTURES = 0x80,       // its own textures can be painted on
    MODEL_COMPOSITE = 0x100,
    MODEL_LOAD_ASYNC = 0x200,         // a little later (ModelEnableAsyncLoading), as whatever is asked of it
};

// Texture slots that a model's owner can fill; slot 0 is the skin.
constexpr u32 MODEL_TEXTURE_SLOTS = 6;
using ModelTextures = HGrTexture[MODEL_TEXTURE_SLOTS];

HModel ModelCreate(const char16_t* name, const Vec3& position, u32 flags, const ModelTextures* textures = nullptr);
HModel ModelCreateSimple(const char16_t* name, const Vec3& position);
// A skeleton that is dressed with part files; it has no shape before the first call of ModelSetPartFiles.
HModel ModelCreateAssembled(const char16_t* skeleton, const Vec3& position, u32 flags,
                            const ModelTextures* textures = nullptr);
// Replaces what the model is made of. The class flags of each part are written where there is room for them.
void ModelSetPartFiles(HModel model, u32 count, const char16_t* const* names, u32* classFlags = nullptr);
void ModelSetPartFileIds(HModel model, u32 count, const u32* ids, u32* classFlags = nullptr);

// Placement. Vectors that aren't of unit length are replaced by the axes above.
//
// ModelSetPosition takes the two vectors as maps store them for their props. Those are not where a model looks when it
// is both turned and tilted; whoever has real directions (an arrow's way, a slope) calls ModelSetPositionFacing.
void ModelSetPositionOnly(HModel model, const Vec3& position);
void ModelSetPositionForward(HModel model, const Vec3& position, const Vec3& forward);
void ModelSetPosition(HModel model, const Vec3& position, const Vec3& forward, const Vec3& up);
void ModelSetPositionFacing(HModel model, const Vec3& position, const Vec3& forward, const Vec3& up);
f32  ModelGetScale(HModel model);
void ModelSetScale(HModel model, f32 scale);
void ModelBuildMatrix(const Vec3& position, const Vec3& forward, const Vec3& up, f32 scale, f32 (&rows)[3][4]);

// Links. A model file names places on its skeleton by keys; other models hang there and move along.
enum ModelLinkFlags : u32 {
    MODEL_LINK_UNTIL_DONE = 0x1,      // until its sequence has ended and its particles have died
    MODEL_LINK_OWN_ALPHA = 0x2,
    MODEL_LINK_ALWAYS_ACTIVE = 0x4,
    MODEL_LINK_BY_POSITION = 0x8,     // placed like any model, without the parent's scale
    MODEL_LINK_OWN_SEQUENCES = 0x10,
};
// Places on models. The middle is the chest of a figure and the stage of a landscape; most things have no other.
enum ModelPlace : u32 {
    MODEL_AT_MIDDLE = 0x8EBF, MODEL_AT_HEAD = 0x9A20, MODEL_AT_GROUND = 0x2483CC, MODEL_AT_SHIELD = 0x2AE38F,
    MODEL_AT_LEFT_HAND = 0x0932B878, MODEL_AT_RIGHT_HAND = 0x5F19EA9B, MODEL_AT_LEFT_FOOT = 0x0932A411,
    MODEL_AT_RIGHT_FOOT = 0x5F19F6F2,
};
void ModelAttach(HModel parent, u32 key, HModel child, u32 linkFlags);
void ModelDetach(HModel parent, u32 key, HModel child);
u32  ModelGetAttachLocation(HModel model);        // where this one wants to hang; 0: nowhere
void ModelGetLocationKeys(HModel model, std::vector<u32>& out);
void ModelFindLocations(HModel model, u32 key, std::vector<Vec3>& positions, std::vector<Vec3>* directions = nullptr);
bool ModelGetMarkerPoint(HModel model, u32 kind, Vec3& position, f32& value);         // only kind 2 exists

// For one that is seen in a window: the world doesn't hear it, nor is it lit by it or by what hangs from it.
void ModelIsolate(HModel model);

// Looks
void ModelSetAlpha(HModel model, u32 alpha);      // 0 to 255; models that hang from it follow
void ModelSetLayer(HModel model, u32 layer);      // GrLayer
void ModelSetImpostorDistance(HModel model, f32 distance);                            // 0: as the file says
// Both results are new handles or null: the override, and the texture that the file pairs with the slot's own.
HGrTexture ModelGetTexture(HModel model, u32 slot, HGrTexture* companion);
void ModelSetTexture(HModel model, u32 slot, HGrTexture texture);
void ModelBlitTexture(HModel model, u32 slot);    // paints the file's own texture onto the override
void ModelAddEffect(HModel model, u32 effect);    // 1 to 255; of more than four the highest count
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
bool ModelIsLoading(HModel model);                // its file is there, and being read
bool ModelIsFileMissing(HModel model);            // for a file that is missing and may still come
bool ModelIsPosed(HModel model);                  // drawn at least once
struct ModelFileVector { f32 radius, top, bottom; };
ModelFileVector ModelGetFileVector(HModel model, u32 index);                          // 0 to 2; 0 is the size
u32  ModelGetDefinitionFlags(HModel model);
u32  ModelGetClassFlags(HModel model);
f32  ModelGetFileScale(HModel model);             // how large the file wants to be shown
void ModelGetSoundFiles(HModel model, u32 event, std::vector<std::u16string>& out);
void ModelSetSoundVariable(HModel model, u32 key, s32 value);

// Whether files are read on the side for models that may come later, so that no frame waits for them.
void ModelEnableAsyncLoading(bool on);
void ModelFinishLoading();                        // once a frame, drawn or not: their models are complete
// Loaded files stay for a moment after their last model. They go at once when no model is left, unless they are kept.
void ModelSetKeepCache(bool on);
void ModelFlushCaches();
