#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Model/MdlApi.h"
#include "Game/Const/ConstComposite.h"

#include <array>

// Composites: models that wear things. A composite character is put together from a skeleton, the pieces that its
// appearance word names, and what it wears; other composites only hold things in their hands. Changes take effect with
// the next CompositePollPending. A composite and its model are two handles; each is closed by who got it.

using HComposite = THandle<class CIComposite>*;
using HCompositePlayer = HComposite;              // the functions for characters check what they get

void CompositeInitialize(u32 fileId);             // reads the list of all pieces
void CompositeShutdown();
void CompositePollPending();                      // once a frame

// The model comes as a new handle, with the scale at which it is to be shown.
enum CompositeCreateFlags : u32 {
    COMPOSITE_SECOND_SKELETON = 0x1,
    COMPOSITE_FULL_DETAIL = 0x2,
    COMPOSITE_LOADED_ITEMS_ONLY = 0x4,
};
enum CompositeResolution : u32 { COMPOSITE_FULL, COMPOSITE_HALF };  // of the textures
HCompositePlayer CompositePlayerCreate(u32 createFlags, u32 resolution, u32 appearance, const Vec3& position,
                                       HModel* model, f32* scale);
HComposite CompositeMonsterCreate(u32 agentId, u32 definitionId, const Vec3& position, HModel* model, f32* scale);
HComposite CompositeCreate(u32 skeletonFileId, u32 partFileId, const Vec3& position, HModel* model, f32* scale);

// Characters. Where null is allowed it means the default one: usually the player's own.
void CompositePlayerSetDefault(HCompositePlayer character);
// False when the word needs another skeleton; nothing changes then. Null is allowed.
bool CompositePlayerSetAppearance(HCompositePlayer character, u32 appearance, f32* scale);
void CompositePlayerSetItem(HCompositePlayer character, u32 compositeId, u32 color, u32 dye);  // null is allowed
void CompositePlayerReset(HCompositePlayer character);  // null is allowed
struct CompositePlayerData {
    u32 appearance, count;
    std::array<u32, 5> ids, colors, dyes;
};
bool CompositePlayerGetData(HCompositePlayer character, CompositePlayerData& out);  // null is allowed
// Bits of character parts: 0 face, 1 over the head, 2 hair, 3 to 6 the body, 7 emblem.
void CompositePlayerSetVisibility(HCompositePlayer character, u32 showBase, u32 hideBase, u32 showItems,
                                  u32 hideItems);
struct CompositeEmblemDesign {
    u32 backgroundColor, patternColor, symbolColor;
    u32 background, pattern, symbol, trim;
};
void CompositePlayerSetEmblem(HCompositePlayer character, const CompositeEmblemDesign* design, u32 teamColor);
void CompositePlayerSetEmblemColor(HCompositePlayer character, u32 teamColor);
void CompositePlayerClearEmblem(HCompositePlayer character);

// All composites. Slot 7 is the body costume, 8 the head costume.
constexpr u32 COMPOSITE_SLOTS = 9;
HModel CompositeGetModel(HComposite composite);
void CompositeSetSlotItem(HComposite composite, u32 slot, u32 itemId, u32 color);
u32  CompositeGetSlotItem(HComposite composite, u32 slot);
HModel CompositeGetSlotModel(HComposite composite, u32 slot);                 // what it holds there, or null
u32  CompositeGetSlotClassFlags(HComposite composite, u32 slot);
void CompositeSetAgentGeometry(HComposite composite, u32 agentId);
void CompositeItemChanged(u32 itemId);

// The list of pieces. Ids count from 1.
enum CompositeType : u32 {
    COMPOSITE_SKELETON = 1,
    COMPOSITE_SKELETON_2 = 2,
    COMPOSITE_EMBLEM = 9,
    COMPOSITE_FACE_1 = 10,                        // by the character's sex
    COMPOSITE_FACE_0 = 11,
    COMPOSITE_HAIR_1 = 12,
    COMPOSITE_HAIR_0 = 13,
    COMPOSITE_FIRST_ITEM = 14,                    // up to COMPOSITE_TYPES
};
std::span<const u16> CompositeGetList(u32 type, u32 race, u32 profession);
u32  CompositeGetType(u32 compositeId);           // COMPOSITE_TYPES: no such piece
bool CompositeIsItem(u32 compositeId);
bool CompositeMatches(u32 compositeId, u32 profession, u32 type);
u32  CompositeGetGeometry(u32 compositeId);       // the model file, or 0
HModel CompositeCreateItemModel(u32 itemId, const Vec3& position, MissingFiles& missing);    // pictures still to come
// Files that these pieces need.
void CompositeAddToManifest(std::span<const u32> compositeIds, std::vector<u32>& fileIds);
void CompositeAddAllToManifest(std::vector<u32>& fileIds);

// Pictures for the interface, as new handles.
HGrTexture CompositeCreateEmblemTexture(u32 resolution);
void CompositeDrawEmblem(HGrTexture texture, u32 resolution, const CompositeEmblemDesign* design, u32 teamColor);
HGrTexture CompositeLoadUiTexture(u32 modelFileId);
HGrTexture CompositeLoadItemUiTexture(u32 itemId);
HGrTexture CompositeLoadModelUiTexture(u32 id, u32 flags, u32 color = 0, u32 dye = 0);
bool CompositeIsUiTexturePending(HGrTexture texture);       // of these, a sign until the file has come
