#include "Engine/Model/CpsData.h"
#include "Base/rtl/File.h"
#include "Engine/Model/CpsApi.h"
#include "Engine/Model/MdlLoad.h"
#include "Engine/Services/MsReader.h"
#include "Game/Const/ConstChar.h"

#include <vector>

// The file: u8 number of races; for each race, profession and type of piece a list {u16 count, u16 ids}; then the
// records by id up to the end, each a header word and a word for every bit set in its lowest 11.

namespace {

struct Tables {
    u32 races = 0;
    std::vector<std::vector<u16>> lists;          // by race, profession and type
    std::vector<CompositeRecord> records;         // of ids
} s_tables;

constexpr u32 FIELD_BITS = (1u << COMPOSITE_FIELDS) - 1;

const std::vector<u16>& ListOf(u32 race, u32 profession, u32 type) {
    return s_tables.lists[(race * PROFESSION_COUNT + profession) * COMPOSITE_TYPES + type];
}

bool IsUsable(const CompositeRecord& record) {
    return record.Type() < COMPOSITE_TYPES && record.Profession() < PROFESSION_COUNT;
}

}  // namespace

bool CompositeRecord::IsItem() const { return Type() >= COMPOSITE_FIRST_ITEM; }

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
        for (u32 field = 0; field < COMPOSITE_FIELDS; ++field)
            if (record.header & FIELD_BITS & 1u << field)
                record.fields[field] = in.Get<u32>();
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
    FileArchiveDelete(nullptr, fileId);           // the next start fetches it again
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

// A race without pieces of a kind borrows those of the race that came with the profession's campaign, or of the first.
std::span<const u16> CompositeGetList(u32 type, u32 race, u32 profession) {
    ASSERT(type < COMPOSITE_TYPES && profession < PROFESSION_COUNT);
    if (race >= s_tables.races)
        return {};
    if (const auto& own = ListOf(race, profession, type); !own.empty())
        return own;
    const u32 chapter = ConstCharGetProfessionChapter(profession);
    const u32 other = chapter && chapter <= s_tables.races ? chapter - 1 : 0;
    return ListOf(other, profession, type);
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
