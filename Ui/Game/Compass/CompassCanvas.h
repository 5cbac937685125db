#pragma once
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Game/Compass/CompassView.h"

#include <deque>

// What the party draws on the compass: lines that fade, and pings. Places are on the map.
class CompassCanvas {
public:
    static constexpr GrColor PING_COLOR = 0xFFFF0000;

    explicit CompassCanvas(const HFrame& frame) : m_frame(frame) {}

    // The player's hand. A press and a release in one place is a ping.
    void Begin(Vec2 place);
    void Move(Vec2 place);
    void End(Vec2 place);

    void Receive(const CompassDrawingMsg& drawing);
    void ShowPath(std::span<const MapPoint> points);
    void Ping(Vec2 place, GrColor color, u32 agent = 0);          // that of an agent follows it

    void Update(f32 seconds);
    void DrawStrokes(const CompassView& view, UiMaterialSet& materials) const;
    void DrawPings(const CompassView& view, UiMaterialSet& materials) const;

private:
    struct Point {
        Vec2 place;
        u32  bornMs;                              // TimeGetMs; later than now: it is still to appear
    };
    struct Stroke {
        GrColor color = UI_WHITE;
        std::vector<Point> points;
    };
    struct StrokeKey {
        u32 player, number;
        auto operator<=>(const StrokeKey&) const = default;
    };
    struct PingMark {
        Vec2    place;
        GrColor color;
        u32     agent;
        u32     bornMs;
    };
    static constexpr u32 OWN = 0, PATH = ~0u;     // in place of a player

    Stroke* Drawing();
    void RemoveOld();
    void Queue(Vec2 place);
    void Send();
    void Erase(StrokeKey key);

    const HFrame& m_frame;                        // its owner's
    std::map<StrokeKey, Stroke> m_strokes;
    std::vector<PingMark> m_pings;

    std::deque<u32> m_freeNumbers = {7, 6, 5, 4, 3, 2, 1, 0};
    u32  m_nextNumber = 8;
    u32  m_number = 0;                            // of the player's last stroke
    bool m_isDrawing = false;
    f32  m_sinceSample = 0, m_sinceSend = 0;
    std::vector<CompassStroke> m_unsent;
};
