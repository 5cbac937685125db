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

    FileWaits m_missing{[this](u32 file) { m_own = MapLoadLocalPicture(file, m_missing); }};
    MapLocalPicture m_own;
    Vec2 m_patternSize;
    UiMaterialSet m_materials;
};
