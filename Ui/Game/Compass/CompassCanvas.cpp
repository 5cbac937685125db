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
constexpr size_t POINTS_PER_MESSAGE = 16, MAX_POINTS = 8000, MAX_PINGS = 8;

f32 GetAge(u32 startMs) { return f32(s32(TimeGetMs() - startMs)) / 1000; }

struct CurvePoint {
    Vec2    position;
    GrColor color;
};

// The part of a smooth curve (a Catmull-Rom spline) between two points. `t` is from 0 to 1.
struct CurvePart {
    Vec2 start, linear, square, cubic;

    Vec2 GetPosition(f32 t) const { return start + (linear + (square + cubic * t) * t) * t; }
    Vec2 GetTangent(f32 t) const { return linear + (square * 2 + cubic * (3 * t)) * t; }
};
// Returns the part of the curve that begins at a point.
CurvePart GetCurvePart(std::span<const CurvePoint> points, size_t index) {
    const size_t lastIndex = points.size() - 1;
    const Vec2 before = points[index ? index - 1 : 0].position, start = points[index].position;
    const Vec2 end = points[std::min(index + 1, lastIndex)].position;
    const Vec2 after = points[std::min(index + 2, lastIndex)].position;
    return {start, (end - before) * 0.5f, before + end * 2 - (start * 5 + after) * 0.5f,
            (start * 3 + after - before - end * 3) * 0.5f};
}

// Returns the position or, if it is outside the compass's disc, the closest one at its edge.
Vec2 ClampToDisc(Vec2 position, const CompassView& view) {
    const f32 radius = CompassView::INNER_RADIUS * view.Size();
    const Vec2 offset = position - view.Middle();
    return view.Middle() + offset * (radius / std::max(Vec2Length(offset), radius));
}

// A position on the curve, and the direction of the curve there.
struct CurveSample {
    Vec2    position, tangent;
    GrColor color;
};
// Returns samples of a smooth curve through the points: four for each part between two points, and the last point.
std::vector<CurveSample> SampleCurve(std::span<const CurvePoint> points, const CompassView& view) {
    constexpr u32 samplesPerPart = 4;
    std::vector<CurveSample> samples;
    for (size_t i = 0; i < points.size(); ++i) {
        const CurvePart part = GetCurvePart(points, i);
        const bool isLastPoint = i == points.size() - 1;
        const u32 sampleCount = isLastPoint ? 1 : samplesPerPart;
        for (u32 sample = 0; sample < sampleCount; ++sample) {
            const f32 t = f32(sample) / samplesPerPart;
            // Between the points, the curve could leave the disc.
            const Vec2 position = ClampToDisc(part.GetPosition(t), view);
            samples.push_back({position, part.GetTangent(t), points[i].color});
        }
    }
    return samples;
}

// Returns the direction of the ribbon, of length 1. The ribbon must not twist, so it never turns by more than a right
// angle at once.
Vec2 ContinueDirection(Vec2 previous, Vec2 tangent) {
    if (!tangent.Normalize())
        return previous;
    return Vec2Dot(tangent, previous) < 0 ? -tangent : tangent;
}

// Adds a ribbon along a smooth curve through the points.
void AddRibbon(UiMesh& mesh, std::span<const CurvePoint> points, const CompassView& view) {
    constexpr f32 halfWidth = 1.92f;
    // The upper left quarter of the texture is a dot. The ribbon stretches its middle. The ends of the ribbon have the
    // upper and lower edges of the dot, which makes them round.
    constexpr f32 leftU = 0, rightU = 0.5f, startV = 0, middleV = 0.25f, endV = 0.5f;
    const std::vector<CurveSample> samples = SampleCurve(points, view);
    Vec2 direction;
    UiVertex previousLeft, previousRight;
    for (size_t i = 0; i < samples.size(); ++i) {
        const CurveSample& sample = samples[i];
        const bool isFirst = i == 0, isLast = i == samples.size() - 1;
        f32 v = middleV;
        if (isFirst)
            v = startV;
        else if (isLast)
            v = endV;
        direction = ContinueDirection(direction, sample.tangent);
        const Vec2 side = Vec2{-direction.y, direction.x} * halfWidth;
        const UiVertex left = {sample.position - side, {leftU, v}, sample.color},
                       right = {sample.position + side, {rightU, v}, sample.color};
        if (!isFirst)
            mesh.AddQuad(previousLeft, previousRight, right, left);
        previousLeft = left;
        previousRight = right;
    }
}

// Returns the opacity of a point in a stroke. `age` is negative for points that aren't due yet: other players send
// several points in one message, but they appear one after the other. Each fades in just before its start time.
f32 GetPointOpacity(f32 age) {
    if (age < 0)
        return 1 + age / SAMPLE_SECONDS;
    const f32 spentFraction = age / POINT_SECONDS;
    return 1 - spentFraction * spentFraction;
}

}  // namespace

CompassCanvas::Stroke* CompassCanvas::FindCurrentStroke() {
    const auto found = m_isDrawing ? m_strokes.find({OWN, m_number}) : m_strokes.end();
    return found == m_strokes.end() ? nullptr : &found->second;
}

void CompassCanvas::Begin(Vec2 position) {
    Send();                                       // queued points would otherwise get the new number
    if (m_freeNumbers.empty())
        m_freeNumbers.push_back(m_nextNumber++);
    m_number = m_freeNumbers.front();
    m_freeNumbers.pop_front();
    m_strokes[{OWN, m_number}].points = {{position, TimeGetMs()}, {position, TimeGetMs()}};
    m_secondsSinceSample = 0;
    m_isDrawing = true;
}

void CompassCanvas::Move(Vec2 position) {
    constexpr f32 clickTolerance = 200;           // of the mouse, in map units
    Stroke* stroke = FindCurrentStroke();
    if (!stroke)
        return;
    const bool isStillClick = stroke->points.size() == CLICK_POINTS;
    if (isStillClick && Vec2Length(position - stroke->points[0].position) < clickTolerance)
        return;
    // Move the last point until it is time for another one.
    if (m_secondsSinceSample <= SAMPLE_SECONDS) {
        stroke->points.back().position = position;
        return;
    }
    m_secondsSinceSample = 0;
    // Begin hasn't sent the first point, because a click must only send a single one (see End).
    if (isStillClick && m_unsent.empty())
        QueuePoint(stroke->points[0].position);
    stroke->points.push_back({position, TimeGetMs()});
    QueuePoint(position);
}

void CompassCanvas::End(Vec2 position) {
    if (Stroke* stroke = FindCurrentStroke()) {
        stroke->points.back().position = position;
        QueuePoint(position);
        // A click sends only this point, which the other players also see as a ping. The number of points in the stroke
        // isn't enough to recognise a click, because old points disappear.
        const bool isOnlyUnsentPoint = m_unsent.size() == 1;
        const bool isClick = stroke->points.size() <= CLICK_POINTS && isOnlyUnsentPoint;
        if (isClick) {
            Ping(position, PING_COLOR);
            Erase({OWN, m_number});
        }
    }
    m_isDrawing = false;
}

void CompassCanvas::QueuePoint(Vec2 position) {
    m_unsent.push_back(
        {s16(std::lround(position.x / MAP_UNITS_PER_PIXEL)), s16(std::lround(position.y / MAP_UNITS_PER_PIXEL))});
}

void CompassCanvas::Send() {
    for (std::span<const CompassStroke> unsent = m_unsent; !unsent.empty();) {
        const size_t count = std::min(unsent.size(), POINTS_PER_MESSAGE);
        CharCliSendCompassDrawing(m_number, unsent.first(count));
        unsent = unsent.subspan(count);
    }
    m_unsent.clear();
}

void CompassCanvas::Erase(StrokeKey key) {
    if (key.player == OWN)
        m_freeNumbers.push_back(key.number);
    m_strokes.erase(key);
}

size_t CompassCanvas::CountPoints() const {
    size_t count = 0;
    for (const auto& [key, stroke] : m_strokes)
        count += stroke.points.size();
    return count;
}

// Adds the points of another player's stroke, or a ping.
void CompassCanvas::Receive(const CompassDrawingMsg& drawing) {
    constexpr u32 sampleMs = u32(SAMPLE_SECONDS * 1000);
    const auto getPosition = [](CompassDot dot) { return Vec2{f32(dot.x), f32(dot.y)} * MAP_UNITS_PER_PIXEL; };
    RemoveExpired();
    const bool isReservedPlayer = drawing.player == OWN || drawing.player == PATH;
    if (isReservedPlayer || drawing.dots.empty())
        return;
    if (CountPoints() >= MAX_POINTS)              // other players can't fill the memory
        return;
    const StrokeKey key = {drawing.player, drawing.stroke};
    if (drawing.dots.size() == 1 && !m_strokes.contains(key))
        return Ping(getPosition(drawing.dots[0]), PING_COLOR);
    // Show the points as fast as they were drawn.
    u32 startMs = TimeGetMs();
    for (CompassDot dot : drawing.dots) {
        startMs += sampleMs;
        m_strokes[key].points.push_back({getPosition(dot), startMs});
    }
}

void CompassCanvas::ShowPath(std::span<const MapPoint> points) {
    Stroke& path = m_strokes[{PATH, PATH}] = {0xFFFFFF20, {}};
    for (const MapPoint& point : points)
        if (const std::optional<Vec2> position = MapPointToPosition(point))
            path.points.push_back({*position, TimeGetMs()});
}

void CompassCanvas::Ping(Vec2 position, GrColor color, u32 agent) {
    RemoveExpired();
    if (m_pings.size() >= MAX_PINGS)
        return;
    m_pings.push_back({position, color, agent, TimeGetMs()});
    if (FrameIsVisible(m_frame))
        UiPlaySound(FileIdToName(COMPASS_SOUND_PING), false);
}

// Also called before something is added, because a lot may arrive while the compass isn't drawn.
void CompassCanvas::RemoveExpired() {
    for (auto next = m_strokes.begin(); next != m_strokes.end();) {
        auto& [key, stroke] = *next++;
        std::erase_if(stroke.points, [](const Point& point) { return GetAge(point.startMs) > POINT_SECONDS; });
        if (stroke.points.empty())
            Erase(key);
    }
    std::erase_if(m_pings, [](const PingMark& ping) { return GetAge(ping.startMs) > PING_SECONDS; });
}

// Sends what the player has drawn, removes what is too old, and moves the pings that follow agents.
void CompassCanvas::Update(f32 seconds) {
    m_secondsSinceSample += seconds;
    m_secondsSinceSend += seconds;
    if (m_secondsSinceSend >= SEND_SECONDS) {
        m_secondsSinceSend = 0;
        Send();
    }
    RemoveExpired();
    for (PingMark& ping : m_pings)
        if (ping.agent)
            ping.position = {AgentViewGetPosition(ping.agent).x, AgentViewGetPosition(ping.agent).y};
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
            const f32 opacity = GetPointOpacity(GetAge(point.startMs));
            curve.push_back(
                {view.ToFrame(point.position, CompassView::INNER_RADIUS), UiApplyOpacity(stroke.color, opacity)});
        }
        UiMesh mesh;
        AddRibbon(mesh, curve, view);
        mesh.Draw(m_frame, materials.File(MAP_FILE_DOTS, UI_BLEND_ADD), COMPASS_LAYER);
    }
}

// Each ping is an icon and a ring that spreads once a second: across the whole disc at first, less far afterwards.
void CompassCanvas::DrawPings(const CompassView& view, UiMaterialSet& materials) const {
    constexpr f32 iconRadius = 9.6f;
    constexpr f32 laterReach = 0.4f;              // of the rings after the first second
    constexpr f32 smallRing = 0.5f;               // for pings at agents
    UiMesh rings = view.MeshInDisc(), icons;
    for (const PingMark& ping : m_pings) {
        const f32 age = GetAge(ping.startMs);
        const f32 phase = std::fmod(age, 1.f);                  // goes from 0 to 1 in each second
        const GrColor fadingColor = UiApplyOpacity(ping.color, 1 - phase * phase);
        const f32 reach = age > 1 ? laterReach : 1, agentScale = ping.agent ? smallRing : 1;
        const f32 radius = CompassView::RADIUS * view.Size() * phase * reach * agentScale;
        rings.AddSprite(view.ToFrame(ping.position), {radius, radius}, 0, UI_WHOLE_TEXTURE, fadingColor);
        const bool isLastSecond = age > PING_SECONDS - 1;
        icons.AddSprite(view.ToFrame(ping.position, CompassView::INNER_RADIUS), {iconRadius, iconRadius}, 0,
                        UI_WHOLE_TEXTURE, isLastSecond ? fadingColor : ping.color);
    }
    rings.Draw(m_frame, materials.File(MAP_FILE_PING_RING, UI_BLEND_ADD), COMPASS_LAYER);
    icons.Draw(m_frame, materials.File(MAP_FILE_PING, UI_BLEND_ADD), COMPASS_LAYER);
}
