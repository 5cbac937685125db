#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Env/EnvApi.h"

#include <map>

struct GrColoredVertex;

// Surf along the shores of a map. Two waves roll over each strip of water in turn. The strips are built for the blocks
// of the map around the camera.
class Shore {
public:
    bool Import(std::span<const u8> data, const MapNames& names);
    void Update(const Rect& mapRect, const Vec3& eye, f32 seconds, f32 waterHeight, const EnvLightPart& light,
                const Vec3& sunDirection);
    void CollectModels(const Rect& mapRect, std::vector<HGrModel>& models) const;

private:
    struct Chain {                                // a shoreline
        bool IsValid() const;

        std::vector<Vec2> points;
        bool isClosed;
        f32  height, opacity;
        f32  frequency;                           // waves a second, or 0 for waves that don't move
        std::u16string texture;
        f32  textureWidth = 0, textureHeight = 0; // 0 until the texture's size is known
    };
    struct Block {
        std::vector<f32> frequencies;             // one for each part of the models
        HandlePtr<HGrModel> waves[2];
    };
    bool ReadTextureSize(Chain& chain);
    void PrepareTexture(Chain& chain);
    void OnTextureArrival(u32 fileId);
    void UpdateBlocks(const Rect& mapRect, const Vec3& eye);
    void AnimateWaves(GrColor color, f32 waterHeight);
    Block Build(const Rect& rect);
    HandlePtr<HGrGeoset> BuildStrip(const Chain& chain, const Rect& rect) const;
    static void AddCrossSection(const Chain& chain, size_t point, f32 u, std::vector<GrColoredVertex>& vertices);

    std::vector<Chain> m_chains;
    std::map<std::pair<s32, s32>, Block> m_blocks;              // by column and row, from the smallest x and y
    MissingFiles m_missing{[this](u32 fileId) { OnTextureArrival(fileId); }};
    f64 m_time = 0;
};
