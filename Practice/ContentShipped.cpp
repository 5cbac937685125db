#include "Practice/ContentShipped.h"
#include "Base/rtl/Riff.h"
#include "Engine/Model/MdlLoad.h"

#include "Practice/ServerWorld.h"

#include <algorithm>
#include <map>
#include <set>

ContentFile ContentMakeModel(std::vector<u32> ids, const ModelFile& model) {
    return {std::move(ids), ModelWrite(model), MDL_STREAM_BLOATED_MODEL, ModelWritePacked(model)};
}

// Writes the container that has all streams of a file.
static TArray<u8> WriteContainer(const std::map<u8, const ContentFile*>& streams) {
    constexpr u32 versionWithoutImages = 2, versionWithImages = 5;
    constexpr u32 emptySize = 8;                  // of a part without entries: a version and a count
    // Where the parts of the container come from. If `from` is 0, the whole stream is the part.
    constexpr struct { u8 stream; u32 from, to; } parts[] = {
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_GEOMETRY, MDL_PACKED_GEOMETRY},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_DEFINITION, MDL_PACKED_DEFINITION},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_TEXTURES, MDL_PACKED_TEXTURES},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_SOUNDS, MDL_PACKED_SOUNDS},
        {MDL_STREAM_COLLISION, MDL_OUTLINES, MDL_PACKED_OUTLINES},
        {MDL_STREAM_COLLISION, MDL_SHAPES, MDL_PACKED_SHAPES},
        {MDL_STREAM_UI_IMAGE, 0, MDL_UI_IMAGE},
        {MDL_STREAM_UI_IMAGE2, 0, MDL_UI_IMAGE2},
    };
    const bool hasImages = streams.contains(MDL_STREAM_UI_IMAGE);
    const HandlePtr<HRiff> container(RiffCreate(hasImages ? versionWithImages : versionWithoutImages));
    for (const auto& part : parts) {
        const auto stream = streams.find(part.stream);
        if (stream == streams.end())
            continue;
        const ContentFile& file = *stream->second;
        const std::vector<u8>& bytes = file.packed.empty() ? file.bytes : file.packed;
        const HandlePtr<HRiff> source(part.from ? RiffOpen(RiffInPlace, u32(bytes.size()), bytes.data()) : nullptr);
        u32 size = u32(bytes.size());
        const u8* data = source ? RiffLockChunk(source.get(), part.from, &size) : bytes.data();
        if (!data || size <= emptySize)
            continue;
        RiffBeginChunkWrite(container.get(), part.to).AddMany(data, size);
        RiffEndChunkWrite(container.get(), part.to);
        if (source)
            RiffUnlockChunk(source.get(), part.from);
    }
    TArray<u8> bytes;
    RiffWrite(container.get(), bytes);
    return bytes;
}

void ContentAddShipped(std::vector<ContentFile>& files) {
    // Files that have a stream 0 are sent as they are.
    std::set<u32> complete;
    for (const ContentFile& file : files)
        if (!file.stream)
            complete.insert(file.ids.begin(), file.ids.end());
    std::map<u32, std::map<u8, const ContentFile*>> streamsById;
    for (const ContentFile& file : files)
        for (u32 id : file.ids)
            if (!complete.contains(id))
                streamsById[id][file.stream] = &file;

    std::vector<ContentFile> shipped;
    for (const auto& [id, streams] : streamsById) {
        const TArray<u8> bytes = WriteContainer(streams);
        shipped.push_back({{id}, {bytes.begin(), bytes.end()}});
    }
    // Files that only have a packed version were only needed for their container.
    std::erase_if(files, [](const ContentFile& file) { return file.bytes.empty() && !file.packed.empty(); });
    std::ranges::move(shipped, std::back_inserter(files));
}

std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files) {
    constexpr u32 lastClientFile = 10, fileList = 0x1001;
    std::vector<ContentFile> fetched;
    std::vector<ServerFile> listed;
    std::set<u32> versions;
    for (const ContentFile& file : files)
        for (u32 id : file.ids) {
            fetched.push_back({{id}, file.bytes, file.stream});
            if (file.stream || id <= lastClientFile)
                continue;
            u32 version = ServerFileVersion(file.bytes);
            while (!versions.insert(version).second)            // another file has the same bytes
                ++version;
            fetched.back().ids.push_back(version);
            listed.push_back({id, version, {}});
        }
    fetched.push_back({{fileList, ServerOptions().listVersion}, ServerFileList(listed)});
    return fetched;
}
