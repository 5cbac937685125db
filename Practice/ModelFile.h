#pragma once
#include "Engine/Model/MdlCollide.h"

#include <vector>

// Writes model files as file servers deliver them. The client converts them when they arrive (see
// Engine/Model/MdlBloat.h).

struct ModelVertex {
    Vec3 position;
    u32  bone;
    Vec3 normal;
    Vec2 texture;
};
struct ModelMesh {
    std::vector<ModelVertex> vertices;
    std::vector<u16> indices;                     // triangles, clockwise as seen from the front
    u32 material = 0;
};
// A two-sided cloth. It hangs from its first vertices, which follow the model, and slides over the colliders.
struct ModelCloth {
    ModelMesh mesh;
    u32 heldVertexCount = 0;
    struct Collider {
        u32 type, bone;                           // type: GrClothCollider
        Vec3 point, direction;
        f32 radius = 0;
    };
    std::vector<Collider> colliders;
};
struct ModelMaterial {
    u32  texture;                                 // file number
    u32  slot = 0;                                // from 1: a slot whose texture the client can replace
    u32  mask = 0;                                // file of a mask whose alpha says what dyes colour; 0: none
    bool isLit = true;
    bool isForParticles = false;                  // added to the background; if `isLit`, multiplied by the alpha
    bool isGroundCover = false;                   // two-sided, blended by alpha; has to be the model's only material
    bool isCutOut = false;                        // drawn only where its alpha is opaque
};

struct ModelPose {
    Vec3 offset;                                  // from the bone's resting position
    Vec3 rotation;                                // in radians, around x, then y, then z through the pivot
};
struct ModelBone {
    Vec3 pivot;
    s32  parent = -1;                             // parents come before their children
};
struct ModelSequence {
    u32 id;
    f32 seconds;
    // Poses at even intervals, the last one at the end. Each has an entry for every bone.
    std::vector<std::vector<ModelPose>> poses;
    struct Event { u8 kind; f32 seconds; };
    std::vector<Event> events;
};
struct ModelLocation {
    u32  key;
    Vec3 position;
    u32  bone;
};

// A sound at the model's position.
struct ModelSound {
    u32 file;
    // The index of the sequence that starts the sound. With the default, it plays as long as the model exists.
    u32 sequence = 0xFFFF;
};

// Particles that start at a location, fade and shrink.
struct ModelEmitter {
    u32  material = 0, location = 0;
    f32  interval = 0.02f, lifetime = 1, size = 8;
    u32  shape = 3;                               // 0: a ring, 3: a ball
    f32  radius = 0, randomSpeed = 0;
    Vec3 velocity, gravity;
    u32  color = 0xFFFFFF;
};

// Lightning between two points, which the client sets with ModelSetEffectParam.
struct ModelBolts {
    u32 material = 0;
    f32 interval = 0.05f, lifetime = 0.15f, width = 5;
};
// A ribbon that the line between two locations leaves in the air.
struct ModelRibbon {
    u32 material = 0, locations[2] = {};
    f32 seconds = 0.25f;
};

// A walkable surface, made of triangles. Its outline is one of the model's `outlines`.
struct ModelSurface {
    std::vector<Vec3> corners;
    std::vector<u16>  indices;
};

struct ModelFile {
    std::vector<ModelMesh> meshes;
    std::vector<ModelCloth> cloths;
    std::vector<ModelSurface> surfaces;
    std::vector<ModelCollisionPoint> outlines;    // of walkable surfaces and obstacles
    std::vector<Plane> blocker;                   // the space behind all of these planes blocks the camera and sounds
    std::vector<ModelMaterial> materials;
    std::vector<ModelEmitter> emitters;           // each needs a material of its own
    std::vector<ModelBolts> bolts;
    std::vector<ModelRibbon> ribbons;
    std::vector<ModelSound> sounds;               // sorted by sequence

    std::vector<ModelBone> bones;                 // if missing, the file is a part for another file's skeleton
    std::vector<ModelSequence> sequences;         // sorted by id
    std::vector<ModelLocation> locations;
    std::vector<u32> animations;                  // files with more sequences for these bones
    bool isForParts = false;
    bool swaysInWind = false;                     // ground cover only
    u32  kindFlags = 0;                           // MdlKindFlags
    u32  classFlags = 0;                          // the material that decides how steps and blows sound
    u32  attachLocation = 0;
    u32  signature = 1;                           // parts only fit skeletons with the same signature
    f32  radius = 24, height = 72;
    f32  trunkRadius = 0;                         // of a tree: the radius that characters collide with
    f32  impostorDistance = 0;                    // distance at which an impostor replaces the model; 0: never

    // Image files for the inventory and other windows: the icon of an item, and a mask for the parts of it that dyes
    // colour. Each may be missing.
    std::vector<u8> icon, iconMask;
};
std::vector<u8> ModelWrite(const ModelFile& model);
