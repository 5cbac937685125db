#include "Ui/Pregame/UiChModel.h"
#include "Base/rtl/Random.h"
#include "Engine/Graphics/GrModel.h"
#include "Engine/Model/MdlDraw.h"
#include "Engine/Model/MdlSeq.h"
#include "Game/Client/CharData.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstItem.h"
#include "Ui/Pregame/CrLook.h"
#include "Ui/UiCharModel.h"

#include <algorithm>

UiChModel::UiChModel() : m_groups{{}, {0x8985FC38}, {}, {0x7F6FAA22}, {0xC2420D5A}, {0xD0EB63A4}, {0x372E7A83}} {}

UiChModel::~UiChModel() {
    if (s_default == this) {
        CompositePlayerSetDefault(nullptr);
        s_default = nullptr;
    }
    ClearRendered();
}

// Shows another appearance. The current model can't do that for another sex or profession, so it is replaced then.
void UiChModel::SetAppearance(u32 appearance) {
    m_appearance = appearance;
    if (m_composite && CompositePlayerSetAppearance(m_composite.get(), appearance, nullptr))
        return;
    const bool hadModel = bool(m_model);
    const f32 previousTime = m_time;
    CreateModel();
    PlayGroup(GROUP_IDLE, hadModel ? u32(MODEL_SEQ_NO_BLEND) : 0);
    if (hadModel) {                               // continue the idle animation of the previous model
        m_time = previousTime;
        ModelRender(m_model.get(), nullptr, previousTime, 0);
    }
    SetPlacement(m_position, m_facing);
    ClearRendered();
}

void UiChModel::CreateModel() {
    HModel model = nullptr;
    f32 ignoredScale;
    m_composite.reset(CompositePlayerCreate(COMPOSITE_SECOND_SKELETON | COMPOSITE_FULL_DETAIL, COMPOSITE_FULL,
                                            m_appearance, m_position, &model, &ignoredScale));
    m_model.reset(model);
    if (s_default == this)
        MakeDefault();
}

void UiChModel::SetItem(u32 piece, u32 color, u32 dye) {
    ASSERT(m_composite);
    CompositePlayerSetItem(m_composite.get(), piece, color, dye);
}

void UiChModel::ClearItems() {
    ASSERT(m_composite);
    CompositePlayerReset(m_composite.get());
}

// Puts on the clothes of a new character. `color` is a dye for new characters; any other value selects a random one.
void UiChModel::SetDefaultItems(u32 campaign, u32 color) {
    constexpr u32 pieceCount = 4, campaignCount = 5;
    ClearItems();
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, m_appearance);
    if (profession >= PROFESSION_COUNT)
        return;
    if (CrFindDyeIndex(color) < 0)
        color = CrGetRandomDye();
    const u32 knownCampaign = std::clamp(campaign, 1u, campaignCount);
    for (u32 piece = 0; piece < pieceCount; ++piece) {
        const PreviewItem preview = ConstItemGetPreviewValue(knownCampaign, profession, piece);
        const u32 dyeMaterial = preview.flags;
        if (preview.item)
            SetItem(preview.item, color, dyeMaterial);
    }
}

void UiChModel::SetSlot(u32 item, u32 slot) {
    ASSERT(m_composite && slot < COMPOSITE_SLOTS);
    m_slots[slot] = item;
    UiCharModelSetSlot(m_composite.get(), m_model.get(), m_slots, nullptr, slot, 0);
}

void UiChModel::MakeDefault() {
    CompositePlayerSetDefault(m_composite.get());
    s_default = this;
}

void UiChModel::SetPlacement(const Vec3& position, const Vec3& facing) {
    m_position = position;
    m_facing = facing;
    if (m_model)
        ModelSetPositionForward(m_model.get(), position, facing);
}

void UiChModel::SetGroup(u32 group, std::vector<u32> sequences) {
    ASSERT(group < GROUP_COUNT && (group != GROUP_IDLE || !sequences.empty()));
    m_groups[group] = std::move(sequences);
}

// Plays a random animation of the group, or the idle animation if the group is empty.
void UiChModel::PlayGroup(u32 group, u32 flags) {
    ASSERT(group < GROUP_COUNT && m_model);
    const std::vector<u32>& sequences = m_groups[group];
    m_sequence = sequences.empty() ? m_groups[GROUP_IDLE][0] : sequences[RandomU32() % sequences.size()];
    m_time = 0;

    // The model can have several variants of an animation.
    u32 variantCount, firstVariant;
    ModelFindSequence(m_model.get(), m_sequence, variantCount, firstVariant);
    if (variantCount)
        ModelPlaySequence(m_model.get(), firstVariant + RandomU32() % variantCount, flags);
    else
        ModelPlaySequenceById(m_model.get(), m_sequence, flags);          // its file may still be loading
}

// Moves the opacity towards its target.
void UiChModel::Fade(f32 seconds) {
    if (m_opacity == m_targetOpacity)
        return;
    const f32 step = 4 * seconds;
    m_opacity = std::clamp(m_targetOpacity, m_opacity - step, m_opacity + step);
    ModelSetAlpha(m_model.get(), u32(std::lround(m_opacity * 255)));
}

// Returns a random time within the first half of the current animation, or 0 if the model doesn't have it.
f32 UiChModel::ChooseStartTime() const {
    u32 count, first;
    ModelFindSequence(m_model.get(), m_sequence, count, first);
    return count ? RandomFloat() * ModelGetSequenceInfo(m_model.get(), first).seconds / 2 : 0;
}

// Advances the fading and the animation, and renders the model.
void UiChModel::Tick(f32 seconds) {
    ClearRendered();
    if (!m_model)
        return;
    Fade(seconds);
    const bool isVisible = m_opacity > 0;
    // Start at a random time, so that the characters don't move in step.
    if (isVisible && ModelIsLoaded(m_model.get()) && m_startsAtRandom) {
        m_startsAtRandom = false;
        seconds += ChooseStartTime();
    }
    m_time += seconds;
    ModelRender(m_model.get(), isVisible ? &m_rendered : nullptr, seconds, 0);
    // m_rendered has handles of its own.
    for (HGrModel& part : m_rendered)
        part = HandleDuplicate(part);
}

void UiChModel::ClearRendered() {
    std::ranges::for_each(m_rendered, HandleClose);
    m_rendered.clear();
}

std::optional<UiChModel::Location> UiChModel::FindLocation(u32 key) const {
    std::vector<Vec3> positions, directions;
    if (m_model && ModelIsLoaded(m_model.get()))
        ModelFindLocations(m_model.get(), key, positions, &directions);
    return positions.empty() ? std::nullopt : std::optional(Location{positions[0], Vec3Normalize(directions[0])});
}

f32 UiChModel::GetScale() const { return m_model ? ModelGetScale(m_model.get()) : 1; }

f32 UiChModel::GetHeight() const {
    if (m_rendered.empty())
        return 0;
    f32 radius;
    Vec2 extent;
    GrModelsMeasureExtent(u32(m_rendered.size()), m_rendered.data(), {m_position.x, m_position.y}, radius, extent);
    return std::max(m_position.z - extent.x, 0.f);
}

// Returns the character's heights at the smallest and at the largest size. The size is part of the appearance, so this
// applies both limits and then restores the appearance.
UiChModel::HeightRange UiChModel::MeasureRange() {
    const f32 unscaledHeight = GetHeight() / GetScale();
    if (!unscaledHeight)
        return {};
    const auto applySizeAndGetHeight = [&](s32 size) {
        f32 scale;
        CompositePlayerSetAppearance(m_composite.get(), CrLookWithField(m_appearance, CHAR_SIZE, u32(size)), &scale);
        return unscaledHeight * scale;
    };
    const f32 lowest = applySizeAndGetHeight(CR_MIN_SIZE);
    const f32 highest = applySizeAndGetHeight(CR_MAX_SIZE);
    CompositePlayerSetAppearance(m_composite.get(), m_appearance, nullptr);
    return {lowest, highest};
}
