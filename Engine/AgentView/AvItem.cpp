#include "Engine/AgentView/AvItem.h"

#include "Engine/Agent/AgApi.h"
#include "Engine/AgentView/AvEvent.h"
#include "Engine/AgentView/AvFiles.h"
#include "Engine/AgentView/AvManager.h"
#include "Engine/AgentView/AvSound.h"
#include "Engine/Frame/FrEvent.h"
#include "Engine/Graphics/GrTex.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Engine/Text/Text.h"
#include "Game/Client/ChCliPlayer.h"
#include "Game/Const/ConstColor.h"
#include "Item/ItCli.h"
#include "Item/ItCliName.h"

namespace IAgentView {

namespace {

// Flags of items
constexpr u32 IS_PIECE = 0x4, HAS_NO_NEAR_LABEL = 0x8, HAS_NO_GLINT = 0x2000;

std::map<u32, u32> s_droppers;                          // by the item's agent

ItemInfo GetItemInfo(u32 item) {
    const ItemInfo* info = ItCliFindItemInfo(item);
    return info ? *info : ItemInfo{};
}

struct ItemSounds { u32 landing, pickUp; };
ItemSounds GetItemSounds(u32 type) {
    constexpr u32 unnamed = 0;
    switch (type) {
    case unnamed: case ITEM_TYPE_LEGS: return {91602, 91603};
    case ITEM_TYPE_AXE: case ITEM_TYPE_HAMMER: case ITEM_TYPE_HEAD: case ITEM_TYPE_SHIELD: return {91612, 91613};
    case ITEM_TYPE_BOOTS: case ITEM_TYPE_GLOVES: case ITEM_TYPE_SWORD: case ITEM_TYPE_DAGGERS: return {91617, 91618};
    case ITEM_TYPE_BOW: case ITEM_TYPE_STAFF: return {91626, 91627};
    case ITEM_TYPE_CHEST: return {91604, 91605};
    case ITEM_TYPE_DYE: return {91619, 91620};
    case ITEM_TYPE_GOLD: return {91606, 91611};
    default: return {91607, 91614};
    }
}

}  // namespace

CItem::CItem(u32 agent, u32 item) : CAgent(agent, KIND), item(item) {
    BuildModel();
    if (s_droppers.contains(agent))
        m_throwModel = ModelFromFile(AV_FILE_ITEM_DROP, Position());    // load it before it is needed
    else if (ItCliItemExists(item))
        Appear(false);
}

void CItem::Refresh() {
    BuildModel();
    if (!s_droppers.contains(agent))
        Appear(false);                                  // the agent can be reported before the item
    OnFocusChanged();
}

// Creates the model of an item that isn't a piece of armour, in the item's colours.
static HandlePtr<HModel> CreateDyedModel(const ItemInfo& info, const Vec3& position) {
    constexpr u32 slotDyed = 1;
    HandlePtr<HModel> model = CharacterModelFromFile(info.model, position);
    const HandlePtr<HGrTexture> texture(ModelGetTexture(model.get(), slotDyed, nullptr));
    if (texture && !ConstColorIsDefault(info.color, info.flags)) {
        const ColorTransform dye = ConstItemColorTransform(info.color, info.flags, info.dyeMaterial);
        GrTextureAdjust(texture.get(), dye.brightness, dye.contrast, dye.hue, dye.saturation, dye.lightness);
    }
    return model;
}

// Creates the item's model. While the item is thrown, its model is attached to the one that moves it.
void CItem::BuildModel() {
    constexpr u32 sequenceLying = 0x303E5306;
    const ItemInfo info = GetItemInfo(item);
    HandlePtr<HModel> model;
    if (info.flags & IS_PIECE)
        model.reset(CompositeCreateItemModel(item, Position(), m_missing));    // adds missing files to `m_missing`
    if (!model)
        model = CreateDyedModel(info, Position());
    ModelPlaySequenceById(model.get(), sequenceLying, MODEL_SEQ_AT_END | MODEL_SEQ_NO_BLEND);

    const bool isFlying = m_throwModel && m_isShown;
    if (isFlying)
        ModelDetach(m_throwModel.get(), MODEL_AT_MIDDLE, Model());
    SetModel(std::move(model));
    if (isFlying)
        ModelAttach(m_throwModel.get(), MODEL_AT_MIDDLE, Model(), MODEL_LINK_OWN_ALPHA | MODEL_LINK_OWN_SEQUENCES);
}

// Loads the model that moves a thrown item, unless the constructor has done so. Returns false if the item can't fly.
bool CItem::PrepareThrow() {
    if (!m_throwModel)
        m_throwModel = ModelFromFile(AV_FILE_ITEM_DROP, Position());
    if (!m_throwModel)
        return false;
    std::vector<u32> sequences;
    ModelGetSequenceIds(m_throwModel.get(), sequences);
    return !sequences.empty();
}

// Shows an item that was hidden until now. `isThrown` lets it fly to its position first.
void CItem::Appear(bool isThrown) {
    if (m_isShown)
        return;
    m_isShown = true;
    const bool canFly = isThrown && PrepareThrow();
    if (!canFly) {
        m_throwModel.reset();
        return Land();
    }
    ModelPlaySequence(m_throwModel.get(), 0, MODEL_SEQ_NO_BLEND | MODEL_SEQ_HOLD);
    ModelAttach(m_throwModel.get(), MODEL_AT_MIDDLE, Model(), MODEL_LINK_OWN_ALPHA | MODEL_LINK_OWN_SEQUENCES);
    m_triggers.Schedule(TriggerKind::Landed, SeqDuration(m_throwModel.get(), 0));
}

void CItem::EndThrow() {
    if (m_throwModel)
        ModelDetach(m_throwModel.get(), MODEL_AT_MIDDLE, Model());
    m_throwModel.reset();
}

void CItem::OnTrigger(CTrigger&) {
    EndThrow();
    Land();
}

void CItem::Land() {
    const ItemInfo info = GetItemInfo(item);
    if (!(info.flags & HAS_NO_GLINT))
        m_glint = ModelFromFile(AV_FILE_ITEM_GLINT, Position());
    AvSoundPlayFile(GetItemSounds(info.type).landing, Position(), false);
    OnFocusChanged();
    RefreshLabelMasks();
}

void CItem::PlayPickUpSound() const { AvSoundPlayFile(GetItemSounds(GetItemInfo(item).type).pickUp, Position(), true); }

void CItem::SetOwner(u32 owner) {
    if (std::exchange(m_owner, owner) == owner)
        return;
    OnFocusChanged();
    RefreshLabelMasks();
}

void CItem::SetHolder(u32 holder) {
    m_holder = holder;
    RefreshLabelMasks();
}

bool CItem::IsReserved() const { return m_owner != AgentViewGetFocusAgent() && AgExists(m_owner); }

void CItem::OnFocusChanged() {
    SetFlag(VIEW_NO_NEAR_LABEL, GetItemInfo(item).flags & HAS_NO_NEAR_LABEL || IsReserved());
}

void CItem::Update(f32 seconds) {
    if (m_holder)
        return;
    CAgent::Update(seconds);
    if (m_owner && !AgExists(m_owner))
        SetOwner(0);
}

bool CItem::Render(bool isCulled, f32 seconds, std::vector<HGrModel>& models) {
    constexpr u32 typeQuest = 21;
    if (isCulled || !m_isShown)
        return false;
    const u32 type = GetItemInfo(item).type;
    if (AgentViewIsCinematic() && type != ITEM_TYPE_BUNDLE && type != typeQuest)
        return false;
    UpdateAlpha();
    if (!Alpha())
        return false;
    ModelRender(m_throwModel ? m_throwModel.get() : Model(), &models, seconds, 0);
    if (m_glint)
        ModelRender(m_glint.get(), &models, seconds, 0);
    m_wasDrawn = true;
    return true;
}

// Small items can be clicked in a larger area than they cover.
bool CItem::HitTest(const Vec3& origin, const Vec3& direction, f32& distance) const {
    const f32 z = Position().z;
    return RayHitsCylinder({Flat(Position()), 1.5f * Radius(), z - std::max(Height(), 25.0f), z}, origin, direction,
                           distance);
}

// Items can be picked up even before they are visible.
std::optional<f32> CItem::CategoryTest(u32 mask) const {
    if (!(mask & KIND) || !ItCliItemExists(item) || m_holder || (mask & AV_NO_RESERVED_ITEMS && IsReserved()))
        return {};
    return 0;
}

CAgent::Label CItem::GetLabel(bool withDescription) {
    constexpr u32 lineFeed = 2, textReserved = 2502;
    constexpr GrColor grey = 0xFF808080;
    if (!ItCliItemExists(item))
        return {};
    GrColor color = 0;
    u32 nameParts = ITEM_NAME_ALL;
    if (IsReserved()) {                                 // grey instead of the colour of its rarity
        color = grey;
        nameParts &= ~u32(ITEM_NAME_COLOR);
    }
    Label label = {.name = ItCliBuildItemName(item, nameParts),
                   .isAlwaysStrong = true,
                   .color = color,
                   .nearColor = color};
    if (!withDescription)
        return label;
    label.description = ItCliGetItemName(item, ITEM_NAME_ALL);    // not the name, but the text below it
    if (AgentViewGetKind(m_owner) == AV_KIND_CHARACTER) {
        const char16_t* owner = TextEncodeIdArgs(textReserved, {{TextEncoded1, CharCliGetAgentName(m_owner)}});
        label.description = label.description ? TextConcat(TextAppendId(label.description, lineFeed), owner) : owner;
    }
    return label;
}

void ItemLink(u32 itemAgent, u32 dropper) {
    if (dropper)
        s_droppers[itemAgent] = dropper;
    else
        s_droppers.erase(itemAgent);
}

void ItemsAppearFrom(u32 dropper) {
    std::erase_if(s_droppers, [&](const auto& link) {
        if (CItem* view = link.second == dropper ? Find<CItem>(link.first) : nullptr)
            view->Appear(true);
        return link.second == dropper;
    });
}

// Destroys the items that a character has picked up. The sound and the notification are only for items picked up by the
// character that the camera follows.
void ItemsDestroyPickedUp(u32 holder) {
    std::vector<const CItem*> held;                     // collected first, because destroying one changes the views
    for (auto& [agent, view] : GetViews()) {
        const CItem* found = Find<CItem>(agent);
        if (found && found->Holder() == holder)
            held.push_back(found);
    }
    for (const CItem* view : held) {
        if (holder == AgentViewGetFocusAgent()) {
            view->PlayPickUpSound();
            NotifyWindows(UI_MSG_ITEM_PICKED_UP, ItemPickedUpMsg{view->item, holder});
        }
        DestroyAgent(view->agent);
    }
}

void ItemShutdown() { s_droppers.clear(); }

}  // namespace IAgentView
