#pragma once
#include "Base/rtl/Math.h"

#include <vector>

// Writes model files: packed, as servers deliver them (stream 0 of a file), or as the client expands them (stream 2).

struct ModelVertex {
    Vec3 position;
    u32  bone;
    Vec3 normal;
    Vec2 texture;
};
struct ModelMesh {
    std::vector<ModelVertex> vertices;
    std::vector<u16> indices;                     // a triangle's corners go round its front like a clock's hand
    u32 material = 0;
};
// Hangs from its first vertices, which follow the model, and lies on the bodies below. Seen from both sides.
struct ModelCloth {
    ModelMesh mesh;
    u32 held = 0;
    struct Body {
        u32 kind, bone;    // GrClothCollider
        Vec3 point, direction;
        f32 radius = 0;
    };
    std::vector<Body> bodies;
};
struct ModelMaterial {
    u32  texture;                                 // file number
    u32  slot = 0;                                // from 1: the texture that the model's owner may give instead
    u32  mask = 0;                                // its companion: a file whose alpha tells what dyes colour; 0: none
    bool isLit = true;
    bool isOfParticles = false;                   // added to the picture, as their colours say if it is lit
    bool isGroundCover = false;                   // two-sided, blended by its alpha; such a model has no other
    bool isCutOut = false;                        // by its alpha
};

struct ModelPose {
    Vec3 move;                                    // from where the bone rests
    Vec3 turn;                                    // radians around x, then y, then z, through the pivot
};
struct ModelBone {
    Vec3 pivot;
    s32  parent = -1;                             // parents stand before their children
};
struct ModelSequence {
    u32 id;
    f32 seconds;
    std::vector<std::vector<ModelPose>> poses;    // evenly over the time, the last one at its end; one for each bone
    struct Event { u8 kind; f32 seconds; };
    std::vector<Event> events;
};
struct ModelLocation {
    u32  key;
    Vec3 position;
    u32  bone;
};

// Heard from the model's place.
struct ModelSound {
    u32 file;
    u32 sequence = 0xFFFF;                        // it begins with this one; or else goes on while the model is there
};

// Particles that go out from a location, fade and shrink.
struct ModelEmitter {
    u32  material = 0, location = 0;
    f32  interval = 0.02f, lifetime = 1, size = 8;
    u32  shape = 3;                               // 0 a ring, 3 a ball
    f32  radius = 0, scatter = 0;                 // the second is a speed
    Vec3 velocity, gravity;
    u32  color = 0xFFFFFF;
};

struct ModelBolts {                               // of lightning, from and to where the model's owner says
    u32 material = 0;
    f32 interval = 0.05f, lifetime = 0.15f, width = 5;
};
struct ModelRibbon {                              // left behind in the air between two locations
    u32 material = 0, locations[2] = {};
    f32 seconds = 0.25f;
};

struct ModelSurface {                             // to be walked on; its outlines lie in the collision stream
    std::vector<Vec3> corners;
    std::vector<u16>  indices;
};

struct ModelFile {
    std::vector<ModelMesh> meshes;
    std::vector<ModelCloth> cloths;               // only in packed files
    std::vector<ModelSurface> surfaces;
    std::vector<ModelMaterial> materials;
    std::vector<ModelEmitter> emitters;           // each with a material of its own
    std::vector<ModelBolts> bolts;                // only in packed files, as the next ones
    std::vector<ModelRibbon> ribbons;
    std::vector<ModelSound> sounds;               // by sequence

    std::vector<ModelBone> bones;                 // none: a part for another file's skeleton
    std::vector<ModelSequence> sequences;         // by id
    std::vector<ModelLocation> locations;
    std::vector<u32> animations;    // files with further sequences for the same bones; only in packed files
    bool isForParts = false;
    bool sways = false;                           // ground cover, in the wind
    u32  kindFlags = 0;                           // MdlKindFlags
    u32  classFlags = 0;                          // what it is made of, for the sounds of steps and blows
    u32  attachLocation = 0;
    u32  signature = 1;                           // of the skeleton that parts fit
    f32  radius = 24, height = 72;
    f32 trunk = 0;    // of a tree: the radius of what one runs against
    f32  pictureFrom = 0;                         // how far away a picture stands in for it; 0: nowhere
};
std::vector<u8> ModelWrite(const ModelFile& model);
std::vector<u8> ModelWritePacked(const ModelFile& model);
