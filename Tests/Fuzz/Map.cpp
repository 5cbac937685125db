/*
 * Sends the input to the reader of one kind of map chunk, mostly with a new object so that inputs
 * don't affect each other. Several cases first expand a chunk from its download format and then
 * import the result, which checks that both steps agree. The default archive has to be set before
 * the first chunk is read, because chunks refer to files by name.
 */
#include "Engine/Env/EnvInt.h"
#include "Base/rtl/File.h"
#include "Engine/Map/MapData.h"
#include "Engine/Map/MapPath.h"
#include "Tests/Host/TestFolder.h"

// Reads a single chunk of a map, or a whole map in the format of the downloads. The first byte selects which.

// The archive is empty, so that no model files are found.
static bool OpenEmptyArchive() {
    static const TestFolder folder;
    static const std::u16string path = folder.Path(u"Empty.dat");
    FileSetDefaultArchive(FileOpenArchive(path.c_str(), ExeFileLoad | ExeFileWrite));
    return FileHasDefaultArchive();
}

extern "C" int LLVMFuzzerTestOneInput(const u8* data, size_t size) {
    // Opens the archive once for the whole process, with the first input.
    static const bool isOpen = OpenEmptyArchive();
    ASSERT(isOpen);
    if (size == 0)
        return 0;
    constexpr Rect rect{-3072, -3072, 3072, 3072};
    // Indices from 0 to 2 in a chunk thus refer to a name, but to no existing file.
    const MapNames names(3, u"no such file");
    const std::span<const u8> body(data + 1, size - 1);
    MsProgress progress;
    TArray<u8> out;
    // The values 16 and 17 have no case of their own and select the whole map.
    switch (data[0] % 18) {
    case 0: PropsImport(rect, body, names, true); break;
    case 1: {
        bool isComplete;
        // If expanding succeeds, its output must be valid for the import. A failure to expand is
        // fine, since the input is arbitrary.
        if (PropsBloat(body, names, progress, out, isComplete))
            ASSERT(PropsImport(rect, {out.Data(), out.Count()}, names, true));
        break;
    }
    case 2: {
        // Don't apply the environment, because that needs a renderer.
        const auto env = std::make_unique<EnvRecords>();
        // The weights are only computed for records that were read completely.
        if (EnvDataRead(*env, body, names))
            for (const auto& local : env->local)
                local->Weight({1, 2});
        break;
    }
    case 3: MapMission().Import(body); break;
    case 4: Locations().Import(body); break;
    case 5:
        if (LocBloat(body, out))
            ASSERT(Locations().Import({out.Data(), out.Count()}));
        break;
    case 6: Collision().Import(body); break;
    case 7: Occluders().Import(body); break;
    case 8: {
        MapParams params;
        MapParamsImport(params, u"a", body);
        break;
    }
    case 9: {
        MapNames storedNames;
        // Writes the names back after a successful read, so that the writer is tested with unusual
        // names too.
        if (MapPathRead(body, storedNames))
            MapPathWrite(storedNames, out);
        break;
    }
    case 10: MapVisData().Import(rect, body); break;
    case 11: Sight().Import(body); break;
    case 12: ZnImport(rect, body, names); break;
    case 13:
        // Here the import may fail without ending the run, unlike for the props and locations
        // above.
        if (ZnBloat(rect, body, out))
            ZnImport(rect, {out.Data(), out.Count()}, names);
        break;
    case 14: MapSound().Import(body, names); break;
    case 15: Shore().Import(body, names); break;
    default: MapDataBloat(u"map", body, progress, out);
    }
    return 0;
}
