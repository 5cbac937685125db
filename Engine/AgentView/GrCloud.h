#pragma once
#include "Engine/AgentView/GrEffect.h"

// Clouds of particles: smoke, sparks, dust. Emitters give birth to them along their way; they then fly by themselves in
// the space of one of the model's transform slots. Times are seconds.

using HGrCloud = HGrGeometry;

struct GrCloudDesc {
    u32  transformSlot = 0;
    Vec3 gravity;                       // acts less on heavy particles
    Vec3 push;                          // acts on all alike
    f32  drag = 0;
    f32  size = 1;
    GrRange lifetime = {1, 1};
    bool isQuads = false;               // else one triangle each, of which the texture fills a square
    bool isFlat = false;                // quads that lie level, turned by chance
};
HGrCloud GrCloudCreate(const GrCloudDesc& desc);        // null for nonsense

enum class GrEmitterShape : u32 { Ring, Line, Mesh, Rectangle, Ball };
struct GrEmitterDesc {
    GrEmitterShape shape = GrEmitterShape::Ball;
    f32  interval = 1;                  // between two particles
    GrRange radius;
    Vec3 velocity;
    GrRange pathSpeed, outwardSpeed;    // factors of the emitter's own velocity, and of the place within its shape
    GrRange randomSpeed;
    GrRange mass = {1, 1};
};
// They count from 0. False for nonsense: it has its number then, but emits nothing.
bool GrCloudAddEmitter(HGrCloud cloud, const GrEmitterDesc& desc);
void GrCloudSetEmitterTransform(HGrCloud cloud, u32 emitter, const GrMatrix34& matrix);
void GrCloudSetEmitterModel(HGrCloud cloud, u32 emitter, HGrModel modelOrNull, u32 parts);     // its first parts

void GrCloudSetColors(HGrCloud cloud, std::span<const GrKey<GrColor>> keys);
void GrCloudSetSizes(HGrCloud cloud, std::span<const GrKey<f32>> keys);
struct GrCloudSheet { u32 columns, rows, first, count; f32 rate; };     // cells of its texture that are shown in turn
bool GrCloudSetTextureSheet(HGrCloud cloud, const GrCloudSheet& sheet);
enum class GrPlaneResponse : u32 { Bounce, Slide, Stop, Kill };
struct GrCloudPlane {
    Plane plane;                        // acts on what comes from its front
    GrPlaneResponse response;
    f32 damping = 0;
};
void GrCloudAddPlane(HGrCloud cloud, const GrCloudPlane& plane);

void GrCloudEnableEmitter(HGrCloud cloud, u32 emitter, bool on);
bool GrCloudUpdate(HGrCloud cloud, f32 seconds);        // whether it has particles
void GrCloudStopEmitting(HGrCloud cloud);
f32  GrCloudGetTimeLeft(HGrCloud cloud);                // of the particle that has the most
