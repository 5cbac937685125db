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

// If the current model can't get the new appearance, replaces it by another one.
void UiChModel::SetAppearance(u32 appearance) {
    m_appearance = appearance;
    if (m_composite && CompositePlayerSetAppearance(m_composite.get(), appearance, nullptr))
        return;
    const bool hadModel = bool(m_model);
    const f32 time = m_time;
    HModel model = nullptr;
    f32 scale;
    m_composite.reset(CompositePlayerCreate(COMPOSITE_SECOND_SKELETON | COMPOSITE_FULL_DETAIL, COMPOSITE_FULL,
                                            appearance, m_position, &model, &scale));
    m_model.reset(model);
    if (s_default == this)
        MakeDefault();
    PlayGroup(GROUP_IDLE, hadModel ? u32(MODEL_SEQ_NO_BLEND) : 0);
    if (hadModel) {                               // continue the idle animation of the previous model
        m_time = time;
        ModelRender(model, nullptr, time, 0);
    }
    SetPlacement(m_position, m_facing);
    ClearRendered();
}

void UiChModel::SetItem(u32 piece, u32 color, u32 dye) {
    ASSERT(m_composite);
    CompositePlayerSetItem(m_composite.get(), piece, color, dye);
}

void UiChModel::ClearItems() {
    ASSERT(m_composite);
    CompositePlayerReset(m_composite.get());
}

// Puts on the clothes of a new character.
void UiChModel::SetDefaultItems(u32 campaign, u32 color) {
    constexpr u32 pieceCount = 4, campaignCount = 5;
    ClearItems();
    const u32 profession = CharCliUnpackAppearance(CHAR_PROFESSION, m_appearance);
    if (profession >= PROFESSION_COUNT)
        return;
    if (CrFindDyeIndex(color) < 0)
        color = CrGetRandomDye();
    for (u32 piece = 0; piece < pieceCount; ++piece) {
        const PreviewItem preview =
            ConstItemGetPreviewValue(std::clamp(campaign, 1u, campaignCount), profession, piece);
        if (preview.item)
            SetItem(preview.item, color, preview.flags);    // `flags` is the material for dyes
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

void UiChModel::PlayGroup(u32 group, u32 flags) {
    ASSERT(group < GROUP_COUNT && m_model);
    const std::vector<u32>& sequences = m_groups[group];
    m_sequence = sequences.empty() ? m_groups[GROUP_IDLE][0] : sequences[RandomU32() % sequences.size()];
    m_time = 0;
    u32 count, first;
    ModelFindSequence(m_model.get(), m_sequence, count, first);
    if (count)
        ModelPlaySequence(m_model.get(), first + RandomU32() % count, flags);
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

// The size is part of the appearance. Tries both limits, and then restores it.
Vec2 UiChModel::MeasureRange() {
    const f32 unscaledHeight = GetHeight() / GetScale();
    if (!unscaledHeight)
        return {};
    const auto getHeight = [&](s32 size) {
        f32 scale;
        CompositePlayerSetAppearance(m_composite.get(), CrLookWithField(m_appearance, CHAR_SIZE, u32(size)), &scale);
        return unscaledHeight * scale;
    };
    const Vec2 range = {getHeight(CR_MIN_SIZE), getHeight(CR_MAX_SIZE)};
    CompositePlayerSetAppearance(m_composite.get(), m_appearance, nullptr);
    return range;
}
