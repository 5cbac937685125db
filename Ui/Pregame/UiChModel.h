#pragma once
#include "Engine/Model/CpsApi.h"

#include <optional>

// One animated character as the screens before the game show it.
class UiChModel {
public:
    static constexpr u32 ROWS = 7, ROW_IDLE = 1;  // lists of sequences, one of which is taken by chance

    UiChModel();
    ~UiChModel();

    void SetAppearance(u32 appearance);           // comes before everything that dresses it
    void SetItem(u32 piece, u32 color, u32 dye);
    void ClearItems();
    void SetDefaultItems(u32 campaign, u32 color);                // a colour that new characters don't have: any
    void SetSlot(u32 item, u32 slot);             // an item of the item client
    void MakeDefault();                           // for those that draw "the player's character"

    void SetPlacement(const Vec3& position, const Vec3& facing);
    void Show(bool show) { m_targetOpacity = show; }              // it fades
    void SetRow(u32 row, std::vector<u32> sequences);
    void PlayRow(u32 row, u32 flags);
    void RequestRandomStart() { m_startsAtRandom = true; }

    void Tick(f32 seconds);
    const std::vector<HGrModel>& Rendered() const { return m_rendered; }      // by the last tick

    struct Location { Vec3 position, direction; };
    std::optional<Location> FindLocation(u32 key) const;
    f32 GetScale() const;
    f32 GetHeight() const;                        // of what was rendered; 0: nothing was
    Vec2 MeasureRange();                          // its height at the smallest and the largest size

private:
    void ForgetRendered();

    static inline const UiChModel* s_default = nullptr;
    HandlePtr<HCompositePlayer> m_composite;
    HandlePtr<HModel> m_model;
    std::vector<HGrModel> m_rendered;             // handles of its own
    u32  m_appearance = 0;
    u32  m_slots[COMPOSITE_SLOTS] = {};
    Vec3 m_position, m_facing = {0, 1, 0};
    f32  m_opacity = 1, m_targetOpacity = 1;
    std::vector<u32> m_rows[ROWS];
    u32  m_sequence = 0;                          // that plays
    f32  m_time = 0;
    bool m_startsAtRandom = false;
};
