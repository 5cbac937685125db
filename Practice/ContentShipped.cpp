#include "Practice/ContentShipped.h"
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlChunks.h"
#include "Engine/Model/MdlLoad.h"

#include "Practice/ServerWorld.h"

#include <algorithm>
#include <map>
#include <set>

ContentFile ContentMakeModel(std::vector<u32> ids, const ModelFile& model) {
    return {std::move(ids), ModelWrite(model), MDL_STREAM_BLOATED_MODEL, ModelWritePacked(model)};
}

// Adds a part to a container, unless the part has no entries.
static void AddPart(HRiff container, u32 chunk, std::span<const u8> bytes) {
    constexpr u32 emptySize = 8;                  // a version and a count
    if (bytes.size() <= emptySize)
        return;
    RiffBeginChunkWrite(container, chunk).AddMany(bytes.data(), u32(bytes.size()));
    RiffEndChunkWrite(container, chunk);
}

// Writes the container that has all streams of a file.
static TArray<u8> WriteContainer(const std::map<u8, const ContentFile*>& streams) {
    constexpr u32 versionWithoutImages = 2, versionWithImages = 5, wholeStream = 0;
    constexpr struct { u8 stream; u32 streamChunk, containerChunk; } parts[] = {
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_GEOMETRY, MDL_PACKED_GEOMETRY},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_DEFINITION, MDL_PACKED_DEFINITION},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_TEXTURES, MDL_PACKED_TEXTURES},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_SOUNDS, MDL_PACKED_SOUNDS},
        {MDL_STREAM_COLLISION, MDL_OUTLINES, MDL_PACKED_OUTLINES},
        {MDL_STREAM_COLLISION, MDL_SHAPES, MDL_PACKED_SHAPES},
        {MDL_STREAM_UI_IMAGE, wholeStream, MDL_UI_IMAGE},
        {MDL_STREAM_UI_IMAGE2, wholeStream, MDL_UI_IMAGE2},
    };
    const bool hasImages = streams.contains(MDL_STREAM_UI_IMAGE);
    const HandlePtr<HRiff> container(RiffCreate(hasImages ? versionWithImages : versionWithoutImages));
    for (const auto& part : parts) {
        const auto stream = streams.find(part.stream);
        if (stream == streams.end())
            continue;
        const ContentFile& file = *stream->second;
        const bool hasPackedVersion = !file.packed.empty();    // made for file servers
        const std::vector<u8>& bytes = hasPackedVersion ? file.packed : file.bytes;
        if (part.streamChunk == wholeStream) {
            AddPart(container.get(), part.containerChunk, bytes);
        } else {
            const HandlePtr<HRiff> source(RiffOpen(RiffInPlace, u32(bytes.size()), bytes.data()));
            const MdlChunkData chunk(source.get(), part.streamChunk);
            AddPart(container.get(), part.containerChunk, chunk.Bytes());
        }
    }
    TArray<u8> bytes;
    RiffWrite(container.get(), bytes);
    return bytes;
}

// The server sends one stream for each file, stream 0. Files that only have other streams get a stream 0 with a
// container for all of them.
void ContentAddShipped(std::vector<ContentFile>& files) {
    std::set<u32> idsWithStream0;
    for (const ContentFile& file : files)
        if (file.stream == 0)
            idsWithStream0.insert(file.ids.begin(), file.ids.end());
    std::map<u32, std::map<u8, const ContentFile*>> streamsById;
    for (const ContentFile& file : files)
        for (u32 id : file.ids)
            if (!idsWithStream0.contains(id))
                streamsById[id][file.stream] = &file;

    std::vector<ContentFile> containers;
    for (const auto& [id, streams] : streamsById) {
        const TArray<u8> bytes = WriteContainer(streams);
        containers.push_back({{id}, {bytes.begin(), bytes.end()}});
    }
    // Remove the files that only have a packed version. The containers have their data now.
    std::erase_if(files, [](const ContentFile& file) { return file.bytes.empty() && !file.packed.empty(); });
    std::ranges::move(containers, std::back_inserter(files));
}

// Returns the number of the file's version. If another file with the same bytes already has it, returns the next free
// number.
static u32 AddVersion(std::set<u32>& versions, const ContentFile& file) {
    u32 version = ServerFileVersion(file.bytes);
    while (versions.contains(version))
        ++version;
    versions.insert(version);
    return version;
}

// Each id of a file becomes a file of its own, as when a client fetches it.
std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files) {
    constexpr u32 lastClientFile = 10, fileList = 0x1001;
    std::vector<ContentFile> fetched;
    std::vector<ServerFile> listed;
    std::set<u32> versions;
    for (const ContentFile& file : files)
        for (u32 id : file.ids) {
            fetched.push_back({{id}, file.bytes, file.stream});
            const bool isListed = file.stream == 0 && id > lastClientFile;
            if (!isListed)
                continue;
            const u32 version = AddVersion(versions, file);
            fetched.back().ids.push_back(version);             // the file can be found by either number
            listed.push_back({id, version, {}});
        }
    fetched.push_back({{fileList, ServerOptions().listVersion}, ServerFileList(listed)});
    return fetched;
}

