#pragma once
#include "Engine/Frame/Frame.h"
#include "Game/Client/CiCli.h"

// The camera of the game view. Several modes can be requested at the same time: the first one in this list is used.

enum GmCamRequest : u32 {
    GM_CAM_FREE = 2,                            // for developers
    GM_CAM_WATCH_GROUP = 7,                     // for observers: automatically keeps groups of characters in view
    GM_CAM_WATCH = 6,                           // for observers: follows an agent or shows a marker
    GM_CAM_CINEMATIC = 0,
    GM_CAM_DEAD = 1,
    GM_CAM_CANNON = 9,
    GM_CAM_WALK_BY_MOUSE = 5,
    GM_CAM_WALK_BY_KEYS = 3,
    GM_CAM_DRAGGED = 4,                         // this and the next one don't affect the mode
    GM_CAM_OUTPOST = 8,
    GM_CAM_REQUEST_COUNT = 10,
};
void GmCamSetRequest(u32 request, bool on);
bool GmCamGetRequest(u32 request);
void GmCamReset();

// Call this once per frame. Returns false and leaves `view` unchanged if there is nothing to look at.
bool GmCamUpdate(CameraView& view, f32 seconds);
bool GmCamHasView();                            // false before the first successful update
CameraView GmCamGetView();
Vec3 GmCamGetViewVector(bool canLookBehind);                // from the camera to its target
CameraView GmCamComputeSpawnView(Vec2 point, f32 yaw);      // for a character that will appear there

// The camera follows an agent or a map marker.
void GmCamSetFocusAgent(u32 agent);
void GmCamSetFocusMarker(u32 marker);
void GmCamOnAgentRemoved(u32 agent);
void GmCamOnAgentAppeared(u32 agent);           // follows the agent again if it was removed while it had the focus

// The player's input
void GmCamDrag(Vec2 motion, bool zooms);
void GmCamZoom(f32 clicks);                     // positive: zooms in
void GmCamSetLookBehind(bool on);
void GmCamSetFreeLook(bool on);                 // dragging the mouse doesn't turn the character
bool GmCamIsFreeLook();
// These record when the player last turned with the keys, clicked to move, or interacted with an agent.
void GmCamMarkTurn();
void GmCamMarkClickMove();
void GmCamMarkInteract();

void GmCamSetFov(f32 degrees);
void GmCamSetSensitivity(f32 factor);
void GmCamSetInvertY(bool on);

void GmCamShake(f32 amplitude, f32 seconds);
void GmCamShakeSmooth(f32 amplitude, f32 period, f32 seconds);

// The keys of the free camera. The functions return true if the key was used.
void GmCamRegisterFreeKeys(HFrame frame);
bool GmCamFreeKeyDown(u32 key);
bool GmCamFreeKeyUp(u32 key);
