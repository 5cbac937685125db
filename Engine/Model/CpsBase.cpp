#include "Engine/Model/CpsBase.h"
#include "Base/rtl/File.h"
#include "Base/rtl/MissingFiles.h"
#include "Base/rtl/List.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Time.h"
#include "Engine/Graphics/GrImage.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/CpsData.h"
#include "Engine/Model/CpsTex.h"
#include "Engine/Model/MdlAhead.h"
#include "Engine/Model/MdlLoad.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstCostume.h"

#include <algorithm>

namespace {

constexpr u32 LINK_KEYS[COMPOSITE_LINKS] = {MODEL_AT_LEFT_HAND, MODEL_AT_RIGHT_HAND, MODEL_AT_HEAD, MODEL_AT_SHIELD};
constexpr ItemEquipSlot BODY_SLOTS[] = {EQUIP_BOOTS, EQUIP_LEGS, EQUIP_GLOVES, EQUIP_CHEST};
constexpr u32 MAX_AGENT_PARTS = 8;

// Returns where items of this type are attached. Each bit is an index in LINK_KEYS.
u32 GetLinkMask(u32 itemType) {
    enum LinkMask : u32 { LEFT_HAND = 0x1, RIGHT_HAND = 0x2, HEAD = 0x4, SHIELD = 0x8 };
    switch (itemType) {
        case ITEM_TYPE_BOW: case ITEM_TYPE_FOCUS: case ITEM_TYPE_HAMMER: case ITEM_TYPE_SCYTHE:
            return LEFT_HAND;
        case ITEM_TYPE_AXE: case ITEM_TYPE_BUNDLE: case ITEM_TYPE_ROD: case ITEM_TYPE_STAFF: case ITEM_TYPE_SWORD:
        case ITEM_TYPE_THROWN: case ITEM_TYPE_SPEAR:
        case 1: case 42:                          // these types have no name, because nothing else uses them
            return RIGHT_HAND;
        case ITEM_TYPE_HEAD: return HEAD;
        case ITEM_TYPE_SHIELD: return SHIELD;
        case ITEM_TYPE_DAGGERS: return LEFT_HAND | RIGHT_HAND;          // one model in each hand
        default: return 0;
    }
}

ItemInfo GetItemInfo(u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    return info ? *info : ItemInfo{};
}

// The parts of a body costume, in the order of the table of costumes.
enum CostumePart : u32 { COSTUME_BOOTS, COSTUME_LEGS, COSTUME_GLOVES, COSTUME_CHEST };

// A costume has different components for each profession. These functions return the one for a profession, or 0 if
// there is no such costume. `costumeModel` is the model of the costume item.
u32 FindBodyCostumeComponent(u32 costumeModel, CostumePart part, u32 profession) {
    const u32 row = ConstCostumeFindA(costumeModel, 0);
    return row ? ConstCostumeGetAModel(row, part, profession - 1) : 0;
}
u32 FindHeadCostumeComponent(u32 costumeModel, u32 profession) {
    const u32 row = ConstCostumeFindRow(costumeModel, 0);
    return row ? ConstCostumeGetBModel(row, profession - 1) : 0;
}

bool IsCostumeSlot(u32 slot) { return slot == EQUIP_COSTUME || slot == EQUIP_COSTUME_HEAD; }

// Returns the scale at which held items fit a model of this size.
f32 GetLinkedItemScale(HModel model) {
    constexpr f32 person = 72, small = 48, large = 96;
    const f32 fileScale = ModelGetFileScale(model);
    if (fileScale != 1)
        return fileScale;
    const ModelExtent size = ModelGetFileVector(model, 0);
    const f32 height = ModelGetScale(model) * (size.top - size.bottom);
    return height < small || height > large ? std::clamp(height / person, 0.8f, 1.2f) : 1;
}

}  // namespace

// All composites, and those that have to be updated.
struct CompositeLists {
    TList<CIComposite, &CIComposite::allLink> all;
    TList<CIComposite, &CIComposite::pendingLink> pending;
};
static CompositeLists& Lists() {
    static auto* lists = new CompositeLists;      // outlives every composite
    return *lists;
}

CIComposite::CIComposite() { Lists().all.AddTail(this); }
CIComposite::~CIComposite() = default;

void CIComposite::QueueUpdate() {
    pendingLink.Unlink();
    Lists().pending.AddTail(this);
}

// Updating a character takes milliseconds, and many characters can appear at the same time. When `maxMs` have passed,
// the remaining composites therefore wait for the next frame. While files are read in the background, new characters
// also skip their first frame: if they are shown in a window, that frame is already busy creating the window. `first`
// is usually the player's character, which shouldn't have to wait for the others.
void CIComposite::ProcessPending(CIComposite* first) {
    constexpr u32 maxMs = 4;
    const u32 start = TimeGetRealMs();
    // An update can destroy composites, even the one that is being updated. Handles keep them alive.
    std::vector<HandlePtr<HComposite>> composites;
    for (CIComposite& composite : Lists().pending) {
        const bool waitsForNextFrame = composite.m_isNew && composite.IsAssembled() && MdlAheadIsEnabled();
        composite.m_isNew = false;
        if (waitsForNextFrame)
            continue;
        const auto position = &composite == first ? composites.begin() : composites.end();
        composites.emplace(position, CompositeWrap(&composite));
    }
    for (const auto& handle : composites) {
        CIComposite* composite = CompositeGet(handle.get());
        composite->pendingLink.Unlink();
        composite->Update();
        if (TimeGetRealMs() - start >= maxMs)
            return;
    }
}

void CIComposite::NotifyItemChanged(u32 item) {
    for (CIComposite& composite : Lists().all)
        composite.OnItemChanged(item);
}

u32 CIComposite::GetProfession() const { return PROFESSION_COUNT; }

// ---- Slots ----

// Returns the costume component that is shown instead of the item in a slot, or 0 if there is none. `itemModel` is the
// model of the slot's own item.
u32 CIComposite::FindCostumeComponent(u32 slot, u32 itemModel) const {
    const u32 profession = GetProfession();
    if (!profession || profession >= PROFESSION_COUNT)
        return 0;                                 // only characters with a profession wear costumes
    const u32 bodyCostume = GetItemInfo(m_itemIds[EQUIP_COSTUME]).model;
    const u32 headCostume = GetItemInfo(m_itemIds[EQUIP_COSTUME_HEAD]).model;
    switch (slot) {
    case EQUIP_CHEST: return FindBodyCostumeComponent(bodyCostume, COSTUME_CHEST, profession);
    case EQUIP_LEGS: return FindBodyCostumeComponent(bodyCostume, COSTUME_LEGS, profession);
    case EQUIP_BOOTS: return FindBodyCostumeComponent(bodyCostume, COSTUME_BOOTS, profession);
    case EQUIP_GLOVES: return FindBodyCostumeComponent(bodyCostume, COSTUME_GLOVES, profession);
    case EQUIP_HEAD: return FindHeadCostumeComponent(headCostume, profession);
    case EQUIP_COSTUME:
    case EQUIP_COSTUME_HEAD: return itemModel;
    default: return 0;
    }
}

// Gives `shown` the colour of the costume that covers the slot.
void CIComposite::CopyCostumeColor(u32 coveredSlot, ItemInfo& shown) const {
    const ItemInfo& costume = m_shownItems[coveredSlot == EQUIP_HEAD ? EQUIP_COSTUME_HEAD : EQUIP_COSTUME];
    shown.color = costume.color;
    shown.dyeMaterial = costume.dyeMaterial;
}

// Returns what a slot shows if it contains this item: the item itself, or the costume component that covers it. If
// `color` isn't 0, it replaces the item's own colour. A slot that a costume covers always has the costume's colour.
ItemInfo CIComposite::GetShownItem(u32 slot, u32 item, u32 color) const {
    ItemInfo shown = GetItemInfo(item);
    if (color) {
        shown.color = u16(color);
        shown.flags |= ITEM_IS_DYED;
    }
    const u32 costumeComponent = m_costumeComponents[slot];
    if (!costumeComponent)
        return shown;
    shown.model = costumeComponent;
    shown.flags |= COMPOSITE_ITEM_FROM_COSTUME;
    const bool isCoveredSlot = !IsCostumeSlot(slot);
    if (isCoveredSlot)
        CopyCostumeColor(slot, shown);
    return shown;
}

// Updates the slots that a costume covers. Does nothing if the slot isn't for costumes.
void CIComposite::ReapplyCoveredSlots(u32 costumeSlot) {
    if (costumeSlot == EQUIP_COSTUME_HEAD)
        SetSlotItem(EQUIP_HEAD, m_itemIds[EQUIP_HEAD], 0);
    if (costumeSlot == EQUIP_COSTUME)
        for (u32 slot : BODY_SLOTS)
            SetSlotItem(slot, m_itemIds[slot], 0);
}

void CIComposite::ClearSlot(u32 slot, bool hadCostume) {
    if (m_shownItems[slot].model)
        RemoveItem(slot);
    m_shownItems[slot] = {};
    m_itemIds[slot] = 0;
    if (hadCostume)
        ReapplyCoveredSlots(slot);
}

// Called when a slot gets the same item again, which may have a new colour.
void CIComposite::UpdateSlotColor(u32 slot, const ItemInfo& shown) {
    const ItemInfo previous = m_shownItems[slot];
    m_shownItems[slot] = shown;
    const bool hasNewColor = (previous.flags ^ shown.flags) & ITEM_IS_DYED || previous.color != shown.color;
    if (hasNewColor && shown.model)
        RefreshSlot(slot);
}

void CIComposite::ReplaceItem(u32 slot, u32 item, const ItemInfo& shown) {
    if (m_shownItems[slot].model)
        RemoveItem(slot);
    m_itemIds[slot] = item;
    m_shownItems[slot] = shown;
    if (shown.model)
        ApplySlot(slot);
}

// Puts an item into a slot, or removes the current one if `item` is 0. If `color` isn't 0, it replaces the item's own
// colour. If a costume covers the slot, the costume is shown instead of the item (see GetShownItem).
void CIComposite::SetSlotItem(u32 slot, u32 item, u32 color) {
    ASSERT(slot < COMPOSITE_SLOTS);
    const bool hadCostume = m_costumeComponents[slot] != 0;
    m_costumeComponents[slot] = FindCostumeComponent(slot, GetItemInfo(item).model);
    const bool hasCostume = m_costumeComponents[slot] != 0;
    if (!item && !hasCostume) {
        if (m_itemIds[slot] || hadCostume)
            ClearSlot(slot, hadCostume);
        return;
    }

    const ItemInfo shown = GetShownItem(slot, item, color);
    const bool involvesCostume = hasCostume || hadCostume;
    if (m_itemIds[slot] == item && !involvesCostume) {
        UpdateSlotColor(slot, shown);             // nothing else can be different
        return;
    }
    ReplaceItem(slot, item, shown);
    if (IsCostumeSlot(slot) && involvesCostume)
        ReapplyCoveredSlots(slot);
}

// Updates a slot that a costume may cover, after the costume's colour has changed.
void CIComposite::RefreshCoveredSlot(u32 coveredSlot) {
    if (!m_costumeComponents[coveredSlot])
        return;                                   // the costume doesn't cover this slot
    CopyCostumeColor(coveredSlot, m_shownItems[coveredSlot]);
    if (m_shownItems[coveredSlot].model)
        RefreshSlot(coveredSlot);
}

// Updates the slots that a costume covers, after its colour has changed. Does nothing if the slot isn't for costumes.
void CIComposite::RefreshCoveredSlots(u32 costumeSlot) {
    if (!m_costumeComponents[costumeSlot])
        return;
    if (costumeSlot == EQUIP_COSTUME_HEAD)
        RefreshCoveredSlot(EQUIP_HEAD);
    if (costumeSlot == EQUIP_COSTUME)
        for (u32 coveredSlot : BODY_SLOTS)
            RefreshCoveredSlot(coveredSlot);
}

// Called when the properties of an item have changed, such as its colour.
void CIComposite::OnItemChanged(u32 item) {
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot) {
        if (m_itemIds[slot] != item)
            continue;
        m_shownItems[slot] = GetShownItem(slot, item, 0);
        RefreshCoveredSlots(slot);
        if (m_shownItems[slot].model)
            RefreshSlot(slot);
    }
}

// ---- Attached items ----

// Assigns a location to a slot, or to none. The attached model only changes with the next Update.
void CIComposite::AssignLink(Link& link, u32 slot) {
    link.slot = slot;
    link.isDirty = true;
    QueueUpdate();
}

// Attaches the item in a slot to the locations for its type.
void CIComposite::ApplySlot(u32 slot) {
    const u32 linkMask = GetLinkMask(m_shownItems[slot].type);
    for (u32 i = 0; i < COMPOSITE_LINKS; ++i)
        if (linkMask >> i & 1)
            AssignLink(m_links[i], slot);
}

// Frees the locations for the item in a slot, unless they have been assigned to another slot.
void CIComposite::RemoveItem(u32 slot) {
    const u32 linkMask = GetLinkMask(m_shownItems[slot].type);
    for (u32 i = 0; i < COMPOSITE_LINKS; ++i)
        if (linkMask >> i & 1 && m_links[i].slot == slot)
            AssignLink(m_links[i], NO_SLOT);
}

// Attaches the item in a slot again, because its properties have changed.
void CIComposite::RefreshSlot(u32 slot) {
    for (Link& link : m_links)
        if (link.slot == slot)
            AssignLink(link, slot);
}

u32 CIComposite::GetItemClassFlags(u32 slot) const {
    for (const Link& link : m_links)
        if (link.slot == slot && link.model)
            return ModelGetClassFlags(link.model.get());
    return 0;
}

HModel CIComposite::GetSlotModel(u32 slot) const {
    for (const Link& link : m_links)
        if (link.slot == slot && link.model)
            return HandleDuplicate(link.model.get());
    return nullptr;
}

// If files are still loading, checks again in the next frame, because nothing reports when they are loaded. Until then,
// `m_loadingParts` refers to all of the files, so that those that are loaded already stay in the cache.
bool CIComposite::LoadPartFiles(std::span<const u32> files) {
    std::vector<MdlRef<ModelGeometry>> parts;
    for (u32 file : files)
        parts.push_back(MdlLoadModelFile(MdlFileIdToName(file).c_str(), MDL_WANT_GEOMETRY | MDL_WANT_ASYNC).geometry);
    const bool areLoaded =
        !ModelIsLoading(model.get()) && std::ranges::none_of(parts, [](const auto& part) { return part->isLoading; });
    m_loadingParts = areLoaded ? std::vector<MdlRef<ModelGeometry>>() : std::move(parts);
    if (!areLoaded)
        QueueUpdate();
    return areLoaded;
}

void CIComposite::Update() {
    if (!m_pendingParts.empty() && LoadPartFiles(m_pendingParts)) {
        const std::vector<u32> partFiles = std::exchange(m_pendingParts, {});
        ModelSetPartFileIds(model.get(), u32(partFiles.size()), partFiles.data());
    }
    m_missing.Clear();                            // the items may have changed since
    for (u32 linkIndex = 0; linkIndex < COMPOSITE_LINKS; ++linkIndex)
        if (m_links[linkIndex].isDirty)
            UpdateLink(linkIndex);
}

// Replaces the model that is attached to a location.
void CIComposite::UpdateLink(u32 linkIndex) {
    Link& link = m_links[linkIndex];
    if (link.model)
        ModelDetach(model.get(), LINK_KEYS[linkIndex], link.model.get());
    link.model.reset();
    link.isDirty = false;
    if (link.slot == NO_SLOT || !m_shownItems[link.slot].model)
        return;
    const ItemInfo& item = m_shownItems[link.slot];
    if (!CompositeDataHasModel(item.model)) {
        m_missing.Add(item.model);
        link.isDirty = true;                      // try again in the next Update, when the file has arrived
        return;
    }
    HandlePtr<HModel> linked(ModelCreate(FileIdToName(item.model), {0, 0, 0}, MODEL_NO_IMPOSTOR));
    if (!AcceptLinkedModel(linked.get()))
        return;
    link.model = std::move(linked);
    ModelSetScale(link.model.get(), GetLinkedItemScale(model.get()));
    ModelAttach(model.get(), LINK_KEYS[linkIndex], link.model.get(), 0);
    if (!ConstColorIsDefault(item.color, item.flags))
        TintLinkedModel(link.model.get(), item);
}

// Tints the armour texture of a held item: where its mask is set, or everywhere if it has none.
void CIComposite::TintLinkedModel(HModel linked, const ItemInfo& item) const {
    HGrTexture maskHandle = nullptr;
    const HandlePtr<HGrTexture> texture(ModelGetTexture(linked, COMPOSITE_BLIT_ARMOR, &maskHandle));
    const HandlePtr<HGrTexture> mask(maskHandle);
    if (!texture) {
        LogPrintf(LOG_ERROR,
                  "Linked item specifies a custom color but uses a model file %x that does not define an armor "
                  "texture.",
                  item.model);
        return;
    }
    const ColorTransform color = ConstItemColorTransform(item.color, item.flags, item.dyeMaterial);
    if (!mask) {
        CompositeTextureAdjust(texture.get(), color);
        return;
    }
    // Draw a tinted copy over the texture. The mask becomes the copy's alpha, so it is only visible where the mask is
    // set.
    const HandlePtr<HGrTexture> tinted(GrTextureDuplicateHandle(texture.get()));
    CompositeTextureAdjust(tinted.get(), color);
    GrTextureBltFull(tinted.get(), {0, 0}, mask.get(), IMG_BLT_ALPHA_ONLY);
    GrTextureBltFull(texture.get(), {0, 0}, tinted.get(), IMG_BLT_BLEND | IMG_BLT_COLOR_ONLY);
}

void CIComposite::SetAgentGeometry(u32 agent) {
    if (!definition || !(CharCliGetDefinition(definition).flags & CHAR_COMPOSITE))
        return;
    m_pendingParts = CompositeGetAgentParts(agent, definition);
    QueueUpdate();
}

// Returns the part files from which the agent's model is assembled.
std::vector<u32> CompositeGetAgentParts(u32 agent, u32 definition) {
    std::vector<u32> parts;
    u32 cursor = 0, part;
    while (CharCliCharacterEnumCompositeData(agent, definition, cursor, part)) {
        if (parts.size() == MAX_AGENT_PARTS) {
            LogPrintf(LOG_PERF,
                      "CharCliCharacterEnumCompositeData() returned more than %u composite ids and the model "
                      "geometry was truncated.",
                      MAX_AGENT_PARTS);
            break;
        }
        parts.push_back(part);
    }
    return parts;
}
