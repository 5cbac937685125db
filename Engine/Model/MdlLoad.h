#pragma once
#include "Base/rtl/File.h"
#include "Engine/Model/MdlData.h"

#include <optional>

// Reads model files into records.
//
// Servers send model files in packed form (stream 0). Each file is expanded once, into other streams of the same file,
// and everything else reads those. Files on disk are in the expanded form already.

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
    MDL_PENDING_SOUNDS = 4015,                    // sounds of sequences that were missing when this was expanded
};

// Error numbers. The log shows them if a file can't be used.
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

// These functions read a chunk. The geometry and the definition refer to the name lists in `out`, so read those first.
MdlResult MdlReadGeometry(std::span<const u8> chunk, MdlGeometryContent& out);
MdlResult MdlReadDefinition(std::span<const u8> chunk, MdlDefinitionFile& out);
void MdlReadPendingSounds(std::span<const u8> chunk, MdlDefinitionFile& out);
std::vector<std::u16string> MdlReadNames(std::span<const u8> chunk);

// The parts of a file that are requested.
enum MdlWanted : u32 {
    MDL_WANT_GEOMETRY = 1, MDL_WANT_DEFINITION = 2, MDL_WANT_BOTH = 3,
    MDL_WANT_ASYNC = 4,                           // MdlLoadModelFile may read the file in the background (MdlAhead.h)
};
// The contents of a file. Parts are null if they weren't requested or can't be used.
struct MdlFileContent {
    std::shared_ptr<MdlDefinitionFile> definition;
    std::optional<MdlGeometryContent>  geometry;
    bool isMissing = false;                       // missing in the archive, but may still arrive
};
MdlFileContent MdlReadFile(const char16_t* name, u32 wanted);   // any thread may call it

// Returns the cached records of a file, and loads them if necessary. If the file can't be used, the records stay
// empty. If it is missing, they are filled when it arrives, and MdlCompleteModels is called.
struct MdlLoaded {
    MdlRef<ModelGeometry>   geometry;
    MdlRef<ModelDefinition> definition;
};
MdlLoaded MdlLoadModelFile(const char16_t* name, u32 wanted);
void MdlCompleteModels();                         // MdlApi.cpp
bool MdlIsInArchive(u32 fileId);
bool MdlIsCached(const char16_t* name, MdlWanted kind);

// Opens a stream of a model file. Expands the file first if it hasn't been expanded yet.
HFile MdlOpenStream(const char16_t* name, MdlStream stream, u32* error);

struct MdlFileData {
    explicit MdlFileData(HFile openedFile) : file(openedFile), data(static_cast<u8*>(FileLoad(openedFile, &size))) {}
    ~MdlFileData() { FileFreeLoaded(file, data); }
    MdlFileData(const MdlFileData&) = delete;
    MdlFileData& operator=(const MdlFileData&) = delete;

    HFile file;
    u32   size = 0;
    u8*   data;
};

// Loads the image of a model for the user interface, or the mask of the image's dyed areas. Returns null if the file
// has none.
HGrTexture MdlLoadUiImage(u32 fileId, MdlStream stream, u32 textureFlags);

// Returns an empty name if the number, which may come from a server or a file, isn't a valid file number.
std::u16string MdlFileIdToName(u32 fileId);
// Returns the path for a name that is listed in the file `fileName`, and may be relative to it.
std::u16string MdlResolveName(const std::u16string& fileName, const char16_t* name);
