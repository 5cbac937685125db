#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Model/MdlApi.h"
#include "Game/Const/ConstComposite.h"

#include <array>

// Composites are models that hold or wear items. A composite character is assembled from a skeleton, the components
// that its appearance value selects, and what it wears. Other composites only hold items in their hands. Changes take
// effect with the next CompositePollPending. A composite and its model have separate handles; the caller closes both.

using HComposite = THandle<class CIComposite>*;
using HCompositePlayer = HComposite;              // a character; functions for characters check the type

void CompositeInitialize(u32 fileId);             // reads the list of all components
void CompositeShutdown();
void CompositePollPending();                      // call it once a frame

enum CompositeCreateFlags : u32 {
    COMPOSITE_SECOND_SKELETON = 0x1,
    COMPOSITE_FULL_DETAIL = 0x2,
    COMPOSITE_LOADED_ITEMS_ONLY = 0x4,
};
enum CompositeResolution : u32 { COMPOSITE_FULL, COMPOSITE_HALF };  // of the textures
// `model` receives a new handle, and `scale` the size at which to show the model. Either may be null.
HCompositePlayer CompositePlayerCreate(u32 createFlags, u32 resolution, u32 appearance, const Vec3& position,
                                       HModel* model, f32* scale);
HComposite CompositeMonsterCreate(u32 agentId, u32 definitionId, const Vec3& position, HModel* model, f32* scale);
HComposite CompositeCreate(u32 skeletonFileId, u32 partFileId, const Vec3& position, HModel* model, f32* scale);

// Characters. Where a function accepts null, it stands for the default character, which is usually the player's.
void CompositePlayerSetDefault(HCompositePlayer character);
// Returns false and changes nothing if the new appearance needs another skeleton. Accepts null.
bool CompositePlayerSetAppearance(HCompositePlayer character, u32 appearance, f32* scale);
void CompositePlayerSetItem(HCompositePlayer character, u32 compositeId, u32 color, u32 dye);  // accepts null
void CompositePlayerReset(HCompositePlayer character);              // takes off all items; accepts null
struct CompositePlayerData {
    u32 appearance, count;
    std::array<u32, 5> ids, colors, dyes;
};
bool CompositePlayerGetData(HCompositePlayer character, CompositePlayerData& out);             // accepts null
// Shows and hides parts of a character, both those of the body (`Base`) and the items that cover them. Each bit is a
// part: 0 face, 1 headgear over the hair, 2 hair or headgear that replaces it, 3 chest, 4 legs, 5 feet, 6 hands, 7
// emblem.
void CompositePlayerSetVisibility(HCompositePlayer character, u32 showBase, u32 hideBase, u32 showItems,
                                  u32 hideItems);
struct CompositeEmblemDesign {
    u32 backgroundColor, patternColor, symbolColor;
    u32 background, pattern, symbol, trim;
};
void CompositePlayerSetEmblem(HCompositePlayer character, const CompositeEmblemDesign* design, u32 teamColor);
void CompositePlayerSetEmblemColor(HCompositePlayer character, u32 teamColor);
void CompositePlayerClearEmblem(HCompositePlayer character);

// Functions for all composites, not only for characters. Slots are values of ItemEquipSlot.
constexpr u32 COMPOSITE_SLOTS = 9;
HModel CompositeGetModel(HComposite composite);
void CompositeSetSlotItem(HComposite composite, u32 slot, u32 itemId, u32 color);
u32  CompositeGetSlotItem(HComposite composite, u32 slot);
HModel CompositeGetSlotModel(HComposite composite, u32 slot);       // a new handle to the held item's model, or null
u32  CompositeGetSlotClassFlags(HComposite composite, u32 slot);
void CompositeSetAgentGeometry(HComposite composite, u32 agentId);
void CompositeItemChanged(u32 itemId);

// Functions that look up components. Their ids start at 1.
enum CompositeType : u32 {
    COMPOSITE_SKELETON = 1,
    COMPOSITE_SKELETON_2 = 2,
    COMPOSITE_EMBLEM = 9,
    COMPOSITE_FACE_1 = 10,                        // for characters of sex 1
    COMPOSITE_FACE_0 = 11,
    COMPOSITE_HAIR_1 = 12,
    COMPOSITE_HAIR_0 = 13,
    COMPOSITE_FIRST_ITEM = 14,                    // all types from here on are items
};
std::span<const u16> CompositeGetList(u32 type, u32 race, u32 profession);
u32  CompositeGetType(u32 compositeId);           // COMPOSITE_TYPES if the component doesn't exist
bool CompositeIsItem(u32 compositeId);
bool CompositeMatches(u32 compositeId, u32 profession, u32 type);
u32  CompositeGetGeometry(u32 compositeId);       // the model file of an item, or 0
// Creates a model that shows the item alone. Textures that can't be loaded yet are added to `missing`.
HModel CompositeCreateItemModel(u32 itemId, const Vec3& position, MissingFiles& missing);
// Add to `fileIds` the files that these components, or all components, need.
void CompositeAddToManifest(std::span<const u32> compositeIds, std::vector<u32>& fileIds);
void CompositeAddAllToManifest(std::vector<u32>& fileIds);

// Textures for the user interface, as new handles.
HGrTexture CompositeCreateEmblemTexture(u32 resolution);
void CompositeDrawEmblem(HGrTexture texture, u32 resolution, const CompositeEmblemDesign* design, u32 teamColor);
HGrTexture CompositeLoadUiTexture(u32 modelFileId);
HGrTexture CompositeLoadItemUiTexture(u32 itemId);
HGrTexture CompositeLoadModelUiTexture(u32 id, u32 flags, u32 color = 0, u32 dye = 0);
bool CompositeIsUiTexturePending(HGrTexture texture);           // true while it shows a placeholder for a missing file
