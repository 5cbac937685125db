#pragma once
#include "Engine/AgentView/GrEffect.h"

// Clouds of particles, such as smoke, sparks and dust. Emitters create particles along their path. The particles then
// move independently, in the space of one of the model's transform slots. Times are in seconds.

using HGrCloud = HGrGeometry;

struct GrCloudDesc {
    u32  transformSlot = 0;
    Vec3 gravity;                       // weaker for heavy particles
    Vec3 push;                          // the same for all particles
    f32  drag = 0;
    f32  size = 1;
    GrRange lifetime = {1, 1};
    bool isQuads = false;               // otherwise, triangles in which the texture covers a square
    bool isFlat = false;                // horizontal quads with random rotations
};
HGrCloud GrCloudCreate(const GrCloudDesc& desc);        // null if a value is invalid

enum class GrEmitterShape : u32 { Ring, Line, Mesh, Rectangle, Ball };
struct GrEmitterDesc {
    GrEmitterShape shape = GrEmitterShape::Ball;
    f32  interval = 1;                  // between two particles
    GrRange radius;
    Vec3 velocity;
    GrRange pathSpeed, outwardSpeed;    // factors for the emitter's velocity, and for the offset within its shape
    GrRange randomSpeed;
    GrRange mass = {1, 1};
};
// Emitters are numbered from 0. Returns false if a value is invalid. Such an emitter still takes a number, but emits
// nothing.
bool GrCloudAddEmitter(HGrCloud cloud, const GrEmitterDesc& desc);
void GrCloudSetEmitterTransform(HGrCloud cloud, u32 emitter, const GrMatrix34& matrix);
// The emitter uses the first `parts` parts of the model.
void GrCloudSetEmitterModel(HGrCloud cloud, u32 emitter, HGrModel modelOrNull, u32 parts);

void GrCloudSetColors(HGrCloud cloud, std::span<const GrKey<GrColor>> keys);
void GrCloudSetSizes(HGrCloud cloud, std::span<const GrKey<f32>> keys);
// The cells of the texture that each particle shows one after the other. The rate is in cells per second.
struct GrCloudSheet { u32 columns, rows, first, count; f32 rate; };
bool GrCloudSetTextureSheet(HGrCloud cloud, const GrCloudSheet& sheet);
enum class GrPlaneResponse : u32 { Bounce, Slide, Stop, Kill };
struct GrCloudPlane {
    Plane plane;                        // affects particles that come from its front side
    GrPlaneResponse response;
    f32 damping = 0;
};
void GrCloudAddPlane(HGrCloud cloud, const GrCloudPlane& plane);

void GrCloudEnableEmitter(HGrCloud cloud, u32 emitter, bool on);
bool GrCloudUpdate(HGrCloud cloud, f32 seconds);        // true if it has particles
void GrCloudStopEmitting(HGrCloud cloud);
f32  GrCloudGetTimeLeft(HGrCloud cloud);                // of the particle that remains longest
