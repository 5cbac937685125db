#include "Ui/Game/Compass/CompassCanvas.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Time.h"
#include "Engine/AgentView/AvApi.h"
#include "Ui/Game/Map/GmMapArt.h"
#include "Ui/Game/Map/GmMapHelpers.h"
#include "Ui/UiApi.h"

#include <algorithm>

namespace {

constexpr f32 SAMPLE_SECONDS = 0.025f, SEND_SECONDS = 0.25f, POINT_SECONDS = 5, PING_SECONDS = 3;
constexpr size_t POINTS_PER_MESSAGE = 16, MOST_POINTS = 8000, MOST_PINGS = 8;

f32 AgeOf(u32 bornMs) { return f32(s32(TimeGetMs() - bornMs)) / 1000; }

struct CurvePoint {
    Vec2    at;
    GrColor color;
};

// A smooth ribbon through the points, with four pieces from each to the next.
void AddRibbon(UiMesh& mesh, std::span<const CurvePoint> points, const CompassView& view) {
    constexpr f32 halfWidth = 1.92f, pieces = 4;
    const f32 radius = CompassView::INNER_RADIUS * view.Size();
    const size_t last = points.size() - 1;
    Vec2 lastTangent;
    UiVertex lastLeft, lastRight;
    for (size_t i = 0; i <= last; ++i) {
        const Vec2 a = points[i ? i - 1 : 0].at, b = points[i].at, c = points[std::min(i + 1, last)].at,
                   d = points[std::min(i + 2, last)].at;
        const Vec2 linear = (c - a) * 0.5f, square = a + c * 2 - (b * 5 + d) * 0.5f,
                   cubic = (b * 3 + d - a - c * 3) * 0.5f;
        for (f32 t = 0; t < (i < last ? 1 : 1 / pieces); t += 1 / pieces) {
            const Vec2 offset = b + (linear + (square + cubic * t) * t) * t - view.Middle();
            const Vec2 at = view.Middle() + offset * (radius / std::max(Vec2Length(offset), radius));
            Vec2 tangent = linear + (square * 2 + cubic * (3 * t)) * t;
            if (!tangent.Normalize())
                tangent = lastTangent;
            lastTangent = Vec2Dot(tangent, lastTangent) < 0 ? -tangent : tangent;     // the ribbon must not twist
            const Vec2 side = Vec2{-lastTangent.y, lastTangent.x} * halfWidth;
            const bool isFirst = i == 0 && t == 0;
            const f32 v = isFirst ? 0 : i == last ? 0.5f : 0.25f;
            const UiVertex left = {at - side, {0, v}, points[i].color}, right = {at + side, {0.5f, v}, points[i].color};
            if (!isFirst)
                mesh.AddQuad(lastLeft, lastRight, right, left);
            lastLeft = left, lastRight = right;
        }
    }
}

}  // namespace

CompassCanvas::Stroke* CompassCanvas::Drawing() {
    const auto found = m_isDrawing ? m_strokes.find({OWN, m_number}) : m_strokes.end();
    return found == m_strokes.end() ? nullptr : &found->second;
}

void CompassCanvas::Begin(Vec2 place) {
    Send();                                       // what waits would go out under the new number
    if (m_freeNumbers.empty())
        m_freeNumbers.push_back(m_nextNumber++);
    m_number = m_freeNumbers.front();
    m_freeNumbers.pop_front();
    m_strokes[{OWN, m_number}].points = {{place, TimeGetMs()}, {place, TimeGetMs()}};
    m_sinceSample = 0;
    m_isDrawing = true;
}

void CompassCanvas::Move(Vec2 place) {
    Stroke* stroke = Drawing();
    constexpr f32 shake = 200;                    // of the hand, in a click
    if (!stroke || (stroke->points.size() == 2 && Vec2Length(place - stroke->points[0].place) < shake))
        return;
    if (m_sinceSample <= SAMPLE_SECONDS) {
        stroke->points.back().place = place;
        return;
    }
    m_sinceSample = 0;
    if (m_unsent.empty() && stroke->points.size() == 2)
        Queue(stroke->points[0].place);
    stroke->points.push_back({place, TimeGetMs()});
    Queue(place);
}

void CompassCanvas::End(Vec2 place) {
    if (Stroke* stroke = Drawing()) {
        stroke->points.back().place = place;
        Queue(place);
        if (stroke->points.size() <= 2 && m_unsent.size() == 1) {
            Ping(place, PING_COLOR);
            Erase({OWN, m_number});
        }
    }
    m_isDrawing = false;
}

void CompassCanvas::Queue(Vec2 place) {
    m_unsent.push_back(
        {s16(std::lround(place.x / MAP_UNITS_PER_PIXEL)), s16(std::lround(place.y / MAP_UNITS_PER_PIXEL))});
}

void CompassCanvas::Send() {
    for (std::span<const CompassStroke> rest = m_unsent; !rest.empty();) {
        const size_t count = std::min(rest.size(), POINTS_PER_MESSAGE);
        CharCliSendCompassDrawing(m_number, rest.first(count));
        rest = rest.subspan(count);
    }
    m_unsent.clear();
}

void CompassCanvas::Erase(StrokeKey key) {
    if (key.player == OWN)
        m_freeNumbers.push_back(key.number);
    m_strokes.erase(key);
}

void CompassCanvas::Receive(const CompassDrawingMsg& drawing) {
    constexpr u32 sampleMs = u32(SAMPLE_SECONDS * 1000);
    RemoveOld();
    auto placeOf = [](CompassDot dot) { return Vec2{f32(dot.x), f32(dot.y)} * MAP_UNITS_PER_PIXEL; };
    size_t points = 0;
    for (const auto& [key, stroke] : m_strokes)
        points += stroke.points.size();
    if (drawing.player == OWN || drawing.player == PATH || drawing.dots.empty() || points >= MOST_POINTS)
        return;
    const StrokeKey key = {drawing.player, drawing.stroke};
    if (drawing.dots.size() == 1 && !m_strokes.contains(key))
        return Ping(placeOf(drawing.dots[0]), PING_COLOR);
    u32 bornMs = TimeGetMs();                     // they appear as fast as they were drawn
    for (CompassDot dot : drawing.dots)
        m_strokes[key].points.push_back({placeOf(dot), bornMs += sampleMs});
}

void CompassCanvas::ShowPath(std::span<const MapPoint> points) {
    Stroke& path = m_strokes[{PATH, PATH}] = {0xFFFFFF20, {}};
    for (const MapPoint& point : points)
        if (const std::optional<Vec2> place = MapPlace(point))
            path.points.push_back({*place, TimeGetMs()});
}

void CompassCanvas::Ping(Vec2 place, GrColor color, u32 agent) {
    RemoveOld();
    if (m_pings.size() >= MOST_PINGS)
        return;
    m_pings.push_back({place, color, agent, TimeGetMs()});
    if (FrameIsVisible(m_frame))
        UiPlaySound(FileIdToName(COMPASS_SOUND_PING), false);
}

// Much may come while nothing is drawn.
void CompassCanvas::RemoveOld() {
    for (auto next = m_strokes.begin(); next != m_strokes.end();) {
        auto& [key, stroke] = *next++;
        std::erase_if(stroke.points, [](const Point& point) { return AgeOf(point.bornMs) > POINT_SECONDS; });
        if (stroke.points.empty())
            Erase(key);
    }
    std::erase_if(m_pings, [](const PingMark& ping) { return AgeOf(ping.bornMs) > PING_SECONDS; });
}

void CompassCanvas::Update(f32 seconds) {
    m_sinceSample += seconds;
    if ((m_sinceSend += seconds) >= SEND_SECONDS) {
        m_sinceSend = 0;
        Send();
    }
    RemoveOld();
    for (PingMark& ping : m_pings)
        if (ping.agent)
            ping.place = {AgentViewGetPosition(ping.agent).x, AgentViewGetPosition(ping.agent).y};
    std::erase_if(m_pings, [](const PingMark& ping) {
        return ping.agent && AgentViewGetKind(ping.agent) != AV_KIND_CHARACTER;
    });
}

void CompassCanvas::DrawStrokes(const CompassView& view, UiMaterialSet& materials) const {
    std::vector<CurvePoint> curve;
    for (const auto& [key, stroke] : m_strokes) {
        if (stroke.points.size() < 2)
            continue;
        curve.clear();
        for (const Point& point : stroke.points) {
            const f32 age = AgeOf(point.bornMs), spent = age / POINT_SECONDS;
            curve.push_back(
                {view.ToFrame(point.place, CompassView::INNER_RADIUS),
                 UiApplyOpacity(stroke.color, age < 0 ? 1 + age / SAMPLE_SECONDS : 1 - spent * spent)});
        }
        UiMesh mesh;
        AddRibbon(mesh, curve, view);
        mesh.Draw(m_frame, materials.File(MAP_FILE_DOTS, UI_BLEND_ADD), COMPASS_LAYER);
    }
}

// A ring spreads once a second: over the whole disc at first, then less far.
void CompassCanvas::DrawPings(const CompassView& view, UiMaterialSet& materials) const {
    constexpr f32 iconRadius = 9.6f;
    UiMesh rings = view.MeshInDisc(), icons;
    for (const PingMark& ping : m_pings) {
        const f32 age = AgeOf(ping.bornMs), phase = std::fmod(age, 1.f);
        const GrColor fading = UiApplyOpacity(ping.color, 1 - phase * phase);
        const f32 radius = CompassView::RADIUS * view.Size() * phase * (age > 1 ? 0.4f : 1) / (ping.agent ? 2 : 1);
        rings.AddSprite(view.ToFrame(ping.place), {radius, radius}, 0, UI_WHOLE_TEXTURE, fading);
        icons.AddSprite(view.ToFrame(ping.place, CompassView::INNER_RADIUS), {iconRadius, iconRadius}, 0,
                        UI_WHOLE_TEXTURE, age > PING_SECONDS - 1 ? fading : ping.color);
    }
    rings.Draw(m_frame, materials.File(MAP_FILE_PING_RING, UI_BLEND_ADD), COMPASS_LAYER);
    icons.Draw(m_frame, materials.File(MAP_FILE_PING, UI_BLEND_ADD), COMPASS_LAYER);
}
