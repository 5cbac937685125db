/*
 * Loads and saves the list of file names that accompanies another chunk. Reading checks the
 * header, then gathers names in a local list until the reader fails, which is the normal end. The
 * caller's list grows only after every name has passed. Writing emits only the first of the two
 * accepted signatures.
 */
#include "Engine/Map/MapPath.h"
#include "Base/rtl/File.h"
#include "Base/rtl/Log.h"
#include "Engine/Services/MsChunk.h"

namespace {

constexpr u32 SIGNATURE = 0x29939830, OLD_SIGNATURE = 0x76981124;
constexpr u8  VERSION = 1;
// In UTF-16 units without the terminator: 259 passes, 260 fails.
constexpr size_t MAX_NAME = 259;

bool MapPathCheckName(const std::u16string& name) {
    if (!name.empty() && name.size() <= MAX_NAME)
        return true;
    LogPrintf(LOG_ERROR, "MapPath: Invalid filename '%s'", name.c_str());
    return false;
}

} // namespace

bool MapPathRead(std::span<const u8> data, MapNames& names) {
    MsReader reader(data);
    const u32 signature = reader.Get<u32>();
    const u8 version = reader.Get<u8>();
    if (reader.HasFailed()) {
        LogPrintf(LOG_ERROR, "MapPath: Invalid size");
        return false;
    }
    if (signature != SIGNATURE && signature != OLD_SIGNATURE) {
        LogPrintf(LOG_ERROR, "MapPath: Invalid signature (expected %x, found %x)", SIGNATURE, signature);
        return false;
    }
    if (version != VERSION) {
        LogPrintf(LOG_ERROR, "MapPath: Invalid version (found %u, expected %u)", version, VERSION);
        return false;
    }
    MapNames newNames;
    for (;;) {
        std::u16string name = reader.GetTextW();
        if (reader.HasFailed())                   // ignore what follows the last terminator
            break;
        // Two terminators in a row give an empty name, which rejects the whole chunk.
        if (!MapPathCheckName(name))
            return false;
        newNames.push_back(std::move(name));
    }
    names.insert(names.end(), std::make_move_iterator(newNames.begin()), std::make_move_iterator(newNames.end()));
    return true;
}

void MapPathWrite(const MapNames& names, TArray<u8>& out) {
    MsWrite(out, SIGNATURE);
    MsWrite(out, VERSION);
    for (const std::u16string& name : names) {
        ASSERT(MapPathCheckName(name));
        // The + 1 includes the terminator, so "ab" takes 6 bytes. Without it, names would run
        // together.
        out.AddMany(reinterpret_cast<const u8*>(name.c_str()), u32((name.size() + 1) * sizeof(char16_t)));
    }
}
