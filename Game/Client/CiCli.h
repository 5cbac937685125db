#pragma once
#include "Base/rtl/Math.h"
#include "Engine/Frame/FrEvent.h"

// Cinematics. While a cinematic is playing, it controls the camera and the windows are hidden. Scripts aren't
// supported: a cinematic that has a script ends at the next tick.

bool CiCliIsCinematicRunning();
void CiCliRequestSkip();                            // votes to skip the cinematic
void CiCliTick();
void CiCliReset();

struct CinematicCamera {
    Vec3 eye, target;
    f32  fieldOfView;
    bool hasEnded;                                  // the game's camera takes over
    bool blends;                                    // starts from the current camera position
};
CinematicCamera CiCliGetCinematicCamera();

struct CinematicVotesMsg { u32 votes, players; };   // votes to skip the cinematic; not displayed if there are 0 players
struct CinematicCaptionMsg { const char16_t* text; u32 ms; };
struct CinematicTitleMsg { const char16_t* title; const char16_t* subtitle; u32 ms; };
struct CinematicFadeMsg { f32 seconds; u32 color = 0xFF000000; u32 stageOperation = 7; };
struct CameraView {
    Vec3 eye, target;
    f32  fieldOfView = 0;                           // radians
};

constexpr FrameEvent<u32> UI_MSG_CINEMATIC_BEGAN = 0x10000075;                      // 1 if the cinematic has a script
constexpr FrameEvent<> UI_MSG_CINEMATIC_ENDED = 0x10000079;
constexpr FrameEvent<CinematicVotesMsg> UI_MSG_CINEMATIC_VOTES = 0x10000074;
constexpr FrameEvent<> UI_MSG_CINEMATIC_NO_SKIP = 0x1000007A;
constexpr FrameEvent<CinematicCaptionMsg> UI_MSG_CINEMATIC_CAPTION = 0x10000076;
constexpr FrameEvent<CinematicTitleMsg> UI_MSG_CINEMATIC_TITLE = 0x10000077;
constexpr FrameEvent<CinematicFadeMsg> UI_MSG_CINEMATIC_FADE_IN = 0x1000007B;       // only `seconds` is used
constexpr FrameEvent<CinematicFadeMsg> UI_MSG_CINEMATIC_FADE = 0x1000007C;
constexpr FrameEvent<CameraView&> UI_MSG_GET_CAMERA_VIEW = 0x1000006E;              // filled in by the game view

// Handlers for the messages in Net/Conn/CiMsg.cpp
void CiCliOnNoVotes();
void CiCliOnVotes(u32 votes, u32 players);
void CiCliOnShowVotes(u32 isShown);
void CiCliOnBegin(u32 cannotSkip);
void CiCliOnScriptComplete();
void CiCliOnEnd();
