#include "Engine/Model/CpsData.h"
#include "Base/rtl/File.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsReader.h"
#include "Game/Const/ConstChar.h"

#include <vector>

namespace {

struct Tables {
    u32 races = 0;
    std::vector<std::vector<u16>> lists;          // sorted by race, profession and type
    std::vector<CompositeRecord> records;         // the index is the id
} s_tables;

const std::vector<u16>& GetList(u32 race, u32 profession, u32 type) {
    return s_tables.lists[(race * PROFESSION_COUNT + profession) * COMPOSITE_TYPES + type];
}

bool IsUsable(const CompositeRecord& record) {
    return record.Type() < COMPOSITE_TYPES && record.Profession() < PROFESSION_COUNT;
}

}  // namespace

bool CompositeRecord::IsItem() const { return Type() >= COMPOSITE_FIRST_ITEM; }

// The file with the list of components consists of
//   u8      number of races
//   lists   {u16 count, u16 ids} for each race, profession and type of component
//   records until the end of the file, in the order of their ids. Each one is a header and a u32 for each bit that is
//           set in the lowest 11 bits of the header.
bool CompositeDataParse(std::span<const u8> file) {
    s_tables = {};
    MsReader in(file);
    Tables tables;
    tables.races = in.Get<u8>();
    for (u32 i = 0; i < tables.races * PROFESSION_COUNT * COMPOSITE_TYPES && !in.HasFailed(); ++i)
        tables.lists.push_back(in.GetMany<u16>(in.Get<u16>()));
    while (in.BytesLeft() >= sizeof(u32) && !in.HasFailed()) {
        CompositeRecord& record = tables.records.emplace_back();
        record.header = in.Get<u32>();
        for (u32 field = 0; field < COMPOSITE_FIELDS; ++field) {
            const bool hasField = record.header >> field & 1;   // the file leaves out fields that are 0
            if (hasField)
                record.fields[field] = in.Get<u32>();
        }
    }
    if (in.HasFailed())
        return false;
    for (auto& list : tables.lists)
        std::erase_if(list,
                      [&](u16 id) { return !id || id >= tables.records.size() || !IsUsable(tables.records[id]); });
    s_tables = std::move(tables);
    return true;
}

void CompositeInitialize(u32 fileId) {
    HandlePtr<HFile> file(FileOpenId(fileId, ExeFileLoad));
    if (!file)
        FATAL("Failed to open composite data file");
    u32 size = 0;
    void* data = FileLoad(file.get(), &size);
    const bool isGood = size > 0 && CompositeDataParse({static_cast<const u8*>(data), size});
    FileFreeLoaded(file.get(), data);
    if (isGood)
        return;
    FileArchiveDelete(nullptr, fileId);           // the file is downloaded again after the next start
    FileArchiveSetAutoFlush(nullptr, true);
    FATAL("Failed to parse composite data file (corrupt)");
}

const CompositeRecord* CompositeDataFind(u32 id) {
    return id && id < s_tables.records.size() && IsUsable(s_tables.records[id]) ? &s_tables.records[id] : nullptr;
}
u32 CompositeDataCount() { return u32(s_tables.records.size()); }
bool CompositeDataHasModel(u32 fileId) {
    return !MdlFileIdToName(fileId).empty() && (FileArchiveHasStream(nullptr, fileId, MDL_STREAM_PACKED) ||
                                                FileArchiveHasStream(nullptr, fileId, MDL_STREAM_BLOATED_MODEL));
}

// Returns the components of a type for a race and profession. If the race has none, uses the race that belongs to the
// profession's campaign, or the first race if there is no such race.
std::span<const u16> CompositeGetList(u32 type, u32 race, u32 profession) {
    ASSERT(type < COMPOSITE_TYPES && profession < PROFESSION_COUNT);
    if (race >= s_tables.races)
        return {};
    if (const auto& list = GetList(race, profession, type); !list.empty())
        return list;
    const u32 chapter = ConstCharGetProfessionChapter(profession);
    const u32 raceOfCampaign = chapter && chapter <= s_tables.races ? chapter - 1 : 0;
    return GetList(raceOfCampaign, profession, type);
}

u32 CompositeGetType(u32 id) {
    const CompositeRecord* record = CompositeDataFind(id);
    return record ? record->Type() : COMPOSITE_TYPES;
}
bool CompositeIsItem(u32 id) {
    const CompositeRecord* record = CompositeDataFind(id);
    return record && record->IsItem();
}
bool CompositeMatches(u32 id, u32 profession, u32 type) {
    const CompositeRecord* record = CompositeDataFind(id);
    return record && record->Type() == type && record->Profession() == profession;
}
