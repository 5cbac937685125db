#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/CiCli.h"

// The camera of the game view. Its mode follows from the requests that are up: the one that is named first here wins.

enum GmCamRequest : u32 {
    GM_CAM_FREE = 2,                            // for developers
    GM_CAM_WATCH_GROUP = 7,                     // observing: the camera finds what is worth seeing
    GM_CAM_WATCH = 6,
    GM_CAM_CINEMATIC = 0,
    GM_CAM_DEAD = 1,
    GM_CAM_CANNON = 9,
    GM_CAM_WALK_BY_MOUSE = 5,
    GM_CAM_WALK_BY_KEYS = 3,
    GM_CAM_DRAGGED = 4,                         // these two choose no mode
    GM_CAM_OUTPOST = 8,
    GM_CAM_REQUESTS = 10,
};
void GmCamSetRequest(u32 request, bool on);
bool GmCamGetRequest(u32 request);
void GmCamReset();

// Once for each frame. False, and the view as it was, while there is nothing to look at.
bool GmCamUpdate(CameraView& view, f32 seconds);
bool GmCamHasView();                            // it has found something to look at
CameraView GmCamGetView();
Vec3 GmCamGetViewVector(bool canLookBehind);    // from the eye to the target
CameraView GmCamComputeSpawnView(Vec2 point, f32 yaw);      // of somebody who will stand there

// What it follows
void GmCamSetFocusAgent(u32 agent);
void GmCamSetFocusMarker(u32 marker);
void GmCamOnAgentRemoved(u32 agent);
void GmCamOnAgentAppeared(u32 agent);           // perhaps the one that was removed

// The player's hand
void GmCamDrag(Vec2 motion, bool zooms);
void GmCamZoom(f32 clicks);                     // nearer above 0
void GmCamSetLookBehind(bool on);
void GmCamSetFreeLook(bool on);                 // turns without the character
bool GmCamIsFreeLook();
void GmCamMarkTurn();                           // by the keys
void GmCamMarkClickMove();
void GmCamMarkInteract();

void GmCamSetFov(f32 degrees);
void GmCamSetSensitivity(f32 factor);
void GmCamSetInvertY(bool on);

void GmCamShake(f32 amplitude, f32 seconds);
void GmCamShakeSmooth(f32 amplitude, f32 period, f32 seconds);

// The keys of the free camera. True: the key is used up.
void GmCamRegisterFreeKeys(HFrame frame);
bool GmCamFreeKeyDown(u32 key);
bool GmCamFreeKeyUp(u32 key);
