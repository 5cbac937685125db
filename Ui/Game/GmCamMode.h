#pragma once
#include "Ui/Game/GmCamRig.h"

#include <functional>
#include <memory>

// The camera's modes. Each mode decides what the rig orbits, and how the player's input affects it.

enum CamFreeKey : u32 {
    CAM_KEY_FORWARD = 0x1, CAM_KEY_BACK = 0x2, CAM_KEY_LEFT = 0x4, CAM_KEY_RIGHT = 0x8, CAM_KEY_UP = 0x10,
    CAM_KEY_DOWN = 0x20, CAM_KEY_REPORT = 0x40, CAM_KEY_TURN_LEFT = 0x80, CAM_KEY_TURN_RIGHT = 0x100,
    CAM_KEY_TILT_DOWN = 0x200, CAM_KEY_TILT_UP = 0x400,
};
constexpr u32 CAM_KEYS_MOVE =
    CAM_KEY_FORWARD | CAM_KEY_BACK | CAM_KEY_LEFT | CAM_KEY_RIGHT | CAM_KEY_UP | CAM_KEY_DOWN;
constexpr u32 CAM_KEYS_TURN = CAM_KEY_TURN_LEFT | CAM_KEY_TURN_RIGHT | CAM_KEY_TILT_DOWN | CAM_KEY_TILT_UP;
enum CamSkill : u32 { CAM_SKILL_MOUNTED = 2504, CAM_SKILL_LOW = 3401 };       // their buffs change the point of view
// Returns true if the player's character has a buff of a skill for which `isMatch` returns true.
bool CamHasBuff(const std::function<bool(u32 skill)>& isMatch);
inline bool CamHasBuff(CamSkill wanted) { return CamHasBuff([wanted](u32 skill) { return skill == wanted; }); }

// The state that all modes share.
struct CamShared {
    CCamRig rig;
    u32 agent = 0, marker = 0;                  // the followed agent or marker; at least one is 0
    f32 fieldOfView = 75 * CAM_DEGREE;
    f32 sensitivity = 1;
    bool isFreeLook = false;
    bool isFirstPerson = false;
    f32 zoomOutClicks = 0;                      // recent wheel clicks that would end first person
    u32 freeKeys = 0;                           // CamFreeKey
    f32 freeSpeed = 1;
};

class CCamController {
public:
    explicit CCamController(CamShared& shared) : m_shared(shared), m_rig(shared.rig) {}
    virtual ~CCamController() = default;        // restores the rig's settings for the normal mode

    enum class Step { Done, NoSubject, Ended };
    virtual Step Update(f32 seconds) = 0;
    virtual void OnDrag(Vec2 motion, bool zooms);
    virtual void OnWheel(f32 clicks);

protected:
    CamShared& m_shared;
    CCamRig& m_rig;
};

// Creates the controller for a GmCamRequest, or the one of the normal mode for any other number. Returns null if an
// observer has nothing to watch.
std::unique_ptr<CCamController> CamCreateController(u32 request, CamShared& shared);
