#pragma once
#include "Ui/Game/GmCamRig.h"

#include <functional>
#include <memory>

// The modes of the camera: each decides what the rig orbits, and what the player's hand does to it.

enum CamFreeKey : u32 {
    CAM_KEY_FORWARD = 0x1, CAM_KEY_BACK = 0x2, CAM_KEY_LEFT = 0x4, CAM_KEY_RIGHT = 0x8, CAM_KEY_UP = 0x10,
    CAM_KEY_DOWN = 0x20, CAM_KEY_REPORT = 0x40, CAM_KEY_TURN_LEFT = 0x80, CAM_KEY_TURN_RIGHT = 0x100,
    CAM_KEY_TILT_DOWN = 0x200, CAM_KEY_TILT_UP = 0x400,
};
enum CamSkill : u32 { CAM_SKILL_MOUNTED = 2504, CAM_SKILL_LOW = 3401 };       // whose buffs change the point of view
bool CamHasBuff(const std::function<bool(u32 skill)>& isMeant);               // the player's character, one of these
inline bool CamHasBuff(CamSkill which) { return CamHasBuff([which](u32 skill) { return skill == which; }); }

// What lasts from one mode to the next.
struct CamShared {
    CCamRig rig;
    u32 agent = 0, marker = 0;                  // what is followed: at most one of them
    f32 fieldOfView = 75 * CAM_DEGREE;
    f32 sensitivity = 1;
    bool isFreeLook = false;
    bool isFirstPerson = false;
    f32 outwardClicks = 0;                      // of the wheel, in first person
    u32 freeKeys = 0;                           // CamFreeKey
    f32 freeSpeed = 1;
};

class CCamController {
public:
    explicit CCamController(CamShared& shared) : m_shared(shared), m_rig(shared.rig) {}
    virtual ~CCamController() = default;        // gives the rig back as the usual mode wants it

    enum class Step { Done, NoSubject, Ended };
    virtual Step Update(f32 seconds) = 0;
    virtual void OnDrag(Vec2 motion, bool zooms);
    virtual void OnWheel(f32 clicks);

protected:
    CamShared& m_shared;
    CCamRig& m_rig;
};

// The mode that belongs to a request (GmCamRequest), or with any other number the usual one. Null: nothing to watch.
std::unique_ptr<CCamController> CamMakeController(u32 request, CamShared& shared);
