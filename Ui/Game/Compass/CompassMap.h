#pragma once
#include "Ui/Game/Compass/CompassView.h"
#include "Ui/Game/Map/GmMapMarks.h"

// The background of the compass: the image of the current map, surrounded by a pattern.
class CompassMap {
public:
    CompassMap();
    void Draw(HFrame frame, const CompassView& view);

private:
    void DrawPiece(HFrame frame, const CompassView& view, HGrMaterial material, const Rect& visibleArea,
                   const Rect& textureArea);
    void DrawTiles(HFrame frame, const CompassView& view, const Rect& visibleArea);

    MissingFiles m_missingFiles{[this](u32 file) { m_mapImage = MapLoadLocalImage(file, m_missingFiles); }};
    MapLocalImage m_mapImage;
    Vec2 m_patternSize;
    UiMaterialSet m_materials;
};
