#pragma once
#include "Ui/UiMesh.h"

#include <array>

// How the compass shows the map: what the camera looks at is up. Offsets count from the middle in sides of the square.
struct CompassView {
    static constexpr f32 RANGE = 4500;            // units of the map, to the disc's edge
    static constexpr f32 RADIUS = 0.40625f;       // of the disc
    static constexpr f32 INNER_RADIUS = 0.375f;   // that pings and drawings keep within

    FrameRect square;
    Vec2 centre;                                  // on the map
    Vec2 direction = {1, 0};                      // of length 1

    f32  Size() const { return square.Width(); }
    Vec2 Middle() const { return square.Corner() + Vec2{Size(), Size()} * 0.5f; }

    Vec2 Offset(Vec2 place) const {
        const Vec2 d = (place - centre) * (RADIUS / RANGE);
        return {d.x * direction.y - d.y * direction.x, Vec2Dot(d, direction)};
    }
    Vec2 ToFrame(Vec2 place) const { return Middle() + Offset(place) * Size(); }
    // What lies farther out stands on the circle of that radius.
    Vec2 ToFrame(Vec2 place, f32 radius) const {
        const Vec2 offset = Offset(place);
        return Middle() + offset * (Size() * radius / std::max(Vec2Length(offset), radius));
    }
    Vec2 ToMap(FramePoint point) const {
        const Vec2 o = (point - Middle()) * (RANGE / RADIUS / Size());
        return centre + Vec2{o.y * direction.x + o.x * direction.y, o.y * direction.y - o.x * direction.x};
    }
    bool IsOnDisc(FramePoint point) const { return Vec2Length(point - Middle()) < RADIUS * Size(); }

    UiMesh MeshInDisc() const {
        std::array<Vec2, 32> outline;
        for (u32 i = 0; i < outline.size(); ++i) {
            const f32 angle = TURN * f32(i) / outline.size();
            outline[i] = Middle() + Vec2{std::cos(angle), std::sin(angle)} * (RADIUS * Size());
        }
        UiMesh mesh;
        mesh.ClipTo(outline);
        return mesh;
    }
};

// All of the compass lies on this layer, in the order of drawing.
constexpr u32 COMPASS_LAYER = 4;
