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

void ContentAddShipped(std::vector<ContentFile>& files) {
    constexpr u32 model = 2, modelWithPictures = 5;                // versions of the container
    constexpr u32 empty = 8;                                       // a part's version and its count, 0
    constexpr struct { u8 stream; u32 from, to; } parts[] = {      // 0: the stream is no container, but the part itself
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_GEOMETRY, MDL_PACKED_GEOMETRY},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_DEFINITION, MDL_PACKED_DEFINITION},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_TEXTURES, MDL_PACKED_TEXTURES},
        {MDL_STREAM_BLOATED_MODEL, MDL_PACKED_SOUNDS, MDL_PACKED_SOUNDS},
        {MDL_STREAM_COLLISION, MDL_OUTLINES, MDL_PACKED_OUTLINES},
        {MDL_STREAM_COLLISION, MDL_SHAPES, MDL_PACKED_SHAPES},
        {MDL_STREAM_UI_IMAGE, 0, MDL_UI_IMAGE},
        {MDL_STREAM_UI_IMAGE2, 0, MDL_UI_IMAGE2},
    };
    std::set<u32> areShipped;
    for (const ContentFile& file : files)
        if (!file.stream)
            areShipped.insert(file.ids.begin(), file.ids.end());
    std::map<u32, std::map<u8, const ContentFile*>> kept;
    for (const ContentFile& file : files)
        for (u32 id : file.ids)
            if (!areShipped.contains(id))
                kept[id][file.stream] = &file;

    std::vector<ContentFile> shipped;
    for (const auto& [id, streams] : kept) {
        const HandlePtr<HRiff> out(RiffCreate(streams.contains(MDL_STREAM_UI_IMAGE) ? modelWithPictures : model));
        for (const auto& part : parts) {
            const auto found = streams.find(part.stream);
            if (found == streams.end())
                continue;
            const ContentFile& file = *found->second;
            const std::vector<u8>& bytes = file.packed.empty() ? file.bytes : file.packed;
            const HandlePtr<HRiff> in(part.from ? RiffOpen(RiffInPlace, u32(bytes.size()), bytes.data()) : nullptr);
            u32 size = u32(bytes.size());
            const u8* data = in ? RiffLockChunk(in.get(), part.from, &size) : bytes.data();
            if (!data || size <= empty)
                continue;
            RiffBeginChunkWrite(out.get(), part.to).AddMany(data, size);
            RiffEndChunkWrite(out.get(), part.to);
            if (in)
                RiffUnlockChunk(in.get(), part.from);
        }
        TArray<u8> bytes;
        RiffWrite(out.get(), bytes);
        shipped.push_back({{id}, {bytes.begin(), bytes.end()}});
    }
    std::erase_if(files, [](const ContentFile& file) { return file.bytes.empty() && !file.packed.empty(); });
    std::ranges::move(shipped, std::back_inserter(files));
}

std::vector<ContentFile> ContentAsFetched(const std::vector<ContentFile>& files) {
    constexpr u32 lastOfClient = 10, list = 0x1001;
    std::vector<ContentFile> fetched;
    std::vector<ServerFile> listed;
    std::set<u32> versions;
    for (const ContentFile& file : files)
        for (u32 id : file.ids) {
            fetched.push_back({{id}, file.bytes, file.stream});
            if (file.stream || id <= lastOfClient)
                continue;
            u32 version = ServerFileVersion(file.bytes);
            while (!versions.insert(version).second)            // others have the same bytes
                ++version;
            fetched.back().ids.push_back(version);
            listed.push_back({id, version, {}});
        }
    fetched.push_back({{list, ServerOptions().listVersion}, ServerFileList(listed)});
    return fetched;
}
