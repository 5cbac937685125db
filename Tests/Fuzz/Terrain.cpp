/*
 * Corrupts terrain before or after its expansion and asks the imported result for altitude, light,
 * surface and a ray hit. Four of the six choices take the input as it is: one expands it as a
 * whole terrain, the others give it to the texture, shadow and height decoders.
 */
#include "Engine/Terrain/TrnApi.h"
#include "Engine/Terrain/TrnCodec.h"
#include "Practice/Ground.h"
#include "Tests/Fuzz/Fuzz.h"

// The terrain of a map, as it is downloaded and as the client expands it, and its textures.

static constexpr Rect RECT = {-1536, -1536, 1536, 1536};

static void UseTerrain(Bytes data) {
    MsProgress progress;
    const TrnPtr terrain = TrnImport(RECT, 0, data, {}, progress);
    if (!terrain)
        return;
    f32 height, distance = 10'000;
    TrnQueryAltitude(*terrain, {100, -200}, 50, &height);
    TrnIntersectRay(*terrain, {-1000, -1000, -5000}, {0.5f, 0.5f, 0.7f}, distance);
    TrnQueryLightOpaque(*terrain, {10, 10});
    TrnMapSurfaceKindAt(*terrain, 5, 5);
}

static TArray<u8> Expand(Bytes downloaded) {
    MsProgress progress;
    TArray<u8> out;
    // Output of a failed expansion is dropped, so the import gets no data instead of a partial
    // terrain.
    if (!TrnDataBloat(RECT, downloaded, progress, out))
        out.Clear();
    return out;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // A slope with heights from -192 to 192, as x / 8 is taken from -1536 to 1536. The half with
    // positive y is in shadow.
    static const TArray<u8> downloaded =
        GroundWrite({.rect = RECT, .height = [](const Vec2& point) { return point.x / 8; },
                     .isInShadow = [](const Vec2& point) { return point.y > 0; }});
    static const TArray<u8> expanded = Expand(downloaded);
    // An empty array means that even the valid sample failed to expand, and then its variants
    // would test little.
    ASSERT(!expanded.IsEmpty());
    return FuzzOneOf({[](Bytes changes) { UseTerrain(Expand(FuzzCorrupt(downloaded, changes))); },
                      [](Bytes changes) { UseTerrain(FuzzCorrupt(expanded, changes)); },
                      [](Bytes body) { UseTerrain(Expand(body)); },
                      [](Bytes body) {
                          TArray<u8> out;
                          TrnTextureBloat(u32(body.size()), body.data(), out);
                      },
                      [](Bytes body) {
                          TrnShadowMask mask;
                          TrnShadowDecode(body, mask);
                      },
                      [](Bytes body) {
                          TrnBitStore store(body);
                          TrnHeightTile tile;
                          TrnCodecHeightDecode(store, tile);
                      }},
                     data, size);
}
