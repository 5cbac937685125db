#pragma once
#include "Engine/Model/MdlApi.h"

#include <limits>
#include <optional>

// Helper functions for models, the camera and the map, which all parts of the agent view use.

namespace IAgentView {

constexpr f32 NEVER = std::numeric_limits<f32>::infinity();
constexpr Vec3 UP = {0, 0, -1};
inline Vec2 Flat(const Vec3& v) { return {v.x, v.y}; }
inline GrColor WithAlpha(GrColor color, u32 alpha) { return (color & 0xFFFFFF) | alpha << 24; }

// The functions below identify a sequence by its index in the model. SeqFind returns the index for a sequence's id.
constexpr s32 NO_SEQUENCE = -1;
constexpr u32 SEQUENCE_STANDING = 0x8985FC38;
s32 SeqFind(HModel model, u32 id, u32 variant);                 // `variant` counts from 1; 0 selects a random one
f32 SeqDuration(HModel model, s32 sequence);                    // 1 if there is no sequence
enum SeqEvent : u32 { SEQ_HIT = 1, SEQ_LEFT_FOOT = 2, SEQ_RIGHT_FOOT = 6, SEQ_NOCK = 19, SEQ_RELEASE = 21 };
std::optional<f32> SeqTriggerTime(HModel model, s32 sequence, SeqEvent event);
u32 SeqVariant(u32 name, u32 variant);                          // 0 to 2, 0 is the name itself; returns 0 if missing
void SeqRegisterFallbacks();                                    // for sequences that a model doesn't have
// Sequence names are numbers in base 23, with a digit for each letter. The letters j and k, q and v, x and z share a
// digit.
constexpr u32 SeqAppendLetter(u32 name, char c) {
    const s32 digit = c - 'a' - (c >= 'k') - (c >= 'v') - 4 * (c == 'v') - 2 * (c == 'z');
    return name * 23 + u32(digit) - 0x20000000;
}

std::optional<Vec3> LinkPointFind(HModel model, u32 link);
bool LinkPointFindAll(HModel model, u32 link, std::span<Vec3> points);      // false if it has fewer locations

// These accept file numbers from tables and from the server, which may be invalid.
u32  EffectFile(u32 effect);
bool ModelFileIsReady(u32 file);                                // if not, the file is requested
HandlePtr<HModel> ModelFromFile(u32 file, const Vec3& position, u32 flags = MODEL_NO_IMPOSTOR);
HandlePtr<HModel> CharacterModelFromFile(u32 file, const Vec3& position);    // may be a placeholder
void ModelTintTeam(HModel model, u32 textureSlot, u32 teamColor);

const Vec3& CameraPosition();
Vec2 CameraLookFlat();                                          // a unit vector
f32  CameraDistance(const Vec3& point);

// An upright cylinder. If a ray hits it within `distance`, RayHitsCylinder sets `distance` to the distance of the hit.
struct Cylinder { Vec2 centre; f32 radius, head, foot; };
bool RayHitsCylinder(const Cylinder& cylinder, const Vec3& origin, const Vec3& direction, f32& distance);

// Surface types are in groups of four, which share their footprints and the sounds of steps.
constexpr u32 GetGroundGroup(u32 surfaceType) { return surfaceType / 4; }

// Properties of the map, which are read when the agent view starts.
void AgentViewMapLayerInit();
void AgentViewMapLayerShutdown();
bool MapIsOutpost();
bool MapIsCombat();
bool MapHasTeamColors();
bool MapMarksPlayers();

}  // namespace IAgentView
