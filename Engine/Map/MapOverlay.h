#pragma once
#include "Base/rtl/MapPoint.h"
#include "Engine/Graphics/GrTypes.h"

#include <span>

// Textures that lie on the ground, such as shadows and the rings around selected characters. Close all overlays before
// the map is released.

using HMapOverlay = THandle<class MapOverlay>*;

enum MapOverlayLayerFlags : u32 {
    MAP_OVERLAY_PULSES = 0x1,
    MAP_OVERLAY_TINTED = 0x2,                     // tinted with the overlay's colour
    MAP_OVERLAY_SWELLS = 0x4,
    MAP_OVERLAY_DARKENS = 0x8,                    // darkens the ground, instead of covering it
    MAP_OVERLAY_TURNS = 0x10,
};
enum MapOverlayParam : u32 {
    MAP_OVERLAY_PULSE_DEPTH,                      // 0 to 1
    MAP_OVERLAY_PULSE_PHASE,
    MAP_OVERLAY_PULSE_RATE,                       // a second
    MAP_OVERLAY_SWELL_DEPTH,
    MAP_OVERLAY_SWELL_PHASE,
    MAP_OVERLAY_SWELL_RATE,
    MAP_OVERLAY_TURN_SPEED,                       // radians a second
    MAP_OVERLAY_PARAM_COUNT,
};
struct MapOverlayValue { u32 layer, param; f32 value; };

// Creates an overlay with one layer for each texture. `layerFlags` has an entry for each layer, or is empty.
HMapOverlay MapOverlayCreate(std::span<const HGrTexture> textures, f32 radius, std::span<const u32> layerFlags = {});
HMapOverlay MapOverlayCreateRect(const Rect& rect, std::span<const HGrTexture> textures,
                                 std::span<const u32> layerFlags = {});
void MapOverlaySetPosition(HMapOverlay overlay, const MapPoint& point, const Vec2& direction);
void MapOverlaySetRadius(HMapOverlay overlay, f32 radius);
void MapOverlaySetRect(HMapOverlay overlay, const Rect& rect);
void MapOverlaySetScale(HMapOverlay overlay, f32 scale);        // size of the textures within the overlay, 0 to 1
void MapOverlaySetColor(HMapOverlay overlay, GrColor color);
void MapOverlaySetAlpha(HMapOverlay overlay, u8 alpha);
void MapOverlaySetLayerParams(HMapOverlay overlay, std::span<const MapOverlayValue> values);
void MapOverlaySetTexture(HMapOverlay overlay, u32 layer, HGrTexture texture);
HGrTexture MapOverlayGetTexture(HMapOverlay overlay, u32 layer);                      // a new handle
void MapOverlayHide(HMapOverlay overlay);
void MapOverlayShow(HMapOverlay overlay);
