#pragma once
#include "Engine/Model/MdlImpostor.h"
#include "Engine/Model/MdlInstance.h"

class ImpostorImages;

// The impostor of a model: a quad that shows an image of it.
class MdlImpostor {
public:
    explicit MdlImpostor(const CModel& model);
    ~MdlImpostor();
    MdlImpostor(const MdlImpostor&) = delete;
    MdlImpostor& operator=(const MdlImpostor&) = delete;

    void OnModelMoved(const CModel& model);
    // Returns true if only the impostor is drawn. Otherwise, the model has to be drawn as well, with its reduced alpha.
    bool Draw(CModel& model, std::vector<HGrModel>* list, u32 drawFlags);

private:
    friend class ImpostorImages;
    void Join(const CModel& model, u32 facing);
    void Leave();
    void MakeQuad(const CModel& model);
    bool ShowSide(const CModel& model, u32 side);    // returns false if there is no space for the image
    void PlaceQuad(const CModel& model, const Vec2& direction);
    f32  GetTilt(const Vec2& direction) const;
    void UpdateFadeTime(bool isFadingIn, bool keepsDetail);
    void DivideAlpha(CModel& model);
    bool DrawQuad(CModel& model, const Vec2& direction, std::vector<HGrModel>& list, bool drawsOnlyImpostor);

    ImpostorImages* m_images = nullptr;
    HandlePtr<HGrModel> m_quad;
    s32 m_shownSide = -1;
    u32 m_quadAlpha = 255;
    MdlTicks m_fadeTime = -1;                     // how far the image has faded in; 0: only the model; -1: not set
    MdlTicks m_updatedAt = 0;
    MdlRotation m_tiltAcross{}, m_tiltAlong{};    // if the camera looks along the y axis, or along the x axis
};

void ImpostorTick();                              // call it once a frame, before the clock advances
