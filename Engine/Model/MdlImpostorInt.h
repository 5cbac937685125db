#pragma once
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Model/MdlInstance.h"

class ImpostorPictures;

// A model's place on the quad that stands for it.
class MdlImpostor {
public:
    explicit MdlImpostor(const CModel& model);
    ~MdlImpostor();
    MdlImpostor(const MdlImpostor&) = delete;
    MdlImpostor& operator=(const MdlImpostor&) = delete;

    void Moved(const CModel& model);
    // True when the picture alone is drawn. Else the model is, with what the picture leaves of its alpha.
    bool Draw(CModel& model, std::vector<HGrModel>* list, u32 drawFlags);

private:
    friend class ImpostorPictures;
    void Join(const CModel& model, u32 facing);
    void Leave();
    void MakeQuad(const CModel& model);
    bool ShowSide(const CModel& model, u32 side);    // false: no room for the picture
    void PlaceQuad(const CModel& model, const Vec2& direction);

    ImpostorPictures* m_pictures = nullptr;
    HandlePtr<HGrModel> m_quad;
    s32 m_shownSide = -1;
    u32 m_quadAlpha = 255;
    MdlTicks m_weight = -1, m_updatedAt = 0;      // from 0, the model, to the picture; -1: not decided
    MdlRotation m_tiltAcross{}, m_tiltAlong{};    // seen from the side, and from the front or the back
};

void ImpostorTick();                              // once a frame, before the clock goes on
