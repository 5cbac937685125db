#include "Practice/ContentArchive.h"
#include "Base/rtl/File.h"
#include "Engine/Map/Map.h"
#include "Engine/Model/MdlBloat.h"
#include "Practice/ServerWorld.h"
#include "Practice/World.h"
#include "Practice/WorldModels.h"

#include <algorithm>
#include <set>
#include <stdexcept>

namespace {

constexpr u32 MAPS[] = {WORLD_MAP, TOWN_MAP, CAMP_MAP, HALL_MAP, LANDING_MAP};

// The client's own data: the port of the file servers, the client's id, the address of the auth server, and the
// preferences.
constexpr struct { u32 id; u8 stream; } CLIENT_FILES[] = {{1, 0}, {2, 1}, {2, 2}, {3, 0}};

void WriteStream(HArchive archive, u32 id, u8 stream, const void* data, u32 size) {
    HandlePtr<HFile> file(FileOpenInArchive(archive, id, stream, ExeFileWrite));
    FileWrite(file.get(), data, size);
}

void CopyClientFiles(HArchive from, HArchive to) {
    for (const auto& [id, stream] : CLIENT_FILES) {
        HandlePtr<HFile> file(FileOpenInArchive(from, id, stream, ExeFileLoad));
        if (!file)
            continue;
        u32 size;
        void* data = FileLoad(file.get(), &size);
        if (size)
            WriteStream(to, id, stream, data, size);
        FileFreeLoaded(file.get(), data);
    }
}

void CheckIds(const std::vector<ContentFile>& files) {
    std::set<u32> knownIds;
    for (const ContentFile& file : files)
        for (u32 id : file.ids)
            if (!knownIds.insert(id).second)
                throw std::runtime_error("two content files have the number " + std::to_string(id));
}

// Converts the models and maps as the client does when they arrive from a file server. Maps need the converted models.
void ConvertFiles(HArchive archive, const std::vector<ContentFile>& files) {
    FileSetDefaultArchive(archive);               // the converters read from it and write to it
    for (const ContentFile& file : files)
        MdlBloat(file.ids.front(), u32(file.bytes.size()), file.bytes.data());
    for (const ContentFile& file : files)
        if (std::ranges::count(MAPS, file.ids.front()))
            MapBloatFile(file.ids.front(), u32(file.bytes.size()), file.bytes.data());
}

}  // namespace

bool ContentWriteArchive(const char16_t* path, const std::vector<ContentFile>& files, const char16_t* oldPath,
                         bool isConverted) {
    CheckIds(files);
    FileDelete(path);
    HandlePtr<HArchive> archive(FileOpenArchive(path, ExeFileLoad | ExeFileWrite));
    if (!archive)
        return false;
    // Flush only once, at the end. Otherwise, the positions of the files in the archive would depend on when each flush
    // finishes.
    FileArchiveSetAutoFlush(archive.get(), false);
    for (const ContentFile& file : files) {
        WriteStream(archive.get(), file.ids.front(), 0, file.bytes.data(), u32(file.bytes.size()));
        for (u32 id : file.ids)
            ExeFileLinkId(FileGetBacking(archive.get()), id, file.ids.front());
    }
    if (isConverted)
        ConvertFiles(archive.get(), files);
    if (oldPath) {
        const HandlePtr<HArchive> oldArchive(FileOpenArchive(oldPath, ExeFileLoad | ExeFileShared));
        if (oldArchive)
            CopyClientFiles(oldArchive.get(), archive.get());
    }
    FileArchiveSetAutoFlush(archive.get(), true);
    return true;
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
            fetched.push_back({{id}, file.bytes});
            if (id <= lastClientFile)
                continue;
            const u32 version = AddVersion(versions, file);
            fetched.back().ids.push_back(version);             // the file can be found by either number
            listed.push_back({id, version, {}});
        }
    fetched.push_back({{fileList, ServerOptions().listVersion}, ServerFileList(listed)});
    return fetched;
}

// Returns the stream's bytes. They are empty if it doesn't exist.
static std::vector<u8> ReadStream(HArchive archive, u32 id, u8 stream) {
    const HandlePtr<HFile> file(FileOpenInArchive(archive, id, stream, ExeFileLoad));
    if (!file)
        return {};
    u32 size;
    auto* data = static_cast<u8*>(FileLoad(file.get(), &size));
    std::vector<u8> bytes(data, data + size);
    FileFreeLoaded(file.get(), data);
    return bytes;
}

std::vector<ServerFile> ContentReadFiles(const char16_t* path) {
    constexpr u32 firstVersion = 0x0200'0000;
    std::vector<u32> models;
    for (u32 model = FIR; model < MODELS_END; ++model)
        models.push_back(model);

    std::vector<ServerFile> files;
    const HandlePtr<HArchive> archive(FileOpenArchive(path, ExeFileLoad | ExeFileShared));
    if (!archive)
        return files;
    TArray<ArchiveStreamInfo> streams;
    ExeFileListStreams(FileGetBacking(archive.get()), streams);
    for (const ArchiveStreamInfo& stream : streams) {
        // Files that clients can fetch have their version as a second id. Versions are larger than all other ids.
        const u32 id = stream.smallestId, version = stream.largestId;
        if (stream.stream != 0 || version < firstVersion)
            continue;
        std::vector<u8> bytes = ReadStream(archive.get(), id, 0);
        if (bytes.empty())
            continue;
        files.push_back({id, version, std::move(bytes)});
        const bool isMap = std::ranges::find(MAPS, id) != std::end(MAPS);
        if (isMap)
            files.back().dependencies = models;   // servers need their outlines to know where characters can walk
    }
    return files;
}

static std::vector<u8> ReadFile(const char16_t* path, u32 id, u8 stream) {
    const HandlePtr<HArchive> archive(FileOpenArchive(path, ExeFileLoad | ExeFileShared));
    if (!archive)
        return {};
    return ReadStream(archive.get(), id, stream);
}

std::vector<u8> ContentReadNews(const char16_t* path) {
    constexpr u32 news = 10;
    return ReadFile(path, news, 0);
}

std::map<u32, std::vector<u8>> ContentReadMaps(const char16_t* path) {
    constexpr u8 bloated = 1;
    std::map<u32, std::vector<u8>> maps;
    for (const u32 id : MAPS)
        maps[id] = ReadFile(path, id, bloated);
    return maps;
}
