#pragma once
#include "Base/rtl/MissingFiles.h"
#include "Engine/Env/EnvApi.h"

#include <map>

// Surf along the edges of a map's water: strips over which two waves roll by turns. They are made for the blocks of the
// map around the eye.
class Shore {
public:
    bool Import(std::span<const u8> data, const MapNames& names);
    void Update(const Rect& mapRect, const Vec3& eye, f32 seconds, f32 waterHeight, const EnvLightPart& light,
                const Vec3& sunDirection);
    void CollectModels(const Rect& mapRect, std::vector<HGrModel>& models) const;

private:
    struct Chain {
        std::vector<Vec2> points;
        bool isClosed;
        f32  height, opacity;
        f32  frequency;                           // waves a second; 0 stands still
        std::u16string texture;
        f32  textureWidth = 0, textureHeight = 0; // 0: not known yet
    };
    struct Block {
        std::vector<f32> frequencies;             // one for each part of the models
        HandlePtr<HGrModel> waves[2];
    };
    bool ReadSize(Chain& chain);    // of its texture
    void OnArrival(u32 fileId);
    Block Build(const Rect& rect);
    HandlePtr<HGrGeoset> BuildStrip(const Chain& chain, const Rect& rect) const;

    std::vector<Chain> m_chains;
    std::map<std::pair<s32, s32>, Block> m_blocks;                 // by column and row from the smaller x and y
    MissingFiles m_missing{[this](u32 fileId) { OnArrival(fileId); }};
    f64 m_time = 0;
};
