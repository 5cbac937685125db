#pragma once
#include "Base/rtl/SmoothedValue.h"
#include "Engine/Frame/Frame.h"

#include <functional>
#include <optional>

// Turns the pages of an open book. The edge of the turning sheet moves across the book and uncovers the new spread.
class BookTurn {
public:
    static constexpr FrameSize SIZE = {512, 450};

    explicit BookTurn(std::function<void(u32 soundFile)> playSound) : m_playSound(std::move(playSound)) {}

    void Open(u32 pageCount);                     // at the table of contents
    void TurnTo(u32 page);                        // shows at most the last three turns
    void Press(FramePoint point);
    void Drag(FramePoint point);
    void Release(FramePoint point);
    void Update(f32 seconds);

    u32  Page() const { return m_page; }          // the one that lies flat
    std::optional<u32> NextPage() const { return m_nextPage; }  // the one that the book is turning to
    bool IsForwards() const { return m_nextPage > m_page; }
    f32  Edge() const { return m_edge.current; }  // the x position of the turning edge

private:
    void BeginTurn(bool isForwards, bool continuesTurn = false);

    std::function<void(u32)> m_playSound;
    u32 m_pageCount = 1, m_page = 0, m_targetPage = 0;
    std::optional<u32> m_nextPage;
    SmoothedValue<f32> m_edge;
    bool m_playsSoundPerPage = false;
    std::optional<FramePoint> m_pressPoint;
    f32 m_heldSeconds = 0;
};
