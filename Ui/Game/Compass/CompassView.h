#pragma once
#include "Ui/UiMesh.h"

#include <array>

// The part of the map that the compass shows, rotated so that the camera's direction is up. Offsets are relative to the
// centre; a length of 1 is the side of the square.
struct CompassView {
    static constexpr f32 RANGE = 4500;            // map units from the centre to the edge of the disc
    static constexpr f32 RADIUS = 0.40625f;       // of the disc
    static constexpr f32 INNER_RADIUS = 0.375f;   // pings and drawings stay within it

    FrameRect square;
    Vec2 centre;                                  // on the map
    Vec2 direction = {1, 0};                      // of length 1

    f32  Size() const { return square.Width(); }
    Vec2 Middle() const { return square.Corner() + Vec2{Size(), Size()} * 0.5f; }

    Vec2 Offset(Vec2 position) const {
        const Vec2 relative = (position - centre) * (RADIUS / RANGE);
        return {relative.x * direction.y - relative.y * direction.x, Vec2Dot(relative, direction)};
    }
    Vec2 ToFrame(Vec2 position) const { return Middle() + Offset(position) * Size(); }
    // Positions outside of the circle with this radius are moved onto it.
    Vec2 ToFrame(Vec2 position, f32 radius) const {
        const Vec2 offset = Offset(position);
        return Middle() + offset * (Size() * radius / std::max(Vec2Length(offset), radius));
    }
    Vec2 ToMap(FramePoint point) const {
        const Vec2 offset = (point - Middle()) * (RANGE / RADIUS / Size());
        return centre +
               Vec2{offset.y * direction.x + offset.x * direction.y, offset.y * direction.y - offset.x * direction.x};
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

// The whole compass is on this layer, in the order in which its parts are drawn.
constexpr u32 COMPASS_LAYER = 4;
