#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"

#include <functional>
#include <optional>

// Turning the pages of an open book. The edge of the turning sheet runs over the book from one side to the other, and
// the new spread grows behind it.
class BookTurn {
public:
    static constexpr FrameSize SIZE = {512, 450};

    explicit BookTurn(std::function<void(u32 soundFile)> play) : m_play(std::move(play)) {}

    void Open(u32 pageCount);                     // at the contents
    void TurnTo(u32 page);                        // a long way shows only its last three turns
    void Press(FramePoint point);
    void Drag(FramePoint point);
    void Release(FramePoint point);
    void Update(f32 seconds);

    u32  Page() const { return m_page; }          // that lies flat
    std::optional<u32> Coming() const { return m_coming; }
    bool IsForwards() const { return m_coming > m_page; }
    f32  Edge() const { return m_edge.current; }

private:
    void Begin(bool isForwards, bool isUnderWay = false);

    std::function<void(u32)> m_play;
    u32 m_pageCount = 1, m_page = 0, m_goal = 0;
    std::optional<u32> m_coming;
    SmoothedValue<f32> m_edge;
    bool m_rustlesEachPage = false;
    std::optional<FramePoint> m_pressPoint;
    f32 m_heldSeconds = 0;
};
