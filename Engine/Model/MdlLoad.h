#pragma once
#include "Base/rtl/File.h"
#include "Engine/Model/MdlData.h"

#include <optional>

// Files of models, and the records that are loaded from them.
//
// A model file comes packed (stream 0 of its number) and is expanded once, into streams beside it. Everything but the
// expansion reads those. A file on disk is in the expanded form already.

constexpr u32 MDL_FORMAT_VERSION = 38;
enum MdlStream : u8 {
    MDL_STREAM_PACKED = 0,
    MDL_STREAM_UI_IMAGE = 1,
    MDL_STREAM_BLOATED_MODEL = 2,
    MDL_STREAM_COLLISION = 11,
    MDL_STREAM_UI_IMAGE2 = 12,
};
enum MdlChunk : u32 {
    MDL_PACKED_GEOMETRY = 3000,
    MDL_PACKED_DEFINITION = 3001,
    MDL_PACKED_OUTLINES = 3002,
    MDL_PACKED_TEXTURES = 3003,
    MDL_PACKED_SOUNDS = 3004,
    MDL_PACKED_ANIMATIONS = 3005,
    MDL_PACKED_EXTRA = 3006,
    MDL_PACKED_SHAPES = 3007,
    MDL_PACKED_PROGRAMS = 3008,
    MDL_PACKED_EFFECTS = 3009,

    MDL_GEOMETRY = 4000,
    MDL_DEFINITION = 4001,
    MDL_UI_IMAGE = 4003,
    MDL_OUTLINES = 4004,
    MDL_TEXTURES = 4005,
    MDL_SOUNDS = 4006,
    MDL_BOUNDS = 4007,
    MDL_ANIMATIONS = 4008,
    MDL_EXTRA = 4009,
    MDL_UI_IMAGE2 = 4010,
    MDL_SHAPES = 4011,
    MDL_COLLISION_HEADER = 4012,
    MDL_PROGRAMS = 4013,
    MDL_EFFECTS = 4014,
    MDL_LATE_SOUNDS = 4015,                       // of sequences whose file was missing when this one was expanded
};

// The numbers that the log shows when a file can't be used.
enum MdlResult : u32 {
    MDL_OK = 0,
    MDL_BAD_HEADER = 3,
    MDL_BAD_END = 4,
    MDL_BAD_VERSION = 6,
    MDL_BAD_SEQUENCES = 8,
    MDL_BAD_LOCATIONS = 9,
    MDL_BAD_MATERIALS = 11,
    MDL_BAD_BONES = 12,
    MDL_BAD_TEXANIMS = 13,
    MDL_BAD_GEOSETS = 14,
    MDL_BAD_PARTICLES = 15,
    MDL_BAD_CLOTHS = 16,
    MDL_BAD_VIS_TRACKS = 17,
    MDL_BAD_COLOR_TRACKS = 18,
    MDL_BAD_VECTORS = 19,
    MDL_BAD_LIGHTS = 20,
    MDL_BAD_EVENTS = 23,
    MDL_BAD_SOUNDS = 25,
    MDL_BAD_LIGHTNING = 27,
    MDL_BAD_VIS_TARGETS = 28,
    MDL_BAD_STREAKS = 29,
    MDL_BAD_FLOAT_TRACKS = 30,
    MDL_BAD_BYTE_TRACKS = 31,
    MDL_BAD_VECTOR_TRACKS = 32,
    MDL_BAD_DEFORMERS = 33,
    MDL_BAD_MODEL_EVENTS = 34,
};

// Read a chunk; the name lists of the output are filled before.
MdlResult MdlReadGeometry(std::span<const u8> chunk, MdlGeometryContent& out);
MdlResult MdlReadDefinition(std::span<const u8> chunk, MdlDefinitionFile& out);
void MdlReadLateSounds(std::span<const u8> chunk, MdlDefinitionFile& out);
std::vector<std::u16string> MdlReadNames(std::span<const u8> chunk);

// What a file holds; null: nobody asked for it, or it can't be used.
enum MdlWanted : u32 {
    MDL_WANT_GEOMETRY = 1, MDL_WANT_DEFINITION = 2, MDL_WANT_BOTH = 3,
    MDL_WANT_SOON = 4,                            // of MdlLoadModelFile: it may be read on the side (MdlAhead.h)
};
struct MdlFileContent {
    std::shared_ptr<MdlDefinitionFile> definition;
    std::optional<MdlGeometryContent>  geometry;
    bool isMissing = false;                       // from the archive: it may still come
};
MdlFileContent MdlReadFile(const char16_t* name, u32 wanted);   // any thread

// The records of a file, loaded when they weren't yet. They stay empty when it can't be used. When it is missing they
// are filled once it has come, and MdlCompleteModels is called.
struct MdlLoaded {
    MdlRef<ModelGeometry>   geometry;
    MdlRef<ModelDefinition> definition;
};
MdlLoaded MdlLoadModelFile(const char16_t* name, u32 wanted);
void MdlCompleteModels();                         // MdlApi.cpp
bool MdlIsInArchive(u32 fileId);
bool MdlIsCached(const char16_t* name, MdlWanted kind);

// Expands the file when the stream isn't there yet.
HFile MdlOpenStream(const char16_t* name, MdlStream stream, u32* error);

struct MdlFileData {
    explicit MdlFileData(HFile from) : file(from), data(static_cast<u8*>(FileLoad(from, &size))) {}
    ~MdlFileData() { FileFreeLoaded(file, data); }
    MdlFileData(const MdlFileData&) = delete;
    MdlFileData& operator=(const MdlFileData&) = delete;

    HFile file;
    u32   size = 0;
    u8*   data;
};

// The picture of a model for the interface, or the mask of its coloured parts; null: it has none.
HGrTexture MdlLoadUiImage(u32 fileId, MdlStream stream, u32 textureFlags);

// A file by a number that came from a server or a file; empty when no file can have it.
std::u16string MdlNameOf(u32 fileId);
// A name that a file gives, seen from that file.
std::u16string MdlResolveName(const std::u16string& from, const char16_t* name);
