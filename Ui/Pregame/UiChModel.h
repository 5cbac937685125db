#pragma once
#include "Engine/Model/CpsApi.h"

#include <optional>

// An animated character for the screens before the game.
class UiChModel {
public:
    // Groups of animations. PlayGroup selects one of a group's animations at random.
    static constexpr u32 GROUP_COUNT = 7, GROUP_IDLE = 1;

    UiChModel();
    ~UiChModel();

    void SetAppearance(u32 appearance);           // call this before the functions that add items
    void SetItem(u32 piece, u32 color, u32 dye);
    void ClearItems();
    // Replaces all items. If the colour isn't a dye for new characters, the items get a random dye.
    void SetDefaultItems(u32 campaign, u32 color);
    void SetSlot(u32 item, u32 slot);             // an item of the item client
    void MakeDefault();                           // functions that accept no composite then use this one

    void SetPlacement(const Vec3& position, const Vec3& facing);
    void Show(bool show) { m_targetOpacity = show; }              // fades in or out
    void SetGroup(u32 group, std::vector<u32> sequences);
    void PlayGroup(u32 group, u32 flags);
    void RequestRandomStart() { m_startsAtRandom = true; }

    void Tick(f32 seconds);
    const std::vector<HGrModel>& Rendered() const { return m_rendered; }      // by the last Tick

    struct Location { Vec3 position, direction; };
    std::optional<Location> FindLocation(u32 key) const;
    f32 GetScale() const;
    f32 GetHeight() const;                        // of the rendered model; 0: nothing was rendered
    struct HeightRange { f32 lowest = 0, highest = 0; };
    HeightRange MeasureRange();                   // its height at the minimum and the maximum size

private:
    void CreateModel();
    void ClearRendered();
    void Fade(f32 seconds);
    f32  ChooseStartTime() const;

    static inline const UiChModel* s_default = nullptr;
    HandlePtr<HCompositePlayer> m_composite;
    HandlePtr<HModel> m_model;
    std::vector<HGrModel> m_rendered;             // handles of its own
    u32  m_appearance = 0;
    u32  m_slots[COMPOSITE_SLOTS] = {};
    Vec3 m_position, m_facing = {0, 1, 0};
    f32  m_opacity = 1, m_targetOpacity = 1;
    std::vector<u32> m_groups[GROUP_COUNT];
    u32  m_sequence = 0;                          // the animation that is playing
    f32  m_time = 0;
    bool m_startsAtRandom = false;
};
