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
constexpr u32 AGENT_PIECES = 8;

// Where things of a type hang, a bit for each place.
u32 LinksOf(u32 itemType) {
    switch (itemType) {
        case 5: case 12: case 15: case 35: return 0x1;
        case 1: case 2: case 6: case 22: case 26: case 27: case 28: case 36: case 42: return 0x2;
        case 16: return 0x4;
        case 24: return 0x8;
        case 32: return 0x3;                      // in both hands
        default: return 0;
    }
}

ItemInfo InfoOf(u32 item) {
    const ItemInfo* info = item ? ItCliFindItemInfo(item) : nullptr;
    return info ? *info : ItemInfo{};
}

// How large things look right in the hands of a model of this size.
f32 LinkedScale(HModel model) {
    constexpr f32 person = 72, small = 48, large = 96;
    const f32 own = ModelGetFileScale(model);
    if (own != 1)
        return own;
    const ModelFileVector size = ModelGetFileVector(model, 0);
    const f32 height = ModelGetScale(model) * (size.top - size.bottom);
    return height < small || height > large ? std::clamp(height / person, 0.8f, 1.2f) : 1;
}

}  // namespace

// The lists of all composites, and of those that wait for the next frame.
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

// To put somebody together takes milliseconds, and a crowd may come at once: the rest keeps its place for the next
// frame. So does who is new during play, for the window that shows them is made in this one.
void CIComposite::ProcessPending(CIComposite* first) {
    constexpr u32 mostMs = 4;
    const u32 start = TimeGetRealMs();
    // An update can end composites, its own included.
    std::vector<HandlePtr<HComposite>> waiting;
    for (CIComposite& composite : Lists().pending)
        if (!std::exchange(composite.m_isNew, false) || !composite.IsAssembled() || !MdlAheadIsEnabled())
            waiting.emplace(&composite == first ? waiting.begin() : waiting.end(), CompositeWrap(&composite));
    for (const auto& handle : waiting) {
        CIComposite* composite = CompositeGet(handle.get());
        composite->pendingLink.Unlink();
        composite->Update();
        if (TimeGetRealMs() - start >= mostMs)
            return;
    }
}

void CIComposite::NotifyItemChanged(u32 item) {
    for (CIComposite& composite : Lists().all)
        composite.OnItemChanged(item);
}

u32 CIComposite::GetProfession() const { return PROFESSION_COUNT; }

// ---- Slots ----

// A costume replaces what the slots below it show. True when that changes what is there.
bool CIComposite::UpdateCostumeComponent(u32 slot, u32 itemModel) {
    const u32 profession = GetProfession();
    u32 piece = 0;
    if (profession && profession < PROFESSION_COUNT) {
        const u32 column = profession - 1;
        const u32 body = m_itemIds[EQUIP_COSTUME] ? InfoOf(m_itemIds[EQUIP_COSTUME]).model : 0;
        const u32 head = m_itemIds[EQUIP_COSTUME_HEAD] ? InfoOf(m_itemIds[EQUIP_COSTUME_HEAD]).model : 0;
        auto bodyPiece = [&](u32 part) {
            const u32 row = ConstCostumeFindA(body, 0);
            return row ? ConstCostumeGetAModel(row, part, column) : 0;
        };
        switch (slot) {
            case 2: piece = bodyPiece(3); break;
            case 3: piece = bodyPiece(1); break;
            case 5: piece = bodyPiece(0); break;
            case 6: piece = bodyPiece(2); break;
            case EQUIP_HEAD:
                if (const u32 row = ConstCostumeFindRow(head, 0))
                    piece = ConstCostumeGetBModel(row, column);
                break;
            case EQUIP_COSTUME:
            case EQUIP_COSTUME_HEAD: piece = itemModel; break;
        }
    }
    return std::exchange(m_costumeComponents[slot], piece) != piece || piece;
}

void CIComposite::CopyCostumeColor(u32 slot) {
    const ItemInfo& costume =
        m_shownItems[slot == EQUIP_HEAD ? EQUIP_COSTUME_HEAD : EQUIP_COSTUME];
    m_shownItems[slot].color = costume.color;
    m_shownItems[slot].dyeMaterial = costume.dyeMaterial;
}

void CIComposite::ReapplyCoveredSlots(u32 slot) {
    if (slot == EQUIP_COSTUME_HEAD)
        SetSlotItem(EQUIP_HEAD, m_itemIds[EQUIP_HEAD], 0);
    if (slot == EQUIP_COSTUME)
        for (u32 below : {5, 3, 6, 2})
            SetSlotItem(below, m_itemIds[below], 0);
}

void CIComposite::SetSlotItem(u32 slot, u32 item, u32 color) {
    ASSERT(slot < COMPOSITE_SLOTS);
    ItemInfo info = InfoOf(item);
    const bool isCostume = slot == EQUIP_COSTUME || slot == EQUIP_COSTUME_HEAD;
    const bool isOverrideNew = UpdateCostumeComponent(slot, info.model);
    if (!item && !m_costumeComponents[slot]) {
        if (!m_itemIds[slot] && !isOverrideNew)
            return;
        if (m_shownItems[slot].model)
            RemoveItem(slot);
        m_shownItems[slot] = {};
        m_itemIds[slot] = 0;
        if (isOverrideNew)
            ReapplyCoveredSlots(slot);
        return;
    }

    const ItemInfo old = m_shownItems[slot];
    if (m_costumeComponents[slot]) {
        info.model = m_costumeComponents[slot];
        info.flags |= COMPOSITE_ITEM_FROM_COSTUME;
        if (isCostume && color)
            info.color = u16(color);
    } else if (color) {
        info.color = u16(color);
        info.flags |= ITEM_IS_DYED;
    }
    auto store = [&] {
        m_shownItems[slot] = info;
        if (m_costumeComponents[slot] && !isCostume)
            CopyCostumeColor(slot);
    };
    if (m_itemIds[slot] == item && !isOverrideNew) {
        store();
        if (((old.flags ^ m_shownItems[slot].flags) & ITEM_IS_DYED || old.color != m_shownItems[slot].color) &&
            m_shownItems[slot].model)
            RefreshSlot(slot);
        return;
    }
    if (old.model)
        RemoveItem(slot);
    m_itemIds[slot] = item;
    store();
    if (m_shownItems[slot].model)
        ApplySlot(slot);
    if (isOverrideNew)
        ReapplyCoveredSlots(slot);
}

void CIComposite::OnItemChanged(u32 item) {
    for (u32 slot = 0; slot < COMPOSITE_SLOTS; ++slot) {
        if (m_itemIds[slot] != item)
            continue;
        m_shownItems[slot] = InfoOf(item);
        if (m_costumeComponents[slot]) {
            m_shownItems[slot].model = m_costumeComponents[slot];
            m_shownItems[slot].flags |= COMPOSITE_ITEM_FROM_COSTUME;
            auto pass = [&](u32 below) {
                if (!m_costumeComponents[below])
                    return;                       // that one isn't the costume's
                CopyCostumeColor(below);
                if (m_shownItems[below].model)
                    RefreshSlot(below);
            };
            if (slot == EQUIP_COSTUME_HEAD)
                pass(EQUIP_HEAD);
            else if (slot == EQUIP_COSTUME)
                for (u32 below : {5, 3, 6, 2})
                    pass(below);
            else
                CopyCostumeColor(slot);
        }
        if (m_shownItems[slot].model)
            RefreshSlot(slot);
    }
}

// ---- What hangs from the model ----

void CIComposite::AssignLinks(u32 slot, bool on) {
    const u32 places = LinksOf(m_shownItems[slot].type);
    for (u32 place = 0; place < COMPOSITE_LINKS; ++place)
        if (places >> place & 1 && (on || m_links[place].slot == slot)) {       // another may have taken it
            m_links[place].slot = on ? slot : COMPOSITE_SLOTS;
            m_links[place].isDirty = true;
            QueueUpdate();
        }
}
void CIComposite::ApplySlot(u32 slot) { AssignLinks(slot, true); }
void CIComposite::RemoveItem(u32 slot) { AssignLinks(slot, false); }

void CIComposite::RefreshSlot(u32 slot) {
    for (Link& link : m_links)
        if (link.slot == slot) {
            link.isDirty = true;
            QueueUpdate();
        }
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

// It is asked again in the next frame, if need be: no file comes that would tell.
bool CIComposite::ArePartFilesLoaded(std::span<const u32> files) {
    std::vector<MdlRef<ModelGeometry>> parts;
    for (u32 file : files)
        parts.push_back(MdlLoadModelFile(MdlFileIdToName(file).c_str(), MDL_WANT_GEOMETRY | MDL_WANT_ASYNC).geometry);
    const bool areRead =
        !ModelIsLoading(model.get()) && std::ranges::none_of(parts, [](const auto& part) { return part->isComing; });
    m_loadingParts = areRead ? std::vector<MdlRef<ModelGeometry>>() : std::move(parts);
    if (!areRead)
        QueueUpdate();
    return areRead;
}

void CIComposite::Update() {
    if (!m_pendingParts.empty() && ArePartFilesLoaded(m_pendingParts)) {
        const std::vector<u32> pieces = std::exchange(m_pendingParts, {});
        ModelSetPartFileIds(model.get(), u32(pieces.size()), pieces.data());
    }
    m_missing.Clear();                            // it may not wear that any more
    for (u32 place = 0; place < COMPOSITE_LINKS; ++place)
        if (m_links[place].isDirty)
            UpdateLink(place);
}

void CIComposite::UpdateLink(u32 place) {
    Link& link = m_links[place];
    if (link.model)
        ModelDetach(model.get(), LINK_KEYS[place], link.model.get());
    link.model.reset();
    link.isDirty = false;
    if (link.slot == COMPOSITE_SLOTS || !m_shownItems[link.slot].model)
        return;
    const ItemInfo& slot = m_shownItems[link.slot];
    if (!CompositeDataHasModel(slot.model)) {
        m_missing.Add(slot.model);
        link.isDirty = true;
        return;
    }
    HandlePtr<HModel> linked(ModelCreate(FileIdToName(slot.model), {0, 0, 0}, MODEL_NO_IMPOSTOR));
    if (!AcceptLinkedModel(linked.get()))
        return;
    link.model = std::move(linked);
    ModelSetScale(link.model.get(), LinkedScale(model.get()));
    ModelAttach(model.get(), LINK_KEYS[place], link.model.get(), 0);
    if (!ConstColorIsDefault(slot.color, slot.flags))
        TintLinkedModel(link.model.get(), slot);
}

// Colours the armor texture, as far as the mask that comes with it tells.
void CIComposite::TintLinkedModel(HModel linked, const ItemInfo& slot) const {
    HGrTexture companion = nullptr;
    const HandlePtr<HGrTexture> texture(ModelGetTexture(linked, COMPOSITE_BLIT_ARMOR, &companion));
    const HandlePtr<HGrTexture> mask(companion);
    if (!texture) {
        LogPrintf(LOG_ERROR,
                  "Linked item specifies a custom color but uses a model file %x that does not define an armor "
                  "texture.",
                  slot.model);
        return;
    }
    const HandlePtr<HGrTexture> tinted(mask ? GrTextureDuplicateHandle(texture.get())
                                            : HandleDuplicate(texture.get()));
    CompositeTextureAdjust(tinted.get(), ConstItemColorTransform(slot.color, slot.flags, slot.dyeMaterial));
    if (mask) {
        GrTextureBltFull(tinted.get(), {0, 0}, mask.get(), IMG_BLT_ALPHA_ONLY);
        GrTextureBltFull(texture.get(), {0, 0}, tinted.get(), IMG_BLT_BLEND | IMG_BLT_COLOR_ONLY);
    }
}

void CIComposite::SetAgentGeometry(u32 agent) {
    if (!definition || !(CharCliGetDefinition(definition).flags & CHAR_COMPOSITE))
        return;
    m_pendingParts = CompositeGetAgentParts(agent, definition);
    QueueUpdate();
}

std::vector<u32> CompositeGetAgentParts(u32 agent, u32 definition) {
    std::vector<u32> pieces;
    u32 cursor = 0, piece;
    while (CharCliCharacterEnumCompositeData(agent, definition, cursor, piece)) {
        if (pieces.size() == AGENT_PIECES) {
            LogPrintf(LOG_PERF,
                      "CharCliCharacterEnumCompositeData() returned more than %u composite ids and the model "
                      "geometry was truncated.",
                      AGENT_PIECES);
            break;
        }
        pieces.push_back(piece);
    }
    return pieces;
}
