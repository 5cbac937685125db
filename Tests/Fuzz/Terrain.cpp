#include "Engine/Terrain/TrnApi.h"
#include "Engine/Terrain/TrnCodec.h"
#include "Practice/Ground.h"
#include "Tests/Fuzz/Fuzz.h"

// The ground of a map, as it is shipped and as it is worked out, and its textures.

static constexpr Rect RECT = {-1536, -1536, 1536, 1536};

static void Use(Bytes data) {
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
static TArray<u8> Bloat(Bytes stripped) {
    MsProgress progress;
    TArray<u8> out;
    if (!TrnDataBloat(RECT, stripped, progress, out))
        out.Clear();
    return out;
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    static const TArray<u8> shipped =
        GroundWrite({.rect = RECT, .height = [](const Vec2& at) { return at.x / 8; },
                     .isInShadow = [](const Vec2& at) { return at.y > 0; }});
    static const TArray<u8> bloated = Bloat(shipped);
    ASSERT(!bloated.IsEmpty());
    return FuzzOneOf({[](Bytes changes) { Use(Bloat(FuzzDamage(shipped, changes))); },
                      [](Bytes changes) { Use(FuzzDamage(bloated, changes)); },
                      [](Bytes body) { Use(Bloat(body)); },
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
