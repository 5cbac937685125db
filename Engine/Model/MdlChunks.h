#pragma once
#include "Base/rtl/Riff.h"

#include <span>

// Locks a chunk while its bytes are read. They are empty if the file doesn't have the chunk.
class MdlChunkData {
public:
    MdlChunkData(HRiff riff, u32 id) : m_riff(riff), m_id(id), m_data(RiffLockChunk(riff, id, &m_size)) {}
    ~MdlChunkData() {
        if (m_data)
            RiffUnlockChunk(m_riff, m_id);
    }
    MdlChunkData(const MdlChunkData&) = delete;
    MdlChunkData& operator=(const MdlChunkData&) = delete;
    std::span<const u8> Bytes() const { return m_data ? std::span(m_data, m_size) : std::span<const u8>(); }

private:
    HRiff m_riff;
    u32   m_id, m_size = 0;
    const u8* m_data;
};

// The headers of the two large chunks of a model file. Packed files only store the members above the blank line. The
// counts below it are at the beginning of their sections instead, and move to the header when the file is expanded.

struct MdlGeometryHeader {
    u32 version, unused4;
    u32 sections;                                 // MdlGeometrySections
    u32 signature, visSignature, unused20;
    u8  materials, programs;
    u16 constants;
    u8  stages, programStages;
    u16 params;
    u32 blitLayout;                               // if not 0, every stage has a blit byte
    u32 classFlags;
    f32 reduction[2];                             // maximum cost of removing an edge in the two coarser levels

    u8  lights, streaks, streakSegments, unused51;
    u32 particleBytes, emitters, sources, planes;
    u32 geosets, visGroups;
    u16 collisionMeshes, secondMeshes, lightAnimations, lightning;
};
static_assert(sizeof(MdlGeometryHeader) == 84);
constexpr u32 MDL_PACKED_GEOMETRY_HEADER = 48;

enum MdlGeometrySections : u32 {
    MDL_SECTION_GROUPS = 0x1,                     // vertices have bone groups even if there is only one
    MDL_SECTION_LIGHTS = 0x2,
    MDL_SECTION_PARTICLES = 0x4,
    MDL_SECTION_GEOSETS = 0x8,
    MDL_SECTION_COLLISION = 0x10,
    MDL_SECTION_CLOTHS = 0x20,
    MDL_SECTION_LIGHT_ANIMATIONS = 0x40,
    MDL_SECTION_LIGHTNING = 0x80,
    MDL_SECTION_VIS_GROUPS = 0x100,
    MDL_SECTION_STREAKS = 0x200,
    MDL_SECTION_SECOND_MESHES = 0x400,
};
constexpr u32 MDL_INVALID_COUNT = 255;            // the format excludes this number of materials and of programs
constexpr u32 MDL_MAX_LIGHTS = 4, MDL_MAX_STAGE_COUNT = 127, MDL_MAX_BLIT_LAYOUT = 7, MDL_MAX_GEOSETS = 254;

struct MdlDefinitionHeader {
    u32 version, unused4;
    u32 flags;                                    // MdlDefinitionSections
    u32 signature, visSignature;
    u32 vectors, sequences;
    u32 kindFlags;
    f32 impostorDistance;
    u32 attachLocation;
    f32 fileScale;

    // The lowest byte of `endWord` is the number of levels to remove from the transform stack after the last bone. If
    // the highest bit is set, the model is always animated.
    u32 bones, endWord;
    u32 locations, visTracks;
    u16 events, modelEvents;
    u32 soundEvents, sounds;
    u32 texAnims, texAnimWord;                    // the second one has no known meaning
    u16 colorTracks, deformers;
    u8  sizeTracks, floatTracks, byteTracks, vectorTracks;
};
static_assert(sizeof(MdlDefinitionHeader) == 88);
constexpr u32 MDL_PACKED_DEFINITION_HEADER = 44;

enum MdlDefinitionSections : u32 {
    MDL_SECTION_FOR_PARTS = 0x1,
    MDL_SECTION_IMPOSTOR = 0x6,
    MDL_SECTION_LOCATIONS = 0x8,
    MDL_SECTION_BONES = 0x10,
    MDL_SECTION_TEX_ANIMS = 0x20,
    MDL_SECTION_COLOR_TRACKS = 0x40,
    MDL_SECTION_VIS_TRACKS = 0x80,
    MDL_SECTION_EVENTS = 0x100,
    MDL_SECTION_SOUNDS = 0x200,
    MDL_SECTION_SIZE_TRACKS = 0x400,
    MDL_SECTION_FLOAT_TRACKS = 0x800,
    MDL_SECTION_VECTOR_TRACKS = 0x1000,
    MDL_SECTION_BYTE_TRACKS = 0x2000,
    MDL_SECTION_DEFORMERS = 0x4000,
    MDL_SECTION_MODEL_EVENTS = 0x8000,
};
