#include "Engine/Model/MdlBloat.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Model/MdlDecomp.h"
#include "Engine/Model/MdlLoad.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr u8 COLLISION_CONTAINER = 2;
constexpr u32 PACKED_CONTAINER = 2, PACKED_CONTAINER_WITH_IMAGES = 5;         // versions of packed model files
constexpr u32 RECORD_SIZE = 16;                   // size of the records in all collision chunks

std::recursive_mutex s_lock;                      // recursive, because an animation file may have to be expanded first
std::vector<u32> s_filesInProgress;

// The log contains this checksum, so that bug reports show which version of a file is affected.
u32 Checksum(std::span<const u8> data) {
    u32 checksum = 0xA20B56F5;
    for (u8 byte : data)
        checksum = (u32(byte) * 4 ^ byte ^ checksum) << 1;
    return checksum;
}

void WriteStream(u32 fileId, u8 stream, std::span<const u8> data) {
    const HandlePtr<HFile> file(FileOpenInArchive(nullptr, fileId, stream, ExeFileWrite));
    if (file)
        FileWrite(file.get(), data.data(), u32(data.size()));
}
void WriteStream(u32 fileId, u8 stream, HRiff riff) {
    TArray<u8> bytes;
    RiffWrite(riff, bytes);
    WriteStream(fileId, stream, std::span<const u8>(bytes.data(), bytes.size()));
}

// Copies an image for the user interface to its own stream. Returns false if the file doesn't have it.
bool WriteImage(u32 fileId, HRiff packed, MdlChunk chunkId, MdlStream stream) {
    const MdlChunkData chunk(packed, chunkId);
    if (chunk.Bytes().empty())
        return false;
    // The image can have a header of four values: 1, unknown, 1, and the offset of the image.
    MsReader in(chunk.Bytes());
    const u32 first = in.Get<u32>();
    in.Skip(4);
    const u32 third = in.Get<u32>(), offset = in.Get<u32>();
    const bool hasHeader = first == 1 && third == 1 && offset >= 16 && offset <= chunk.Bytes().size();
    WriteStream(fileId, stream, chunk.Bytes().subspan(hasHeader ? offset : 0));
    return true;
}

// Copies the images for the user interface to their own streams. Returns false if the file has none.
bool WriteImages(u32 fileId, HRiff packed) {
    if (!WriteImage(fileId, packed, MDL_UI_IMAGE, MDL_STREAM_UI_IMAGE))
        return false;
    WriteImage(fileId, packed, MDL_UI_IMAGE2, MDL_STREAM_UI_IMAGE2);          // only some files have a second one
    return true;
}

// ---- Sections that are copied; all begin with a version number ----

bool CopyAll(std::span<const u8> packed, MdlWriter& out) {
    out.PutBytes(packed);
    return MsReader(packed).Get<u32>() == 1;
}
bool CopyNames(std::span<const u8> packed, MdlWriter& out) {
    MsReader in(packed);
    const bool isKnownVersion = in.Get<u32>() == 1;
    out.PutBytes(in.Take(in.BytesLeft()));
    return isKnownVersion;
}
bool CopyOutlines(std::span<const u8> packed, MdlWriter& out) {
    MsReader in(packed);
    const u32 version = in.Get<u32>(), count = in.Get<u32>();
    if (in.HasFailed())
        return true;
    out.Put(version);
    out.Put(count);
    out.PutBytes(in.Take(u64(count) * RECORD_SIZE));
    return !in.HasFailed() && version == 2;
}
bool CopyShapes(std::span<const u8> packed, MdlWriter& out) {
    MsReader in(packed);
    const u32 version = in.Get<u32>(), count = in.Get<u32>();
    for (u32 i = 0; i < count && !in.HasFailed(); ++i) {
        in.Skip(4);
        in.Skip(u64(in.Get<u32>()) * RECORD_SIZE);
    }
    out.PutBytes(packed.first(packed.size() - in.BytesLeft()));
    return !in.HasFailed() && version == 1 && count;
}

// ---- One file ----

class FileExpander {
public:
    FileExpander(u32 fileId, u32 version, HRiff packed)
        : m_fileId(fileId), m_name(FileIdToName(fileId)), m_packed(packed), m_model(RiffCreate(version)),
          m_collision(RiffCreate(COLLISION_CONTAINER)) {}

    bool Run() {
        ReadHeaders();
        const HRiff model = m_model.get();
        Expand(MDL_PACKED_GEOMETRY, model, MDL_GEOMETRY, MdlExpandGeometry, m_geometry.classFlags);
        Expand(MDL_PACKED_TEXTURES, model, MDL_TEXTURES, CopyNames);
        Expand(MDL_PACKED_SOUNDS, model, MDL_SOUNDS, CopyNames);
        Expand(MDL_PACKED_PROGRAMS, model, MDL_PROGRAMS, CopyNames);
        Expand(MDL_PACKED_EFFECTS, model, MDL_EFFECTS, CopyNames);
        Expand(MDL_PACKED_EXTRA, model, MDL_EXTRA, CopyAll);

        ExpandDefinition();
        WriteCollision();
        WriteStream(m_fileId, MDL_STREAM_BLOATED_MODEL, model);
        WriteStream(m_fileId, MDL_STREAM_COLLISION, m_collision.get());
        return m_isValid;
    }

private:
    // Returns false if the chunk is shorter than its header.
    template <typename Header>
    static bool ReadHeader(MsReader& in, u32 size, Header& out) {
        const std::span<const u8> header = in.Take(size);
        if (in.HasFailed())
            return false;
        std::memcpy(&out, header.data(), header.size());
        return true;
    }

    void ReadHeaders() {
        const MdlChunkData geometry(m_packed, MDL_PACKED_GEOMETRY), definition(m_packed, MDL_PACKED_DEFINITION);
        MsReader geometryReader(geometry.Bytes()), definitionReader(definition.Bytes());
        ReadHeader(geometryReader, MDL_PACKED_GEOMETRY_HEADER, m_geometry);
        if (!ReadHeader(definitionReader, MDL_PACKED_DEFINITION_HEADER, m_definition))
            return;
        const auto vectors = definitionReader.Take(u64(m_definition.vectors) * RECORD_SIZE);
        m_vectors.assign(vectors.begin(), vectors.end());
    }

    // Returns the names of the files with further animations.
    MdlAnimationList ReadAnimationNames() const {
        MdlWriter names;
        CopyNames(MdlChunkData(m_packed, MDL_PACKED_ANIMATIONS).Bytes(), names);
        return MdlReadNames(names.bytes);
    }

    // Also writes the list of animation files, which can change while the definition is expanded.
    void ExpandDefinition() {
        MdlAnimationList animations = ReadAnimationNames();
        MdlWriter pendingSounds;
        const auto convert = [&](std::span<const u8> packed, MdlWriter& out) {
            return MdlExpandDefinition(packed, m_name, animations, out, pendingSounds);
        };
        Expand(MDL_PACKED_DEFINITION, m_model.get(), MDL_DEFINITION, convert, m_definition.kindFlags);
        if (!pendingSounds.bytes.empty())
            PutChunk(m_model.get(), MDL_PENDING_SOUNDS, pendingSounds);
        if (!animations.empty())
            WriteAnimations(animations);
    }

    // Writes the container for the collision stream.
    void WriteCollision() {
        constexpr u32 headerVersion = 1, boundsVersion = 1;
        const HRiff collision = m_collision.get();
        MdlWriter header;
        for (u32 value : {headerVersion, m_geometry.classFlags, m_definition.kindFlags})
            header.Put(value);
        PutChunk(collision, MDL_COLLISION_HEADER, header);
        Expand(MDL_PACKED_OUTLINES, collision, MDL_OUTLINES, CopyOutlines);
        if (!m_vectors.empty()) {
            MdlWriter bounds;
            bounds.Put(boundsVersion);
            bounds.Put(u32(m_vectors.size() / RECORD_SIZE));
            bounds.PutBytes(m_vectors);
            PutChunk(collision, MDL_BOUNDS, bounds);
        }
        Expand(MDL_PACKED_SHAPES, collision, MDL_SHAPES, CopyShapes);
    }

    void PutChunk(HRiff riff, MdlChunk id, const MdlWriter& content) {
        RiffBeginChunkWrite(riff, id).AddMany(content.bytes.data(), content.bytes.size());
        RiffEndChunkWrite(riff, id);
    }

    // Converts a section and adds it to `riff`. If the section is corrupt, only that section is left out.
    template <typename Convert>
    void Expand(MdlChunk packedId, HRiff riff, MdlChunk id, Convert convert, u32 loggedFlags = 0) {
        const MdlChunkData packed(m_packed, packedId);
        if (packed.Bytes().size() <= sizeof(u32))
            return;                               // an empty section: it has at most a version number
        MdlWriter out;
        if (convert(packed.Bytes(), out)) {
            PutChunk(riff, id, out);
            return;
        }
        LogPrintf(LOG_ERROR, "Model Decomp failed on '%S' chunk %u size %u flags %x", FileNameForLog(m_name.c_str()),
                  u32(packedId), u32(packed.Bytes().size()), loggedFlags);
        LogPrintf(LOG_ERROR, "checksum %x", Checksum(packed.Bytes()));
        m_isValid = false;
    }

    void WriteAnimations(const MdlAnimationList& animations) {
        MdlWriter out;
        out.Put(u32(animations.size()));
        for (const std::u16string& name : animations)
            out.PutBytes({reinterpret_cast<const u8*>(name.c_str()), (name.size() + 1) * sizeof(char16_t)});
        PutChunk(m_model.get(), MDL_ANIMATIONS, out);
    }

    const u32 m_fileId;
    const std::u16string m_name;
    const HRiff m_packed;
    const HandlePtr<HRiff> m_model, m_collision;
    MdlGeometryHeader m_geometry{};
    MdlDefinitionHeader m_definition{};
    std::vector<u8> m_vectors;                    // the model's sizes: records of RECORD_SIZE bytes
    bool m_isValid = true;
};

}  // namespace

bool MdlBloat(u32 fileId, u32 size, const void* data) {
    const u32 version = RiffGetVersion(size, data);
    const bool isPacked = version == PACKED_CONTAINER || version == PACKED_CONTAINER_WITH_IMAGES;
    if (!isPacked || !FileHasDefaultArchive())
        return true;                              // nothing to expand, or no archive to write to
    const std::lock_guard lock(s_lock);
    // Expanding a file also expands its animation files, by calling this function again. The mutex allows that.
    constexpr size_t maxNesting = 8;
    if (std::ranges::find(s_filesInProgress, fileId) != s_filesInProgress.end() ||
        s_filesInProgress.size() >= maxNesting)
        return false;                             // files that need each other's animations
    s_filesInProgress.push_back(fileId);
    const HandlePtr<HRiff> packed(RiffOpen(RiffInPlace, size, data));
    const bool isValid = FileExpander(fileId, version, packed.get()).Run();
    if (version == PACKED_CONTAINER_WITH_IMAGES)
        WriteImages(fileId, packed.get());
    s_filesInProgress.pop_back();
    return isValid;
}

bool MdlBloatUiImages(u32 fileId) {
    const HandlePtr<HFile> file(FileOpenInArchive(nullptr, fileId, MDL_STREAM_PACKED, ExeFileLoad));
    if (!file)
        return false;
    const MdlFileData data(file.get());
    if (data.size == 0) {
        LogPrintf(LOG_ERROR, "IMdlDecompUnpackUiImpostor: unable to lock file %x", fileId);
        return false;
    }
    const bool isContainer = RiffGetVersion(data.size, data.data) != 0;
    if (!isContainer)
        return false;
    const HandlePtr<HRiff> packed(RiffOpen(RiffInPlace, data.size, data.data));
    return packed && WriteImages(fileId, packed.get());
}
