#pragma once
#include "Game/Client/ChCliEvent.h"
#include "Game/Client/ChCliRequest.h"
#include "Ui/Game/Compass/CompassView.h"

#include <deque>

// The party's drawings on the compass: strokes that fade, and pings. Positions are on the map.
class CompassCanvas {
public:
    static constexpr GrColor PING_COLOR = 0xFFFF0000;

    explicit CompassCanvas(const HFrame& frame) : m_frame(frame) {}

    // Called for the player's mouse. A press and a release at the same position is a ping.
    void Begin(Vec2 position);
    void Move(Vec2 position);
    void End(Vec2 position);

    void Receive(const CompassDrawingMsg& drawing);
    void ShowPath(std::span<const MapPoint> points);
    void Ping(Vec2 position, GrColor color, u32 agent = 0);       // follows the agent, if there is one

    void Update(f32 seconds);
    void DrawStrokes(const CompassView& view, UiMaterialSet& materials) const;
    void DrawPings(const CompassView& view, UiMaterialSet& materials) const;

private:
    struct Point {
        Vec2 position;
        u32  startMs;                             // of TimeGetMs; the point is invisible before that time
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
        Vec2    position;
        GrColor color;
        u32     agent;
        u32     startMs;
    };
    static constexpr u32 OWN = 0, PATH = ~0u;     // used instead of a player's number
    static constexpr size_t CLICK_POINTS = 2;     // Begin adds this number of points, and a click adds no others

    Stroke* FindCurrentStroke();
    size_t CountPoints() const;
    void RemoveExpired();
    void QueuePoint(Vec2 position);
    void Send();
    void Erase(StrokeKey key);

    const HFrame& m_frame;                        // the owner's frame
    std::map<StrokeKey, Stroke> m_strokes;
    std::vector<PingMark> m_pings;

    std::deque<u32> m_freeNumbers = {7, 6, 5, 4, 3, 2, 1, 0};
    u32  m_nextNumber = 8;
    u32  m_number = 0;                            // the player's last stroke
    bool m_isDrawing = false;
    f32  m_secondsSinceSample = 0, m_secondsSinceSend = 0;
    std::vector<CompassStroke> m_unsent;
};
