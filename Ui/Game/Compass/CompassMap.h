#pragma once
#include "Ui/Game/Compass/CompassView.h"
#include "Ui/Game/Map/GmMapMarks.h"

// The ground of the compass: the picture of the current map, and a pattern around it.
class CompassMap {
public:
    CompassMap();
    void Draw(HFrame frame, const CompassView& view);

private:
    void DrawPiece(HFrame frame, const CompassView& view, HGrMaterial material, const Rect& piece, const Rect& texture);
    void DrawTiles(HFrame frame, const CompassView& view, const Rect& near);

    MissingFiles m_missing{[this](u32 file) { m_own = MapLoadLocalImage(file, m_missing); }};
    MapLocalImage m_own;
    Vec2 m_patternSize;
    UiMaterialSet m_materials;
};
